import { makeAutoObservable } from "mobx";
import { the } from "../../config/registry.ts";
import { createCachedSerializer } from "../../models/record.ts";
import { Stakeout } from "../../models/stakeouts/stakeout.ts";
import { prefs } from "../../services/prefs.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { log } from "../../utils/log.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { withTimeout } from "../../utils/with_timeout.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import {
  type AddPlayerResult,
  type CreateFromPreviousRecord,
  StoredPlayerList,
} from "../kept_players/stored_player_list.ts";
import { chooseNextStakeout, minRefetchMs } from "./choose_next_stakeout.ts";
import { findNewEvents, getEnabledKinds, type StakeoutKind, stakeoutKinds } from "./stakeout_kinds.ts";

const nextPlayerCheckIntervalSeconds = 2;
const silenceDurationMs = 600_000;
/** When stakeouts are enabled, players whose data is older than this are fetched before alerts start. */
const maxDataAgeOnEnablingMs = 30_000;
/** When stakeouts are enabled, fetching players ends after this time, and alerts start. */
const maxEnablingWaitMs = 20_000;

/** Shows an alert above the current page, which lists the events that have occurred to a player. */
export type ShowStakeoutAlertFunction = (stakeout: Stakeout, events: readonly StakeoutKind[]) => void;

/**
 * Players whom the user watches for events such as leaving hospital. While the app is visible, one player after another
 * is fetched from the game, and a change that the user watches for triggers an alert.
 */
export class StakeoutsController {
  /**
   * Whether stakeouts are being enabled: the players are updated first, so that alerts don't start with old changes.
   */
  isEnablingStakeouts = false;
  readonly stakeoutList = new StoredPlayerList<Stakeout>({
    name: "stakeouts",
    alreadyAddedError: "already exists!",
    getId: ({ id }) => Number(id),
    parseRecord: (text) => Stakeout.fromJson(readJsonObject(text)),
    writeRecord: createCachedSerializer(Stakeout),
    loadRecordTexts: prefs.getStakeouts,
    saveRecordTexts: prefs.setStakeouts,
    createPlayerFetcher: () => this._fetchStakeoutAndGetRecordFactory,
    maxPlayersWithoutPacing: 90,
  });
  readonly #showAlert: ShowStakeoutAlertFunction;
  /** When each player was last checked, in epoch milliseconds, by player id. */
  readonly #lastCheckTimes = new Map<string, number>();
  /** Number of requests so far. Requests are numbered, so that a late response can't replace newer data. */
  #lastRequestNumber = 0;
  readonly #playerIdsBeingChecked = new Set<string>();
  /**
   * Players who weren't watched before, or couldn't be updated when stakeouts were enabled. Their next fetch only records
   * their state, and triggers no alert.
   */
  readonly #newlyWatchedIds = new Set<string>();
  #stopCheckTimer: (() => void) | undefined;

  constructor(showAlert: ShowStakeoutAlertFunction) {
    this.#showAlert = showAlert;
    makeAutoObservable(
      this,
      {
        stakeoutList: false,
      },
      { autoBind: true },
    );
  }

  /** Starts the regular checks of players. */
  startTimer() {
    this.stopTimer();
    this.#stopCheckTimer = taskTicker.runEverySeconds(nextPlayerCheckIntervalSeconds, this._checkNextPlayer);
  }
  stopTimer() {
    this.#stopCheckTimer?.();
  }

  /** Whether alerts are active. False while `enableStakeOuts` is still updating the players. */
  get stakeoutsEnabled() {
    return the("SettingsProvider").stakeoutsEnabled && !this.isEnablingStakeouts;
  }

  addStakeout(playerId: string): Promise<AddPlayerResult> {
    return this.stakeoutList.addPlayer(playerId, this._fetchStakeoutAndGetRecordFactory);
  }

