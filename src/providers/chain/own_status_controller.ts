import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import type { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import type { PlayerStatusColor, StatusObservable } from "../../models/chaining/status_observable.ts";
import { prefs } from "../../services/prefs.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";

const pollSeconds = 20;

/** The player's own bars and status, for all that shows them outside the dashboard. */
export class OwnStatusController {
  statusModel: BarsStatusCooldownsModel | null = null;
  /** New after each look at the player's status. */
  statusObservable: StatusObservable | null = null;
  statusColor: PlayerStatusColor = "ok";
  /** Seconds since the epoch: the end of the stay, or the landing. */
  statusUntil = 0;
  /** "profile" while the dashboard hands over what it has read, so that the game isn't asked twice. */
  statusSource: "provider" | "profile" = "provider";
  private _isCounterEnabled = true;
  private _asked = 0;
  private _answered = 0;
  private _askedAt = 0;
  private _followers = 0;
  private _stopTicking: (() => void) | undefined;
  /** Nobody sees the app. */
  private _isPaused = false;

  constructor() {
    makeAutoObservable<this, "_asked" | "_answered" | "_askedAt" | "_followers" | "_stopTicking" | "_isPaused">(
      this,
      {
        statusModel: observableRef,
        statusObservable: observableRef,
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
    const number = ++this._asked;
    const { playerId } = the("UserController");
    let model: BarsStatusCooldownsModel | ApiError | undefined = externalStatusModel;
    if (this.statusSource === "provider") {
      this._askedAt = clock.now();
      model = await ApiCallsV1.getBarsAndPlayerStatus();
    }
    // A late answer never replaces a newer one, nor shows one player's status to another.
    const isLate = number < this._answered || playerId !== the("UserController").playerId;
    if (!model || model instanceof ApiError || isLate) return;
    this._answered = number;
    this._take(model);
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
    // The chain watcher asks too.
    const isFresh = Math.abs(clock.now() - this._askedAt) < (pollSeconds / 2) * 1000;
    if (!isFresh && !this._isPaused && the("UserController").apiKey !== "") await this.getOrSetStatus();
  }

  pause(isPaused: boolean) {
    this._isPaused = isPaused;
  }

  private _take(model: BarsStatusCooldownsModel) {
    this.statusModel = model;
    const { status, travel } = model;
    if (status?.color === "green") this._become("ok", 0);
    else if (status?.color === "red") this._become(status.state === "Jail" ? "jail" : "hospital", status.until ?? 0);
    else if (status?.color === "blue") this._become("travel", travel?.timestamp ?? 0);
    else return;
    this.statusObservable = { statusColor: this.statusColor, barsAndStatusModel: model };
  }

  private _become(color: PlayerStatusColor, until: number) {
    this.statusColor = color;
    this.statusUntil = until;
  }

  /** It was another player's. */
  forget() {
    this.statusModel = null;
    this.statusObservable = null;
    this._become("ok", 0);
  }

  private _setCounter(on: boolean) {
    this._isCounterEnabled = on;
  }
}
