import type { RankedWar, RankedWarsModel, WarFaction } from "../../src/models/chaining/ranked_wars_model.ts";
import type { TimeZoneSetting } from "../../src/models/clock_settings.ts";
import type { OwnProfileBasic } from "../../src/models/profile/own_profile_basic.ts";
import type { WidgetValues } from "../../src/platform/home_widgets.ts";
import { clockText, getTimeParts } from "../../src/services/time_formatter.ts";
import { clock } from "../../src/utils/clock.ts";
import { dateAt } from "../../src/utils/days.ts";
import { HtmlParser } from "../../src/utils/html_parser.ts";
import { twoDigits } from "../../src/utils/numbers.ts";

const dayMs = 86_400_000;
/** How long a finished war is shown. */
const finishedWarShownMs = 2 * dayMs;

/** Formats a date: "Mar 5, 14:00". */
function formatDate(seconds: number, zone: TimeZoneSetting): string {
  const parts = getTimeParts(dateAt(seconds * 1000), zone);
  return `${parts.month} ${parts.day}, ${clockText(parts, "h24")}`;
}

function describeCountdown(ms: number): string {
  const hours = Math.floor(ms / 3_600_000);
  if (ms < 15 * 60_000) return "about to start!";
  if (hours < 1) return "in less than 1h!";
  return hours < 24 ? `in ${twoDigits(hours)}h` : `in ${Math.floor(hours / 24)}d ${twoDigits(hours % 24)}h`;
}

interface UserWar {
  start: number;
  end: number;
  target: number;
  own: WarFaction;
  enemy: WarFaction;
}

const unknownFaction: WarFaction = { name: null, score: null, chain: null };

function parseUserWar({ factions, war }: RankedWar, userFactionId: string): UserWar | null {
  if (!factions || war?.start == null || war.end === null) throw new Error("A ranked war has no factions or times");
  const userFaction = factions.get(userFactionId);
  const enemy = [...factions].findLast(([id]) => id !== userFactionId)?.[1] ?? unknownFaction;
  return userFaction ? { start: war.start, end: war.end, target: war.target ?? 0, own: userFaction, enemy } : null;
}

const getFactionName = ({ name }: WarFaction) => HtmlParser.fix(name ?? "");

function getWinner({ own, enemy }: UserWar): string {
  if (own.score === null || enemy.score === null) return "";
  return getFactionName(own.score > enemy.score ? own : enemy);
}

/**
 * Returns the values of the ranked-war widget: an upcoming war, the current one, or the result of one that ended
 * recently.
 */
export function getRankedWarValues(
  { rankedwars }: RankedWarsModel,
  { faction }: OwnProfileBasic,
  zone: TimeZoneSetting,
): WidgetValues {
  if (!rankedwars) throw new Error("The reply has no ranked wars");
  const now = clock.now();
  const ownId = faction?.factionId ? String(faction.factionId) : "";
  const wars = [...rankedwars.values()].flatMap((war) => parseUserWar(war, ownId) ?? []);
  const war = wars.find(({ end }) => end === 0) ?? wars.find(({ end }) => now - end * 1000 < finishedWarShownMs);
  if (!war) return noWarValues;
  const { own, enemy, start, end, target } = war;
  const sides = {
    rw_widget_visibility: true,
    rw_player_faction_tag: HtmlParser.fix(faction?.factionTag ?? ""),
    rw_enemy_faction_name: getFactionName(enemy),
  };
  const startsIn = start * 1000 - now;
  if (end === 0 && startsIn > 0) {
    return {
      ...sides,
      rw_state: "upcoming",
      rw_countdown_string: describeCountdown(startsIn),
      rw_date_string: formatDate(start, zone),
      rw_upcoming_soon: startsIn < dayMs,
      rw_player_chain: 0,
    };
  }
  const scores = { rw_player_score: own.score ?? 0, rw_enemy_score: enemy.score ?? 0, rw_target_score: target };
  if (end === 0) return { ...sides, ...scores, rw_state: "active", rw_player_chain: own.chain ?? 0 };
  return {
    ...sides,
    ...scores,
    rw_state: "finished",
    rw_winner: getWinner(war),
    rw_end_date_string: formatDate(end, zone),
  };
}

export const noWarValues: WidgetValues = { rw_widget_visibility: false, rw_player_chain: 0 };
