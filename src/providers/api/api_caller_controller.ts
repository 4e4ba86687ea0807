import { find } from "../../config/registry.ts";
import { isGameOnScreen } from "../../services/game_actions.ts";
import { prefs } from "../../services/prefs.ts";
import { onClientHiddenOrClosed } from "../../utils/client_leave.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import type { JsonValue } from "../../utils/exact_json.ts";
import { log } from "../../utils/log.ts";
import { createSessionStorageValue } from "../../utils/session_storage_value.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { ApiError, tooManyRequestsErrorId } from "./api_error.ts";
import { type ApiCall_v1, launchApiCall_v1 } from "./launch_v1.ts";
import { type ApiCall_v2, launchApiCall_v2 } from "./launch_v2.ts";

/**
 * Maximum number of calls per minute. The game refuses more than 100, and the user's other tools share that limit.
 */
const maxAppCallsPerMinute = 95;
/**
 * Maximum number of calls per minute at which updates of many players continue. The rest is for what the user looks
 * at meanwhile. The second limit applies while the user plays, as fights need more calls.
 */
const maxCallsPerMinuteBeforeBulkPause = 65;
const maxCallsPerMinuteBeforeBulkPauseBesideGame = 60;
/**
 * Maximum number of calls per minute at which urgent calls continue. More than for updates of many players, as the user
 * waits for an alert or acts on the result, also while fighting.
 */
const maxCallsPerMinuteBeforeUrgentPause = 85;
const rateWindowSeconds = 60;
const minWarningIntervalMs = 30_000;
const maxLoggedErrors = 30;

export interface ApiErrorEntry {
  timestamp: Date;
  title: string;
  details: string;
  apiVersion: "V1" | "V2";
}

export interface QueueLengthAndAverageWait {
  queueLength: number;
  /** Mean time in seconds that the queued calls have waited so far. */
  avgTime: number;
}

/** A call that waits in the queue. */
interface ApiCallRequest {
  queuedAt: number;
  launch(): Promise<unknown>;
  resolve(result: unknown): void;
  reject(error: unknown): void;
}

/** Times of the last minute's calls. Kept over a reload, as the game still counts them. */
const callTimestampsInSessionStorage = createSessionStorageValue<number[]>("kuvo_lastCalls");

const emptyQueueStats: QueueLengthAndAverageWait = { queueLength: 0, avgTime: 0 };
const getSecondsBetween = (moment: number, now: number) => Math.trunc((now - moment) / 1000);

/**
 * Sends every call to the game's API. The registered instance counts all calls and can delay them. Background work uses
 * its own unregistered instance, whose calls start at once.
 */
export class ApiCallerController {
  /** Number of calls in the last minute. Not updated while calls are queued. */
  readonly callCountStream = new ValueStream(0);
  readonly queueStatsStream = new ValueStream(emptyQueueStats);
  /** The latest failed calls, oldest first. */
  readonly apiErrorLog = new ValueStream<readonly ApiErrorEntry[]>([]);
  /**
   * Values of `delayCalls`, `showApiMaxCallWarning` and `showApiRateInDrawer`. To change one, set the property with its
   * name.
   */
  readonly apiSettingsStream = new ValueStream({
    delayCalls: false,
    showApiMaxCallWarning: false,
    showApiRateInDrawer: false,
  });
  private _callTimestamps: number[] = [];
  private readonly _callQueue: ApiCallRequest[] = [];
  private _lastRateWarningAt = 0;
  /** When the game has last refused a call as one too many, in epoch milliseconds. */
  private _lastRefusedAt = 0;
  private _stopQueueTimer: (() => void) | undefined;

