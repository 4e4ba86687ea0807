import { find } from "../../config/registry.ts";
import type { Member } from "../../models/faction/faction_model.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import type { FFScouterCacheEntry } from "../ffscouter/ffscouter_cache_controller.ts";
import type { SettingsProvider } from "../settings_provider.ts";
import { statsOld } from "../spies/spies_controller.ts";
import type { SpiedValue, Spy } from "../spies/spy.ts";
import type { MemberData } from "./member_data.ts";

type ShareSettings = Pick<
  SettingsProvider,
  | "statsShareShowOnlyTotals"
  | "statsShareShowEstimatesIfNoSpyAvailable"
  | "statsShareIncludeTargetsWithNoStatsAvailable"
  | "statsShareIncludeFFScouterFairFight"
>;

const battleStatsWithTitles = [
  ["Strength", "strength"],
  ["Speed", "speed"],
  ["Defense", "defense"],
  ["Dexterity", "dexterity"],
] as const;

/** The data about a member that the user shares. */
export interface SharedMember {
  member: Member;
  name: string;
  factionName: string;
  spy: Spy | undefined;
  /** Estimated battle stats, e.g. "2M - 25M"; empty if there is none or the user doesn't share estimates. */
  estimate: string;
  ffScouterEntry: FFScouterCacheEntry | undefined;
}

function toSharedMember({ member, spy }: MemberData, choices: ShareSettings): SharedMember {
  const hasSpiedStats =
    spy && (spy.total.value !== -1 || battleStatsWithTitles.some(([, stat]) => spy[stat].value !== -1));
  return {
    member,
    name: member.name ?? "",
    factionName: HtmlParser.fix(member.factionName),
    spy: hasSpiedStats ? spy : undefined,
    estimate: choices.statsShareShowEstimatesIfNoSpyAvailable ? member.statsEstimated : "",
    ffScouterEntry: find("FFScouterCacheController")?.get(member.memberId),
  };
}
const hasStats = ({ spy, estimate, ffScouterEntry }: SharedMember) =>
  spy !== undefined || estimate !== "" || ffScouterEntry !== undefined;

const formatStat = (value: number) => (value === -1 ? "?" : formatBigNumbers(value));
const formatAgeSuffix = (seenAt: number | null) => (seenAt === null ? "" : ` (${statsOld(seenAt)})`);
/** Returns when the spy saw a value, in epoch seconds. Returns null if the value is unknown, even if it has a time. */
const getStatSeenAt = ({ value, seenAt: at }: SpiedValue) => (value === -1 ? null : at);
const formatFairFight = ({ ffScouterEntry }: SharedMember) => ffScouterEntry?.fairFight?.toFixed(2) ?? "";

/**
 * Returns how likely it is that the member trains in the Sports Science Lab (SSL): "none", "low", "medium" or "high".
 * The lab is closed to players who have taken many drugs.
 */
function describeSportsLabTrainingProbability({ memberXanax, memberEcstasy, memberLsd }: Member): string {
  if (memberXanax + memberEcstasy > 150) return "none";
  return memberLsd < 50 ? "low" : memberLsd < 100 ? "medium" : "high";
}

function formatMemberLines(sharedMember: SharedMember, choices: ShareSettings): string[] {
  const { member, name, factionName, spy, estimate, ffScouterEntry } = sharedMember;
  const onlyTotals = choices.statsShareShowOnlyTotals;
  const lines = [`${name} [${member.memberId}] - ${factionName}`];
  if (!hasStats(sharedMember)) return [...lines, "Unknown stats!"];
  if (spy) {
    if (!onlyTotals) {
      lines.push("* Spied stats *");
      for (const [title, stat] of battleStatsWithTitles)
        lines.push(`${title}: ${formatStat(spy[stat].value)}${formatAgeSuffix(getStatSeenAt(spy[stat]))}`);
    }
    lines.push(`Total: ${formatStat(spy.total.value)}${formatAgeSuffix(spy.updatedAt)}`);
  } else if (estimate && onlyTotals) {
    lines.push(`Estimated stats: ${estimate}`);
  } else if (estimate) {
    lines.push(
      `* Estimated stats: ${estimate} *`,
      `Xanax taken: ${member.memberXanax}`,
      `Refills: ${member.memberRefill}`,
      `Enhancers used: ${member.memberEnhancement}`,
      `Energy drinks (Cans): ${member.memberCans}`,
      `SSL probability: ${describeSportsLabTrainingProbability(member)}`,
    );
  }
  if (ffScouterEntry) {
    lines.push(
      `FFScouter battle score: ~${ffScouterEntry.displayText}${formatAgeSuffix(ffScouterEntry.storedEstimate.lastUpdatedByFfscouter || null)}`,
    );
    if (choices.statsShareIncludeFFScouterFairFight && formatFairFight(sharedMember))
      lines.push(`FFScouter fair fight: ${formatFairFight(sharedMember)}`);
  }
  return lines;
}

