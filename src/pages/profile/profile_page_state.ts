import { makeAutoObservable, observable, observableRef, reaction, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { UserVirus } from "../../models/api_v2/user_responses.ts";
import { BarsStatusCooldownsModel, Basicicons } from "../../models/chaining/bars_status_cooldowns_model.ts";
import { ChainDetails, type ChainModel } from "../../models/chaining/chain_model.ts";
import type { RankedWar } from "../../models/chaining/ranked_wars_model.ts";
import type { Event, OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { OwnProfileMisc } from "../../models/profile/own_profile_misc.ts";
import type { StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { GameDataRequest, keepGameDataUpdated } from "../../services/game_actions.ts";
import { openTappedLink, type TappedLink } from "../../services/open_link.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { withTimeout } from "../../utils/with_timeout.ts";
import { fetchMergeAndSaveEvents, loadSavedEvents } from "./events_cache.ts";
import { FetchedData } from "./fetched_data.ts";

/** Interval for the user's profile, the faction's chain and the user's events. */
const profileRefreshIntervalSeconds = 20;
/** Interval for slowly changing data: the Misc card, the ranked war and the cards' own queries. */
const miscRefreshIntervalSeconds = 60;
/** Number of successive failures during which the old data stays visible. The next failure shows an error instead. */
const maxToleratedFailures = 8;
/** Maximum time that a refresh waits for the faction's chain. */
const maxChainRequestWaitMs = 1000;
/** Maximum time that the first display waits for the remaining data, so that cards don't jump. */
const maxFirstDisplayWaitMs = 500;

/** Collapsible cards, each with the setting for its initial state. */
const cardOpenFieldsAndSettingNames = [
  ["isEventsCardOpen", "expandEvents"],
  ["isMessagesCardOpen", "expandMessages"],
  ["isBasicInfoCardOpen", "expandBasicInfo"],
  ["isNetworthCardOpen", "expandNetworth"],
] as const;

const inactiveChain: ChainModel = {
  chain: { ...ChainDetails.createEmptyRecord(), current: 0, max: 0, timeout: 0, modifier: 0, cooldown: 0, start: 0 },
};

/** Fetches data that only one card needs. Returns undefined if the request failed; the last result then stays. */
export type CardQueryFunction<T> = (page: ProfilePageState, lastResult: T | null) => Promise<T | null | undefined>;

/**
 * The dashboard's state. Cards change it only through its methods. After a failed request, the last successful response
 * stays.
 */
export class ProfilePageState {
  /** The user's profile. Null until the first successful request. */
  profile: OwnProfileExtended | null = null;
  /** The game's time in the last response. Doesn't advance between responses. */
  serverTime = new Date(clock.now());
  chainModel: ChainModel | null = null;
  /** The user's events, newest first. Until the first successful request, those that were saved last time. */
  readonly events = new FetchedData<Event[]>([]);
  /** Slowly changing profile data, e.g. money, education, job points and properties. */
  readonly miscProfile = new FetchedData<OwnProfileMisc | null>(null);
  /** The virus that the user is programming, or null if there is none. Undefined until it has been fetched. */
  virus: UserVirus | null | undefined;
  /** The faction's upcoming or current ranked war, or null if there is none. Undefined until it has been fetched. */
  rankedWar: RankedWar | null | undefined;
  /** Whether the first request has ended, successfully or not. */
  hasFirstRequestEnded = false;
  /** Whether there is data to show. False until the first successful request, and after too many failures. */
  hasValidData = false;
  loadError = new ApiError();
  /** The error of repeated failed requests while old data is still shown. */
  staleDataError: ApiError | null = null;
  /** Whether everything is loaded, including slowly changing data and the cards' own queries. */
  isAllDataLoaded = false;
  /** Whether the cards may be shown: everything is loaded, or the maximum waiting time is over. */
  canShowCards = false;

  // Whether each collapsible card is open. Initial values come from the settings.
  isEventsCardOpen = false;
  isMessagesCardOpen = false;
  isBasicInfoCardOpen = false;
  isNetworthCardOpen = false;

  isPageMounted = false;
  #failureCount = 0;
  #lastProfileRequest = new GameDataRequest();
  /** The request for the profile whose response was last applied. Responses to older requests are ignored. */
  #lastAppliedProfileRequest = new GameDataRequest(0);
  #lastMiscRequest = new GameDataRequest();
  #lastChainAndFetchTime = { model: inactiveChain, at: 0 };
  runningMiscRefresh: Promise<void> | null = null;
  runningEventsRefresh: Promise<void> | null = null;
  readonly #cardNamesInDefaultOrder: readonly string[];
  readonly #initialQueryPromises: Promise<void>[] = [];
  readonly #runCountsByCardQuery = new Map<CardQueryFunction<unknown>, number>();
  readonly #resultsByCardQuery = observable.map<CardQueryFunction<unknown>, unknown>([], { deep: false });
  #stopRefreshTimer: (() => void) | undefined;
  #reactionDisposers: (() => void)[] = [];

  /** `cardNames`: names of all cards in their default order. */
  constructor(cardNames: readonly string[] = []) {
    this.#cardNamesInDefaultOrder = cardNames;
    const referenceFields = {
      profile: observableRef,
      chainModel: observableRef,
      virus: observableRef,
      rankedWar: observableRef,
      loadError: observableRef,
      staleDataError: observableRef,
    } as const;
    const unobservedFields = {
      isPageMounted: false,
      runningMiscRefresh: false,
      runningEventsRefresh: false,
      pollQueryAndGetLastResult: false,
    } as const;
    makeAutoObservable<this, keyof typeof unobservedFields>(
      this,
      { ...referenceFields, ...unobservedFields },
      { autoBind: true },
    );
  }

  // Lifecycle.

  /** Starts the refreshes and follows the settings. Called once, when the dashboard is first shown. */
  initState() {
    this.isPageMounted = true;
    unawaited(this._loadInitialData(), "dashboard");
    this.resetApiTimer();
    const settings = the("SettingsProvider");
    this.#reactionDisposers = [
      reaction(
        () => find("WebViewProvider")?.browserShowInForeground ?? false,
        (isBrowserInFront) => {
          // Keeps the refreshes paused while another page covers the dashboard.
          if (isBrowserInFront || !this.#stopRefreshTimer) return;
          log("Browser has closed in Profile, resuming API calls!");
          this.resetApiTimer({ initCall: true });
        },
      ),
      ...cardOpenFieldsAndSettingNames.map(([openStateField, setting]) =>
        reaction(
          () => settings[setting],
          (isOpen) => this._setFieldsInAction({ [openStateField]: isOpen }),
        ),
      ),
      reaction(() => [settings.oCrimesEnabled, settings.zendraStatsChartEnabled], this._rerunCardQueries),
      reaction(() => the("OwnStatusController").statusModel, this._showNewerStatus),
      reaction(
        () => settings.rankedWarsInProfile,
        () => unawaited(this.getRankedWars().then(this._updateEducationVirusAndWarReminders), "ranked wars"),
      ),
      reaction(
        () => settings.messagesShowNumber,
        () => unawaited(this.fetchApi(), "dashboard"),
      ),
    ];
  }

  private _rerunCardQueries() {
    for (const query of this.#runCountsByCardQuery.keys())
      unawaited(this.runCardQuery(query, { ignoreLastResult: true }), "dashboard");
  }

  dispose() {
    this.isPageMounted = false;
    for (const stopReaction of this.#reactionDisposers) stopReaction();
    this.pauseRefreshes();
  }

  /**
   * Stops the refreshes while another page or app is in front. `OwnStatusController` then requests the status itself.
   */
  pauseRefreshes() {
    this.#stopRefreshTimer?.();
    this.#stopRefreshTimer = undefined;
    setWhoUpdatesUserStatus("provider");
  }

  private async _loadInitialData() {
    this._loadPreferences();
    try {
      const savedEvents = await loadSavedEvents();
      runInAction(() => {
        this.events.value = savedEvents;
      });
    } catch (error) {
      log(`Saved events: ${errorText(error)}`);
    }
    await this.fetchApi();
  }

  /** Refreshes on a pull gesture. Slowly changing data is requested only if it is at least 20 seconds old. */
  refreshOnPull() {
    this._refreshDataOlderThan(1, profileRefreshIntervalSeconds);
    this.resetApiTimer({ initCall: true });
  }

  /** Restarts the timer for refreshes. `initCall`: also refreshes immediately what is due. */
  resetApiTimer({ initCall = false } = {}) {
    if (!this.isPageMounted) return;
    if (initCall) {
      this._refreshDueData();
      this._repeatRefusedCardQueries();
    }
    this.#stopRefreshTimer?.();
    this.#stopRefreshTimer = keepGameDataUpdated(this._refreshDueData);
    // Passes the profile to `OwnStatusController` if that has no status yet, because reminders need one.
    if (initCall && this.profile && !the("OwnStatusController").statusModel)
      unawaited(this._passProfileToProviders(this.profile, this.#lastAppliedProfileRequest), "own status");
  }

  /**
   * Repeats card queries that an outside service has refused, which otherwise wait up to an hour. The user may have
   * created the missing account meanwhile.
   */
  private _repeatRefusedCardQueries() {
    for (const [query, result] of this.#resultsByCardQuery) {
      if ((result as { failedRequest?: object } | null)?.failedRequest)
        unawaited(this.runCardQuery(query, { ignoreLastResult: true }), "dashboard");
    }
  }

  private _refreshDueData() {
    this._refreshDataOlderThan(profileRefreshIntervalSeconds, miscRefreshIntervalSeconds);
  }
  private _refreshDataOlderThan(maxProfileAgeSeconds: number, maxMiscAgeSeconds: number) {
    const browser = find("WebViewProvider");
    const isCovered = browser?.browserShowInForeground && !browser.webViewSplitActive;
    setWhoUpdatesUserStatus(isCovered ? "provider" : "profile");
    if (isCovered) return;
    if (this.#lastProfileRequest.isDueAgain(maxProfileAgeSeconds)) {
      unawaited(this.fetchApi(), "dashboard");
      unawaited(this.refreshEvents(), "events");
    }
    // Lets a running refresh end first, whose data may be from before the user's last action. Also waits after actions, as
    // a refresh costs several requests, and the user may come from the game every few seconds.
    if (!this.runningMiscRefresh && this.#lastMiscRequest.isDueAgain(maxMiscAgeSeconds, profileRefreshIntervalSeconds))
      unawaited(this._refreshMiscAndCardQueries(), "dashboard");
  }

  // Requests to the game.

  /** Requests the user's profile and the faction's chain, and shows the new data on the dashboard. */
  async fetchApi() {
    if (!this.isPageMounted) return;
    const request = new GameDataRequest();
    this.#lastProfileRequest = request;
    const { messagesShowNumber, eventsShowNumber } = the("SettingsProvider");
    const maxEntries = Math.max(3, messagesShowNumber, eventsShowNumber);
    const chainRequest = this._fetchChain();
    const profileResponse = await ApiCallsV1.getOwnProfileExtended(maxEntries);
    const chainModel = await withTimeout(chainRequest, maxChainRequestWaitMs, new Error("late")).catch(() =>
      this._getUnexpiredChainOrInactive(),
    );
    if (!this.isPageMounted || !request.isNewerThan(this.#lastAppliedProfileRequest)) return;
    this.#lastAppliedProfileRequest = request;
    if (profileResponse instanceof ApiError) {
      this._handleProfileError(profileResponse);
      return;
    }
    // Repeats a failed request for slowly changing data at once when the game responds again, e.g. after the computer has
    // woken without a network. The error would otherwise stay for up to a minute.
    const hasRecovered = this.#failureCount > 0 || !this.hasValidData;
    if (hasRecovered && this.miscProfile.missingOrStaleError) this.#lastMiscRequest = new GameDataRequest(0);
    this.#failureCount = 0;
    this._setFieldsInAction({
      profile: profileResponse,
      serverTime: new Date((profileResponse.serverTime ?? clock.getEpochSeconds()) * 1000),
      chainModel,
      hasValidData: true,
      hasFirstRequestEnded: true,
      staleDataError: null,
    });
    const providersUpdate = this._passProfileToProviders(profileResponse, request);
    if (!this.miscProfile.isFetched) {
      const remainingData = Promise.all([this._refreshMiscAndCardQueries(), this.refreshEvents()]);
      unawaited(remainingData, "dashboard");
      if (!this.canShowCards) unawaited(this._showCardsWhenReady(remainingData), "dashboard");
    }
    await providersUpdate;
  }

  /** Shows what the user has just changed in the game beside the dashboard, e.g. by medical items. */
  private _showNewerStatus(newStatus: BarsStatusCooldownsModel | null) {
    if (!this.profile || !newStatus) return;
    const { status, states, travel, energy, nerve, happy, life, cooldowns, serverTime } = newStatus;
    this.profile = { ...this.profile, status, states, travel, energy, nerve, happy, life, cooldowns };
    if (serverTime) this.serverTime = new Date(serverTime * 1000);
  }

  private _handleProfileError(error: ApiError) {
    if (this.hasValidData && this.#failureCount < maxToleratedFailures) {
      // Reports a failure only if the previous request failed too.
      if (++this.#failureCount > 1) this._setFieldsInAction({ staleDataError: error });
      return;
    }
    this.#failureCount = 0;
    this._setFieldsInAction({
      hasValidData: false,
      loadError: error,
      hasFirstRequestEnded: true,
      staleDataError: null,
    });
  }

  private async _showCardsWhenReady(remainingData: Promise<unknown>) {
    // Waits for the cards' own queries too, which are registered by the time the other data arrives.
    const allDataLoaded = remainingData
      .then(() => Promise.all(this.#initialQueryPromises))
      .catch(() => undefined)
      .then(() => this._setFieldsInAction({ canShowCards: true, isAllDataLoaded: true }));
    await Promise.race([allDataLoaded, new Promise((done) => setTimeout(done, maxFirstDisplayWaitMs))]);
    this._setFieldsInAction({ canShowCards: true });
  }

  private async _fetchChain(): Promise<ChainModel> {
    const chainController = find("ChainStatusController");
    // Uses the chain of `ChainStatusController` while the controller's own timers keep it up to date.
    if (chainController?.statusTimersActive && chainController.chainModel && !chainController.apiFailed)
      return chainController.chainModel;
    if (the("UserController").factionId === 0) return inactiveChain;
    const chainResponse = await ApiCallsV1.getChainStatus();
    if (!(chainResponse instanceof ApiError)) {
      this.#lastChainAndFetchTime = { model: chainResponse, at: clock.now() };
      // Updates the chain on the dashboard, which may already be visible because it waits at most a second for this
      // response.
      if (this.chainModel && this.isPageMounted) this._setFieldsInAction({ chainModel: chainResponse });
    }
    return this._getUnexpiredChainOrInactive();
  }

  /** Returns the last known chain until its timeout, and then an empty chain: further hits are unknown. */
  private _getUnexpiredChainOrInactive(): ChainModel {
    const { model, at } = this.#lastChainAndFetchTime;
    return clock.getMsSince(at) <= (model.chain.timeout ?? 0) * 1000 ? model : inactiveChain;
  }

  private async _passProfileToProviders(profile: OwnProfileExtended, request: GameDataRequest) {
    const userController = the("UserController");
    userController.setFactionAndCompanyIfKnown(profile);
    userController.updateProfile({ name: profile.name, awards: profile.awards, married: profile.married });
    if (!this.#stopRefreshTimer) return;
    setWhoUpdatesUserStatus("profile");
    const { status, states, travel, icons, serverTime, energy, nerve, happy, life, cooldowns, moneyOnhand } = profile;
    const raceIcons = { icon17: icons?.icon17 ?? null, icon18: icons?.icon18 ?? null };
    const { current, max: maximum, timeout, modifier, cooldown } = (this.chainModel ?? inactiveChain).chain;
    const externalStatusModel: BarsStatusCooldownsModel = {
      ...BarsStatusCooldownsModel.createEmptyRecord(),
      ...{ status, states, travel, serverTime, energy, nerve, happy, life, moneyOnhand },
      // For the warning in the gym, which can be open beside the dashboard.
      chain: { current, maximum, timeout, modifier, cooldown },
      cooldowns: cooldowns ?? { drug: null, medical: null, booster: null },
      icons: { ...Basicicons.createEmptyRecord(), ...raceIcons },
    };
    const statusController = the("OwnStatusController");
    const remindersUpdate = statusController.getOrSetStatus({ externalStatusModel, request });
    // The profile may be older than the last status, if the user has acted in the game during a slow request.
    this._showNewerStatus(statusController.statusModel);
    await remindersUpdate;
  }

  /** Fetches new events. Joins a running request, because each request continues from the last known event. */
  refreshEvents(): Promise<void> {
    this.runningEventsRefresh ??= this._fetchAndStoreEvents().finally(() => {
      this.runningEventsRefresh = null;
    });
    return this.runningEventsRefresh;
  }
  /** Waits until the running request for events has ended, if there is one. */
  async waitForRunningEventsRefresh() {
    await this.runningEventsRefresh?.catch(() => undefined);
  }

  private async _fetchAndStoreEvents() {
    const eventsResponse = await fetchMergeAndSaveEvents(this.events.value);
    if (this.isPageMounted) this.events.storeResponse(eventsResponse);
  }

  /**
   * Refreshes slowly changing data: the Misc card, the ranked war and the cards' own queries. Joins a running refresh,
   * which may last longer than the interval.
   */
  private _refreshMiscAndCardQueries(): Promise<void> {
    if (this.runningMiscRefresh) return this.runningMiscRefresh;
    this.#lastMiscRequest = new GameDataRequest();
    this.runningMiscRefresh = Promise.allSettled([
      this.getMiscCardInfo(),
      this.getRankedWars(),
      ...[...this.#runCountsByCardQuery.keys()].map((query) => this.runCardQuery(query)),
    ]).then((outcomes) => {
      this.runningMiscRefresh = null;
      for (const outcome of outcomes) {
        if (outcome.status === "rejected") log(`Dashboard: ${errorText(outcome.reason)}`);
      }
      return this._updateEducationVirusAndWarReminders();
    });
    return this.runningMiscRefresh;
  }

  /** Updates the reminders of events that the profile doesn't contain: education, virus and ranked war. */
  private async _updateEducationVirusAndWarReminders() {
    if (!this.isPageMounted) return;
    const { virus, rankedWar } = this;
    await the("OwnStatusController").setEducationVirusAndWar({ miscProfile: this.miscProfile.value, virus, rankedWar });
  }

  /** Fetches and stores the Misc card's data, e.g. money and education, and the virus that the user is programming. */
  async getMiscCardInfo() {
    const [miscResponse, virusResponse] = await Promise.all([
      ApiCallsV2.getUserProfileMisc_v2(),
      ApiCallsV2.getUserVirus_v2(),
    ]);
    if (!this.isPageMounted) return;
    this.miscProfile.storeResponse(miscResponse);
    if (!(miscResponse instanceof ApiError)) {
      const { strength, speed, defense, dexterity, total } = miscResponse.battlestats;
      if (strength && speed && defense && dexterity && total)
        the("UserController").updateProfile({
          strength: strength.value,
          speed: speed.value,
          defense: defense.value,
          dexterity: dexterity.value,
          total,
        });
    }
    if (!(virusResponse instanceof ApiError)) this._setFieldsInAction({ virus: virusResponse });
  }

  /** Fetches and stores the upcoming or current ranked war of the user's faction. */
  async getRankedWars() {
    const id = this.profile?.faction?.factionId;
    // Clears the war of a player without a faction.
    if (id === 0) this._setFieldsInAction({ rankedWar: null });
    if (!id || !the("SettingsProvider").rankedWarsInProfile) return;
    const warsResponse = await ApiCallsV1.getRankedWars();
    if (warsResponse instanceof ApiError || !this.isPageMounted) return;
    const factionWars = [...(warsResponse.rankedwars?.values() ?? [])].filter(({ factions }) =>
      factions?.has(String(id)),
    );
    this._setFieldsInAction({ rankedWar: factionWars.find(({ war }) => war && !war.end) ?? null });
  }

  /**
   * Returns the last result of a card's query, or null. The first call registers the query, which then runs once a
   * minute.
   */
  pollQueryAndGetLastResult<T>(query: CardQueryFunction<T>): T | null {
    const key = query as CardQueryFunction<unknown>;
    if (!this.#runCountsByCardQuery.has(key)) {
      this.#runCountsByCardQuery.set(key, 0);
      // Starts the query after rendering, because it changes observable state.
      const firstRun = Promise.resolve().then(() => this.runCardQuery(query));
      unawaited(firstRun, "dashboard");
      if (!this.canShowCards) this.#initialQueryPromises.push(firstRun);
    }
    return (this.#resultsByCardQuery.get(key) as T | undefined) ?? null;
  }

  /** Runs a card's query now. `ignoreLastResult`: without passing on the last result. */
  async runCardQuery<T>(query: CardQueryFunction<T>, { ignoreLastResult = false } = {}) {
    if (!this.isPageMounted || !this.profile) return;
    const key = query as CardQueryFunction<unknown>;
    const runNumber = (this.#runCountsByCardQuery.get(key) ?? 0) + 1;
    this.#runCountsByCardQuery.set(key, runNumber);
    const result = await query(this, ignoreLastResult ? null : this.pollQueryAndGetLastResult(query));
    // Ignores a result that arrives after that of a newer run.
    if (result === undefined || !this.isPageMounted || this.#runCountsByCardQuery.get(key) !== runNumber) return;
    runInAction(() => this.#resultsByCardQuery.set(key, result));
  }

  /**
   * Called after the user has opened the travel agency, because a flight may have begun. Refreshes the profile after 5
   * and 15 seconds, because the game reports a new flight with a delay.
   */
  async updateCallback() {
    for (const seconds of [5, 10]) {
      await new Promise((done) => setTimeout(done, seconds * 1000));
      if (!this.isPageMounted) return;
      unawaited(this.fetchApi(), "dashboard");
    }
  }

  // Settings.

  private _loadPreferences() {
    const settings = the("SettingsProvider");
    const cardOrder = addMissingCards(settings.profileSectionOrder, this.#cardNamesInDefaultOrder);
    if (cardOrder.length !== settings.profileSectionOrder.length) settings.profileSectionOrder = cardOrder;
    this._setFieldsInAction(
      Object.fromEntries(
        cardOpenFieldsAndSettingNames.map(([openStateField, setting]) => [openStateField, settings[setting]]),
      ),
    );
  }

  async openProfileOptionsPage(statsChart: StatsChartZendraStats | null) {
    const page = this;
    // Passes getters, because the first response may arrive while the options are open.
    await the("Navigation").openPage("ProfileOptionsPage", {
      get apiGood() {
        return page.hasValidData;
      },
      get user() {
        return page.profile;
      },
      statsChart,
    });
  }

  // Actions called by the cards.

  /** Opens or collapses a card. */
  toggleCardWithoutSaving(openStateField: (typeof cardOpenFieldsAndSettingNames)[number][0]) {
    this[openStateField] = !this[openStateField];
  }

  /** Opens a link in the browser that the settings choose for this kind of tap. */
  launchBrowser(link: TappedLink) {
    openTappedLink(link);
  }

  /** Formats a time in the user's time zone: "14:05 LT tomorrow". */
  formatTime(time: Date): string {
    return createFormatterForGivenTime(time).formatHourWithDaysElapsed();
  }

  private _setFieldsInAction(changedFields: Partial<ProfilePageState>) {
    Object.assign(this, changedFields);
  }
}

/**
 * Sets who updates the user's status: the dashboard ("profile"), or `OwnStatusController` by its own requests
 * ("provider").
 */
function setWhoUpdatesUserStatus(statusSource: "provider" | "profile") {
  the("OwnStatusController").statusSource = statusSource;
}

/** Inserts cards that are missing in the stored order at their default position. */
export function addMissingCards(storedOrder: readonly string[], defaultOrder: readonly string[]): string[] {
  const completeOrder = [...storedOrder];
  defaultOrder.forEach((name, defaultIndex) => {
    if (!completeOrder.includes(name)) completeOrder.splice(defaultIndex, 0, name);
  });
  return completeOrder;
}
