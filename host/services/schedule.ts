import { join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { clock } from "../../src/utils/clock.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import { type HostContext, oncePerHost } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";
import { backgroundWork } from "./background_work.ts";

interface Planned {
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
  mostAheadMs(what: T): number;
}

/** Maximum length of a timer. Timers stand still while the computer sleeps. */
const longestWaitMs = 5000;
const inTimeMs = 10_000;
/** A time that has passed by less counts as now, as it was valid when the request was sent. */
const graceMs = 1000;
/**
 * The computer's clock must have been set back by more than this to be checked. Smaller changes are normal corrections.
 */
const setBackMs = 60_000;
const answerMs = 10_000;

export function mustBeAhead(at: number) {
  if (!(at >= clock.now() - graceMs)) throw new PlatformError("refused", "This moment has already passed");
}

/**
 * Stores everything that is due at a certain time, in one file. Due entries are delivered once and in order; after a
 * restart or sleep, as soon as possible. An entry waits until its kind has a handler.
 */
export class Schedule {
  private readonly _store: SmallStore<Planned>;
  private readonly _context: HostContext;
  private readonly _handlers = new Map<string, Handler<never>>();
  /** Entries that were delivered but may still be in the file. */
  private readonly _done = new WeakSet<Planned>();
  private _timer: NodeJS.Timeout | undefined;
  private _looking = false;
  private _again = false;
  private _ended = false;
  /** Time of the last check, by the computer's clock. */
  private _lookedAt = 0;

  constructor(context: HostContext) {
    this._context = context;
    this._store = new SmallStore(join(context.folder, "host", "schedule.json"));
    const stop = clock.onChanged(() => this._look());
    context.onShutdown(() => {
      this._ended = true;
      stop();
      clearTimeout(this._timer);
    });
  }

  /**
   * Sets the handler for due entries of this kind. `maxAheadMs` is how far ahead an entry can be planned. One that is
   * further ahead was planned before the clock was set back, and is due at once.
   */
  handle<T>(kind: string, deliver: Deliver<T>, mostAheadMs: (what: T) => number = () => Number.POSITIVE_INFINITY) {
    this._handlers.set(kind, { deliver, mostAheadMs });
    this._look();
  }

  /** Adds an entry, or replaces the one with the same kind and name. */
  async set(kind: string, name: string, at: number, what: unknown) {
    try {
      await this._store.change((all) => void all.set(keyOf(kind, name), { kind, name, at, what }));
    } finally {
      this._look();
    }
  }

  async remove(kind: string, name: string) {
    if ((await this._store.read()).has(keyOf(kind, name))) {
      await this._store.change((all) => void all.delete(keyOf(kind, name)));
    }
  }

  /** Returns the waiting entries of this kind, beginning with the next one. */
  async all<T>(kind: string): Promise<{ name: string; at: number; what: T }[]> {
    const waiting = [...(await this._store.read()).values()].filter((one) => !this._done.has(one));
    const found = waiting.filter((one) => one.kind === kind);
    return found.sort((a, b) => a.at - b.at) as { name: string; at: number; what: T }[];
  }

  private _look() {
    this._again = true;
    if (this._looking || this._ended) return;
    this._looking = true;
    unawaited(this._deliverDue(), "schedule");
  }

  private async _deliverDue() {
    clearTimeout(this._timer);
    let next = clock.now() + longestWaitMs;
    try {
      while (this._again && !this._ended) {
        this._again = false;
        const all = await this._store.read();
        // Read before the loop: an entry that becomes due during the loop would otherwise be neither delivered nor
        // waited for.
        const now = clock.now();
        const waiting = [...all].filter(([, { kind }]) => this._handlers.has(kind)).sort(([, a], [, b]) => a.at - b.at);
        if (waiting.length > 0) await this._checkClock(now - waiting[0]![1].at > inTimeMs);
        for (const [key, planned] of waiting) {
          // Skips an entry that was cancelled or rescheduled while an earlier one was being delivered.
          if (!this._isDue(planned) || all.get(key) !== planned) continue;
          await this._deliverOne(key, planned);
          this._again = true;
        }
        next = waiting.find(([, { at }]) => at > now)?.[1].at ?? Number.POSITIVE_INFINITY;
      }
    } finally {
      this._looking = false;
      if (next < Number.POSITIVE_INFINITY && !this._ended) {
        this._timer = setTimeout(() => this._look(), Math.min(next - clock.now(), longestWaitMs)).unref();
      }
    }
  }

  private _isDue({ kind, at, what }: Planned) {
    const ahead = at - clock.now();
    return ahead <= 0 || ahead > this._handlers.get(kind)!.mostAheadMs(what as never);
  }

  /**
   * Asks the game for its time if an entry seems late. The computer's clock can be hours ahead after a start, and the
   * entry would in fact come too early.
   */
  private async _checkClock(isLate: boolean) {
    const machine = Date.now();
    const isSetBack = machine < this._lookedAt - setBackMs;
    this._lookedAt = machine;
    const asked = isLate || isSetBack ? backgroundWork(this._context).askGame?.() : undefined;
    if (asked) await withTimeout(asked, answerMs, new Error("The game doesn't tell the time")).catch(logFailure);
  }

  private async _deliverOne(key: string, planned: Planned) {
    this._done.add(planned);
    try {
      const passed = clock.now() - planned.at;
      await this._handlers.get(planned.kind)!.deliver(planned.what as never, passed > inTimeMs ? passed : 0);
    } catch (error) {
      log(`${planned.kind}: ${errorText(error)}`, "host");
    }
    // Removed only after the delivery: if the host ends in between, the entry is delivered twice instead of never. A
    // rescheduled entry stays.
    const remove = (all: Map<string, Planned>) => void (all.get(key) === planned && all.delete(key));
    await this._store.change(remove).catch(logFailure);
  }
}

const logFailure = (error: unknown) => log(`schedule: ${errorText(error)}`, "host");
const keyOf = (kind: string, name: string) => `${kind} ${name}`;

/** Returns the host's only instance. */
export const scheduleOf = oncePerHost((context) => new Schedule(context));
