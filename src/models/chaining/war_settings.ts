import { bool, int, type Kind, listOf, maybe, or, type RecordOf, real, record, text } from "../record.ts";
import { Range } from "./range.ts";

/** The orders of the war roster, in the places that they are stored under. */
export const warSortTypes = [
  "levelDes",
  "levelAsc",
  "respectDes",
  "respectAsc",
  "nameDes",
  "nameAsc",
  "colorAsc",
  "colorDes",
  "statsDes",
  "statsAsc",
  "onlineDes",
  "onlineAsc",
  "lifeDes",
  "lifeAsc",
  "hospitalDes",
  "hospitalAsc",
  "notesDes",
  "notesAsc",
  "bounty",
  "travelDistanceAsc",
  "travelDistanceDesc",
  "smartScore",
] as const;
export type WarSortType = (typeof warSortTypes)[number];

const SortPlace: Kind<WarSortType> = {
  kind: "the place of a sort",
  read: (value) => warSortTypes[int.read(value) ?? -1],
  write: (sort) => warSortTypes.indexOf(sort),
};

const weight = or(real, 0);
const range = maybe(Range);

/** How the war roster is ordered, scored and filtered, beyond the switches above it. */
export const WarSettings = record({
  okayTargetsAtTop: or(bool, false),
  /** How those stand among themselves who aren't in hospital. */
  secondarySortForOkay: or(SortPlace, "levelDes"),
  // From -1, the low ones first, to 1; 0 leaves it out of the score.
  weightHospitalTime: weight,
  weightLife: weight,
  weightStats: weight,
  weightFairFight: weight,
  weightLevel: weight,
  weightStrength: weight,
  weightDefense: weight,
  weightSpeed: weight,
  weightDexterity: weight,
  weightEstimatedStats: weight,
  filtersEnabled: or(bool, false),
  levelRange: range,
  respectRange: range,
  lifeRange: range,
  statsRange: range,
  /** Places among the bands of the estimate, 0 to 6. */
  estimatedStatsRange: range,
  strengthRange: range,
  defenseRange: range,
  speedRange: range,
  dexterityRange: range,
  /** Minutes left; 0 for everybody else. */
  hospitalTimeRange: range,
  lastActionRange: range,
  fairFightRange: range,
  /** "WarSortType.levelDes" */
  favoriteSorts: or(listOf(text), (): string[] => []),
  lastSettingsTabIndex: or(int, 0),
});
export type WarSettings = Readonly<RecordOf<typeof WarSettings>>;
export type WarWeight = Extract<keyof WarSettings, `weight${string}`>;
export type WarRange = Extract<keyof WarSettings, `${string}Range`>;

export const warWeights = Object.keys(WarSettings.fields).filter((name) => name.startsWith("weight")) as WarWeight[];
