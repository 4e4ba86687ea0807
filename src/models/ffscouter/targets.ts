import type { JsonObject } from "../../utils/exact_json.ts";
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

/** A player whom FFScouter suggests as a target. Immutable: changes create a new record. */
export const FFScouterTarget = record({
  player_id: nullable(int),
  name: nullable(text),
  level: nullable(int),
  fair_fight: nullable(real),
  bss_public: nullable(int),
  bss_public_timestamp: nullable(int),
  bs_estimate: nullable(int),
  bs_estimate_human: nullable(text),
  last_action: nullable(int),
  /**
   * The game's data about the player, in this field and all that follow. FFScouter read them at `status_last_updated`.
   * All times are epoch seconds.
   */
  status_state: nullable(text),
  status_color: nullable(text),
  status_description: nullable(text),
  status_until: nullable(int),
  last_action_status: nullable(text),
  faction_name: nullable(text),
  faction_id: nullable(int),
  company_id: nullable(int),
  company_name: nullable(text),
  status_last_updated: nullable(int),
});
export type FFScouterTarget = Readonly<RecordOf<typeof FFScouterTarget>>;
export const ffScouterTargetListType = listOf(FFScouterTarget);

const TargetsResponse = record({ targets: nullable(ffScouterTargetListType) });
export const ffScouterTargetsFromJson = (reply: JsonObject): FFScouterTarget[] | null =>
  TargetsResponse.fromJson(reply).targets;

/** FFScouter's predefined searches: for targets who give the most respect, or who match the user's level. */
export type TargetSearchPresetName = "respect" | "level";
const targetSearchPresetNameType: ValueType<TargetSearchPresetName> = {
  typeName: "a preset",
  readValueOrUndefined: (value) => (value === "respect" || value === "level" ? value : undefined),
  writeValue: (value) => value,
};

/** The user's criteria for FFScouter's search for targets. */
export const FFScouterFilters = record({
  /** If set, replaces all criteria below except `limit`. */
  preset: nullable(targetSearchPresetNameType),
  minLevel: withDefault(int, 1),
  maxLevel: withDefault(int, 100),
  minFf: withDefault(real, 1),
  maxFf: withDefault(real, 3),
  limit: withDefault(int, 25),
  inactiveOnly: withDefault(bool, true),
  factionless: withDefault(bool, false),
});
export type FFScouterFilters = Readonly<RecordOf<typeof FFScouterFilters>>;
