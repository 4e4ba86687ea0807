import { mdiSwordCross } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { type RankedWar, WarFaction } from "../../../models/chaining/ranked_wars_model.ts";
import { playerTime } from "../../../providers/player_time.ts";
import { HtmlParser } from "../../../utils/html_parser.ts";
import { two } from "../../../utils/numbers.ts";
import { FillBar } from "../../../widgets/common/fill_bar.tsx";
import { Icon } from "../../../widgets/common/icon.tsx";
import { TickingText } from "../../../widgets/common/ticking_text.tsx";
import { useOnClock } from "../../../widgets/common/use_now.ts";

const dayMs = 86_400_000;

type WarPhase = "upcoming" | "running" | "over";

export function warPhase(ranked: RankedWar | null, now: number): WarPhase {
  const start = (ranked?.war?.start ?? 0) * 1000;
  if (!ranked?.war || now === start) return "over";
  if (now < start) return "upcoming";
  return ranked.war.end ? "over" : "running";
}

/** "1d 03h 04m 05s", or with all hours in one figure "27h 04m 05s". What is zero at the front is left out. */
export function countdown(ms: number, totalHours: boolean): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const hours = Math.floor(seconds / 3600);
  const days = totalHours ? 0 : Math.floor(hours / 24);
  const parts = [`${two(Math.floor(seconds / 60) % 60)}m`, `${two(seconds % 60)}s`];
  if (hours > 0) parts.unshift(`${two(hours - days * 24)}h`);
  if (days > 0) parts.unshift(`${days}d`);
  return parts.join(" ");
}

interface Props {
  war: RankedWar;
  phase: WarPhase;
  /** Of the player's faction. */
  name: string;
  tag: string;
}

/** The ranked war at a glance: a countdown before it, the score while it runs. */
export function RankedWarMini({ war, phase, name, tag }: Props) {
  if (phase === "over") return null;
  return phase === "upcoming" ? <Upcoming start={(war.war?.start ?? 0) * 1000} /> : <Score {...{ war, name, tag }} />;
}

const Upcoming = observer(({ start }: { start: number }) => {
  const { rankedWarsInProfileShowTotalHours } = the("SettingsProvider");
  const isNear = useOnClock((now) => start - now < dayMs);
  return (
    <span className={`p-mini ${isNear ? "near" : ""}`}>
      <Icon path={mdiSwordCross} color="#F57C00" label="Ranked war" />
      <span>
        <span className="p-count">
          <TickingText read={(now) => countdown(start - now, rankedWarsInProfileShowTotalHours)} />
        </span>
        <small>{playerTime(start).formatHourAndDayMonth}</small>
      </span>
    </span>
  );
});

function Score({ war, name, tag }: Omit<Props, "phase">) {
  const factions = [...(war.factions?.values() ?? [])];
  const plain = HtmlParser.fix(name);
  const own = factions.find((faction) => HtmlParser.fix(faction.name ?? "") === plain) ?? factions[0];
  const enemy = factions.findLast((faction) => faction !== own) ?? WarFaction.empty();
  const [ours, theirs] = [own?.score ?? 0, enemy.score ?? 0];
  const target = war.war?.target ?? 0;
  const lead = Math.abs(ours - theirs);
  const tone = (mine: number, other: number) => (mine < other ? "k-red" : "k-green");
  return (
    <span className="p-mini">
      <Icon path={mdiSwordCross} color="#F57C00" label="Ranked war" />
      <span>
        <span className="p-score">
          <span>
            {tag && <small>{HtmlParser.fix(tag)}</small>}
            <b className={tone(ours, theirs)}>{ours}</b>
          </span>
          vs
          <b className={tone(theirs, ours)}>{theirs}</b>
        </span>
        <FillBar className="p-lead" part={target > 0 ? lead / target : 0} color="#2E7D32" label="Lead">
          {lead}/{target}
        </FillBar>
      </span>
    </span>
  );
}
