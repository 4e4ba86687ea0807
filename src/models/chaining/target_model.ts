import { readJsonObject } from "../../utils/exact_json.ts";
import { bool, int, nullable, type RecordOf, real, record, recordOrEmptyList, text, withDefault } from "../record.ts";
import { appAddedFields, savedProfileFields } from "./saved_player.ts";

/** Icon 13 is the text that names the bounty. */
const TargetBasicIcons = record({ icon13: nullable(text) });

/** A saved target, read from the game's profile response or from the settings. */
export const TargetModel = record({
  /** Respect and fair-fight factor; -1 if unknown. */
  respectGain: withDefault(real, -1),
  fairFight: withDefault(real, -1),
  userWonOrDefended: withDefault(bool, false),
  ...appAddedFields,
  /** When the target leaves hospital, in epoch seconds; 0: not in hospital. */
  hospitalSort: withDefault(int, 0),
  /** Epoch milliseconds. */
  timeAdded: withDefault(int, 0),
  ...savedProfileFields,
  basicicons: nullable(recordOrEmptyList(TargetBasicIcons, TargetBasicIcons.createEmpty)),
  bountyAmount: nullable(int),
});
export type TargetModel = RecordOf<typeof TargetModel>;

export const targetModelFromJson = (json: string) => TargetModel.fromJson(readJsonObject(json));
