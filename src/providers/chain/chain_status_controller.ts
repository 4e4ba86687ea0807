import { makeAutoObservable, observableRef, reaction } from "mobx";
import { hasPage } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import type { ChainModel } from "../../models/chaining/chain_model.ts";
import type { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import type { WatchDefcon } from "../../models/chaining/watch_defcon.ts";
import { platform } from "../../platform/platform.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { two } from "../../utils/numbers.ts";
import { pause } from "../../utils/pause.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { showWhileSilenced } from "../notifications/alert_signals.ts";
import { raiseAlarm } from "./chain_alarms.ts";
import { ChainCountdown } from "./chain_countdown.ts";
import { attackTargets } from "./panic_attack.ts";
import { armedColor, levelLooks, tick, watcherSounds } from "./watch_levels.ts";
import { WatcherChoices } from "./watcher_choices.ts";

/** Between two questions to the game: while a chain runs, else with and without the counter of the player's status. */
const runningSeconds = 10;
const countingSeconds = 20;
const restingSeconds = 30;
/** The third failure in a row counts. */
const failuresBorne = 2;
/** So much more or less than a second between two ticks: the clock was set, or the machine or this page slept. */
const jumpMs = 3_000;
/** So long the game may take to say how much is left after that, or when the chain is followed anew. */
const doubtMs = 5_000;
/** With fewer hits there is no chain to lose yet. */
const firstHits = 10;

/**
 * Follows the faction's chain while a chain bar shows it. When the player switches the watcher on, it goes on wherever
 * in the app they are, and raises an alarm for each part of the chain's time-out.
 */
export class ChainStatusController {
  readonly choices = new WatcherChoices();
  chainModel: ChainModel | null = null;
  secondsLeft = 0;
  /** "04:59", or "01:05:09" of a cooldown; empty while unknown. It stands still while the game doesn't answer. */
  clockText = "";
  /** Its own poll of the chain is running, so that `chainModel` is fresh. */
  statusTimersActive = false;
  watcherActive = false;
  panicModeActive = false;
  watchDefcon: WatchDefcon = "off";
  /** Of a level's two colours the second one's turn. */
  private _isOffBeat = false;
  private readonly _countdown = new ChainCountdown();
  /** Panic mode has attacked, and the game hasn't told since that the chain is out of danger. */
  private _hasStruck = false;
  /** In a row. */
  private _failures = 0;
  private _asked = 0;
  private _answered = 0;
  /** 0: ask at once. */
  private _lastPoll = 0;
  private _bars = 0;
  /** When the clock was last looked at. */
  private _ticked = Number.NaN;
  /** By the machine's steady count; 0: the game has answered since. */
  private _doubtedUntil = 0;
  private _stopTicking: (() => void) | undefined;

  constructor() {
    type Unseen = "_countdown" | "_asked" | "_answered" | "_lastPoll" | "_bars" | "_ticked" | "_doubtedUntil";
    makeAutoObservable<this, Unseen | "_stopTicking">(
      this,
      {
        choices: false,
        chainModel: observableRef,
        _countdown: false,
        _asked: false,
        _answered: false,
        _lastPoll: false,
        _bars: false,
        _ticked: false,
        _doubtedUntil: false,
        _stopTicking: false,
      },
      { autoBind: true },
    );
  }

  onInit() {
    clock.onMoved(this._askAnew);
    // A watch that goes on after a reload begins before the player is known.
    reaction(() => the("UserController").factionId, this._askAnew);
  }

  get panicTargets(): readonly PanicTargetModel[] {
    return this.choices.panicTargets;
  }
  addPanicTarget(target: PanicTargetModel) {
    this.choices.addPanicTarget(target);
  }
  removePanicTargetById(id: number | null) {
    this.choices.removePanicTarget(id);
  }

  /** No usable answer: before the first, and once the game has failed for a while. */
  get apiFailed(): boolean {
    return this.chainModel === null || this._failures > failuresBorne;
  }

  /** The first answer is still on its way. */
  get isAsking(): boolean {
    return this.chainModel === null && this._failures === 0;
  }

  /** Around the app and beside the chain bar. */
  get pulseColor(): string {
    if (this.watchDefcon === "green1" && this.panicModeActive && this._isRunning) return armedColor;
    const [color, other = color] = levelLooks[this.watchDefcon].colors;
    return this._isOffBeat ? other : color;
  }

  /** The chain bar offers panic mode. */
  get canPanic(): boolean {
    return this.choices.panicModeEnabled && hasPage("WebViewPanic");
  }

  /** Keeps the chain fresh for a chain bar, until the returned function is called. */
  showChain(): () => void {
    this._bars++;
    this._start();
    return () => {
      this._bars--;
      this._restIfAlone();
    };
  }

  /** Tells whether the screen will stay on, once the alarms can be heard without the host. */
  async activateWatcher(): Promise<boolean> {
    const { hand } = platform();
    this.watcherActive = true;
    the("AudioController").play(tick);
    this._start();
    const staysOn = hand.holdScreen(true);
    await this._keepSounds();
    return staysOn;
  }

  /** The line may be cut just now, and again when they are needed. */
  private async _keepSounds() {
    while (this.watcherActive) {
      try {
        await platform().hand.keepSounds(watcherSounds);
        return;
      } catch (error) {
        log(`alarm sounds: ${errorText(error)}`);
        await pause(2);
      }
    }
  }

  /** The page was loaded anew under watch. */
  async goOnWatching(inPanicMode: boolean) {
    await this.choices.loaded;
    if (inPanicMode) this.activatePanicMode();
    unawaited(this.activateWatcher(), "chain watcher");
    const text = "The chain watcher is still on, but your browser keeps its alarms silent until you tap the page";
    const action = { text: "Tap for sound", run: () => the("AudioController").play(tick) };
    showWhileSilenced({ text, seconds: null, action }, () => this.watcherActive && this.choices.sound);
  }

  /** Panic mode never runs without the watcher. */
  deactivateWatcher() {
    this.watcherActive = false;
    this.panicModeActive = false;
    this.watchDefcon = "off";
    unawaited(platform().hand.holdScreen(false), "screen");
    this._restIfAlone();
  }

  activatePanicMode() {
    this.panicModeActive = true;
  }
  deactivatePanicMode() {
    this.panicModeActive = false;
  }

  /** Whether the player can switch panic mode on at all. */
  enablePanicMode(panicModeEnabled: boolean) {
    if (!panicModeEnabled) this.panicModeActive = false;
    this.choices.change({ panicModeEnabled });
  }

  private get _isRunning(): boolean {
    return (this.chainModel?.chain.current ?? 0) >= firstHits && this.secondsLeft >= 2;
  }

  private _start() {
    if (this.statusTimersActive) return;
    this.statusTimersActive = true;
    this._stopTicking = ticker.every(1, this._tick);
    this._askAnew();
    this._ticked = Number.NaN;
    this._count();
    // Nobody followed the chain lately. Others may have hit since: what is known says neither that it is over nor alarms.
    if (this.secondsLeft === 0 && this.chainModel?.chain.timeout) this.clockText = "";
    this._doubtedUntil = performance.now() + doubtMs;
    this._tick();
  }

  private _restIfAlone() {
    if (this._bars > 0 || this.watcherActive) return;
    this._stopTicking?.();
    this.statusTimersActive = false;
  }

  private _tick() {
    this._noticeJump();
    if (performance.now() >= this._doubtedUntil) {
      this._count();
      if (this.watcherActive) this._watch();
    }
    // A tick may come a little early.
    if (clock.since(this._lastPoll) >= this._pollSeconds * 1000 - 500) this._poll();
  }

  /** No alarm may come of a clock that was set; after a sleep it comes with the game's answer. */
  private _noticeJump() {
    const now = clock.now();
    const isJump = Math.abs(now - this._ticked - 1000) > jumpMs;
    this._ticked = now;
    if (!isJump) return;
    // Where every tick comes late, a game that doesn't answer must not put the alarm off for ever.
    if (this._doubtedUntil === 0) this._doubtedUntil = performance.now() + doubtMs;
    this._askAnew();
  }

  private get _pollSeconds(): number {
    const { current, cooldown } = this.chainModel?.chain ?? {};
    // After a first failure one may be running.
    const isInDoubt = this.chainModel === null && this._failures > 0;
    if (isInDoubt || ((current ?? 0) >= firstHits && !cooldown)) return runningSeconds;
    return the("OwnStatusController").statusColorWidgetEnabled ? countingSeconds : restingSeconds;
  }

  private _count() {
    this.secondsLeft = this._countdown.secondsLeft;
    if (!this.apiFailed) this.clockText = clockOf(this.secondsLeft, Boolean(this.chainModel?.chain.cooldown));
  }

  private _poll() {
    this._lastPoll = clock.now();
    unawaited(this.getChainStatus(), "chain");
    unawaited(the("OwnStatusController").getOrSetStatus(), "own status");
  }

  async getChainStatus() {
    if (the("UserController").factionId === 0) return;
    const number = ++this._asked;
    const answer = await ApiCallsV1.getChainStatus();
    // A late answer never replaces a newer one.
    if (number < this._answered) return;
    this._answered = number;
    this._take(answer);
  }

  private _take(answer: ChainModel | ApiError) {
    if (answer instanceof ApiError) {
      this._failures++;
      return;
    }
    this._failures = 0;
    this.chainModel = answer;
    this._countdown.follow(answer.chain);
    this._count();
    if (this._doubtedUntil === 0) return;
    this._doubtedUntil = 0;
    if (this.watcherActive) this._watch();
  }

  /** Decides on the level, once a second. */
  private _watch() {
    const level = this._levelNow();
    this._isOffBeat = level === this.watchDefcon && !this._isOffBeat;
    if (level === this.watchDefcon) return;
    this.watchDefcon = level;
    const { alarm } = levelLooks[level];
    const hasFailed = level === "apiFail";
    if (alarm) raiseAlarm(alarm, this._alarmText(hasFailed), this.choices);
    if (level === "panic" || (hasFailed && this.panicModeActive && this.choices.apiFailurePanic)) {
      unawaited(attackTargets(this.panicTargets, this._hasStruck), "panic attack");
      this._hasStruck = true;
    } else if (!this.apiFailed) this._hasStruck = false;
  }

  private _alarmText(hasFailed: boolean): string {
    if (!hasFailed) return `Less than ${this.clockText} remaining!`;
    return this.clockText ? `Last positive check was at ${this.clockText} remaining!` : "The time left is unknown!";
  }

  private _levelNow(): WatchDefcon {
    const { apiFailureAlert, panicValue, bands } = this.choices;
    if (this.apiFailed) return apiFailureAlert && this._failures > failuresBorne ? "apiFail" : "off";
    if (this.chainModel?.chain.cooldown) return "cooldown";
    if (!this._isRunning) return "green1";
    if (this.panicModeActive) return this.secondsLeft > panicValue ? "green1" : "panic";
    return bands.at(this.secondsLeft) ?? "green1";
  }

  /** It was another faction's. What is still to be answered was asked about that one. */
  forgetChain() {
    this.chainModel = null;
    this.clockText = "";
    this._failures = 0;
    this._answered = this._asked + 1;
    this._askAnew();
  }

  /** The clock was set, nobody looked or there is another chain: whatever the game tells next counts. */
  private _askAnew() {
    this._countdown.forget();
    this._lastPoll = 0;
  }
}

function clockOf(seconds: number, withHours: boolean): string {
  const rest = `${two((seconds / 60) % 60)}:${two(seconds % 60)}`;
  return withHours ? `${two(seconds / 3600)}:${rest}` : rest;
}
