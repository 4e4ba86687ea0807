import { makeAutoObservable, observableRef, reaction } from "mobx";
import { the } from "../../config/registry.ts";
import type { ChainModel } from "../../models/chaining/chain_model.ts";
import type { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import type { WatchDefcon } from "../../models/chaining/watch_defcon.ts";
import { platform } from "../../platform/platform.ts";
import { GameDataRequest, keepGameDataUpdated } from "../../services/game_actions.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { padToTwoDigits } from "../../utils/numbers.ts";
import { pauseForSeconds } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { isActiveClient } from "../active_client.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { showToastWhileSoundBlocked } from "../notifications/alert_signals.ts";
import {
  allWatcherSoundUrls,
  colorsAndAlarmByAlertLevel,
  panicArmedColor,
  watcherSwitchedOnSoundUrl,
} from "./alert_level_signals.ts";
import { raiseAlarm } from "./chain_alarms.ts";
import { ChainCountdown } from "./chain_countdown.ts";
import { storeWatcherState } from "./follow_watcher_state.ts";
import { openPanicAttack } from "./panic_attack.ts";
import { WatcherSettings } from "./watcher_settings.ts";

/** Seconds between two requests for the chain. */
const pollSecondsWhileChainRuns = 10;
const pollSecondsInDanger = 2;
const defaultPollSeconds = 20;
/** Number of failed requests in a row that are ignored. The next failure counts as an outage. */
const maxIgnoredFailures = 2;
/**
 * Maximum difference from one second between two ticks. A larger one means that the clock was set, or that the device
 * or page slept.
 */
const maxTickDeviationMs = 3_000;
/**
 * Maximum time to wait until the game confirms the time left, after ticks were missing or when the app starts to follow
 * the chain.
 */
const maxTimeLeftConfirmationWaitMs = 5_000;
/**
 * Maximum time that a due alarm waits until the game confirms the time left. Less than a second, so that the wait ends
 * at the next tick even if that comes early.
 */
const maxAlarmDelayMs = 500;
/** Minimum number of hits of a running chain. With fewer hits there is no chain to lose yet. */
const minHitsOfChain = 10;

/**
 * Follows the faction's chain while a chain bar is on screen or the chain watcher is on. The watcher runs everywhere in
 * the app, and raises an alarm for each alert band of the time left.
 */
export class ChainStatusController {
  readonly watcherSettings = new WatcherSettings();
  chainModel: ChainModel | null = null;
  /** Seconds until the end of the chain, or of its cooldown. */
  secondsLeft = 0;
  /**
   * Time left, such as "04:59", or "01:05:09" for a cooldown. Empty while unknown. Stays unchanged while the game
   * doesn't respond.
   */
  clockText = "";
  /** Whether the chain is requested regularly, so that `chainModel` is up to date. */
  statusTimersActive = false;
  watcherActive = false;
  /** Whether the app opens an attack by itself when the chain is about to end. */
  panicModeActive = false;
  /** Current alert level of the chain watcher, which rises as the chain's time runs out. */
  watchDefcon: WatchDefcon = "off";
  /** Whether the second of the alert level's two alternating colours is shown. */
  private _showsSecondColor = false;
  readonly #chainCountdown = new ChainCountdown();
  /** Whether panic mode has attacked since the chain was last out of danger. */
  private _hasOpenedPanicAttackInDanger = false;
  /** Number of failed requests in a row. */
  private _failedRequestCount = 0;
  /** The newest request that has been answered, also by an error. */
  #lastAnsweredRequest = new GameDataRequest(0);
  /** How long the game took for its last response. */
  #lastResponseDurationMs = 0;
  /** Level of the next alarm, for which the chain was last requested. Undefined: no alarm is near. */
  #nextAlarm: WatchDefcon | undefined;
  #requestBeforeAlarm = new GameDataRequest(0);
  /** The present level by the time left. Its alarm may still wait for the response to that request. */
  #reachedLevel: WatchDefcon = "off";
  /** When the time left reached that level, by `performance.now()`. */
  #levelReachedAt = 0;
  #lastRequest = new GameDataRequest(0);
  #visibleChainBarCount = 0;
  /** Time of the last tick, compared with `clock.nowWithoutOffset()`. */
  #lastTickAt = Number.NaN;
  /**
   * End of the time in which the chain's time left is unconfirmed and raises no alarm. Compared with
   * `performance.now()`; 0: the game has confirmed it.
   */
  #timeLeftUnconfirmedUntil = 0;
  #stopTimers: (() => void) | undefined;

  constructor() {
    makeAutoObservable(
      this,
      {
        watcherSettings: false,
        chainModel: observableRef,
      },
      { autoBind: true },
    );
  }

  onInit() {
    // Requests the chain again when the user's faction changes or becomes known, which after a reload is later than
    // the start of the chain watcher.
    reaction(() => the("UserController").factionId, this._requestChainAtNextTick);
  }

  get panicTargets(): readonly PanicTargetModel[] {
    return this.watcherSettings.panicTargets;
  }
  addPanicTarget(target: PanicTargetModel) {
    this.watcherSettings.addPanicTarget(target);
  }
  removePanicTargetById(id: number | null) {
    this.watcherSettings.removePanicTarget(id);
  }

  /** Whether there is no usable response from the game: before the first one, or after several failures in a row. */
  get apiFailed(): boolean {
    return this.chainModel === null || this._failedRequestCount > maxIgnoredFailures;
  }

  /** Whether the first response is still on its way. */
  get isChainLoading(): boolean {
    return this.chainModel === null && this._failedRequestCount === 0;
  }

  /** Current colour of the border around the app and of the light beside the chain bar. */
  get pulseColor(): string {
    if (this.watchDefcon === "green1" && this.panicModeActive && this._isChainRunning) return panicArmedColor;
    const [color, secondColor = color] = colorsAndAlarmByAlertLevel[this.watchDefcon].colors;
    return this._showsSecondColor ? secondColor : color;
  }

  /** Keeps the chain and the user's energy up to date for a chain bar, until the returned function is called. */
  keepChainUpdated(): () => void {
    const stopStatusUpdates = the("OwnStatusController").keepStatusUpdated();
    this.#visibleChainBarCount++;
    this._startPolling();
    return () => {
      stopStatusUpdates();
      this.#visibleChainBarCount--;
      this._stopPollingIfUnused();
    };
  }

  /**
   * Switches the chain watcher on. Resolves once the alarm sounds are stored in the browser, with whether the screen
   * will stay on.
   */
  activateWatcher(): Promise<boolean> {
    the("AudioController").play(watcherSwitchedOnSoundUrl);
    const staysOn = this._startWatching();
    this.saveState();
    return staysOn;
  }

  private async _startWatching(): Promise<boolean> {
    this.watcherActive = true;
    this._startPolling();
    const staysOn = platform().clientDevice.keepScreenOn(isActiveClient());
    await this._preloadAlarmSounds();
    return staysOn;
  }

  /**
   * Stores the alarm sounds in the browser, as the host may be offline when an alarm is due. Retries until that
   * succeeds.
   */
  private async _preloadAlarmSounds() {
    while (this.watcherActive) {
      try {
        await platform().clientDevice.preloadSoundsForOffline(allWatcherSoundUrls);
        return;
      } catch (error) {
        log(`alarm sounds: ${errorText(error)}`);
        await pauseForSeconds(2);
      }
    }
  }

  /**
   * Follows the stored state, which the user may have changed on another device. Makes no sound, as each change between
   * the user's devices is a reload.
   */
  followState(state: string | undefined) {
    this.panicModeActive = state === "panic";
    const isOn = this.panicModeActive || state === "chain";
    if (isOn === this.watcherActive) return;
    if (!isOn) return this._stopWatching();
    unawaited(this._startWatching(), "chain watcher");
    if (!isActiveClient()) return;
    const text = "The chain watcher is still on, but your browser keeps its alarms silent until you tap the page";
    const action = { text: "Tap for sound", run: () => the("AudioController").play(watcherSwitchedOnSoundUrl) };
    showToastWhileSoundBlocked({ text, seconds: null, action }, () => this.watcherActive && this.watcherSettings.sound);
  }

  /** Switches the chain watcher off, and panic mode with it. */
  deactivateWatcher() {
    this._stopWatching();
    this.saveState();
  }

  private _stopWatching() {
    this.watcherActive = false;
    this.panicModeActive = false;
    this.watchDefcon = "off";
    unawaited(platform().clientDevice.keepScreenOn(false), "screen");
    this._stopPollingIfUnused();
  }

  activatePanicMode() {
    this.panicModeActive = true;
    this.saveState();
  }
  deactivatePanicMode() {
    this.panicModeActive = false;
    this.saveState();
  }

  /** Stores in the host what the user has chosen, for their other devices and after a reload. */
  saveState() {
    const state = this.panicModeActive ? "panic" : this.watcherActive ? "chain" : "";
    unawaited(storeWatcherState(state), "chain watcher");
  }

  /** Sets whether the chain bar offers panic mode. */
  enablePanicMode(panicModeEnabled: boolean) {
    if (!panicModeEnabled) this.deactivatePanicMode();
    this.watcherSettings.changeSettings({ panicModeEnabled });
  }

  private get _isChainRunning(): boolean {
    return (this.chainModel?.chain.current ?? 0) >= minHitsOfChain && this.secondsLeft >= 2;
  }

  private _startPolling() {
    if (this.statusTimersActive) return;
    this.statusTimersActive = true;
    const stopTicker = taskTicker.runEverySeconds(1, this._updateEverySecond, { runsInWaitingClient: true });
    const stopRequests = keepGameDataUpdated(this._requestChainIfDue, { runsInWaitingClient: true });
    this.#stopTimers = () => {
      stopTicker();
      stopRequests();
    };
    this._requestChainAtNextTick();
    this.#lastTickAt = Number.NaN;
    this._updateTimeLeft();
    // Shows an empty text instead of "00:00" until the game responds. The last known time left is outdated, as other
    // players may have hit since.
    if (this.secondsLeft === 0 && this.chainModel?.chain.timeout) this.clockText = "";
    this.#timeLeftUnconfirmedUntil = performance.now() + maxTimeLeftConfirmationWaitMs;
    this._updateEverySecond();
    this._requestChainIfDue();
  }

  private _stopPollingIfUnused() {
    if (this.#visibleChainBarCount > 0 || this.watcherActive) return;
    this.#stopTimers?.();
    this.statusTimersActive = false;
  }

  private _updateEverySecond() {
    if (!this.watcherActive && !isActiveClient()) return;
    this._showsSecondColor = !this._showsSecondColor;
    this._checkForClockJump();
    if (performance.now() >= this.#timeLeftUnconfirmedUntil) {
      this._updateTimeLeft();
      if (this.watcherActive) {
        this._requestChainBeforeAlarm();
        this._updateAlertLevelAndReact();
      }
    }
  }

  private _requestChainIfDue() {
    if (!this.watcherActive && !isActiveClient()) return;
    if (this.#lastRequest.isDueAgain(this._pollIntervalSeconds)) unawaited(this.getChainStatus(), "chain");
  }

  /**
   * Requests the chain before each alarm, as somebody may have hit since the last response. If the game is slow, sends
   * the request that much earlier.
   */
  private _requestChainBeforeAlarm() {
    const nextLevel = this._getAlertLevelAt(this.secondsLeft - Math.round(this.#lastResponseDurationMs / 1000));
    const nextAlarm = this._isNewChainAlarm(nextLevel) ? nextLevel : undefined;
    // After missing ticks, the chain was requested before, and the alarm has waited long enough.
    if (nextAlarm === this.#nextAlarm || this.#timeLeftUnconfirmedUntil !== 0) return;
    this.#nextAlarm = nextAlarm;
    if (!nextAlarm) return;
    unawaited(this.getChainStatus(), "chain");
    this.#requestBeforeAlarm = this.#lastRequest;
  }

  /** Whether the level raises an alarm because of the chain's time left, and isn't the current one. */
  private _isNewChainAlarm(level: WatchDefcon): boolean {
    const { alarmSoundAndTitle } = colorsAndAlarmByAlertLevel[level];
    return level !== this.watchDefcon && level !== "apiFail" && alarmSoundAndTitle !== undefined;
  }

  /** Asks the game for the time left after the device's clock has jumped. A clock that was set must not raise an alarm. */
  private _checkForClockJump() {
    const now = clock.nowWithoutOffset();
    const hasClockJumped = Math.abs(now - this.#lastTickAt - 1000) > maxTickDeviationMs;
    this.#lastTickAt = now;
    if (!hasClockJumped) return;
    // Doesn't extend a wait that has begun. In a hidden page, browsers can delay every tick, so that each of them looks
    // like a jump. If the game didn't respond then, either, no alarm would ever sound.
    if (this.#timeLeftUnconfirmedUntil === 0)
      this.#timeLeftUnconfirmedUntil = performance.now() + maxTimeLeftConfirmationWaitMs;
    this._requestChainAtNextTick();
  }

  private get _pollIntervalSeconds(): number {
    const { current, cooldown, timeout } = this.chainModel?.chain ?? {};
    const hasChain = (current ?? 0) >= minHitsOfChain;
    const isChainInDanger = this.watchDefcon === "panic" || (hasChain && this.secondsLeft < 30 && Boolean(timeout));
    // Shows soon that somebody has saved the chain, as the user would waste energy on another hit. But if the game refuses
    // requests, more of them would soon count as an outage.
    if (isChainInDanger && isActiveClient() && this._failedRequestCount === 0) return pollSecondsInDanger;
    // Polls as often as with a chain if the first request has failed, because a chain may be running.
    const mayHaveChain = this.chainModel === null && this._failedRequestCount > 0;
    if (mayHaveChain || (hasChain && !cooldown)) return pollSecondsWhileChainRuns;
    return defaultPollSeconds;
  }

  private _updateTimeLeft() {
    this.secondsLeft = this.#chainCountdown.phaseSecondsLeft;
    if (!this.apiFailed) this.clockText = formatTimeLeft(this.secondsLeft, Boolean(this.chainModel?.chain.cooldown));
  }

  /** Requests the chain from the game and updates `chainModel`. */
  async getChainStatus() {
    const request = new GameDataRequest();
    this.#lastRequest = request;
    if (the("UserController").factionId === 0) return;
    const requestedAt = performance.now();
    const response = await ApiCallsV1.getChainStatus();
    if (!(response instanceof ApiError)) this.#lastResponseDurationMs = performance.now() - requestedAt;
    // Ignores a late response, so that it doesn't replace a newer one.
    if (!request.isNewerThan(this.#lastAnsweredRequest)) return;
    this.#lastAnsweredRequest = request;
    this._handleResponse(response);
  }

  private _handleResponse(response: ChainModel | ApiError) {
    if (response instanceof ApiError) {
      this._failedRequestCount++;
      return;
    }
    this._failedRequestCount = 0;
    this.chainModel = response;
    this.#chainCountdown.update(response.chain);
    this._updateTimeLeft();
    this.#timeLeftUnconfirmedUntil = 0;
    if (this.watcherActive) this._updateAlertLevelAndReact();
  }

  /** Updates the alert level. A new level raises its alarm. */
  private _updateAlertLevelAndReact() {
    const level = this._getAlertLevelAt(this.secondsLeft);
    if (level !== this.#reachedLevel) this.#levelReachedAt = performance.now();
    this.#reachedLevel = level;
    const isWaitingForResponse =
      this.#requestBeforeAlarm.isNewerThan(this.#lastAnsweredRequest) &&
      performance.now() < this.#levelReachedAt + maxAlarmDelayMs;
    if (level === this.watchDefcon || (isWaitingForResponse && this._isNewChainAlarm(level))) return;
    this.watchDefcon = level;
    this._showsSecondColor = false;
    const { alarmSoundAndTitle } = colorsAndAlarmByAlertLevel[level];
    const isApiFailure = level === "apiFail";
    if (alarmSoundAndTitle) raiseAlarm(alarmSoundAndTitle, this._getAlarmText(isApiFailure), this.watcherSettings);
    if (!isActiveClient()) return;
    if (level === "panic" || (isApiFailure && this.panicModeActive && this.watcherSettings.apiFailurePanic)) {
      unawaited(openPanicAttack(this.panicTargets, this._hasOpenedPanicAttackInDanger), "panic attack");
      this._hasOpenedPanicAttackInDanger = true;
    } else if (!this.apiFailed) this._hasOpenedPanicAttackInDanger = false;
  }

  private _getAlarmText(isApiFailure: boolean): string {
    if (!isApiFailure) return `Less than ${this.clockText} remaining!`;
    return this.clockText ? `Last positive check was at ${this.clockText} remaining!` : "The time left is unknown!";
  }

  private _getAlertLevelAt(secondsLeft: number): WatchDefcon {
    const { apiFailureAlert, panicValue, alertBands: bands } = this.watcherSettings;
    if (this.apiFailed) return apiFailureAlert && this._failedRequestCount > maxIgnoredFailures ? "apiFail" : "off";
    if (this.chainModel?.chain.cooldown) return "cooldown";
    if (!this._isChainRunning) return "green1";
    if (this.panicModeActive) return secondsLeft > panicValue ? "green1" : "panic";
    return bands.findEnabledBandNameAt(secondsLeft) ?? "green1";
  }

  /** Discards the chain of the previous faction. Responses to earlier requests are ignored. */
  discardPreviousFactionChain() {
    this.chainModel = null;
    this.clockText = "";
    this._failedRequestCount = 0;
    this.#lastAnsweredRequest = new GameDataRequest(0);
    this._requestChainAtNextTick();
  }

  /**
   * Requests the chain at the next tick and accepts the response as it is. Used after a change of the device's clock or
   * the faction, or when nobody has followed the chain for a while.
   */
  private _requestChainAtNextTick() {
    this.#chainCountdown.resetAtNextResponse();
    this.#lastRequest = new GameDataRequest(0);
  }
}

function formatTimeLeft(seconds: number, withHours: boolean): string {
  const minutesAndSeconds = `${padToTwoDigits((seconds / 60) % 60)}:${padToTwoDigits(seconds % 60)}`;
  return withHours ? `${padToTwoDigits(seconds / 3600)}:${minutesAndSeconds}` : minutesAndSeconds;
}
