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
  /** Two scores that are the same would hide everybody. */
  fromJson(json: Parameters<typeof fields.fromJson>[0]): JailModel {
    const model = fields.fromJson(json);
    if (model.scoreMin < model.scoreMax) return model;
    const scoreMin = Math.min(model.scoreMin, mostScore - 100);
    return { ...model, scoreMin, scoreMax: scoreMin < model.scoreMin ? mostScore : scoreMin + 1 };
  },
};
