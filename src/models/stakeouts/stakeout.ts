import { LastAction, Status } from "../profile/shared_blocks.ts";
import { bool, int, memoryOnly, nullable, type RecordOf, record, required, text, withDefault } from "../record.ts";

const falseByDefault = withDefault(bool, false);

/**
 * A player whom the user watches for changes. Fields ending in `Last` hold whether the condition was met at the last
 * update.
 */
export const Stakeout = record({
  /** Number of the latest request whose response is stored here. Responses to earlier requests are ignored. */
  requestNumber: memoryOnly(() => 0),
  /** Epoch milliseconds. */
  lastFetch: nullable(int),
  id: withDefault(text, ""),
  name: nullable(text),
  /** Notes from versions that stored them with the stakeout. */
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
  lifePercentageLimit: withDefault(int, 50),
  offlineTimeLast: falseByDefault,
  offlineTimeEnabled: falseByDefault,
  /** After how many hours offline the condition is met. */
  offlineTimeLimit: withDefault(int, 50),
});
export type Stakeout = RecordOf<typeof Stakeout>;
