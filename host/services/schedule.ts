import { join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { clock } from "../../src/utils/clock.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import { createOncePerHost, type HostContext } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";
import { getBackgroundWork } from "./background_work.ts";

interface ScheduledEntry {
  kind: string;
  name: string;
  at: number;
  what: unknown;
}

/**
 * Handles a due entry. `lateMs`: delay because the host was stopped or the computer slept. 0: the entry comes in time.
 */
export type Deliver<T> = (what: T, lateMs: number) => unknown;
interface Handler<T> {
  deliver: Deliver<T>;
  maxAheadMs(what: T): number;
}

/** Maximum length of a timer. Timers stand still while the computer sleeps. */
const maxTimerMs = 5000;
const maxOnTimeDelayMs = 10_000;
/** A time that has passed by less counts as now, as it was valid when the request was sent. */
const maxPastMs = 1000;
/**
 * The computer's clock must have been set back by more than this to be checked. Smaller changes are normal corrections.
 */
const minSetBackMs = 60_000;
const gameTimeoutMs = 10_000;

export function requireFutureTime(at: number) {
  if (!(at >= clock.now() - maxPastMs)) throw new PlatformError("refused", "This moment has already passed");
}

/**
 * Stores everything that is due at a certain time, in one file. Due entries are delivered once and in order; after a
 * restart or sleep, as soon as possible. An entry waits until its kind has a handler.
 */
export class Schedule {
  private readonly _store: SmallStore<ScheduledEntry>;
  private readonly _context: HostContext;
  private readonly _handlers = new Map<string, Handler<never>>();
  /** Entries that were delivered but may still be in the file. */
  private readonly _delivered = new WeakSet<ScheduledEntry>();
  private _timer: NodeJS.Timeout | undefined;
  private _isChecking = false;
  private _mustCheckAgain = false;
  private _isStopped = false;
  /** Time of the last check, by the computer's clock. */
  private _checkedAt = 0;

  constructor(context: HostContext) {
    this._context = context;
    this._store = new SmallStore(join(context.folder, "host", "schedule.json"));
    const stop = clock.onChanged(() => this._check());
    context.onShutdown(() => {
      this._isStopped = true;
      stop();
      clearTimeout(this._timer);
    });
  }

  /**
   * Sets the handler for due entries of this kind. `maxAheadMs` is how far ahead an entry can be planned. One that is
   * further ahead was planned before the clock was set back, and is due at once.
   */
  setHandler<T>(kind: string, deliver: Deliver<T>, maxAheadMs: (what: T) => number = () => Number.POSITIVE_INFINITY) {
    this._handlers.set(kind, { deliver, maxAheadMs });
    this._check();
  }

  /** Adds an entry, or replaces the one with the same kind and name. */
  async set(kind: string, name: string, at: number, what: unknown) {
    try {
      await this._store.change((all) => void all.set(getKey(kind, name), { kind, name, at, what }));
    } finally {
      this._check();
    }
  }

  async remove(kind: string, name: string) {
    if ((await this._store.read()).has(getKey(kind, name))) {
      await this._store.change((all) => void all.delete(getKey(kind, name)));
    }
  }

  /** Returns the waiting entries of this kind, beginning with the next one. */
  async all<T>(kind: string): Promise<{ name: string; at: number; what: T }[]> {
    const waiting = [...(await this._store.read()).values()].filter((one) => !this._delivered.has(one));
    const entries = waiting.filter((one) => one.kind === kind);
    return entries.sort((a, b) => a.at - b.at) as { name: string; at: number; what: T }[];
  }

  private _check() {
    this._mustCheckAgain = true;
    if (this._isChecking || this._isStopped) return;
    this._isChecking = true;
    unawaited(this._deliverDue(), "schedule");
  }

  private async _deliverDue() {
    clearTimeout(this._timer);
    let next = clock.now() + maxTimerMs;
    try {
      while (this._mustCheckAgain && !this._isStopped) {
        this._mustCheckAgain = false;
        const all = await this._store.read();
        // Read before the loop: an entry that becomes due during the loop would otherwise be neither delivered nor
        // waited for.
        const now = clock.now();
        const waiting = [...all].filter(([, { kind }]) => this._handlers.has(kind)).sort(([, a], [, b]) => a.at - b.at);
        if (waiting.length > 0) await this._checkClock(now - waiting[0]![1].at > maxOnTimeDelayMs);
        for (const [key, planned] of waiting) {
          // Skips an entry that was cancelled or rescheduled while an earlier one was being delivered.
          if (!this._isDue(planned) || all.get(key) !== planned) continue;
          await this._deliverOne(key, planned);
          this._mustCheckAgain = true;
        }
        next = waiting.find(([, { at }]) => at > now)?.[1].at ?? Number.POSITIVE_INFINITY;
      }
    } finally {
      this._isChecking = false;
      if (next < Number.POSITIVE_INFINITY && !this._isStopped) {
        this._timer = setTimeout(() => this._check(), Math.min(next - clock.now(), maxTimerMs)).unref();
      }
    }
  }

  private _isDue({ kind, at, what }: ScheduledEntry) {
    const ahead = at - clock.now();
    return ahead <= 0 || ahead > this._handlers.get(kind)!.maxAheadMs(what as never);
  }

  /**
   * Asks the game for its time if an entry seems late. The computer's clock can be hours ahead after a start, and the
   * entry would in fact come too early.
   */
  private async _checkClock(isLate: boolean) {
    const computerTime = Date.now();
    const wasSetBack = computerTime < this._checkedAt - minSetBackMs;
    this._checkedAt = computerTime;
    const gameRequest = isLate || wasSetBack ? getBackgroundWork(this._context).requestGameTime?.() : undefined;
    if (gameRequest)
      await withTimeout(gameRequest, gameTimeoutMs, new Error("The game doesn't tell the time")).catch(logFailure);
  }

  private async _deliverOne(key: string, planned: ScheduledEntry) {
    this._delivered.add(planned);
    try {
      const delayMs = clock.now() - planned.at;
      await this._handlers.get(planned.kind)!.deliver(planned.what as never, delayMs > maxOnTimeDelayMs ? delayMs : 0);
    } catch (error) {
      log(`${planned.kind}: ${errorText(error)}`, "host");
    }
    // Removed only after the delivery: if the host ends in between, the entry is delivered twice instead of never. A
    // rescheduled entry stays.
    const remove = (all: Map<string, ScheduledEntry>) => void (all.get(key) === planned && all.delete(key));
    await this._store.change(remove).catch(logFailure);
  }
}

const logFailure = (error: unknown) => log(`schedule: ${errorText(error)}`, "host");
const getKey = (kind: string, name: string) => `${kind} ${name}`;

/** Returns the host's only instance. */
export const getSchedule = createOncePerHost((context) => new Schedule(context));
