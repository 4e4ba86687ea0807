import { int, type Kind, maybe, type RecordOf, record, text } from "../../models/record.ts";
import type { SpiesSource } from "../../models/spies_source.ts";
import { isPlayerId } from "../../utils/player_id.ts";

export const battleStats = ["strength", "speed", "defense", "dexterity"] as const;
export type BattleStat = (typeof battleStats)[number];

export interface SpiedValue {
  /** -1: nobody saw it. */
  value: number;
  /** Seconds since the epoch; null: the source didn't say. */
  at: number | null;
}

/** A player's battle stats as somebody saw them, whichever site told it. */
export interface Spy extends Readonly<Record<BattleStat | "total", SpiedValue>> {
  source: SpiesSource;
  /** Empty: only the name is known. */
  playerId: string;
  /** Empty: only the id is known. */
  playerName: string;
  factionName: string;
  /** Of the spy as a whole, in seconds; null: unknown. */
  updated: number | null;
}

const spied = (value: number | null, at: number | null): SpiedValue => ({ value: value ?? -1, at });
/** Some spies bear this in place of a name. */
const nameOf = (name: string | null) => (name === null || name === "Player" ? "" : name);
const idOf = (id: string | null) => (id !== null && isPlayerId(id) ? id : "");

/** One spy as the Ovik site tells it, and as it is stored. */
export const OvikSpyModel = record({
  strength: maybe(int),
  speed: maybe(int),
  defense: maybe(int),
  dexterity: maybe(int),
  total: maybe(int),
  strength_timestamp: maybe(int),
  speed_timestamp: maybe(int),
  defense_timestamp: maybe(int),
  dexterity_timestamp: maybe(int),
  total_timestamp: maybe(int),
  update: maybe(int),
  target_name: maybe(text),
  target_id: maybe(text),
  target_faction_name: maybe(text),
  target_faction_id: maybe(int),
});
export type OvikSpyModel = RecordOf<typeof OvikSpyModel>;

export const spyOfOvik = (model: OvikSpyModel): Spy => ({
  source: "ovik",
  playerId: idOf(model.targetId),
  playerName: nameOf(model.targetName),
  factionName: model.targetFactionName ?? "",
  strength: spied(model.strength, model.strengthTimestamp),
  speed: spied(model.speed, model.speedTimestamp),
  defense: spied(model.defense, model.defenseTimestamp),
  dexterity: spied(model.dexterity, model.dexterityTimestamp),
  total: spied(model.total, model.totalTimestamp),
  updated: model.update,
});

/** The Zendra Stats site sends 0 for what nobody saw. */
const seen: Kind<number> = { ...int, read: (value) => (value === 0 ? -1 : int.read(value)) };

/** One spy as the Zendra Stats site tells it, and as it is stored: all of it was seen at one time. */
export const SpyElement = record({
  strength: maybe(seen),
  speed: maybe(seen),
  defense: maybe(seen),
  dexterity: maybe(seen),
  total: maybe(seen),
  timestamp: maybe(int),
  player_name: maybe(text),
  player_id: maybe(text),
  player_level: maybe(int),
  player_faction: maybe(text),
});
export type SpyElement = RecordOf<typeof SpyElement>;

export const spyOfZendraStats = (model: SpyElement): Spy => ({
  source: "zendraStats",
  playerId: idOf(model.playerId),
  playerName: nameOf(model.playerName),
  factionName: model.playerFaction ?? "",
  strength: spied(model.strength, model.timestamp),
  speed: spied(model.speed, model.timestamp),
  defense: spied(model.defense, model.timestamp),
  dexterity: spied(model.dexterity, model.timestamp),
  total: spied(model.total, model.timestamp),
  updated: model.timestamp,
});
