/**
 * The user's own status: bars, cooldowns, hospital, jail and travel. All parts of the app read it from
 * `OwnStatusController`, which also holds the reminders for the user's events (`own_reminders.ts`).
 *
 * While the dashboard is open, it passes on the data that it fetches. Otherwise the controller fetches the status
 * itself, every 20 seconds as long as something needs it: the countdown, a live update or a reminder. In hospital, it
 * also does so after each action on the game's pages with medical items.
 */
import { makeAutoObservable, observableRef, reaction } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import type { PlayerStatusColor, StatusObservable } from "../../models/chaining/status_observable.ts";
import type { DataForEventTimes } from "../../services/event_times.ts";
import { GameDataRequest, keepGameDataUpdated } from "../../services/game_actions.ts";
import { getGamePage } from "../../services/game_page.ts";
import { prefs } from "../../services/prefs.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { createSamePlayerCheck } from "../same_player_check.ts";
import { OwnReminders } from "./own_reminders.ts";

const pollIntervalSeconds = 20;

/** Clicks on the game's other pages don't update the status, as they could use up the calls of a minute. */
function isPageWithMedicalItemsOpen(): boolean {
  const pageKind = getGamePage(find("WebViewProvider")?.currentTabUrl() ?? "")?.kind;
  return pageKind === "items" || pageKind === "armoury";
}

/** Data for the user's events that isn't part of their status. Undefined values haven't been fetched yet. */
type EducationVirusAndWar = Omit<DataForEventTimes, "profile" | "chosenReminderLevels">;
const unknownEducationVirusAndWar: EducationVirusAndWar = {
  miscProfile: null,
  virus: undefined,
  rankedWar: undefined,
};

/**
 * Holds the user's own status and the reminders for its events, and keeps the status up to date for the views that need
 * it.
 */
export class OwnStatusController {
  readonly ownReminders: OwnReminders;
  /** The user's latest status, or null before the first response. */
  statusModel: BarsStatusCooldownsModel | null = null;
  /** Replaced after each update of the status, so that observers notice even an unchanged status. */
  statusObservable: StatusObservable | null = null;
  /** The user's condition, such as "hospital". Not a colour. */
  statusColor: PlayerStatusColor = "ok";
  /** End of the hospital or jail stay, or the landing time, in epoch seconds. 0 if neither applies. */
  statusUntil = 0;
  /** The error of the last request for the status, or null if that succeeded. */
  lastError: ApiError | null = null;
  /**
   * Who fetches the status: this controller ("provider") or the dashboard ("profile"), which then passes on its own
   * data.
   */
  statusSource: "provider" | "profile" = "provider";
  private _educationVirusAndWar = unknownEducationVirusAndWar;
  #runningRequest: Promise<BarsStatusCooldownsModel | null> | null = null;
  private _isStatusCountdownEnabled = true;
  /** The last request for the status, by this controller or the dashboard. */
  #lastRequest = new GameDataRequest(0);
  /** The request whose response `statusModel` is. */
  #lastAppliedRequest = new GameDataRequest(0);
  #subscriberCount = 0;
  #stopPolling: (() => void) | undefined;
  /** Whether the app is hidden, in which case nothing is fetched. */
  #isFetchingPaused = false;

  constructor() {
    this.ownReminders = new OwnReminders(() => ({
      ...this._educationVirusAndWar,
      profile: this.statusModel,
      chosenReminderLevels: {
        energy: the("SettingsProvider").energyNotificationValue,
        nerve: the("SettingsProvider").nerveNotificationValue,
      },
    }));
    type PrivateFields = "_educationVirusAndWar";
    makeAutoObservable<this, PrivateFields>(
      this,
      {
        ownReminders: false,
        statusModel: observableRef,
        statusObservable: observableRef,
        lastError: observableRef,
        _educationVirusAndWar: observableRef,
      },
      { autoBind: true },
    );
  }

  /** Loads the setting for the countdown. */
  onInit() {
    unawaited(prefs.getStatusColorWidgetEnabled().then(this._setCountdownEnabledInMemory), "status counter");
  }

  /** Whether the user is in hospital, in jail or abroad. */
  get statusColorIsShown() {
    return this.statusColor !== "ok";
  }

  /** Whether the browser's quick menu shows a countdown to the end of the stay or flight. */
  get statusColorWidgetEnabled() {
    return this._isStatusCountdownEnabled;
  }
  set statusColorWidgetEnabled(isEnabled: boolean) {
    this._isStatusCountdownEnabled = isEnabled;
    unawaited(prefs.setStatusColorWidgetEnabled(isEnabled), "status counter");
  }

