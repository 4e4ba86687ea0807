import { int, nullable, type RecordOf, record, text, type ValueType } from "../../models/record.ts";
import type { SpiesSource } from "../../models/spies_source.ts";
import { isPlayerId } from "../../utils/player_id.ts";

export const battleStatNames = ["strength", "speed", "defense", "dexterity"] as const;
export type BattleStatName = (typeof battleStatNames)[number];

/** One spied battle stat of a player, or their total. */
export interface SpiedValue {
  /** The spied value, or -1 if it is unknown. */
  value: number;
  /** When the value was seen, in epoch seconds, or null if unknown. */
  seenAt: number | null;
}

/** A player's spied battle stats, in the same form for both sites. */
export interface Spy extends Readonly<Record<BattleStatName | "total", SpiedValue>> {
  source: SpiesSource;
  /** Id of the spied player; empty if only the name is known. */
  playerId: string;
  /** Name of the spied player; empty if only the id is known. */
  playerName: string;
  factionName: string;
  /** When the spy as a whole was updated, in epoch seconds, or null if unknown. */
  updatedAt: number | null;
}

const createSpiedValue = (value: number | null, at: number | null): SpiedValue => ({ value: value ?? -1, seenAt: at });
/** Returns a player's name; empty for the placeholder "Player", which some spies have instead of a name. */
const getPlayerNameOrEmptyText = (name: string | null) => (name === null || name === "Player" ? "" : name);
/** Returns a player's id; empty if it is missing or invalid. */
const getPlayerIdOrEmptyText = (id: string | null) => (id !== null && isPlayerId(id) ? id : "");

/** A spy in the format of the Ovik site, in which it is also stored. */
export const OvikSpyModel = record({
  strength: nullable(int),
  speed: nullable(int),
  defense: nullable(int),
  dexterity: nullable(int),
  total: nullable(int),
  strength_timestamp: nullable(int),
  speed_timestamp: nullable(int),
  defense_timestamp: nullable(int),
  dexterity_timestamp: nullable(int),
  total_timestamp: nullable(int),
  update: nullable(int),
  target_name: nullable(text),
  target_id: nullable(text),
  target_faction_name: nullable(text),
  target_faction_id: nullable(int),
});
export type OvikSpyModel = RecordOf<typeof OvikSpyModel>;

export const fromOvikSpy = (model: OvikSpyModel): Spy => ({
  source: "ovik",
  playerId: getPlayerIdOrEmptyText(model.targetId),
  playerName: getPlayerNameOrEmptyText(model.targetName),
  factionName: model.targetFactionName ?? "",
  strength: createSpiedValue(model.strength, model.strengthTimestamp),
  speed: createSpiedValue(model.speed, model.speedTimestamp),
  defense: createSpiedValue(model.defense, model.defenseTimestamp),
  dexterity: createSpiedValue(model.dexterity, model.dexterityTimestamp),
  total: createSpiedValue(model.total, model.totalTimestamp),
  updatedAt: model.update,
});

/** Reads 0 as -1, because the Zendra Stats site sends 0 for unknown values. */
const zeroToMinusOneIntType: ValueType<number> = {
  ...int,
  readValueOrUndefined: (value) => (value === 0 ? -1 : int.readValueOrUndefined(value)),
};

/** A spy in the format of the Zendra Stats site, in which it is also stored. All values were seen at the same time. */
export const SpyElement = record({
  strength: nullable(zeroToMinusOneIntType),
  speed: nullable(zeroToMinusOneIntType),
  defense: nullable(zeroToMinusOneIntType),
  dexterity: nullable(zeroToMinusOneIntType),
  total: nullable(zeroToMinusOneIntType),
  timestamp: nullable(int),
  player_name: nullable(text),
  player_id: nullable(text),
  player_level: nullable(int),
  player_faction: nullable(text),
});
export type SpyElement = RecordOf<typeof SpyElement>;

export const fromZendraStatsSpy = (model: SpyElement): Spy => ({
  source: "zendraStats",
  playerId: getPlayerIdOrEmptyText(model.playerId),
  playerName: getPlayerNameOrEmptyText(model.playerName),
  factionName: model.playerFaction ?? "",
  strength: createSpiedValue(model.strength, model.timestamp),
  speed: createSpiedValue(model.speed, model.timestamp),
  defense: createSpiedValue(model.defense, model.timestamp),
  dexterity: createSpiedValue(model.dexterity, model.timestamp),
  total: createSpiedValue(model.total, model.timestamp),
  updatedAt: model.timestamp,
});
