import { LastAction, Status } from "../profile/shared_blocks.ts";
import { bool, int, memoryOnly, nullable, type RecordOf, record, required, text, withDefault } from "../record.ts";

const falseByDefault = withDefault(bool, false);

/**
 * A player whom the app watches for the user. It notifies the user when a condition becomes true, such as `online`. For
 * each condition, `Enabled` says whether the app watches for it, and `Last` whether it was true at the last update.
 */
export const Stakeout = record({
  /** Number of the request whose response updated this record last. Late responses to earlier requests are ignored. */
  requestNumber: memoryOnly(() => 0),
  /** When the player's data was fetched last, in epoch milliseconds. */
  lastFetch: nullable(int),
  id: withDefault(text, ""),
  name: nullable(text),
  /** The user's note in older versions of the app. `PlayerNotesController` now holds all notes. */
  personalNote: withDefault(text, ""),
  personalNoteColor: withDefault(text, ""),
  status: required(Status),
  lastAction: required(LastAction),
  okayLast: falseByDefault,
  okayEnabled: falseByDefault,
  hospitalLast: falseByDefault,
  hospitalEnabled: falseByDefault,
  revivableLast: falseByDefault,
  revivableEnabled: falseByDefault,
  landedLast: falseByDefault,
  landedEnabled: falseByDefault,
  onlineLast: falseByDefault,
  onlineEnabled: falseByDefault,
  lifeBelowPercentageLast: falseByDefault,
  lifeBelowPercentageEnabled: falseByDefault,
  /** The condition for life is true below this percentage of life points. */
  lifePercentageLimit: withDefault(int, 50),
  offlineTimeLast: falseByDefault,
  offlineTimeEnabled: falseByDefault,
  /** The condition for offline time is true after this many hours offline. */
  offlineTimeLimit: withDefault(int, 50),
});
export type Stakeout = RecordOf<typeof Stakeout>;
