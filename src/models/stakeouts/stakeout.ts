import { LastAction, Status } from "../profile/shared_blocks.ts";
import { bool, int, maybe, needed, notStored, or, type RecordOf, record, text } from "../record.ts";

const off = or(bool, false);

/** Somebody whom the player watches for changes. `...Last`: whether it was so when the game was asked last. */
export const Stakeout = record({
  /** Counts the questions to the game: an answer to an earlier one than this is out of date. */
  question: notStored(() => 0),
  /** Milliseconds since the epoch. */
  lastFetch: maybe(int),
  id: or(text, ""),
  name: maybe(text),
  /** From before notes had a store of their own. */
  personalNote: or(text, ""),
  personalNoteColor: or(text, ""),
  status: needed(Status),
  lastAction: needed(LastAction),
  okayLast: off,
  okayEnabled: off,
  hospitalLast: off,
  hospitalEnabled: off,
  revivableLast: off,
  revivableEnabled: off,
  landedLast: off,
  landedEnabled: off,
  onlineLast: off,
  onlineEnabled: off,
  lifeBelowPercentageLast: off,
  lifeBelowPercentageEnabled: off,
  lifePercentageLimit: or(int, 50),
  offlineTimeLast: off,
  offlineTimeEnabled: off,
  /** Whole hours. */
  offlineTimeLimit: or(int, 50),
});
export type Stakeout = RecordOf<typeof Stakeout>;
