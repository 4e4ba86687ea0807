import { bool, lenient, or, type RecordOf, record, within } from "../record.ts";

/** Which rows of the list of bounties the player wants to see. */
export const BountiesModel = record(
  lenient({
    levelMax: or(within(1, 100), 100),
    /** Without those who can't be attacked now. */
    removeRed: or(bool, false),
  }),
);
export type BountiesModel = Readonly<RecordOf<typeof BountiesModel>>;
