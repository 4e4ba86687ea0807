import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { bool, type RecordOf, real, record, withDefault } from "../record.ts";

/**
 * The user's settings for the chain watcher, which warns before the faction's chain breaks. Each alert level applies
 * while the chain's remaining seconds are between its `Min` and `Max`.
 */
export const ChainWatcherSettings = record({
  green2Enabled: withDefault(bool, true),
  green2Max: withDefault(real, 150),
  green2Min: withDefault(real, 120),
  orange1Enabled: withDefault(bool, true),
  orange1Max: withDefault(real, 120),
  orange1Min: withDefault(real, 90),
  orange2Enabled: withDefault(bool, true),
  orange2Max: withDefault(real, 90),
  orange2Min: withDefault(real, 60),
  red1Enabled: withDefault(bool, true),
  red1Max: withDefault(real, 60),
  red1Min: withDefault(real, 30),
  red2Enabled: withDefault(bool, true),
  red2Max: withDefault(real, 30),
  red2Min: withDefault(real, 0),
  panicEnabled: withDefault(bool, true),
  /** Panic mode attacks when the chain has this many seconds left. */
  panicValue: withDefault(real, 40),
  /** Whether the alarm also goes off if the game doesn't respond. */
  apiFailureAlert: withDefault(bool, true),
  /** Whether panic mode also attacks if the game doesn't respond. */
  apiFailurePanic: withDefault(bool, true),
});
export type ChainWatcherSettings = RecordOf<typeof ChainWatcherSettings>;

export const chainWatcherModelFromJson = (json: string) => ChainWatcherSettings.fromJson(readJsonObject(json));
export const chainWatcherModelToJson = (settings: ChainWatcherSettings) =>
  writeJson(ChainWatcherSettings.toJson(settings));
