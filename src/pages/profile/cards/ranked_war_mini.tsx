/*
 * Works out the phase of a ranked war and renders a small widget for it. The caller passes the
 * phase in, so getWarPhase has to be called beforehand with the current time. An upcoming war
 * leads to a ticking countdown, a running one to both scores and a bar for the lead, and a
 * finished one to nothing. Start times arrive in seconds and are compared and formatted in
 * milliseconds.
 */
import { mdiSwordCross } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { type RankedWar, WarFaction } from "../../../models/chaining/ranked_wars_model.ts";
import { createFormatterForGivenTime } from "../../../providers/create_formatter_for_time.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { padToTwoDigits } from "../../../utils/numbers.ts";
import { FillBar } from "../../../widgets/common/fill_bar.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { TickingText } from "../../../widgets/common/ticking_text.tsx";
import { useClockValue } from "../../../widgets/common/use_clock_value.ts";

/**
 * 24 × 60 × 60 × 1000 milliseconds.
 */
const dayMs = 86_400_000;

type WarPhase = "upcoming" | "running" | "over";

/** Returns a ranked war's phase, or "over" if there is no war. */
export function getWarPhase(rankedWar: RankedWar | null | undefined, now: number): WarPhase {
  const startAt = (rankedWar?.war?.start ?? 0) * 1000;
  if (!rankedWar?.war || now === startAt) return "over";
  if (now < startAt) return "upcoming";
  // A missing or zero end means that the war is still being fought.
  return rankedWar.war.end ? "over" : "running";
}

/** Formats a duration without leading zero units: "1d 03h 04m 05s". `showTotalHours`: without days, "27h 04m 05s". */
export function formatCountdown(ms: number, showTotalHours: boolean): string {
  // Partial seconds are cut off and negative durations become 0, so a countdown past its end stays
  // at "00m 00s".
  const seconds = Math.max(0, Math.floor(ms / 1000));
  // Example: 97,445,000 ms are 97,445 seconds, thus 27 full hours. With days, 1 day is split off
  // and 27 - 24 leaves "03h"; with total hours, days stays 0 and the result has "27h".
  const hours = Math.floor(seconds / 3600);
  const days = showTotalHours ? 0 : Math.floor(hours / 24);
  // Minutes and seconds are present even when zero, so 5 seconds read "00m 05s". Larger units are
  // put in front afterwards, hours before days, to end up in the right order.
  const timeParts = [`${padToTwoDigits(Math.floor(seconds / 60) % 60)}m`, `${padToTwoDigits(seconds % 60)}s`];
  if (hours > 0) timeParts.unshift(`${padToTwoDigits(hours - days * 24)}h`);
  if (days > 0) timeParts.unshift(`${days}d`);
  return timeParts.join(" ");
}

interface RankedWarMiniProps {
  war: RankedWar;
  phase: WarPhase;
  /** Name of the user's faction. */
  userFactionName: string;
  userFactionTag: string;
}

/** Shows a countdown before a ranked war, and the score during it. */
export function RankedWarMini({ war, phase, userFactionName, userFactionTag }: RankedWarMiniProps) {
  if (phase === "over") return null;
  return phase === "upcoming" ? (
    <WarCountdown startAt={(war.war?.start ?? 0) * 1000} />
  ) : (
    <ScoresOfBothFactions {...{ war, userFactionName, userFactionTag }} />
  );
}

const WarCountdown = observer(({ startAt }: { startAt: number }) => {
  const { rankedWarsInProfileShowTotalHours } = the("SettingsProvider");
  // With 23 hours left, 82,800,000 is below dayMs and the widget gets the "near" class; at exactly
  // one day it does not yet.
  const isWithinOneDay = useClockValue((now) => startAt - now < dayMs);
  return (
    <span className={`p-mini ${isWithinOneDay ? "near" : ""}`}>
      <Icon path={mdiSwordCross} color="#F57C00" accessibleName="Ranked war" />
      <span>
        <span className="p-count">
          <TickingText getText={(now) => formatCountdown(startAt - now, rankedWarsInProfileShowTotalHours)} />
        </span>
        <small>{createFormatterForGivenTime(startAt).formatHourAndDayMonth}</small>
      </span>
    </span>
  );
});

function ScoresOfBothFactions({ war, userFactionName, userFactionTag }: Omit<RankedWarMiniProps, "phase">) {
  const warFactions = [...(war.factions?.values() ?? [])];
  // Both sides of the comparison go through the same HTML conversion, so a name written with
  // entities on one side can still match.
  const normalizedName = HtmlParser.fix(userFactionName);
  // If no name matches, the first faction takes the user's place. The opponent is then searched
  // among the others, and an empty record covers a war with fewer than two factions.
  const userFaction =
    warFactions.find((faction) => HtmlParser.fix(faction.name ?? "") === normalizedName) ?? warFactions[0];
  const enemyFaction = warFactions.findLast((faction) => faction !== userFaction) ?? WarFaction.createEmptyRecord();
  const [userScore, enemyScore] = [userFaction?.score ?? 0, enemyFaction.score ?? 0];
  const targetScore = war.war?.target ?? 0;
  // Example: scores of 5,200 and 4,000 give a lead of 1,200; with a target of 3,000 the bar is
  // filled to 0.4. A target of 0 gives an empty bar and avoids dividing by zero.
  const scoreLead = Math.abs(userScore - enemyScore);
  // Equal scores make both sides green, as neither is smaller.
  const getScoreColorClass = (score: number, otherScore: number) => (score < otherScore ? "k-red" : "k-green");
  return (
    <span className="p-mini">
      <Icon path={mdiSwordCross} color="#F57C00" accessibleName="Ranked war" />
      <span>
        <span className="p-score">
          <span>
            {userFactionTag && <small>{HtmlParser.fix(userFactionTag)}</small>}
            <b className={getScoreColorClass(userScore, enemyScore)}>{userScore}</b>
          </span>
          vs
          <b className={getScoreColorClass(enemyScore, userScore)}>{enemyScore}</b>
        </span>
        <FillBar
          className="p-lead"
          fraction={targetScore > 0 ? scoreLead / targetScore : 0}
          color="#2E7D32"
          accessibleName="Lead"
        >
          {scoreLead}/{targetScore}
        </FillBar>
      </span>
    </span>
  );
}
