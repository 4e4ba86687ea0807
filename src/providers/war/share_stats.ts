import { find } from "../../config/registry.ts";
import type { Member } from "../../models/faction/faction_model.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import type { FFScouterCacheEntry } from "../ffscouter/ffscouter_cache_controller.ts";
import type { SettingsProvider } from "../settings_provider.ts";
import { statsOld } from "../spies/spies_controller.ts";
import type { SpiedValue, Spy } from "../spies/spy.ts";
import type { Scouted } from "./scouted.ts";

type Choices = Pick<
  SettingsProvider,
  | "statsShareShowOnlyTotals"
  | "statsShareShowEstimatesIfNoSpyAvailable"
  | "statsShareIncludeTargetsWithNoStatsAvailable"
  | "statsShareIncludeFFScouterFairFight"
>;

const stats = [
  ["Strength", "strength"],
  ["Speed", "speed"],
  ["Defense", "defense"],
  ["Dexterity", "dexterity"],
] as const;

/** The data about a member that the user shares. */
export interface Told {
  member: Member;
  name: string;
  factionName: string;
  spy: Spy | undefined;
  /** Estimated battle stats, e.g. "2M - 25M"; empty if there is none or the user doesn't share estimates. */
  estimate: string;
  score: FFScouterCacheEntry | undefined;
}

function tell({ member, spy }: Scouted, choices: Choices): Told {
  const isSeen = spy && (spy.total.value !== -1 || stats.some(([, stat]) => spy[stat].value !== -1));
  return {
    member,
    name: member.name ?? "",
    factionName: HtmlParser.fix(member.factionName),
    spy: isSeen ? spy : undefined,
    estimate: choices.statsShareShowEstimatesIfNoSpyAvailable ? member.statsEstimated : "",
    score: find("FFScouterCacheController")?.get(member.memberId),
  };
}
const isKnown = ({ spy, estimate, score }: Told) => spy !== undefined || estimate !== "" || score !== undefined;

const figure = (value: number) => (value === -1 ? "?" : formatBigNumbers(value));
const aged = (at: number | null) => (at === null ? "" : ` (${statsOld(at)})`);
/** Returns when a value was seen. Returns null for unknown values, which one of the sites also gives a time. */
const seenAt = ({ value, seenAt: at }: SpiedValue) => (value === -1 ? null : at);
const fairFight = ({ score }: Told) => score?.fairFight?.toFixed(2) ?? "";

/** Returns how likely the member trains in the gym that is closed to players who take many drugs. */
function gymProbability({ memberXanax, memberEcstasy, memberLsd }: Member): string {
  if (memberXanax + memberEcstasy > 150) return "none";
  return memberLsd < 50 ? "low" : memberLsd < 100 ? "medium" : "high";
}

function linesOf(told: Told, choices: Choices): string[] {
  const { member, name, factionName, spy, estimate, score } = told;
  const onlyTotals = choices.statsShareShowOnlyTotals;
  const lines = [`${name} [${member.memberId}] - ${factionName}`];
  if (!isKnown(told)) return [...lines, "Unknown stats!"];
  if (spy) {
    if (!onlyTotals) {
      lines.push("* Spied stats *");
      for (const [title, stat] of stats) lines.push(`${title}: ${figure(spy[stat].value)}${aged(seenAt(spy[stat]))}`);
    }
    lines.push(`Total: ${figure(spy.total.value)}${aged(spy.updatedAt)}`);
  } else if (estimate && onlyTotals) {
    lines.push(`Estimated stats: ${estimate}`);
  } else if (estimate) {
    lines.push(
      `* Estimated stats: ${estimate} *`,
      `Xanax taken: ${member.memberXanax}`,
      `Refills: ${member.memberRefill}`,
      `Enhancers used: ${member.memberEnhancement}`,
      `Energy drinks (Cans): ${member.memberCans}`,
      `SSL probability: ${gymProbability(member)}`,
    );
  }
  if (score) {
    lines.push(`FFScouter battle score: ~${score.displayText}${aged(score.stored.lastUpdatedByFfscouter || null)}`);
    if (choices.statsShareIncludeFFScouterFairFight && fairFight(told))
      lines.push(`FFScouter fair fight: ${fairFight(told)}`);
  }
  return lines;
}

/** Returns the members to share. Members without any stats are included only if the user has chosen that. */
export const toTell = (members: readonly Scouted[], choices: Choices): Told[] =>
  members
    .map((one) => tell(one, choices))
    .filter((told) => choices.statsShareIncludeTargetsWithNoStatsAvailable || isKnown(told));

/** Returns the shared text, with one paragraph for each member. */
export const statsText = (members: readonly Told[], choices: Choices): string =>
  members.map((told) => `${linesOf(told, choices).join("\n")}\n\n`).join("");

type Column = readonly [title: string, value: (told: Told) => string];

const age = (at: number | null | undefined) => (at ? statsOld(at) : "");
const single = stats.flatMap(([title, stat]): Column[] => [
  [title, ({ spy }) => (spy && spy[stat].value !== -1 ? formatBigNumbers(spy[stat].value) : "")],
  [`${title} Updated`, ({ spy }) => (spy ? age(seenAt(spy[stat])) : "")],
]);
/** Creates a column that is filled only for members with an estimate. */
const counted = (title: string, value: (member: Member) => string | number): Column => [
  title,
  ({ member, estimate }) => (estimate ? String(value(member)) : ""),
];

const who: Column[] = [
  ["Name", ({ name }) => name],
  ["ID", ({ member }) => String(member.memberId)],
  ["Faction Name", ({ factionName }) => factionName],
  [
    "Type of Stats",
    ({ spy, estimate, score }) => (spy ? "Spied" : estimate ? "Estimated" : score ? "FFScouter" : "Unknown"),
  ],
];
const totals: Column[] = [
  ["Total", ({ spy, estimate, score }) => (spy ? figure(spy.total.value) : estimate || (score ? "" : "?"))],
  ["Total Updated", ({ spy }) => age(spy?.updatedAt)],
];
const uses: Column[] = [
  counted("Xanax", ({ memberXanax }) => memberXanax),
  counted("Refills", ({ memberRefill }) => memberRefill),
  counted("Enhancers", ({ memberEnhancement }) => memberEnhancement),
  counted("Energy Drinks", ({ memberCans }) => memberCans),
  counted("SSL Probability", gymProbability),
];
const scores: Column[] = [
  ["FFScouter Battle Score", ({ score }) => (score ? `~${score.displayText}` : "")],
  ["FFScouter Updated", ({ score }) => age(score?.stored.lastUpdatedByFfscouter)],
];

/** Returns the shared table: a row of titles, then one row for each member. */
export function statsTable(members: readonly Told[], choices: Choices): string[][] {
  const columns = [
    ...who,
    ...(choices.statsShareShowOnlyTotals ? totals : [...single, ...totals, ...uses]),
    ...scores,
    ...(choices.statsShareIncludeFFScouterFairFight ? [["FFScouter Fair Fight", fairFight] as Column] : []),
  ];
  return [columns.map(([title]) => title), ...members.map((told) => columns.map(([, value]) => value(told)))];
}
