import type { JsonObject } from "../../utils/exact_json.ts";
import { bool, int, type Kind, listOf, maybe, or, type RecordOf, real, record, text } from "../record.ts";

/** Somebody whom the service suggests to attack. Never changed: a change is another record. */
export const FFScouterTarget = record({
  player_id: maybe(int),
  name: maybe(text),
  level: maybe(int),
  fair_fight: maybe(real),
  bss_public: maybe(int),
  bss_public_timestamp: maybe(int),
  bs_estimate: maybe(int),
  bs_estimate_human: maybe(text),
  last_action: maybe(int),
  /** From here on as the game tells it, as of the last field; all times in seconds since the epoch. */
  status_state: maybe(text),
  status_color: maybe(text),
  status_description: maybe(text),
  status_until: maybe(int),
  last_action_status: maybe(text),
  faction_name: maybe(text),
  faction_id: maybe(int),
  company_id: maybe(int),
  company_name: maybe(text),
  status_last_updated: maybe(int),
});
export type FFScouterTarget = Readonly<RecordOf<typeof FFScouterTarget>>;
export const ffScouterTargets = listOf(FFScouterTarget);

const Response = record({ targets: maybe(ffScouterTargets) });
export const ffScouterTargetsFromJson = (reply: JsonObject): FFScouterTarget[] | null =>
  Response.fromJson(reply).targets;

/** The service's own ways to choose. */
export type TargetPreset = "respect" | "level";
const preset: Kind<TargetPreset> = {
  kind: "a preset",
  read: (value) => (value === "respect" || value === "level" ? value : undefined),
  write: (value) => value,
};

/** Whom the player looks for. */
export const FFScouterFilters = record({
  /** Null: by what follows, except `limit`, which always counts. */
  preset: maybe(preset),
  minLevel: or(int, 1),
  maxLevel: or(int, 100),
  minFf: or(real, 1),
  maxFf: or(real, 3),
  limit: or(int, 25),
  inactiveOnly: or(bool, true),
  factionless: or(bool, false),
});
export type FFScouterFilters = Readonly<RecordOf<typeof FFScouterFilters>>;
