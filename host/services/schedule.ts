import { join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { clock } from "../../src/utils/clock.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import { createPerHostSingletonGetter, type HostContext } from "../context.ts";
import { JsonFileStore } from "../files/json_file_store.ts";
import { getBackgroundWorkContext } from "./background_work.ts";

interface ScheduledEntry {
  kind: string;
  name: string;
  at: number;
  /** Data that the handler gets when the entry is due. */
  what: unknown;
}

/**
 * Handles a due entry. `lateMs`: delay because the host was stopped or the computer slept. 0: the entry comes in time.
 */
export type DeliverEntry<T> = (what: T, lateMs: number) => unknown;
interface EntryKindOptions<T> {
  /**
   * Returns how far ahead an entry with this data can be planned. An entry that is further ahead was planned before the
   * clock was set back, and is due at once. Default: any time ahead.
   */
  getMaxPlanAheadMs?(what: T): number;
  /**
   * Brings an entry's data up to date some seconds before it is due. Resolves to the data, with a later time if the entry
   * has to wait longer, or to null if the entry is obsolete. Must not reject. Returns undefined if nothing can have
   * changed. Other entries don't wait for the result.
   */
  updateBeforeDelivery?(what: T): Promise<{ at: number } | null> | undefined;
}
interface EntryKindHandler<T> extends EntryKindOptions<T> {
  deliver: DeliverEntry<T>;
}

/** Maximum time between two checks for due entries. A longer timer could be hours late, as timers stop during sleep. */
const maxCheckIntervalMs = 5000;
/** Entries are updated this long before their time. Longer than the check interval, so that they aren't late. */
const updateLeadMs = 10_000;
/** An entry that is delivered with a longer delay counts as late. */
const maxOnTimeDelayMs = 10_000;
/** Times that have passed by less than this are accepted, as they were still ahead when the request was sent. */
const pastTimeToleranceMs = 1000;
/**
 * If the computer's clock was set back by more than this, it is compared with the game's. Smaller changes are normal
 * corrections.
 */
const minClockSetBackMs = 60_000;
const gameTimeTimeoutMs = 10_000;

export function requireFutureTime(at: number) {
  if (!(at >= clock.now() - pastTimeToleranceMs)) throw new PlatformError("refused", "This moment has already passed");
}

/**
 * Stores everything that is due at a certain time, in one file. Due entries are delivered once and in order; after a
 * restart or sleep, as soon as possible. An entry waits until its kind has a handler.
 */
export class Schedule {
  private readonly _store: JsonFileStore<ScheduledEntry>;
  private readonly _hostContext: HostContext;
  private readonly _handlers = new Map<string, EntryKindHandler<never>>();
  /** Entries that were delivered but may still be in the file. */
  private readonly _deliveredEntriesToIgnore = new WeakSet<ScheduledEntry>();
  /** Progress of `updateBeforeDelivery`. A finished update replaces the entry by a new one. */
  private readonly _updateStates = new WeakMap<ScheduledEntry, "running" | "done">();
  private _timer: NodeJS.Timeout | undefined;
  private _isDelivering = false;
  private _mustCheckAgain = false;
  private _isStopped = false;
  /** Time of the last check, by the computer's clock. */
  private _lastCheckAt = 0;

  constructor(context: HostContext) {
    this._hostContext = context;
    this._store = new JsonFileStore(join(context.folder, "host", "schedule.json"));
    const removeClockListener = clock.addAdjustmentListener(() => this._startDeliveringDueEntries());
    context.onShutdown(() => {
      this._isStopped = true;
      removeClockListener();
      clearTimeout(this._timer);
    });
  }

  /** Sets the handler for due entries of this kind. */
  setHandler<T>(kind: string, deliver: DeliverEntry<T>, options: EntryKindOptions<T> = {}) {
    this._handlers.set(kind, { deliver, ...options });
    this._startDeliveringDueEntries();
  }

  /** Adds an entry, or replaces the one with the same kind and name. */
  async setEntry(kind: string, name: string, at: number, what: unknown) {
    try {
      await this._store.updateValues((all) => void all.set(getEntryKey(kind, name), { kind, name, at, what }));
    } finally {
      this._startDeliveringDueEntries();
    }
  }

  async removeEntry(kind: string, name: string) {
    if ((await this._store.readValues()).has(getEntryKey(kind, name))) {
      await this._store.updateValues((all) => void all.delete(getEntryKey(kind, name)));
    }
  }

  /** Returns the waiting entries of this kind, beginning with the next one. */
  async getWaitingEntriesOfKind<T>(kind: string): Promise<{ name: string; at: number; what: T }[]> {
    const waitingEntries = [...(await this._store.readValues()).values()].filter(
      (one) => !this._deliveredEntriesToIgnore.has(one),
    );
    const entries = waitingEntries.filter((one) => one.kind === kind);
    return entries.sort((a, b) => a.at - b.at) as { name: string; at: number; what: T }[];
  }

  private _startDeliveringDueEntries() {
    this._mustCheckAgain = true;
    if (this._isDelivering || this._isStopped) return;
    this._isDelivering = true;
    unawaited(this._deliverDueEntries(), "schedule");
  }

  private async _deliverDueEntries() {
    clearTimeout(this._timer);
    let nextCheckAt = clock.now() + maxCheckIntervalMs;
    try {
      while (this._mustCheckAgain && !this._isStopped) {
        this._mustCheckAgain = false;
        const all = await this._store.readValues();
        // Reads the time before the loop, as an entry that becomes due during the loop would otherwise be neither
        // delivered nor waited for.
        const now = clock.now();
        const waitingEntries = [...all]
          .filter(([, { kind }]) => this._handlers.has(kind))
          .sort(([, a], [, b]) => a.at - b.at);
        const firstNewEntry = waitingEntries.find(([, entry]) => !this._updateStates.has(entry))?.[1];
        if (firstNewEntry) await this._syncClockIfDoubtful(now - firstNewEntry.at > maxOnTimeDelayMs);
        for (const [key, entry] of waitingEntries) {
          // Skips an entry that was cancelled or rescheduled while an earlier one was being delivered.
          if (all.get(key) !== entry) continue;
          if (this._isEntryDue(entry, updateLeadMs) && !this._updateStates.has(entry)) this._startUpdate(key, entry);
          if (!this._isEntryDue(entry) || this._updateStates.get(entry) === "running") continue;
          await this._deliverEntry(key, entry);
          this._mustCheckAgain = true;
        }
        nextCheckAt = waitingEntries.find(([, { at }]) => at > now)?.[1].at ?? Number.POSITIVE_INFINITY;
      }
    } finally {
      this._isDelivering = false;
      if (nextCheckAt < Number.POSITIVE_INFINITY && !this._isStopped) {
        this._timer = setTimeout(
          () => this._startDeliveringDueEntries(),
          Math.min(nextCheckAt - clock.now(), maxCheckIntervalMs),
        ).unref();
      }
    }
  }

  private _isEntryDue({ kind, at, what }: ScheduledEntry, leadMs = 0) {
    const msUntilDue = at - leadMs - clock.now();
    const maxPlanAheadMs = this._handlers.get(kind)!.getMaxPlanAheadMs?.(what as never);
    return msUntilDue <= 0 || msUntilDue > (maxPlanAheadMs ?? Number.POSITIVE_INFINITY);
  }

  private _startUpdate(key: string, entry: ScheduledEntry) {
    const updatePromise = this._handlers.get(entry.kind)!.updateBeforeDelivery?.(entry.what as never);
    if (!updatePromise) return;
    this._updateStates.set(entry, "running");
    unawaited(this._replaceByUpdate(key, entry, updatePromise), "schedule");
  }

  /** Replaces or removes an entry after its update, unless it was cancelled or rescheduled meanwhile. */
  private async _replaceByUpdate(key: string, entry: ScheduledEntry, updatePromise: Promise<{ at: number } | null>) {
    const what = await updatePromise;
    const updatedEntry = what && { ...entry, at: what.at, what };
    if (updatedEntry?.at === entry.at) this._updateStates.set(updatedEntry, "done");
    try {
      await this._store.updateValues((all) => {
        if (all.get(key) !== entry) return;
        if (updatedEntry) all.set(key, updatedEntry);
        else all.delete(key);
      });
    } finally {
      this._startDeliveringDueEntries();
    }
  }

  /**
   * Asks the game for its time if an entry seems late. The computer's clock can be hours ahead after a start, and the
   * entry would in fact come too early.
   */
  private async _syncClockIfDoubtful(isLate: boolean) {
    // biome-ignore lint/plugin/no_date_now: finds out whether the computer's own clock was set back.
    const computerTime = Date.now();
    const wasSetBack = computerTime < this._lastCheckAt - minClockSetBackMs;
    this._lastCheckAt = computerTime;
    const gameRequest =
      isLate || wasSetBack ? getBackgroundWorkContext(this._hostContext).syncClockWithGame?.() : undefined;
    if (gameRequest)
      await withTimeout(gameRequest, gameTimeTimeoutMs, new Error("The game doesn't tell the time")).catch(logFailure);
  }

  private async _deliverEntry(key: string, entry: ScheduledEntry) {
    this._deliveredEntriesToIgnore.add(entry);
    try {
      const delayMs = clock.now() - entry.at;
      await this._handlers.get(entry.kind)!.deliver(entry.what as never, delayMs > maxOnTimeDelayMs ? delayMs : 0);
    } catch (error) {
      log(`${entry.kind}: ${errorText(error)}`, "host");
    }
    // Removes the entry only after its delivery: if the host ends in between, the entry is delivered twice instead of
    // never. A rescheduled entry stays.
    const removeDelivered = (all: Map<string, ScheduledEntry>) => void (all.get(key) === entry && all.delete(key));
    await this._store.updateValues(removeDelivered).catch(logFailure);
  }
}

const logFailure = (error: unknown) => log(`schedule: ${errorText(error)}`, "host");
const getEntryKey = (kind: string, name: string) => `${kind} ${name}`;

/** Returns the host's only instance. */
export const getSchedule = createPerHostSingletonGetter((context) => new Schedule(context));