  /**
   * Enables all stakeouts. Updates the players first, so that changes from the time when stakeouts were disabled
   * trigger no alerts.
   */
  async enableStakeOuts() {
    if (this.isEnablingStakeouts) return;
    this._setIsEnablingStakeouts(true);
    the("SettingsProvider").stakeoutsEnabled = true;
    try {
      await this.stakeoutList.whenLoaded;
      const outdatedStakeouts = this.stakeoutList.players.filter(
        (stakeout) =>
          getEnabledKinds(stakeout).length > 0 && clock.getMsSince(stakeout.lastFetch ?? 0) > maxDataAgeOnEnablingMs,
      );
      const refreshRun = this.stakeoutList.refreshPlayers(
        outdatedStakeouts.map(({ id }) => Number(id)),
        outdatedStakeouts.length,
      );
      await withTimeout(refreshRun.whenFinished, maxEnablingWaitMs, new Error("The game takes its time")).catch(
        refreshRun.stop,
      );
      // Players who couldn't be updated may have changed before. Their next fetch triggers no alert either.
      for (const { id, lastFetch } of outdatedStakeouts)
        if (this.stakeoutList.getPlayer(Number(id))?.lastFetch === lastFetch) this.#newlyWatchedIds.add(id);
      const { updatedCount, failedCount, isSlowedDownAfterFailure } = refreshRun;
      // Without a failure, the run only waited for its turn, as others needed the calls.
      if (updatedCount > 0 || (failedCount === 0 && !isSlowedDownAfterFailure)) return;
      showToast({
        text: "Stakeouts have been enabled but targets could not be updated (API returned error).\n\nBe aware that you might get false notifications when API information is regained.",
        color: toastPalette.orange,
        seconds: 8,
      });
    } finally {
      this._setIsEnablingStakeouts(false);
    }
  }
  disableStakeouts() {
    the("SettingsProvider").stakeoutsEnabled = false;
  }

  /** Silences all alerts for ten minutes. */
  sleepStakeouts() {
    the("SettingsProvider").stakeoutsSleepTime = clock.now() + silenceDurationMs;
    showSilenceChangeToast("Stakeouts silenced for 10 minutes!");
  }
  /** Ends the silence early. */
  disableSleepStakeouts() {
    the("SettingsProvider").stakeoutsSleepTime = 0;
    showSilenceChangeToast("Stakeouts alerts re-enabled!");
  }

  /** Turns one kind of alert on or off for a player. The first kind also fetches the player's present state. */
  async setAlertEnabled(stakeout: Stakeout, { enabledField }: StakeoutKind, isEnabled: boolean) {
    const isFirstEnabledKind = isEnabled && getEnabledKinds(stakeout).length === 0;
    if (isFirstEnabledKind && clock.getMsSince(stakeout.lastFetch ?? 0) > minRefetchMs)
      unawaited(this._fetchInitialState(stakeout), "stakeout");
    await this._changeStakeout(stakeout, { [enabledField]: isEnabled });
  }
  /** Sets the life percentage or the offline hours at which a player's alert comes. */
  async setAlertThreshold(stakeout: Stakeout, limit: "lifePercentageLimit" | "offlineTimeLimit", value: number) {
    await this._changeStakeout(stakeout, { [limit]: value });
  }

  private _changeStakeout({ id }: Stakeout, change: Partial<Stakeout>) {
    return this.stakeoutList.changeList((players) =>
      players.map((stakeout) => (stakeout.id === id ? { ...stakeout, ...change } : stakeout)),
    );
  }

  /** Fetches a player who wasn't watched before. The state found triggers no alert. */
  private async _fetchInitialState({ id }: Stakeout) {
    this.#newlyWatchedIds.add(id);
    if (await this.stakeoutList.refreshPlayer(Number(id))) this.#newlyWatchedIds.delete(id);
  }

  private _setIsEnablingStakeouts(isEnabling: boolean) {
    this.isEnablingStakeouts = isEnabling;
  }

