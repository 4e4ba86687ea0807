import type { JsonObject } from "../../utils/exact_json.ts";
import {
  bool,
  clampedInt,
  makeFieldsIgnoreInvalidValues,
  type RecordOf,
  record,
  text,
  withDefault,
} from "../record.ts";

export const maxJailScore = 250_000;

/**
 * The user's filter for the prisoners on the game's jail page. With `bailTicked` or `bustTicked`, the page's links for
 * that act without a confirmation.
 */
const jailFilterRecord = record(
  makeFieldsIgnoreInvalidValues({
    enabled: withDefault(bool, true),
    levelMin: withDefault(clampedInt(1, 100), 1),
    levelMax: withDefault(clampedInt(1, 100), 100),
    /** Remaining time in jail, in hours. */
    timeMin: withDefault(clampedInt(0, 100), 0),
    timeMax: withDefault(clampedInt(0, 100), 100),
    /** The prisoner's level multiplied by their remaining minutes in jail. */
    scoreMin: withDefault(clampedInt(0, maxJailScore), 0),
    scoreMax: withDefault(clampedInt(0, maxJailScore), maxJailScore),
    bailTicked: withDefault(bool, false),
    bustTicked: withDefault(bool, false),
    /** Whether the filter never hides the user's own row. */
    excludeSelf: withDefault(bool, false),
    excludeName: withDefault(text, ""),
  }),
);
export type JailModel = Readonly<RecordOf<typeof jailFilterRecord>>;

export const JailModel = {
  ...jailFilterRecord,
  /** Reads the filter. Corrects ranges that would hide all prisoners, e.g. with minimum and maximum swapped. */
  fromJson(json: JsonObject): JailModel {
    const model = jailFilterRecord.fromJson(json);
    const { levelMin, levelMax, timeMin, timeMax, scoreMin, scoreMax } = model;
    if (levelMin > levelMax) Object.assign(model, { levelMin: levelMax, levelMax: levelMin });
    if (timeMin > timeMax) Object.assign(model, { timeMin: timeMax, timeMax: timeMin });
    if (scoreMin >= scoreMax) {
      const minRangeStart = maxJailScore - 100;
      Object.assign(
        model,
        scoreMin > minRangeStart ? { scoreMin: minRangeStart, scoreMax: maxJailScore } : { scoreMax: scoreMin + 1 },
      );
    }
    return model;
  },
};