  /**
   * Updates the status, then the reminders: takes the dashboard's data if the dashboard is active, else fetches the
   * status from the game. `request`: the dashboard's request.
   */
  async getOrSetStatus({
    externalStatusModel,
    request = new GameDataRequest(),
  }: {
    externalStatusModel?: BarsStatusCooldownsModel;
    request?: GameDataRequest;
  } = {}) {
    if (this.statusSource === "provider") await this._getOrSendRequest();
    else if (externalStatusModel) {
      if (request.isNewerThan(this.#lastRequest)) this.#lastRequest = request;
      this._applyStatus(externalStatusModel, request);
    }
    await this.ownReminders.syncWithEvents();
  }

  /**
   * Fetches the status from the game, even while the dashboard passes on its data. Simultaneous calls share one
   * request. Resolves to null if the request fails or the user has changed meanwhile.
   */
  async fetchStatus(): Promise<BarsStatusCooldownsModel | null> {
    const status = await this._getOrSendRequest();
    unawaited(this.ownReminders.syncWithEvents(), "own reminders");
    return status;
  }

  private async _getOrSendRequest() {
    // Sends no request while the API key is empty, as during the start of the app.
    if (the("UserController").apiKey === "") return null;
    // Doesn't share a request from before the user's last action, whose response may lack the result.
    if (this.#runningRequest && !this.#lastRequest.isOutdated) return this.#runningRequest;
    const request = this._fetchAndApplyStatus().finally(() => {
      if (this.#runningRequest === request) this.#runningRequest = null;
    });
    this.#runningRequest = request;
    return request;
  }

  private async _fetchAndApplyStatus(): Promise<BarsStatusCooldownsModel | null> {
    const isSamePlayer = createSamePlayerCheck();
    const request = new GameDataRequest();
    this.#lastRequest = request;
    const model = await ApiCallsV1.getBarsAndPlayerStatus();
    if (!isSamePlayer()) return null;
    this._setLastError(model instanceof ApiError ? model : null);
    if (model instanceof ApiError) return null;
    this._applyStatus(model, request);
    return model;
  }

  /** Stores further data that the dashboard has fetched, such as ranked wars, and updates the reminders. */
  async setEducationVirusAndWar(newData: Partial<EducationVirusAndWar>) {
    this._educationVirusAndWar = { ...this._educationVirusAndWar, ...newData };
    await this.ownReminders.syncWithEvents();
  }

  /** Keeps the status up to date until the returned function is called. */
  keepStatusUpdated(): () => void {
    if (this.#subscriberCount++ === 0) {
      this.#stopPolling = keepGameDataUpdated(this._fetchIfStale);
      unawaited(this._fetchIfStale, "own status");
    }
    return () => {
      if (--this.#subscriberCount === 0) this.#stopPolling?.();
    };
  }

  /** Keeps the status up to date whenever a reminder depends on it: the user may use the energy in the browser. */
  startRequestsForReminders() {
    let stopRequests: (() => void) | undefined;
    reaction(
      () => this.ownReminders.hasReminderDependingOnStatus,
      (isStatusNeeded) => {
        stopRequests?.();
        stopRequests = isStatusNeeded ? this.keepStatusUpdated() : undefined;
      },
      { fireImmediately: true },
    );
  }

  /**
   * Fetches the status once, unless it is kept up to date anyway. For the user's faction and company, which seldom
   * change.
   */
  async refreshOnceIfStale() {
    if (this.#subscriberCount === 0) await this._fetchIfStale();
  }

  /**
   * Fetches the status if the user has acted in the game since the last request, without waiting for the next regular
   * one.
   */
  async refreshAfterGameAction() {
    if (this.#lastRequest.isOutdated) await this.fetchStatus();
  }

  private async _fetchIfStale() {
    // Medical items shorten the stay in hospital. The user would take one too many if the countdown didn't follow at once.
    const countsGameActions =
      this.statusColor === "hospital" &&
      isPageWithMedicalItemsOpen() &&
      find("ApiCallerController")?.canSendUrgentCall !== false;
    // Leaves the regular requests to the dashboard while it passes on its own data.
    if (this.statusSource !== "provider" && !(countsGameActions && this.#lastRequest.isOutdated)) return;
    // Doesn't join a running request: each call that waits for it would update the reminders again.
    if (this.#runningRequest && !this.#lastRequest.isOutdated) return;
    const isDue = this.#lastRequest.isDueAgain(pollIntervalSeconds, countsGameActions ? 0 : undefined);
    if (isDue && !this.#isFetchingPaused && the("UserController").apiKey !== "") await this.fetchStatus();
  }

  setFetchingPaused(isFetchingPaused: boolean) {
    this.#isFetchingPaused = isFetchingPaused;
  }

  private _applyStatus(model: BarsStatusCooldownsModel, request: GameDataRequest) {
    if (!request.isNewerThan(this.#lastAppliedRequest)) return;
    this.#lastAppliedRequest = request;
    this.statusModel = model;
    // The user may join or leave a faction or company in the browser, behind which the dashboard doesn't refresh.
    the("UserController").setFactionAndCompanyIfKnown(model);
    const { status, travel } = model;
    if (status?.color === "green") this._setStatusColorAndUntil("ok", 0);
    else if (status?.color === "red")
      this._setStatusColorAndUntil(status.state === "Jail" ? "jail" : "hospital", status.until ?? 0);
    else if (status?.color === "blue") this._setStatusColorAndUntil("travel", travel?.timestamp ?? 0);
    else return;
    this.statusObservable = { statusColor: this.statusColor, barsAndStatusModel: model };
  }

  private _setLastError(error: ApiError | null) {
    this.lastError = error;
  }

  private _setStatusColorAndUntil(color: PlayerStatusColor, until: number) {
    this.statusColor = color;
    this.statusUntil = until;
  }

  /** Clears everything after another player has signed in. */
  clearPlayerData() {
    this.statusModel = null;
    this.statusObservable = null;
    this.lastError = null;
    this._educationVirusAndWar = unknownEducationVirusAndWar;
    this.#runningRequest = null;
    this.#lastRequest = new GameDataRequest(0);
    // Discards late responses about the previous player.
    this.#lastAppliedRequest = this.#lastRequest;
    this._setStatusColorAndUntil("ok", 0);
  }

  private _setCountdownEnabledInMemory(isEnabled: boolean) {
    this._isStatusCountdownEnabled = isEnabled;
  }
}