  private get _isEnabledWithApiKey() {
    return this.stakeoutsEnabled && the("UserController").apiKey !== "";
  }

  /** Fetches the player who is due next, if any, and shows an alert for what has occurred. */
  private async _checkNextPlayer() {
    const settings = the("SettingsProvider");
    await settings.whenLoaded;
    const now = clock.now();
    if (settings.stakeoutsSleepTime > 0 && settings.stakeoutsSleepTime < now) settings.stakeoutsSleepTime = 0;
    if (!this._isEnabledWithApiKey || !the("ApiCallerController").canSendUrgentCall) return;
    const nextStakeout = chooseNextStakeout(this.stakeoutList.players, this.#lastCheckTimes, now);
    if (!nextStakeout) return;
    this.#lastCheckTimes.set(nextStakeout.id, now);
    if (getEnabledKinds(nextStakeout).length > 0) await this._checkPlayer(nextStakeout);
  }

  private async _checkPlayer({ id }: Stakeout) {
    // Skips a player whose last request is still running, e.g. because the connection is lost.
    if (this.#playerIdsBeingChecked.has(id)) return;
    this.#playerIdsBeingChecked.add(id);
    const update = await this.stakeoutList
      .fetchAndUpdatePlayer(Number(id))
      .finally(() => this.#playerIdsBeingChecked.delete(id));
    if (!update || update instanceof ApiError || this.#newlyWatchedIds.delete(id) || !this._isEnabledWithApiKey) return;
    const { stakeoutsSleepTime, stakeoutsFetchDelayLimit } = the("SettingsProvider");
    if (stakeoutsSleepTime >= clock.now()) return;
    const { previousRecord: previousStakeout, newRecord: newStakeout } = update;
    if (clock.getMsSince(previousStakeout.lastFetch ?? 0) > stakeoutsFetchDelayLimit * 60_000) {
      log(`Stakeouts: skipping ${newStakeout.name} alert due > ${stakeoutsFetchDelayLimit} minutes delay`);
      return;
    }
    const newEvents = findNewEvents(previousStakeout, newStakeout);
    if (newEvents.length === 0) return;
    log(`[${newEvents.map((kind) => `${newStakeout.name} ${kind.getAlertTextAfterName(newStakeout)}`).join(", ")}]`);
    this.#showAlert(newStakeout, newEvents);
    // Saves the new state, so that another client doesn't show the same alert again.
    unawaited(this.stakeoutList.saveList(), "stakeouts");
  }

  /** Fetches a player from the game. Resolves to a function that updates or creates the stakeout, or to an error. */
  private async _fetchStakeoutAndGetRecordFactory(
    playerId: number,
  ): Promise<CreateFromPreviousRecord<Stakeout> | ApiError> {
    const id = String(playerId);
    const requestNumber = ++this.#lastRequestNumber;
    this.#lastCheckTimes.set(id, clock.now());
    const profile = await ApiCallsV1.getOtherProfileBasic(id);
    if (profile instanceof ApiError) return profile;
    const { status, lastAction, name } = profile;
    const fetchedState = { status, lastAction, lastFetch: clock.now(), requestNumber };
    const newStakeout = { ...Stakeout.createEmptyRecord(), id: String(profile.playerId), name, offlineTimeLimit: 2 };
    return (oldStakeout = newStakeout) => {
      // Ignores a late response, because older data would cause a false alert with the next fetch.
      if (oldStakeout.requestNumber > requestNumber) return oldStakeout;
      const kindStates = stakeoutKinds.map(({ lastStateField, isConditionMet }) => [
        lastStateField,
        isConditionMet(profile, oldStakeout),
      ]);
      return { ...oldStakeout, ...fetchedState, ...Object.fromEntries(kindStates) };
    };
  }
}

/** Shows that alerts are silenced or active again, in place of the previous such toast. */
const showSilenceChangeToast = (text: string) =>
  showToast({ text, color: toastPalette.blue, seconds: 2, subject: "silence of stakeouts" });
