import type { JsonObject } from "../../utils/exact_json.ts";
import { bool, lenient, or, type RecordOf, record, text, within } from "../record.ts";

export const mostScore = 250_000;

/** Which rows of the jail's list the player wants to see, and which of its links work at once. */
const fields = record(
  lenient({
    enabled: or(bool, true),
    levelMin: or(within(1, 100), 1),
    levelMax: or(within(1, 100), 100),
    /** Hours. */
    timeMin: or(within(0, 100), 0),
    timeMax: or(within(0, 100), 100),
    /** Level times minutes left. */
    scoreMin: or(within(0, mostScore), 0),
    scoreMax: or(within(0, mostScore), mostScore),
    bailTicked: or(bool, false),
    bustTicked: or(bool, false),
    /** The player's own row always shows. */
    excludeSelf: or(bool, false),
    excludeName: or(text, ""),
  }),
);
export type JailModel = Readonly<RecordOf<typeof fields>>;

export const JailModel = {
  ...fields,
  /** Ranges that nobody is in would hide the whole list. */
  fromJson(json: JsonObject): JailModel {
    const model = fields.fromJson(json);
    const { levelMin, levelMax, timeMin, timeMax, scoreMin, scoreMax } = model;
    if (levelMin > levelMax) Object.assign(model, { levelMin: levelMax, levelMax: levelMin });
    if (timeMin > timeMax) Object.assign(model, { timeMin: timeMax, timeMax: timeMin });
    if (scoreMin >= scoreMax) {
      const least = mostScore - 100;
      Object.assign(model, scoreMin > least ? { scoreMin: least, scoreMax: mostScore } : { scoreMax: scoreMin + 1 });
    }
    return model;
  },
};