/** Returns the members to share. Members without any stats are included only if the user has chosen that. */
export const getSharedMembers = (members: readonly MemberData[], choices: ShareSettings): SharedMember[] =>
  members
    .map((member) => toSharedMember(member, choices))
    .filter((member) => choices.statsShareIncludeTargetsWithNoStatsAvailable || hasStats(member));

/** Returns the shared text, with one paragraph for each member. */
export const formatMembersAsText = (members: readonly SharedMember[], choices: ShareSettings): string =>
  members.map((member) => `${formatMemberLines(member, choices).join("\n")}\n\n`).join("");

type StatsColumn = readonly [title: string, value: (member: SharedMember) => string];

const formatAge = (seenAt: number | null | undefined) => (seenAt ? statsOld(seenAt) : "");
const singleStatColumns = battleStatsWithTitles.flatMap(([title, stat]): StatsColumn[] => [
  [title, ({ spy }) => (spy && spy[stat].value !== -1 ? formatBigNumbers(spy[stat].value) : "")],
  [`${title} Updated`, ({ spy }) => (spy ? formatAge(getStatSeenAt(spy[stat])) : "")],
]);
/** Creates a column about the items that members have used. It stays empty for members without an estimate. */
const createUsedItemColumn = (title: string, value: (member: Member) => string | number): StatsColumn => [
  title,
  ({ member, estimate }) => (estimate ? String(value(member)) : ""),
];

const leadingColumns: StatsColumn[] = [
  ["Name", ({ name }) => name],
  ["ID", ({ member }) => String(member.memberId)],
  ["Faction Name", ({ factionName }) => factionName],
  [
    "Type of Stats",
    ({ spy, estimate, ffScouterEntry }) =>
      spy ? "Spied" : estimate ? "Estimated" : ffScouterEntry ? "FFScouter" : "Unknown",
  ],
];
const totalStatsColumns: StatsColumn[] = [
  [
    "Total",
    ({ spy, estimate, ffScouterEntry }) =>
      spy ? formatStat(spy.total.value) : estimate || (ffScouterEntry ? "" : "?"),
  ],
  ["Total Updated", ({ spy }) => formatAge(spy?.updatedAt)],
];
const usedItemsColumns: StatsColumn[] = [
  createUsedItemColumn("Xanax", ({ memberXanax }) => memberXanax),
  createUsedItemColumn("Refills", ({ memberRefill }) => memberRefill),
  createUsedItemColumn("Enhancers", ({ memberEnhancement }) => memberEnhancement),
  createUsedItemColumn("Energy Drinks", ({ memberCans }) => memberCans),
  createUsedItemColumn("SSL Probability", describeSportsLabTrainingProbability),
];
const battleScoreColumns: StatsColumn[] = [
  ["FFScouter Battle Score", ({ ffScouterEntry }) => (ffScouterEntry ? `~${ffScouterEntry.displayText}` : "")],
  ["FFScouter Updated", ({ ffScouterEntry }) => formatAge(ffScouterEntry?.storedEstimate.lastUpdatedByFfscouter)],
];

/** Returns the shared table: a row of titles, then one row for each member. */
export function formatMembersAsTableRows(members: readonly SharedMember[], choices: ShareSettings): string[][] {
  const columns = [
    ...leadingColumns,
    ...(choices.statsShareShowOnlyTotals
      ? totalStatsColumns
      : [...singleStatColumns, ...totalStatsColumns, ...usedItemsColumns]),
    ...battleScoreColumns,
    ...(choices.statsShareIncludeFFScouterFairFight ? [["FFScouter Fair Fight", formatFairFight] as StatsColumn] : []),
  ];
  return [columns.map(([title]) => title), ...members.map((member) => columns.map(([, value]) => value(member)))];
}
