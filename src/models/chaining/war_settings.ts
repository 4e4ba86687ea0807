import {
  bool,
  int,
  listOf,
  nullable,
  type RecordOf,
  real,
  record,
  text,
  type ValueType,
  withDefault,
} from "../record.ts";
import { FilterRange } from "./range.ts";

/** The sort orders for the war page's list of faction members. Settings store an order's index. */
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

const sortOrderStoredAsIndexType: ValueType<WarSortType> = {
  typeName: "the index of a sort order",
  readValueOrUndefined: (value) => warSortTypes[int.readValueOrUndefined(value) ?? -1],
  writeValue: (sort) => warSortTypes.indexOf(sort),
};

const zeroByDefault = withDefault(real, 0);
const rangeOrNullField = nullable(FilterRange);

/** The user's settings for the war page's list of faction members: sorting, smart score and filters. */
export const WarSettings = record({
  /** Whether sorting by hospital time puts the members who aren't in hospital first. */
  okayTargetsAtTop: withDefault(bool, false),
  /** The order among the members who aren't in hospital, while the list is sorted by hospital time. */
  secondarySortForOkay: withDefault(sortOrderStoredAsIndexType, "levelDes"),
  // Weights for the smart score, from -1 (low values first) to 1 (high values first). 0 ignores the value.
  weightHospitalTime: zeroByDefault,
  weightLife: zeroByDefault,
  weightStats: zeroByDefault,
  weightFairFight: zeroByDefault,
  weightLevel: zeroByDefault,
  weightStrength: zeroByDefault,
  weightDefense: zeroByDefault,
  weightSpeed: zeroByDefault,
  weightDexterity: zeroByDefault,
  weightEstimatedStats: zeroByDefault,
  filtersEnabled: withDefault(bool, false),
  levelRange: rangeOrNullField,
  respectRange: rangeOrNullField,
  lifeRange: rangeOrNullField,
  statsRange: rangeOrNullField,
  /** Indexes in `estimatedStatsBandsAndValues`, the ranges in which the app estimates battle stats. */
  estimatedStatsRange: rangeOrNullField,
  strengthRange: rangeOrNullField,
  defenseRange: rangeOrNullField,
  speedRange: rangeOrNullField,
  dexterityRange: rangeOrNullField,
  /** Remaining minutes in hospital; 0 for members who aren't there. */
  hospitalTimeRange: rangeOrNullField,
  /** Stored, but has no effect. */
  lastActionRange: rangeOrNullField,
  fairFightRange: rangeOrNullField,
  /** The user's favourite sort orders, stored as names such as "WarSortType.levelDes". */
  favoriteSorts: withDefault(listOf(text), (): string[] => []),
  lastSettingsTabIndex: withDefault(int, 0),
});
export type WarSettings = Readonly<RecordOf<typeof WarSettings>>;
export type WarWeightKey = Extract<keyof WarSettings, `weight${string}`>;
export type WarRangeKey = Extract<keyof WarSettings, `${string}Range`>;

export const warWeightKeys = Object.keys(WarSettings.fields).filter((name) =>
  name.startsWith("weight"),
) as WarWeightKey[];