  onInit() {
    this._callTimestamps = callTimestampsInSessionStorage.get() ?? [];
    this._dropOldCallTimestamps(clock.now());
    this.callCountStream.set(this._callTimestamps.length);
    // Saves the call times only when the page closes: saving at each call would take the browser longer than the call
    // itself.
    onClientHiddenOrClosed(() => callTimestampsInSessionStorage.set(this._callTimestamps));
    this._stopQueueTimer = taskTicker.runEverySeconds(1, () => this._startNextQueuedCall(), {
      // For the chain watcher's requests.
      runsInWaitingClient: true,
    });
    const loadApiSettings = async () => {
      const showApiRateInDrawer = await prefs.getShowApiRateInDrawer();
      const showApiMaxCallWarning = await prefs.getShowApiMaxCallWarning();
      const delayCalls = await prefs.getDelayApiCalls();
      this.apiSettingsStream.set({ delayCalls, showApiMaxCallWarning, showApiRateInDrawer });
    };
    unawaited(loadApiSettings(), "API settings");
  }

  onClose() {
    this._stopQueueTimer?.();
  }

  /** Whether calls wait in the queue when the limit per minute is reached. */
  get delayCalls() {
    return this.apiSettingsStream.value.delayCalls;
  }
  set delayCalls(delayCalls: boolean) {
    this.apiSettingsStream.set({ ...this.apiSettingsStream.value, delayCalls });
    unawaited(prefs.setDelayApiCalls(delayCalls), "delayCalls");
  }

  get showApiMaxCallWarning() {
    return this.apiSettingsStream.value.showApiMaxCallWarning;
  }
  set showApiMaxCallWarning(showApiMaxCallWarning: boolean) {
    this.apiSettingsStream.set({ ...this.apiSettingsStream.value, showApiMaxCallWarning });
    unawaited(prefs.setShowApiMaxCallWarning(showApiMaxCallWarning), "showApiMaxCallWarning");
  }

  get showApiRateInDrawer() {
    return this.apiSettingsStream.value.showApiRateInDrawer;
  }
  set showApiRateInDrawer(showApiRateInDrawer: boolean) {
    this.apiSettingsStream.set({ ...this.apiSettingsStream.value, showApiRateInDrawer });
    unawaited(prefs.setShowApiRateInDrawer(showApiRateInDrawer), "showApiRateInDrawer");
  }

  /**
   * Starts a call and returns its result. If the limit per minute is reached and `delayCalls` is on, the call waits in
   * the queue first. Calls are never dropped.
   */
  enqueueApiCall(call: ApiCall_v1): Promise<JsonValue | ApiError>;
  enqueueApiCall<T>(call: ApiCall_v2<T>): Promise<T | null | ApiError>;
  async enqueueApiCall(call: ApiCall_v1 | ApiCall_v2<unknown>): Promise<unknown> {
    const launch = () => this._launchAndCheckRate(call);
    const now = clock.now();
    this._dropOldCallTimestamps(now);
    this._callTimestamps.push(now);
    if (this.delayCalls && this._callTimestamps.length >= maxAppCallsPerMinute)
      return this._queueApiCall(launch, call.isQueuedAtFront);
    this.callCountStream.set(this._callTimestamps.length);
    return launch();
  }

  /**
   * Whether an update of many players may send its next call. False if the remaining calls of this minute are reserved
   * for what the user looks at.
   */
  get canSendBulkCall(): boolean {
    this._dropOldCallTimestamps(clock.now());
    return this._callTimestamps.length < this._bulkCallLimit;
  }
  private get _bulkCallLimit(): number {
    return this._hasRecentRefusal || isGameOnScreen()
      ? maxCallsPerMinuteBeforeBulkPauseBesideGame
      : maxCallsPerMinuteBeforeBulkPause;
  }
  private get _hasRecentRefusal(): boolean {
    return clock.getMsSince(this._lastRefusedAt) < rateWindowSeconds * 1000;
  }
  /**
   * Whether an urgent call may be sent beside the game: a stakeout's check, or the user's status after each medical
   * item. For a minute after the game has refused a call, the lower limit of other updates applies: the user's other
   * tools then need more calls, and the game would also refuse what the user looks at.
   */
  get canSendUrgentCall(): boolean {
    if (this._hasRecentRefusal) return this.canSendBulkCall;
    this._dropOldCallTimestamps(clock.now());
    return this._callTimestamps.length < maxCallsPerMinuteBeforeUrgentPause;
  }
  /**
   * Returns the minimum number of seconds that an update of many players needs for this many more calls. At the limit,
   * a call can only start once an earlier one is a minute old.
   */
  getMinSecondsForBulkCalls(callCount: number): number {
    const now = clock.now();
    this._dropOldCallTimestamps(now);
    const limit = this._bulkCallLimit;
    const callIndex = this._callTimestamps.length + callCount - limit - 1;
    if (callIndex < 0) return 0;
    const earlierCallAt = this._callTimestamps[callIndex % limit] ?? now;
    return (Math.floor(callIndex / limit) + 1) * rateWindowSeconds - getSecondsBetween(earlierCallAt, now);
  }

