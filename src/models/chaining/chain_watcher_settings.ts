import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { bool, or, type RecordOf, real, record } from "../record.ts";

/** When the chain watcher raises which alert: its bands in seconds of the chain's time-out. */
export const ChainWatcherSettings = record({
  green2Enabled: or(bool, true),
  green2Max: or(real, 150),
  green2Min: or(real, 120),
  orange1Enabled: or(bool, true),
  orange1Max: or(real, 120),
  orange1Min: or(real, 90),
  orange2Enabled: or(bool, true),
  orange2Max: or(real, 90),
  orange2Min: or(real, 60),
  red1Enabled: or(bool, true),
  red1Max: or(real, 60),
  red1Min: or(real, 30),
  red2Enabled: or(bool, true),
  red2Max: or(real, 30),
  red2Min: or(real, 0),
  panicEnabled: or(bool, true),
  panicValue: or(real, 40),
  apiFailureAlert: or(bool, true),
  apiFailurePanic: or(bool, true),
});
export type ChainWatcherSettings = RecordOf<typeof ChainWatcherSettings>;

export const chainWatcherModelFromJson = (json: string) => ChainWatcherSettings.fromJson(readJsonObject(json));
export const chainWatcherModelToJson = (settings: ChainWatcherSettings) =>
  writeJson(ChainWatcherSettings.toJson(settings));
