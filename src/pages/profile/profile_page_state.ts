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
import { createTimeFormatter } from "../../providers/create_time_formatter.ts";
import { openTappedLink, type TappedLink } from "../../services/open_link.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { withTimeout } from "../../utils/with_timeout.ts";
import { fetchNewEvents, loadSavedEvents } from "./events_cache.ts";

const profileIntervalSeconds = 20;
const miscIntervalSeconds = 60;
/** Number of successive failures after which the dashboard shows an error instead of the old data. */
const maxToleratedFailures = 8;
/** Events and slowly changing data older than this are stale. */
const staleAfterMs = 90_000;
/** Maximum time that a refresh waits for the faction's chain. */
const maxChainWaitMs = 1000;
/** Maximum time that the first display waits for the remaining data, so that cards don't jump. */
const maxFirstDisplayWaitMs = 500;

/** Collapsible cards, each with the setting for its initial state. */
const collapsibleCards = [
  ["eventsOpen", "expandEvents"],
  ["messagesOpen", "expandMessages"],
  ["basicInfoOpen", "expandBasicInfo"],
  ["networthOpen", "expandNetworth"],
] as const;

const emptyChain: ChainModel = {
  chain: { ...ChainDetails.empty(), current: 0, max: 0, timeout: 0, modifier: 0, cooldown: 0, start: 0 },
};

/** Fetches data that only one card needs. Returns undefined if the request failed; the last result then stays. */
export type CardQuery<T> = (page: ProfilePageState, last: T | null) => Promise<T | null | undefined>;

/** The dashboard's state. Cards only read it. After a failed request, the last successful response stays. */
export class ProfilePageState {
  /** Null until the first successful request. */
  profile: OwnProfileExtended | null = null;
  serverTime = new Date(clock.now());
  chainModel: ChainModel | null = null;
  /** Newest first. */
  events: Event[] = [];
  /** Whether the game has sent events since the page was opened. False while only saved ones are shown. */
  areEventsFetched = false;
  /** When the events were last fetched, in epoch milliseconds. */
  eventsFetchedAt = 0;
  /** Why the events are missing or stale. */
  eventsError: ApiError | null = null;
  misc: OwnProfileMisc | null = null;
  miscLoaded = false;
  /** When `misc` was last fetched, in epoch milliseconds. */
  miscFetchedAt = 0;
  /** Why `misc` is missing or stale. */
  miscError: ApiError | null = null;
  virus: UserVirus | null = null;
  /** Whether the virus was fetched. `virus` is then null if the player programs none. */
  isVirusFetched = false;
  /** The faction's upcoming or current ranked war. */
  rankedWar: RankedWar | null = null;
  isWarFetched = false;
  /** Whether the first request has ended, successfully or not. */
  loaded = false;
  /** Whether there is data to show. False until the first successful request, and after too many failures. */
  goodData = false;
  error = new ApiError();
  /** The error of repeated failed requests while old data is still shown. */
  staleDataError: ApiError | null = null;
  /** Whether everything is loaded, including slowly changing data and the cards' own queries. */
  isComplete = false;
  /** Whether the cards may be shown: everything is loaded, or the maximum waiting time is over. */
  canShowCards = false;

  // Whether each collapsible card is open. Initial values come from the settings.
  eventsOpen = false;
  messagesOpen = false;
  basicInfoOpen = false;
  networthOpen = false;

  private _isAlive = false;
  private _failureCount = 0;
  private _lastFetchAt = clock.now();
  private _lastMiscFetchAt = clock.now();
  /** Numbers of the last started and the last applied request. A response older than the applied one is ignored. */
  private _lastStartedRequest = 0;
  private _lastAppliedRequest = 0;
  private _pendingRequests = 0;
  private _lastKnownChain = { model: emptyChain, at: 0 };
  private _miscRefresh: Promise<void> | null = null;
  private _eventsRefresh: Promise<void> | null = null;
  private readonly _cardNames: readonly string[];
  private readonly _firstResults: Promise<void>[] = [];
  private readonly _runCounts = new Map<CardQuery<unknown>, number>();
  private readonly _results = observable.map<CardQuery<unknown>, unknown>([], { deep: false });
  private _stopTicking: (() => void) | undefined;
  private _stopReactions: (() => void)[] = [];

