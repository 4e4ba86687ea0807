import { find } from "../../config/registry.ts";
import { prefs } from "../../services/prefs.ts";
import { clock, ticker } from "../../utils/clock.ts";
import type { JsonValue } from "../../utils/exact_json.ts";
import { log } from "../../utils/log.ts";
import { overReload } from "../../utils/over_reload.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { whenLeaving } from "../../utils/when_leaving.ts";
import type { ApiError } from "./api_error.ts";
import { type ApiCall_v1, launchApiCall_v1 } from "./launch_v1.ts";
import { type ApiCall_v2, launchApiCall_v2 } from "./launch_v2.ts";

/** The game refuses more than 100 calls a minute; the player's other tools use the same allowance. */
const mostCalls = 95;
/** Runs over many players leave the rest of that to what the player looks at meanwhile. */
const mostCallsOfRuns = 75;
const windowSeconds = 60;
const warningPauseMs = 30_000;
const mostErrors = 30;

export interface ApiErrorEntry {
  timestamp: Date;
  title: string;
  details: string;
  apiVersion: "V1" | "V2";
}

export interface QueueStats {
  queueLength: number;
  /** Mean wait so far, in seconds. */
  avgTime: number;
}

interface ApiCallRequest {
  queuedAt: number;
  launch(): Promise<unknown>;
  done(result: unknown): void;
  fail(error: unknown): void;
}

/** The game goes on counting while the page loads anew. */
const lastCalls = overReload<number[]>("kuvo_lastCalls");

const emptyQueue: QueueStats = { queueLength: 0, avgTime: 0 };
const secondsSince = (moment: number, now: number) => Math.trunc((now - moment) / 1000);

/**
 * Every call to the game goes through here. The registered instance counts them all; background work makes one of its
 * own, unregistered, whose calls start at once.
 */
export class ApiCallerController {
  /** Calls of the last minute; while others wait, as of the last one that started at once. */
  readonly callCountStream = new ValueStream(0);
  readonly queueStatsStream = new ValueStream(emptyQueue);
  /** The last failures, oldest first. */
  readonly apiErrorLog = new ValueStream<readonly ApiErrorEntry[]>([]);
  /** Set through the properties of the same names. */
  readonly switches = new ValueStream({ delayCalls: false, showApiMaxCallWarning: false, showApiRateInDrawer: false });
  private _callTimestamps: number[] = [];
  private readonly _callQueue: ApiCallRequest[] = [];
  private _lastRateWarning = 0;
  private _stopTicking: (() => void) | undefined;

  onInit() {
    this._callTimestamps = lastCalls.get() ?? [];
    this._forgetOldCalls(clock.now());
    this.callCountStream.set(this._callTimestamps.length);
    // Not at each call: the browser takes longer for it than for the call itself.
    whenLeaving(() => lastCalls.set(this._callTimestamps));
    this._stopTicking = ticker.every(1, () => this._checkQueue());
    const load = async () => {
      const showApiRateInDrawer = await prefs.getShowApiRateInDrawer();
      const showApiMaxCallWarning = await prefs.getShowApiMaxCallWarning();
      const delayCalls = await prefs.getDelayApiCalls();
      this.switches.set({ delayCalls, showApiMaxCallWarning, showApiRateInDrawer });
    };
    unawaited(load(), "API settings");
  }

  onClose() {
    this._stopTicking?.();
  }

  /** Whether calls beyond the allowance wait. */
  get delayCalls() {
    return this.switches.value.delayCalls;
  }
  set delayCalls(delayCalls: boolean) {
    this.switches.set({ ...this.switches.value, delayCalls });
    unawaited(prefs.setDelayApiCalls(delayCalls), "delayCalls");
  }

  get showApiMaxCallWarning() {
    return this.switches.value.showApiMaxCallWarning;
  }
  set showApiMaxCallWarning(showApiMaxCallWarning: boolean) {
    this.switches.set({ ...this.switches.value, showApiMaxCallWarning });
    unawaited(prefs.setShowApiMaxCallWarning(showApiMaxCallWarning), "showApiMaxCallWarning");
  }

  get showApiRateInDrawer() {
    return this.switches.value.showApiRateInDrawer;
  }
  set showApiRateInDrawer(showApiRateInDrawer: boolean) {
    this.switches.set({ ...this.switches.value, showApiRateInDrawer });
    unawaited(prefs.setShowApiRateInDrawer(showApiRateInDrawer), "showApiRateInDrawer");
  }

