/*
 * Picks the one ranked war that matters to the user and turns it into widget values. Each war of
 * the reply is first reduced to a `UserWar`, seen from the user's side, and wars without the
 * user's faction drop out. The chosen war's end and start then decide between three sets of
 * values: upcoming, active or finished. Times in the reply are in seconds, while the clock and the
 * durations here are in milliseconds.
 */
import type { RankedWar, RankedWarsModel, WarFaction } from "../../src/models/chaining/ranked_wars_model.ts";
import type { TimeZoneSetting } from "../../src/models/clock_settings.ts";
import type { OwnProfileBasic } from "../../src/models/profile/own_profile_basic.ts";
import type { WidgetValues } from "../../src/platform/home_widgets.ts";
import { formatClockTime, getTimeParts } from "../../src/services/time_formatter.ts";
import { clock } from "../../src/utils/clock.ts";
import { msToClampedDate } from "../../src/utils/days.ts";
import { HtmlParser } from "../../src/utils/html_parser.ts";
import { padToTwoDigits } from "../../src/utils/numbers.ts";

const dayMs = 86_400_000;
/** How long a finished war is shown. */
const finishedWarShownMs = 2 * dayMs;

/** Formats a date: "Mar 5, 14:00". */
function formatDateAndTime(seconds: number, timeZone: TimeZoneSetting): string {
  const timeParts = getTimeParts(msToClampedDate(seconds * 1000), timeZone);
  return `${timeParts.month} ${timeParts.day}, ${formatClockTime(timeParts, "h24")}`;
}

function describeTimeUntilWarStart(ms: number): string {
  // Full hours, rounded down: 30.5 hours give 30, which reads "in 1d 06h". The check for 15
  // minutes must come before the one for an hour, which would cover it.
  const hours = Math.floor(ms / 3_600_000);
  if (ms < 15 * 60_000) return "about to start!";
  if (hours < 1) return "in less than 1h!";
  return hours < 24 ? `in ${padToTwoDigits(hours)}h` : `in ${Math.floor(hours / 24)}d ${padToTwoDigits(hours % 24)}h`;
}

interface UserWar {
  startSeconds: number;
  /**
   * 0 as long as the war hasn't ended.
   */
  endSeconds: number;
  targetScore: number;
  userFaction: WarFaction;
  enemyFaction: WarFaction;
}

/**
 * Takes the enemy's place if the reply lists no other faction. Its nulls end up as an empty name
 * and a score of 0.
 */
const unknownFaction: WarFaction = { name: null, score: null, chain: null };

/** Returns null if the user's faction isn't in this war. */
function toUserWarOrNull({ factions, war }: RankedWar, userFactionId: string): UserWar | null {
  // An end of 0 is valid, so only null is refused. This runs before the search for the user's
  // faction, so incomplete data in anyone's war makes the whole call fail.
  if (!factions || war?.start == null || war.end === null) throw new Error("A ranked war has no factions or times");
  const userFaction = factions.get(userFactionId);
  // The entries are keyed by faction id. The last one with a different id is taken as the enemy.
  const enemyFaction = [...factions].findLast(([id]) => id !== userFactionId)?.[1] ?? unknownFaction;
  return userFaction
    ? { startSeconds: war.start, endSeconds: war.end, targetScore: war.target ?? 0, userFaction, enemyFaction }
    : null;
}

const decodeFactionName = ({ name }: WarFaction) => HtmlParser.fix(name ?? "");

function getWinnerName({ userFaction, enemyFaction }: UserWar): string {
  // With a score missing, no winner is named. If the scores are equal, the enemy's name is
  // returned.
  if (userFaction.score === null || enemyFaction.score === null) return "";
  return decodeFactionName(userFaction.score > enemyFaction.score ? userFaction : enemyFaction);
}

/**
 * Returns the values of the ranked-war widget: an upcoming war, the current one, or the result of one that ended
 * recently.
 */
export function getRankedWarValues(
  { rankedwars }: RankedWarsModel,
  { faction }: OwnProfileBasic,
  timeZone: TimeZoneSetting,
): WidgetValues {
  // A missing list is an error, but an empty one is a normal reply that leads to `noWarValues`.
  if (!rankedwars) throw new Error("The reply has no ranked wars");
  // Read once, so that the choice of the war and its countdown refer to the same moment.
  const now = clock.now();
  const userFactionId = faction?.factionId ? String(faction.factionId) : "";
  const userWars = [...rankedwars.values()].flatMap((war) => toUserWarOrNull(war, userFactionId) ?? []);
  // A war that is ahead or under way always beats a finished one. Failing that, the first one that
  // ended less than 48 hours ago is taken: 47 hours still counts, 72 doesn't.
  const war =
    userWars.find(({ endSeconds }) => endSeconds === 0) ??
    userWars.find(({ endSeconds }) => now - endSeconds * 1000 < finishedWarShownMs);
  if (!war) return noWarValues;
  const { userFaction, enemyFaction, startSeconds, endSeconds, targetScore } = war;
  const factionValues = {
    rw_widget_visibility: true,
    rw_player_faction_tag: HtmlParser.fix(faction?.factionTag ?? ""),
    rw_enemy_faction_name: decodeFactionName(enemyFaction),
  };
  const msUntilStart = startSeconds * 1000 - now;
  // At the exact start the difference is 0, and the war already counts as active.
  if (endSeconds === 0 && msUntilStart > 0) {
    return {
      ...factionValues,
      rw_state: "upcoming",
      rw_countdown_string: describeTimeUntilWarStart(msUntilStart),
      rw_date_string: formatDateAndTime(startSeconds, timeZone),
      rw_upcoming_soon: msUntilStart < dayMs,
      rw_player_chain: 0,
    };
  }
  const scoreValues = {
    rw_player_score: userFaction.score ?? 0,
    rw_enemy_score: enemyFaction.score ?? 0,
    rw_target_score: targetScore,
  };
  if (endSeconds === 0)
    return { ...factionValues, ...scoreValues, rw_state: "active", rw_player_chain: userFaction.chain ?? 0 };
  return {
    ...factionValues,
    ...scoreValues,
    rw_state: "finished",
    rw_winner: getWinnerName(war),
    rw_end_date_string: formatDateAndTime(endSeconds, timeZone),
  };
}

/**
 * Hides the widget and resets the chain, so that no count from an earlier war remains.
 */
export const noWarValues: WidgetValues = { rw_widget_visibility: false, rw_player_chain: 0 };
