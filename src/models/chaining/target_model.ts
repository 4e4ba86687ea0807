import { readJsonObject } from "../../utils/exact_json.ts";
import { bool, int, nullable, type RecordOf, real, record, recordOrEmptyIfList, text, withDefault } from "../record.ts";
import { appAddedFields, savedProfileFields } from "./saved_player.ts";

/** The text of the target's status icon 13, which says how high the bounty on them is. */
const TargetBasicIcons = record({ icon13: nullable(text) });

/** A saved target, read from the game's profile response or from the settings. */
export const TargetModel = record({
  /** Respect that the user would gain by a win, and the fair-fight factor. -1 means unknown. */
  respectGain: withDefault(real, -1),
  fairFight: withDefault(real, -1),
  userWonOrDefended: withDefault(bool, false),
  ...appAddedFields,
  /** When the target leaves hospital, in epoch seconds; 0: not in hospital. */
  hospitalSort: withDefault(int, 0),
  /** When the user added the target, in epoch milliseconds. */
  timeAdded: withDefault(int, 0),
  ...savedProfileFields,
  basicicons: nullable(recordOrEmptyIfList(TargetBasicIcons, TargetBasicIcons.createEmptyRecord)),
  bountyAmount: nullable(int),
});
export type TargetModel = RecordOf<typeof TargetModel>;

export const targetModelFromJson = (json: string) => TargetModel.fromJson(readJsonObject(json));
