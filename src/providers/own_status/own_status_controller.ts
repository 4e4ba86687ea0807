import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import type { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import type { PlayerStatusColor, StatusObservable } from "../../models/chaining/status_observable.ts";
import { prefs } from "../../services/prefs.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { samePlayer } from "../same_player.ts";
import type { Known } from "./due_times.ts";
import { OwnAlerts } from "./own_alerts.ts";

const pollSeconds = 20;

/** What the game tells of the player beside their state; undefined: it hasn't yet. */
type Rest = Omit<Known, "profile" | "triggers">;
const unknown: Rest = { misc: null, virus: undefined, rankedWar: undefined };

/**
 * The player's own state: whoever reads it hands it over here, and whoever needs it takes it from here. The alerts for
 * what is due in the player's life follow it.
 */
export class OwnStatusController {
  readonly alerts: OwnAlerts;
  statusModel: BarsStatusCooldownsModel | null = null;
  /** New after each look at the player's status. */
  statusObservable: StatusObservable | null = null;
  statusColor: PlayerStatusColor = "ok";
  /** Seconds since the epoch: the end of the stay, or the landing. */
  statusUntil = 0;
  /** Why its last question to the game got no answer. */
  failure: ApiError | null = null;
  /** "profile" while the dashboard hands over what it has read, so that the game isn't asked twice. */
  statusSource: "provider" | "profile" = "provider";
  private _rest = unknown;
  private _asking: Promise<BarsStatusCooldownsModel | null> | null = null;
  private _isCounterEnabled = true;
  private _asked = 0;
  private _answered = 0;
  private _askedAt = 0;
  private _followers = 0;
  private _stopTicking: (() => void) | undefined;
  /** Nobody sees the app. */
  private _isPaused = false;

  constructor() {
    this.alerts = new OwnAlerts(() => ({
      ...this._rest,
      profile: this.statusModel,
      triggers: {
        energy: the("SettingsProvider").energyNotificationValue,
        nerve: the("SettingsProvider").nerveNotificationValue,
      },
    }));
    type Unseen = "_asking" | "_asked" | "_answered" | "_askedAt" | "_followers" | "_stopTicking" | "_isPaused";
    makeAutoObservable<this, Unseen | "_rest">(
      this,
      {
        alerts: false,
        statusModel: observableRef,
        statusObservable: observableRef,
        failure: observableRef,
        _rest: observableRef,
        _asking: false,
        _asked: false,
        _answered: false,
        _askedAt: false,
        _followers: false,
        _stopTicking: false,
        _isPaused: false,
      },
      { autoBind: true },
    );
  }

  onInit() {
    unawaited(prefs.getStatusColorWidgetEnabled().then(this._setCounter), "status counter");
  }

  /** The player is in hospital, in jail or away. */
  get statusColorIsShown() {
    return this.statusColor !== "ok";
  }

  /** The browser's quick menu counts down how long that lasts. */
  get statusColorWidgetEnabled() {
    return this._isCounterEnabled;
  }
  set statusColorWidgetEnabled(on: boolean) {
    this._isCounterEnabled = on;
    unawaited(prefs.setStatusColorWidgetEnabled(on), "status counter");
  }

  /** Takes what the dashboard has read, or asks the game while the dashboard is at rest. */
  async getOrSetStatus({ externalStatusModel }: { externalStatusModel?: BarsStatusCooldownsModel } = {}) {
    if (this.statusSource === "provider") await this._ask();
    else if (externalStatusModel) this._take(externalStatusModel, ++this._asked);
    await this.alerts.check();
  }

  /**
   * Asks the game, whoever else reads the state; those who ask meanwhile share the answer. Null: it doesn't tell, or by now
   * another player is there.
   */
  async askNow(): Promise<BarsStatusCooldownsModel | null> {
    const model = await this._ask();
    unawaited(this.alerts.check(), "alerts");
    return model;
  }

  private async _ask() {
    // While the app starts there is no player yet.
    if (the("UserController").apiKey === "") return null;
    this._asking ??= this._askAnew();
    return this._asking;
  }

  private async _askAnew(): Promise<BarsStatusCooldownsModel | null> {
    const isSame = samePlayer();
    const number = ++this._asked;
    this._askedAt = clock.now();
    const model = await ApiCallsV1.getBarsAndPlayerStatus();
    if (!isSame()) return null;
    this._asking = null;
    this._fail(model instanceof ApiError ? model : null);
    if (model instanceof ApiError) return null;
    this._take(model, number);
    return model;
  }

  /** What the dashboard reads beside the state. */
  async learn(told: Partial<Rest>) {
    this._rest = { ...this._rest, ...told };
    await this.alerts.check();
  }

  /** Keeps the status fresh until the returned function is called. */
  startStatusColorRequests(): () => void {
    if (this._followers++ === 0) {
      this._stopTicking = ticker.every(pollSeconds, this._look);
      unawaited(this._look, "own status");
    }
    return () => {
      if (--this._followers === 0) this._stopTicking?.();
    };
  }

  private async _look() {
    // The dashboard hands over what it reads.
    if (this.statusSource !== "provider") return;
    // The chain watcher asks too.
    const isFresh = Math.abs(clock.now() - this._askedAt) < (pollSeconds / 2) * 1000;
    if (!isFresh && !this._isPaused && the("UserController").apiKey !== "") await this.getOrSetStatus();
  }

  pause(isPaused: boolean) {
    this._isPaused = isPaused;
  }

  private _take(model: BarsStatusCooldownsModel, number: number) {
    // A late answer never replaces a newer one.
    if (number < this._answered) return;
    this._answered = number;
    this.statusModel = model;
    const { status, travel } = model;
    if (status?.color === "green") this._become("ok", 0);
    else if (status?.color === "red") this._become(status.state === "Jail" ? "jail" : "hospital", status.until ?? 0);
    else if (status?.color === "blue") this._become("travel", travel?.timestamp ?? 0);
    else return;
    this.statusObservable = { statusColor: this.statusColor, barsAndStatusModel: model };
  }

  private _fail(failure: ApiError | null) {
    this.failure = failure;
  }

  private _become(color: PlayerStatusColor, until: number) {
    this.statusColor = color;
    this.statusUntil = until;
  }

  /** It was another player's. */
  forget() {
    this.statusModel = null;
    this.statusObservable = null;
    this.failure = null;
    this._rest = unknown;
    this._asking = null;
    this._become("ok", 0);
  }

  private _setCounter(on: boolean) {
    this._isCounterEnabled = on;
  }
}
