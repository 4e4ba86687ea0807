import { bool, clampedInt, makeFieldsIgnoreInvalidValues, type RecordOf, record, withDefault } from "../record.ts";

/** The user's filter for the bounties on the game's web page. */
export const BountiesModel = record(
  makeFieldsIgnoreInvalidValues({
    levelMax: withDefault(clampedInt(1, 100), 100),
    /** Whether to hide players who can't be attacked at the moment. */
    removeRed: withDefault(bool, false),
  }),
);
export type BountiesModel = Readonly<RecordOf<typeof BountiesModel>>;