  recordApiError(title: string, details: string, apiVersion: "V1" | "V2") {
    const errorEntry = { timestamp: clock.date(), title, details, apiVersion };
    this.apiErrorLog.set([...this.apiErrorLog.value, errorEntry].slice(-maxLoggedErrors));
  }

  /**
   * Sends a call, and then warns the user if the app has sent too many in the last minute. Signs the user out if the
   * game rejects their API key, so that the app doesn't keep sending it.
   */
  private async _launchAndCheckRate(call: ApiCall_v1 | ApiCall_v2<unknown>) {
    const user = find("UserController");
    const playerKey = user?.apiKey ?? "";
    try {
      const response = await ("apiCall" in call
        ? launchApiCall_v2(call, playerKey, (title, details) => this.recordApiError(title, details, "V2"))
        : launchApiCall_v1(call, playerKey, (title, details) => this.recordApiError(title, details, "V1")));
      if (response instanceof ApiError && response.errorId === tooManyRequestsErrorId)
        this._lastRefusedAt = clock.now();
      if (response instanceof ApiError && response.isKeyRejected) {
        const rejectedKey = ("forcedApiKey" in call && call.forcedApiKey) || playerKey;
        unawaited(async () => user?.signOutIfKeyRejected(rejectedKey), "API key");
      }
      return response;
    } finally {
      this._warnIfRateHigh();
    }
  }

  private _queueApiCall(launch: () => Promise<unknown>, hasPriority = false): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const request = { queuedAt: clock.now(), launch, resolve, reject };
      if (hasPriority) this._callQueue.unshift(request);
      else this._callQueue.push(request);
      const { queueLength, avgTime } = this._updateQueueStats();
      log(`${queueLength} queued calls! Average delay is ${avgTime} seconds`);
    });
  }

  private _updateQueueStats(): QueueLengthAndAverageWait {
    const now = clock.now();
    const queueLength = this._callQueue.length;
    const totalWaitSeconds = this._callQueue.reduce((sum, { queuedAt }) => sum + getSecondsBetween(queuedAt, now), 0);
    const stats = queueLength === 0 ? emptyQueueStats : { queueLength, avgTime: totalWaitSeconds / queueLength };
    this.queueStatsStream.set(stats);
    return stats;
  }

  private _startNextQueuedCall() {
    const now = clock.now();
    this._dropOldCallTimestamps(now);
    if (this._callTimestamps.length < maxAppCallsPerMinute) {
      const nextCall = this._callQueue.shift();
      if (nextCall) {
        // Counts the call a second time, as it was also counted when it was queued. This keeps the app safely below the
        // game's limit.
        this._callTimestamps.push(now);
        nextCall.launch().then(nextCall.resolve, nextCall.reject);
      }
    }
    if (this._updateQueueStats().queueLength === 0) this.callCountStream.set(this._callTimestamps.length);
  }

  private _dropOldCallTimestamps(now: number) {
    // Also drops calls that seem to lie in the future after the clock was set back.
    this._callTimestamps = this._callTimestamps.filter(
      (at) => Math.abs(getSecondsBetween(at, now)) < rateWindowSeconds,
    );
  }

  private _warnIfRateHigh() {
    const now = clock.now();
    const callCount = this._callTimestamps.length;
    if (
      !this.showApiMaxCallWarning ||
      callCount < maxAppCallsPerMinute ||
      now - this._lastRateWarningAt <= minWarningIntervalMs
    )
      return;
    this._lastRateWarningAt = now;
    showToast({ text: `API rate (${callCount} calls)!`, color: toastPalette.orange });
  }
}
