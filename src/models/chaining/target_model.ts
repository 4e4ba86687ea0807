import { readJsonObject } from "../../utils/exact_json.ts";
import { bool, int, maybe, or, orList, type RecordOf, real, record, text } from "../record.ts";
import { profileFields, savedFields } from "./saved_player.ts";

/** The sentence that names the bounty. */
const TargetBasicIcons = record({ icon13: maybe(text) });

/** Another player whom the player keeps for attacking, read from a profile reply or from the stored form. */
export const TargetModel = record({
  /** Both -1 until known. */
  respectGain: or(real, -1),
  fairFight: or(real, -1),
  userWonOrDefended: or(bool, false),
  ...savedFields,
  /** Release time while in hospital, else 0. */
  hospitalSort: or(int, 0),
  /** Milliseconds. */
  timeAdded: or(int, 0),
  ...profileFields,
  basicicons: maybe(orList(TargetBasicIcons, TargetBasicIcons.empty)),
  bountyAmount: maybe(int),
});
export type TargetModel = RecordOf<typeof TargetModel>;

export const targetModelFromJson = (json: string) => TargetModel.fromJson(readJsonObject(json));
