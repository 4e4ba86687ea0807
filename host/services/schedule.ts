import { join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { clock } from "../../src/utils/clock.ts";
import { inTime } from "../../src/utils/in_time.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { type HostContext, oneForEach } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";
import { backgroundWork } from "./background_work.ts";

interface Planned {
  kind: string;
  name: string;
  at: number;
  what: unknown;
}

/** `lateMs`: so long ago it was due, when the host was not running or the machine slept. 0: it comes in time. */
export type Deliver<T> = (what: T, lateMs: number) => unknown;
interface Handler<T> {
  deliver: Deliver<T>;
  mostAheadMs(what: T): number;
}

/** A timer stands still while the machine sleeps, so none runs longer than this. */
const longestWaitMs = 5000;
const inTimeMs = 10_000;
/** A moment that passes on its way here counts as now. */
const graceMs = 1000;
/** By less a clock is only trimmed. */
const setBackMs = 60_000;
const answerMs = 10_000;

export function mustBeAhead(at: number) {
  if (!(at >= clock.now() - graceMs)) throw new PlatformError("refused", "This moment has already passed");
}

/**
 * Everything that waits for a moment, in one file. What is due is delivered once and in order, after a restart or a
 * sleep as soon as possible. Kinds whose service isn't there yet wait for it.
 */
export class Schedule {
  private readonly _store: SmallStore<Planned>;
  private readonly _context: HostContext;
  private readonly _handlers = new Map<string, Handler<never>>();
  /** Delivered, though perhaps not yet out of the file. */
  private readonly _done = new WeakSet<Planned>();
  private _timer: NodeJS.Timeout | undefined;
  private _looking = false;
  private _again = false;
  private _ended = false;
  /** By the machine's clock. */
  private _lookedAt = 0;

  constructor(context: HostContext) {
    this._context = context;
    this._store = new SmallStore(join(context.folder, "host", "schedule.json"));
    const stop = clock.onMoved(() => this._look());
    context.atEnd(() => {
      this._ended = true;
      stop();
      clearTimeout(this._timer);
    });
  }

  /**
   * Sets who gets what is due of this kind. What lies further ahead than it was ever planned was planned before the clock
   * was set back, and is due too.
   */
  handle<T>(kind: string, deliver: Deliver<T>, mostAheadMs: (what: T) => number = () => Number.POSITIVE_INFINITY) {
    this._handlers.set(kind, { deliver, mostAheadMs });
    this._look();
  }

  /** The same kind and name replace what was planned. */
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

  /** What waits, the next one first. */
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
        // From before the look: what comes due right after it would else be neither delivered nor waited for.
        const now = clock.now();
        const waiting = [...all].filter(([, { kind }]) => this._handlers.has(kind)).sort(([, a], [, b]) => a.at - b.at);
        if (waiting.length > 0) await this._checkClock(now - waiting[0]![1].at > inTimeMs);
        for (const [key, planned] of waiting) {
          // Cancelled or planned anew while an earlier one was delivered.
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

  /** What seems late may be early: the clock of a machine that has just started can run hours ahead. The game knows. */
  private async _checkClock(isLate: boolean) {
    const machine = Date.now();
    const isSetBack = machine < this._lookedAt - setBackMs;
    this._lookedAt = machine;
    const asked = isLate || isSetBack ? backgroundWork(this._context).askGame?.() : undefined;
    if (asked) await inTime(asked, answerMs, new Error("The game doesn't tell the time")).catch(logFailure);
  }

  private async _deliverOne(key: string, planned: Planned) {
    this._done.add(planned);
    try {
      const passed = clock.now() - planned.at;
      await this._handlers.get(planned.kind)!.deliver(planned.what as never, passed > inTimeMs ? passed : 0);
    } catch (error) {
      log(`${planned.kind}: ${errorText(error)}`, "host");
    }
    // Removed only now: a host that dies in between delivers it again instead of never. A newer plan stays.
    const remove = (all: Map<string, Planned>) => void (all.get(key) === planned && all.delete(key));
    await this._store.change(remove).catch(logFailure);
  }
}

const logFailure = (error: unknown) => log(`schedule: ${errorText(error)}`, "host");
const keyOf = (kind: string, name: string) => `${kind} ${name}`;

/** The one schedule of this host. */
export const scheduleOf = oneForEach((context) => new Schedule(context));
