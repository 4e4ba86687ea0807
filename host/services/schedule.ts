import { join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { clock } from "../../src/utils/clock.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { type HostContext, oneForEach } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";

interface Planned {
  kind: string;
  name: string;
  at: number;
  what: unknown;
}

/** `lateMs`: so long ago it was due, when the host was not running or the machine slept. 0: it comes in time. */
export type Deliver<T> = (what: T, lateMs: number) => unknown;

/** A timer stands still while the machine sleeps, so none runs longer than this. */
const longestWaitMs = 5000;
const inTimeMs = 10_000;
/** A moment that passes on its way here counts as now. */
const graceMs = 1000;

export function mustBeAhead(at: number) {
  if (!(at >= clock.now() - graceMs)) throw new PlatformError("refused", "This moment has already passed");
}

/**
 * Everything that waits for a moment, in one file. What is due is delivered once and in order, after a restart or a
 * sleep as soon as possible. Kinds whose service isn't there yet wait for it.
 */
export class Schedule {
  private readonly _store: SmallStore<Planned>;
  private readonly _deliver = new Map<string, Deliver<never>>();
  /** Delivered, though perhaps not yet out of the file. */
  private readonly _done = new WeakSet<Planned>();
  private _timer: NodeJS.Timeout | undefined;
  private _looking = false;
  private _again = false;
  private _ended = false;

  constructor(context: HostContext) {
    this._store = new SmallStore(join(context.folder, "host", "schedule.json"));
    const stop = clock.onMoved(() => this._look());
    context.atEnd(() => {
      this._ended = true;
      stop();
      clearTimeout(this._timer);
    });
  }

  /** Sets who gets what is due of this kind. */
  handle<T>(kind: string, deliver: Deliver<T>) {
    this._deliver.set(kind, deliver);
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
        const waiting = [...all].filter(([, { kind }]) => this._deliver.has(kind)).sort(([, a], [, b]) => a.at - b.at);
        for (const [key, planned] of waiting) {
          // Cancelled or planned anew while an earlier one was delivered.
          if (planned.at > clock.now() || all.get(key) !== planned) continue;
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

  private async _deliverOne(key: string, planned: Planned) {
    this._done.add(planned);
    try {
      const passed = clock.now() - planned.at;
      await this._deliver.get(planned.kind)!(planned.what as never, passed > inTimeMs ? passed : 0);
    } catch (error) {
      log(`${planned.kind}: ${errorText(error)}`, "host");
    }
    // Removed only now: a host that dies in between delivers it again instead of never. A newer plan stays.
    const remove = (all: Map<string, Planned>) => void (all.get(key) === planned && all.delete(key));
    await this._store.change(remove).catch((error) => log(`schedule: ${errorText(error)}`, "host"));
  }
}

const keyOf = (kind: string, name: string) => `${kind} ${name}`;

/** The one schedule of this host. */
export const scheduleOf = oneForEach((context) => new Schedule(context));