  /**
   * Starts the call, or lets it wait when too many went before it. No call is ever dropped. An urgent one passes the
   * others by: the player looks at what it asks for, or an alarm depends on it.
   */
  enqueueApiCall(call: ApiCall_v1): Promise<JsonValue | ApiError>;
  enqueueApiCall<T>(call: ApiCall_v2<T>): Promise<T | null | ApiError>;
  async enqueueApiCall(call: ApiCall_v1 | ApiCall_v2<unknown>): Promise<unknown> {
    const launch = () => this._launch(call);
    const now = clock.now();
    this._forgetOldCalls(now);
    this._callTimestamps.push(now);
    if (this.delayCalls && this._callTimestamps.length >= mostCalls) return this._queueApiCall(launch, call.isUrgent);
    this.callCountStream.set(this._callTimestamps.length);
    return launch();
  }

  /** Whether a run over many players may go on without taking the game's answers from what the player looks at. */
  get hasRoom(): boolean {
    this._forgetOldCalls(clock.now());
    return this._callTimestamps.length < mostCallsOfRuns;
  }
  /** How long such a run needs at least for so many more calls: each takes the place of one that is a minute old. */
  secondsFor(calls: number): number {
    const now = clock.now();
    this._forgetOldCalls(now);
    const place = this._callTimestamps.length + calls - mostCallsOfRuns - 1;
    if (place < 0) return 0;
    const before = this._callTimestamps[place % mostCallsOfRuns] ?? now;
    return (Math.floor(place / mostCallsOfRuns) + 1) * windowSeconds - secondsSince(before, now);
  }

  recordApiError(title: string, details: string, apiVersion: "V1" | "V2") {
    const entry = { timestamp: clock.date(), title, details, apiVersion };
    this.apiErrorLog.set([...this.apiErrorLog.value, entry].slice(-mostErrors));
  }

  private async _launch(call: ApiCall_v1 | ApiCall_v2<unknown>) {
    const playerKey = find("UserController")?.apiKey ?? "";
    try {
      return await ("apiCall" in call
        ? launchApiCall_v2(call, playerKey, (title, details) => this.recordApiError(title, details, "V2"))
        : launchApiCall_v1(call, playerKey, (title, details) => this.recordApiError(title, details, "V1")));
    } finally {
      this._warnOfRate();
    }
  }

  private _queueApiCall(launch: () => Promise<unknown>, isUrgent = false): Promise<unknown> {
    return new Promise((done, fail) => {
      const request = { queuedAt: clock.now(), launch, done, fail };
      if (isUrgent) this._callQueue.unshift(request);
      else this._callQueue.push(request);
      const { queueLength, avgTime } = this._tellOfQueue();
      log(`${queueLength} queued calls! Average delay is ${avgTime} seconds`);
    });
  }

  private _tellOfQueue(): QueueStats {
    const now = clock.now();
    const queueLength = this._callQueue.length;
    const waited = this._callQueue.reduce((sum, { queuedAt }) => sum + secondsSince(queuedAt, now), 0);
    const stats = queueLength === 0 ? emptyQueue : { queueLength, avgTime: waited / queueLength };
    this.queueStatsStream.set(stats);
    return stats;
  }

  private _checkQueue() {
    const now = clock.now();
    this._forgetOldCalls(now);
    if (this._callTimestamps.length < mostCalls) {
      const next = this._callQueue.shift();
      if (next) {
        // Its arrival was counted too: the allowance errs on the safe side.
        this._callTimestamps.push(now);
        next.launch().then(next.done, next.fail);
      }
    }
    if (this._tellOfQueue().queueLength === 0) this.callCountStream.set(this._callTimestamps.length);
  }

  private _forgetOldCalls(now: number) {
    // The clock may have been set back: what lies far ahead is no call of the last minute either.
    this._callTimestamps = this._callTimestamps.filter((at) => Math.abs(secondsSince(at, now)) < windowSeconds);
  }

  private _warnOfRate() {
    const now = clock.now();
    const count = this._callTimestamps.length;
    if (!this.showApiMaxCallWarning || count < mostCalls || now - this._lastRateWarning <= warningPauseMs) return;
    this._lastRateWarning = now;
    showToast({ text: `API rate (${count} calls)!`, color: toastColors.orange });
  }
}