  /** `cards`: names of all cards in their default order. */
  constructor(cards: readonly string[] = []) {
    this._cardNames = cards;
    const referenceFields = {
      profile: observableRef,
      chainModel: observableRef,
      events: observableRef,
      eventsError: observableRef,
      misc: observableRef,
      miscError: observableRef,
      virus: observableRef,
      rankedWar: observableRef,
      error: observableRef,
      staleDataError: observableRef,
    } as const;
    const unobservedFields = {
      _isAlive: false,
      _failureCount: false,
      _lastFetchAt: false,
      _lastMiscFetchAt: false,
      _lastStartedRequest: false,
      _lastAppliedRequest: false,
      _pendingRequests: false,
      _lastKnownChain: false,
      _miscRefresh: false,
      _eventsRefresh: false,
      _cardNames: false,
      _firstResults: false,
      _runCounts: false,
      _results: false,
      getQueryResult: false,
      _stopTicking: false,
      _stopReactions: false,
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
    this._isAlive = true;
    unawaited(the("OwnStatusController").alerts.reminders.load(), "planned alerts");
    unawaited(this._firstFetch(), "dashboard");
    this.resetApiTimer();
    const settings = the("SettingsProvider");
    this._stopReactions = [
      reaction(
        () => find("WebViewProvider")?.browserShowInForeground ?? false,
        (inFront) => {
          // Without a ticker the dashboard is covered by another page, so the refreshes stay paused.
          if (inFront || !this._stopTicking) return;
          log("Browser has closed in Profile, resuming API calls!");
          this.resetApiTimer({ initCall: true });
        },
      ),
      ...collapsibleCards.map(([card, setting]) =>
        reaction(
          () => settings[setting],
          (open) => this._set({ [card]: open }),
        ),
      ),
      reaction(() => [settings.oCrimesEnabled, settings.zendraStatsChartEnabled], this._rerunQueries),
      reaction(
        () => settings.rankedWarsInProfile,
        () => unawaited(this.getRankedWars().then(this._updateReminders), "ranked wars"),
      ),
      reaction(
        () => settings.messagesShowNumber,
        () => unawaited(this.fetchApi(), "dashboard"),
      ),
    ];
  }

  private _rerunQueries() {
    for (const query of this._runCounts.keys())
      unawaited(this.runQuery(query, { ignoreLastResult: true }), "dashboard");
  }

  dispose() {
    this._isAlive = false;
    for (const stop of this._stopReactions) stop();
    this.pause();
  }

  /** Stops the refreshes while another page or app is in front. */
  pause() {
    this._stopTicking?.();
    this._stopTicking = undefined;
    setStatusSource("provider");
  }

  private async _firstFetch() {
    this._loadPreferences();
    try {
      const events = await loadSavedEvents();
      this._set({ events });
    } catch (error) {
      log(`Saved events: ${errorText(error)}`);
    }
    await this.fetchApi();
  }

  /** Refreshes on a pull gesture. Slowly changing data is requested only if it is at least 20 seconds old. */
  refresh() {
    // A pending request will bring data that is new enough.
    if (this._pendingRequests === 0) this._lastFetchAt = 0;
    if (clock.since(this._lastMiscFetchAt) >= profileIntervalSeconds * 1000) this._lastMiscFetchAt = 0;
    this.resetApiTimer({ initCall: true });
  }

  /** Restarts the timer for refreshes. `initCall`: also refreshes immediately what is due. */
  resetApiTimer({ initCall = false } = {}) {
    if (!this._isAlive) return;
    if (initCall) this._tick();
    this._stopTicking?.();
    this._stopTicking = ticker.every(1, this._tick);
    // Passes the profile to `OwnStatusController` if that has no status yet, because reminders need one.
    if (initCall && this.profile && !the("OwnStatusController").statusModel)
      unawaited(this._updateProviders(this.profile), "own status");
  }

  private _tick() {
    const browser = find("WebViewProvider");
    if (browser?.browserShowInForeground && !browser.webViewSplitActive) {
      setStatusSource("provider");
      return;
    }
    const now = clock.now();
    const isDue = (last: number, seconds: number) => Math.abs(now - last) >= seconds * 1000;
    if (isDue(this._lastFetchAt, profileIntervalSeconds)) {
      this._lastFetchAt = now;
      unawaited(this.fetchApi(), "dashboard");
      unawaited(this.getEvents(), "events");
    }
    if (isDue(this._lastMiscFetchAt, miscIntervalSeconds)) {
      this._lastMiscFetchAt = now;
      unawaited(this._refreshMisc(), "dashboard");
    }
  }

  // Requests to the game.

  async fetchApi() {
    if (!this._isAlive) return;
    const requestNumber = ++this._lastStartedRequest;
    const { messagesShowNumber, eventsShowNumber } = the("SettingsProvider");
    const limit = Math.max(3, messagesShowNumber, eventsShowNumber);
    const chainRequest = this._fetchChain();
    this._pendingRequests++;
    const profile = await ApiCallsV1.getOwnProfileExtended(limit).finally(() => this._pendingRequests--);
    const chain = await withTimeout(chainRequest, maxChainWaitMs, new Error("late")).catch(() =>
      this._getLastKnownChain(),
    );
    if (!this._isAlive || requestNumber < this._lastAppliedRequest) return;
    this._lastAppliedRequest = requestNumber;
    if (profile instanceof ApiError) {
      this._handleFailure(profile);
      return;
    }
    this._failureCount = 0;
    this._set({
      profile,
      serverTime: new Date((profile.serverTime ?? clock.seconds()) * 1000),
      chainModel: chain,
      goodData: true,
      loaded: true,
      staleDataError: null,
    });
    const providersUpdate = this._updateProviders(profile);
    if (!this.miscLoaded) {
      const remainingData = Promise.all([this._refreshMisc(), this.getEvents()]);
      unawaited(remainingData, "dashboard");
      if (!this.canShowCards) unawaited(this._showCardsWhenReady(remainingData), "dashboard");
    }
    await providersUpdate;
  }

  private _handleFailure(error: ApiError) {
    if (this.goodData && this._failureCount < maxToleratedFailures) {
      // A single failure is not reported.
      if (++this._failureCount > 1) this._set({ staleDataError: error });
      return;
    }
    this._failureCount = 0;
    this._set({ goodData: false, error, loaded: true, staleDataError: null });
  }

  private async _showCardsWhenReady(remainingData: Promise<unknown>) {
    // By then, the cards have registered their own queries.
    const all = remainingData
      .then(() => Promise.all(this._firstResults))
      .catch(() => undefined)
      .then(() => this._set({ canShowCards: true, isComplete: true }));
    await Promise.race([all, new Promise((done) => setTimeout(done, maxFirstDisplayWaitMs))]);
    this._set({ canShowCards: true });
  }

  private async _fetchChain(): Promise<ChainModel> {
    const chainController = find("ChainStatusController");
    // The controller's chain is up to date only while its own timers run.
    if (chainController?.statusTimersActive && chainController.chainModel && !chainController.apiFailed)
      return chainController.chainModel;
    if (the("UserController").factionId === 0) return emptyChain;
    const chain = await ApiCallsV1.getChainStatus();
    if (!(chain instanceof ApiError)) {
      this._lastKnownChain = { model: chain, at: clock.now() };
      // Updates the chain on the dashboard, which may already be visible because it waits at most a second for this
      // response.
      if (this.chainModel && this._isAlive) this._set({ chainModel: chain });
    }
    return this._getLastKnownChain();
  }

  /** Returns the last known chain until its timeout, and then an empty chain: further hits are unknown. */
  private _getLastKnownChain(): ChainModel {
    const { model, at } = this._lastKnownChain;
    return clock.since(at) <= (model.chain.timeout ?? 0) * 1000 ? model : emptyChain;
  }

  private async _updateProviders(profile: OwnProfileExtended) {
    const user = the("UserController");
    user.factionId = profile.faction?.factionId ?? 0;
    user.companyId = profile.job?.companyId ?? 0;
    if (!this._stopTicking) return;
    setStatusSource("profile");
    const { status, states, travel, icons, serverTime, energy, nerve, happy, life, cooldowns, moneyOnhand } = profile;
    const raceIcons = { icon17: icons?.icon17 ?? null, icon18: icons?.icon18 ?? null };
    const externalStatusModel: BarsStatusCooldownsModel = {
      ...BarsStatusCooldownsModel.empty(),
      ...{ status, states, travel, serverTime, energy, nerve, happy, life, moneyOnhand },
      cooldowns: cooldowns ?? { drug: null, medical: null, booster: null },
      icons: { ...Basicicons.empty(), ...raceIcons },
    };
    await the("OwnStatusController").getOrSetStatus({ externalStatusModel });
  }

  /** Fetches new events. Joins a running request, because each request continues from the last known event. */
  getEvents(): Promise<void> {
    this._eventsRefresh ??= this._refreshEvents().finally(() => {
      this._eventsRefresh = null;
    });
    return this._eventsRefresh;
  }

  private async _refreshEvents() {
    const events = await fetchNewEvents(this.events);
    if (!this._isAlive) return;
    if (!(events instanceof ApiError))
      this._set({ events, areEventsFetched: true, eventsFetchedAt: clock.now(), eventsError: null });
    else if (clock.since(this.eventsFetchedAt) > staleAfterMs) this._set({ eventsError: events });
  }

  /** Refreshes slowly changing data. Joins a running refresh, which may last longer than the interval. */
  private _refreshMisc(): Promise<void> {
    this._miscRefresh ??= Promise.allSettled([
      this.getMiscCardInfo(),
      this.getRankedWars(),
      ...[...this._runCounts.keys()].map((query) => this.runQuery(query)),
    ]).then((outcomes) => {
      this._miscRefresh = null;
      for (const outcome of outcomes) {
        if (outcome.status === "rejected") log(`Dashboard: ${errorText(outcome.reason)}`);
      }
      return this._updateReminders();
    });
    return this._miscRefresh;
  }

  private async _updateReminders() {
    if (!this._isAlive) return;
    const virus = this.isVirusFetched ? this.virus : undefined;
    const rankedWar = this.isWarFetched ? this.rankedWar : undefined;
    await the("OwnStatusController").setOtherEventData({ misc: this.misc, virus, rankedWar });
  }

  async getMiscCardInfo() {
    const [misc, virus] = await Promise.all([ApiCallsV2.getUserProfileMisc_v2(), ApiCallsV2.getUserVirus_v2()]);
    if (!this._isAlive) return;
    if (!(misc instanceof ApiError)) this._set({ misc, miscLoaded: true, miscFetchedAt: clock.now(), miscError: null });
    else if (clock.since(this.miscFetchedAt) > staleAfterMs) this._set({ miscError: misc });
    if (!(virus instanceof ApiError)) this._set({ virus, isVirusFetched: true });
  }

  /** Fetches the upcoming or current ranked war of the player's faction. */
  async getRankedWars() {
    const id = this.profile?.faction?.factionId;
    // A player without a faction has no war.
    if (id === 0) this._set({ rankedWar: null, isWarFetched: true });
    if (!id || !the("SettingsProvider").rankedWarsInProfile) return;
    const reply = await ApiCallsV1.getRankedWars();
    if (reply instanceof ApiError || !this._isAlive) return;
    const factionWars = [...(reply.rankedwars?.values() ?? [])].filter(({ factions }) => factions?.has(String(id)));
    this._set({ rankedWar: factionWars.find(({ war }) => war && !war.end) ?? null, isWarFetched: true });
  }

  /**
   * Returns the last result of a card's query, or null. The first call registers the query, which then runs once a
   * minute.
   */
  getQueryResult<T>(query: CardQuery<T>): T | null {
    const key = query as CardQuery<unknown>;
    if (!this._runCounts.has(key)) {
      this._runCounts.set(key, 0);
      // Starts the query after rendering, because it changes observable state.
      const firstRun = Promise.resolve().then(() => this.runQuery(query));
      unawaited(firstRun, "dashboard");
      if (!this.canShowCards) this._firstResults.push(firstRun);
    }
    return (this._results.get(key) as T | undefined) ?? null;
  }

  /** Runs a card's query now. `ignoreLastResult`: without passing on the last result. */
  async runQuery<T>(query: CardQuery<T>, { ignoreLastResult = false } = {}) {
    if (!this._isAlive || !this.profile) return;
    const key = query as CardQuery<unknown>;
    const runNumber = (this._runCounts.get(key) ?? 0) + 1;
    this._runCounts.set(key, runNumber);
    const result = await query(this, ignoreLastResult ? null : this.getQueryResult(query));
    // Ignores a result that arrives after that of a newer run.
    if (result === undefined || !this._isAlive || this._runCounts.get(key) !== runNumber) return;
    runInAction(() => this._results.set(key, result));
  }

  /** Refreshes after 5 and 15 seconds, because the game reports a new flight with a delay. */
  async updateCallback() {
    for (const seconds of [5, 10]) {
      await new Promise((done) => setTimeout(done, seconds * 1000));
      if (!this._isAlive) return;
      unawaited(this.fetchApi(), "dashboard");
    }
  }

  // Settings.

  private _loadPreferences() {
    const settings = the("SettingsProvider");
    const order = addMissingCards(settings.profileSectionOrder, this._cardNames);
    if (order.length !== settings.profileSectionOrder.length) settings.profileSectionOrder = order;
    this._set(Object.fromEntries(collapsibleCards.map(([card, setting]) => [card, settings[setting]])));
  }

  async openOptions(statsChart: StatsChartZendraStats | null) {
    const page = this;
    // Getters, because the first response may arrive while the options are open.
    await the("Navigation").open("ProfileOptionsPage", {
      get apiGood() {
        return page.goodData;
      },
      get user() {
        return page.profile;
      },
      statsChart,
    });
  }

  // Called by the cards.

  /** Opens or collapses a card. */
  toggleCard(card: (typeof collapsibleCards)[number][0]) {
    this[card] = !this[card];
  }

  /** Opens a link in the browser that the settings choose for this kind of tap. */
  launchBrowser(link: TappedLink) {
    openTappedLink(link);
  }

  /** Formats a time in the player's time zone: "14:05 LT tomorrow". */
  formatTime(time: Date): string {
    return createTimeFormatter(time).formatHourWithDaysElapsed();
  }

  private _set(values: Partial<ProfilePageState>) {
    Object.assign(this, values);
  }
}

/**
 * Sets who updates the player's status: the dashboard ("profile"), or `OwnStatusController` by its own requests
 * ("provider").
 */
function setStatusSource(source: "provider" | "profile") {
  the("OwnStatusController").statusSource = source;
}

/** Inserts cards that are missing in the stored order at their default position. */
export function addMissingCards(stored: readonly string[], cards: readonly string[]): string[] {
  const order = [...stored];
  cards.forEach((name, place) => {
    if (!order.includes(name)) order.splice(place, 0, name);
  });
  return order;
}
