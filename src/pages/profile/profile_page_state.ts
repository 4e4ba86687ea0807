import { makeAutoObservable, observable, observableRef, reaction, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import type { UserVirus } from "../../models/api_v2/user_replies.ts";
import { BarsStatusCooldownsModel, Basicicons } from "../../models/chaining/bars_status_cooldowns_model.ts";
import { ChainDetails, type ChainModel } from "../../models/chaining/chain_model.ts";
import type { RankedWar } from "../../models/chaining/ranked_wars_model.ts";
import type { Event, OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { OwnProfileMisc } from "../../models/profile/own_profile_misc.ts";
import type { StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { playerTime } from "../../providers/player_time.ts";
import { openTapped, type TappedLink } from "../../services/open_link.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { inTime } from "../../utils/in_time.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { freshEvents, savedEvents } from "./events_cache.ts";

const profileSeconds = 20;
const miscSeconds = 60;
/** So many failed readings in a row leave the page as it was. */
const failuresBorne = 8;
/** Events and what changes slowly have missed a reading when they are older than this. */
const restOldMs = 90_000;
/** So long the player's state waits for the faction's chain. */
const chainPatienceMs = 1000;
/** So long the first picture waits for what else it shows, so that nothing in it jumps. */
const settleMs = 500;

/** Cards that fold, each with the setting that says how it begins. */
const folds = [
  ["eventsOpen", "expandEvents"],
  ["messagesOpen", "expandMessages"],
  ["basicInfoOpen", "expandBasicInfo"],
  ["networthOpen", "expandNetworth"],
] as const;

const noChain: ChainModel = {
  chain: { ...ChainDetails.empty(), current: 0, max: 0, timeout: 0, modifier: 0, cooldown: 0, start: 0 },
};

/** What only one card wants to know. Undefined: no answer came, and the last one stays. */
export type Question<T> = (page: ProfilePageState, last: T | null) => Promise<T | null | undefined>;

/** Everything that the dashboard shows. The cards only read it; a reading that failed leaves the last good one. */
export class ProfilePageState {
  /** Null until the first good reading. */
  profile: OwnProfileExtended | null = null;
  serverTime = new Date(clock.now());
  chainModel: ChainModel | null = null;
  /** Newest first. */
  events: Event[] = [];
  /** The game has told them, and not only an earlier run of the app. */
  eventsKnown = false;
  /** When the game told them, in milliseconds. */
  eventsAt = 0;
  /** Why they aren't there, or grow old. */
  eventsError: ApiError | null = null;
  misc: OwnProfileMisc | null = null;
  miscLoaded = false;
  /** When the game told it, in milliseconds. */
  miscAt = 0;
  /** Why it isn't there, or grows old. */
  miscError: ApiError | null = null;
  virus: UserVirus | null = null;
  /** Null means none, and not that nobody has asked yet. */
  virusKnown = false;
  /** To come or running. */
  rankedWar: RankedWar | null = null;
  warKnown = false;
  /** The first reading is over, however it ended. */
  loaded = false;
  /** False before the first good reading, and again once the game has failed too often. */
  goodData = false;
  error = new ApiError();
  /** Why readings fail again and again while the last good one is still shown. */
  outage: ApiError | null = null;
  /** What the page gets to know one after the other is here. */
  complete = false;
  /** It is, or it is late: from then on the cards show what they have. */
  settled = false;

  // Folded as the player likes them to begin.
  eventsOpen = false;
  messagesOpen = false;
  basicInfoOpen = false;
  networthOpen = false;

  private _alive = false;
  private _failures = 0;
  private _lastFetch = clock.now();
  private _lastMisc = clock.now();
  /** Numbers of the last reading that was begun and of the last one that counted: a slow one never hides a newer. */
  private _begun = 0;
  private _applied = 0;
  private _underWay = 0;
  private _chain = { model: noChain, at: 0 };
  private _slowWork: Promise<void> | null = null;
  private _eventsWork: Promise<void> | null = null;
  private readonly _cards: readonly string[];
  private readonly _firstAnswers: Promise<void>[] = [];
  private readonly _questions = new Map<Question<unknown>, number>();
  private readonly _answers = observable.map<Question<unknown>, unknown>([], { deep: false });
  private _stopTicking: (() => void) | undefined;
  private _following: (() => void)[] = [];

  /** `cards`: the names of all cards in their standard order. */
  constructor(cards: readonly string[] = []) {
    this._cards = cards;
    const whole = {
      profile: observableRef,
      chainModel: observableRef,
      events: observableRef,
      eventsError: observableRef,
      misc: observableRef,
      miscError: observableRef,
      virus: observableRef,
      rankedWar: observableRef,
      error: observableRef,
      outage: observableRef,
    } as const;
    const own = {
      _alive: false,
      _failures: false,
      _lastFetch: false,
      _lastMisc: false,
      _begun: false,
      _applied: false,
      _underWay: false,
      _chain: false,
      _slowWork: false,
      _eventsWork: false,
      _cards: false,
      _firstAnswers: false,
      _questions: false,
      _answers: false,
      answer: false,
      _stopTicking: false,
      _following: false,
    } as const;
    makeAutoObservable<this, keyof typeof own>(this, { ...whole, ...own }, { autoBind: true });
  }

  // Life of the page.

  /** The page is shown for the first time. */
  initState() {
    this._alive = true;
    unawaited(the("OwnStatusController").alerts.reminders.retrieve(), "planned alerts");
    unawaited(this._firstFetch(), "dashboard");
    this.resetApiTimer();
    const settings = the("SettingsProvider");
    this._following = [
      reaction(
        () => find("WebViewProvider")?.browserShowInForeground ?? false,
        (inFront) => {
          // While another section is in front the page stays at rest.
          if (inFront || !this._stopTicking) return;
          log("Browser has closed in Profile, resuming API calls!");
          this.resetApiTimer({ initCall: true });
        },
      ),
      ...folds.map(([card, setting]) =>
        reaction(
          () => settings[setting],
          (open) => this._set({ [card]: open }),
        ),
      ),
      reaction(() => [settings.oCrimesEnabled, settings.zendraStatsChartEnabled], this._askAnew),
      reaction(
        () => settings.rankedWarsInProfile,
        () => unawaited(this.getRankedWars().then(this._tellAlerts), "ranked wars"),
      ),
      reaction(
        () => settings.messagesShowNumber,
        () => unawaited(this.fetchApi(), "dashboard"),
      ),
    ];
  }

  private _askAnew() {
    for (const question of this._questions.keys()) unawaited(this.ask(question, { anew: true }), "dashboard");
  }

  dispose() {
    this._alive = false;
    for (const stop of this._following) stop();
    this.pause();
  }

  /** Another section or another app is in front: the game is asked nothing. */
  pause() {
    this._stopTicking?.();
    this._stopTicking = undefined;
    tellSource("provider");
  }

  private async _firstFetch() {
    this._loadPreferences();
    try {
      const events = await savedEvents();
      this._set({ events });
    } catch (error) {
      log(`Saved events: ${errorText(error)}`);
    }
    await this.fetchApi();
  }

  /** What the player pulls for: all that the page shows. What changes slowly isn't asked again at each pull. */
  refresh() {
    // An answer that is on its way is new enough.
    if (this._underWay === 0) this._lastFetch = 0;
    if (clock.since(this._lastMisc) >= profileSeconds * 1000) this._lastMisc = 0;
    this.resetApiTimer({ initCall: true });
  }

  /** Starts the ticker anew. `initCall`: and looks at once whether something is due. */
  resetApiTimer({ initCall = false } = {}) {
    if (!this._alive) return;
    if (initCall) this._tick();
    this._stopTicking?.();
    this._stopTicking = ticker.every(1, this._tick);
    // What it read at rest, of a player who had just signed in, nobody else knows yet: alerts wait for it.
    if (initCall && this.profile && !the("OwnStatusController").statusModel)
      unawaited(this._tellOthers(this.profile), "own status");
  }

  private _tick() {
    const browser = find("WebViewProvider");
    if (browser?.browserShowInForeground && !browser.webViewSplitActive) {
      tellSource("provider");
      return;
    }
    const now = clock.now();
    const isDue = (last: number, seconds: number) => Math.abs(now - last) >= seconds * 1000;
    if (isDue(this._lastFetch, profileSeconds)) {
      this._lastFetch = now;
      unawaited(this.fetchApi(), "dashboard");
      unawaited(this.getEvents(), "events");
    }
    if (isDue(this._lastMisc, miscSeconds)) {
      this._lastMisc = now;
      unawaited(this._slowUpdate(), "dashboard");
    }
  }

  // Readings of the game.

  async fetchApi() {
    if (!this._alive) return;
    const number = ++this._begun;
    const { messagesShowNumber, eventsShowNumber } = the("SettingsProvider");
    const limit = Math.max(3, messagesShowNumber, eventsShowNumber);
    const chainAsked = this._fetchChain();
    this._underWay++;
    const profile = await ApiCallsV1.getOwnProfileExtended(limit).finally(() => this._underWay--);
    const chain = await inTime(chainAsked, chainPatienceMs, new Error("late")).catch(() => this._lastChain());
    if (!this._alive || number < this._applied) return;
    this._applied = number;
    if (profile instanceof ApiError) {
      this._fail(profile);
      return;
    }
    this._failures = 0;
    this._set({
      profile,
      serverTime: new Date((profile.serverTime ?? clock.seconds()) * 1000),
      chainModel: chain,
      goodData: true,
      loaded: true,
      outage: null,
    });
    const told = this._tellOthers(profile);
    if (!this.miscLoaded) {
      const rest = Promise.all([this._slowUpdate(), this.getEvents()]);
      unawaited(rest, "dashboard");
      if (!this.settled) unawaited(this._settle(rest), "dashboard");
    }
    await told;
  }

  private _fail(error: ApiError) {
    if (this.goodData && this._failures < failuresBorne) {
      // A single one is soon forgotten.
      if (++this._failures > 1) this._set({ outage: error });
      return;
    }
    this._failures = 0;
    this._set({ goodData: false, error, loaded: true, outage: null });
  }

  private async _settle(rest: Promise<unknown>) {
    // The cards have asked their own questions by then.
    const all = rest
      .then(() => Promise.all(this._firstAnswers))
      .catch(() => undefined)
      .then(() => this._set({ settled: true, complete: true }));
    await Promise.race([all, new Promise((done) => setTimeout(done, settleMs))]);
    this._set({ settled: true });
  }

  private async _fetchChain(): Promise<ChainModel> {
    const watcher = find("ChainStatusController");
    // Its chain is only as fresh as its own timers.
    if (watcher?.statusTimersActive && watcher.chainModel && !watcher.apiFailed) return watcher.chainModel;
    if (the("UserController").factionId === 0) return noChain;
    const chain = await ApiCallsV1.getChainStatus();
    if (!(chain instanceof ApiError)) {
      this._chain = { model: chain, at: clock.now() };
      // The player's state may not have waited for it.
      if (this.chainModel && this._alive) this._set({ chainModel: chain });
    }
    return this._lastChain();
  }

  /** While the game doesn't tell, the last one counts for as long as it lasts without another hit. */
  private _lastChain(): ChainModel {
    const { model, at } = this._chain;
    return clock.since(at) <= (model.chain.timeout ?? 0) * 1000 ? model : noChain;
  }

  private async _tellOthers(profile: OwnProfileExtended) {
    const user = the("UserController");
    user.factionId = profile.faction?.factionId ?? 0;
    user.companyId = profile.job?.companyId ?? 0;
    if (!this._stopTicking) return;
    tellSource("profile");
    const { status, states, travel, icons, serverTime, energy, nerve, happy, life, cooldowns, moneyOnhand } = profile;
    const races = { icon17: icons?.icon17 ?? null, icon18: icons?.icon18 ?? null };
    const externalStatusModel: BarsStatusCooldownsModel = {
      ...BarsStatusCooldownsModel.empty(),
      ...{ status, states, travel, serverTime, energy, nerve, happy, life, moneyOnhand },
      cooldowns: cooldowns ?? { drug: null, medical: null, booster: null },
      icons: { ...Basicicons.empty(), ...races },
    };
    await the("OwnStatusController").getOrSetStatus({ externalStatusModel });
  }

  /** One question at a time: each goes on from where the last answer ended. */
  getEvents(): Promise<void> {
    this._eventsWork ??= this._readEvents().finally(() => {
      this._eventsWork = null;
    });
    return this._eventsWork;
  }

  private async _readEvents() {
    const events = await freshEvents(this.events);
    if (!this._alive) return;
    if (!(events instanceof ApiError))
      this._set({ events, eventsKnown: true, eventsAt: clock.now(), eventsError: null });
    else if (clock.since(this.eventsAt) > restOldMs) this._set({ eventsError: events });
  }

  /** What changes slowly. One update at a time: the minute may come while the first is under way. */
  private _slowUpdate(): Promise<void> {
    this._slowWork ??= Promise.allSettled([
      this.getMiscCardInfo(),
      this.getRankedWars(),
      ...[...this._questions.keys()].map((question) => this.ask(question)),
    ]).then((outcomes) => {
      this._slowWork = null;
      for (const outcome of outcomes) {
        if (outcome.status === "rejected") log(`Dashboard: ${errorText(outcome.reason)}`);
      }
      return this._tellAlerts();
    });
    return this._slowWork;
  }

  private async _tellAlerts() {
    if (!this._alive) return;
    const virus = this.virusKnown ? this.virus : undefined;
    const rankedWar = this.warKnown ? this.rankedWar : undefined;
    await the("OwnStatusController").learn({ misc: this.misc, virus, rankedWar });
  }

  async getMiscCardInfo() {
    const [misc, virus] = await Promise.all([ApiCallsV2.getUserProfileMisc_v2(), ApiCallsV2.getUserVirus_v2()]);
    if (!this._alive) return;
    if (!(misc instanceof ApiError)) this._set({ misc, miscLoaded: true, miscAt: clock.now(), miscError: null });
    else if (clock.since(this.miscAt) > restOldMs) this._set({ miscError: misc });
    if (!(virus instanceof ApiError)) this._set({ virus, virusKnown: true });
  }

  /** The war of the player's faction that is to come or running. */
  async getRankedWars() {
    const id = this.profile?.faction?.factionId;
    // Who has left the faction has no part in its war.
    if (id === 0) this._set({ rankedWar: null, warKnown: true });
    if (!id || !the("SettingsProvider").rankedWarsInProfile) return;
    const reply = await ApiCallsV1.getRankedWars();
    if (reply instanceof ApiError || !this._alive) return;
    const own = [...(reply.rankedwars?.values() ?? [])].filter(({ factions }) => factions?.has(String(id)));
    this._set({ rankedWar: own.find(({ war }) => war && !war.end) ?? null, warKnown: true });
  }

  /** The last answer to a card's own question, which is asked from when the card first shows, once a minute. */
  answer<T>(question: Question<T>): T | null {
    const one = question as Question<unknown>;
    if (!this._questions.has(one)) {
      this._questions.set(one, 0);
      // Not while the card is being drawn.
      const asked = Promise.resolve().then(() => this.ask(question));
      unawaited(asked, "dashboard");
      if (!this.settled) this._firstAnswers.push(asked);
    }
    return (this._answers.get(one) as T | undefined) ?? null;
  }

  /** Asks it now. `anew`: as if for the first time. */
  async ask<T>(question: Question<T>, { anew = false } = {}) {
    if (!this._alive || !this.profile) return;
    const one = question as Question<unknown>;
    const number = (this._questions.get(one) ?? 0) + 1;
    this._questions.set(one, number);
    const answer = await question(this, anew ? null : this.answer(question));
    // A slow one never hides a newer.
    if (answer === undefined || !this._alive || this._questions.get(one) !== number) return;
    runInAction(() => this._answers.set(one, answer));
  }

  /** The game needs a moment to know of a flight that has just begun. */
  async updateCallback() {
    for (const seconds of [5, 10]) {
      await new Promise((done) => setTimeout(done, seconds * 1000));
      if (!this._alive) return;
      unawaited(this.fetchApi(), "dashboard");
    }
  }

  // Settings.

  private _loadPreferences() {
    const settings = the("SettingsProvider");
    const order = completeOrder(settings.profileSectionOrder, this._cards);
    if (order.length !== settings.profileSectionOrder.length) settings.profileSectionOrder = order;
    this._set(Object.fromEntries(folds.map(([card, setting]) => [card, settings[setting]])));
  }

  async openOptions(statsChart: StatsChartZendraStats | null) {
    const page = this;
    // The game may answer only while they are open.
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

  // For the cards.

  /** Folds a card or opens it. */
  toggle(card: (typeof folds)[number][0]) {
    this[card] = !this[card];
  }

  /** Opens an address where the player likes pages to open, by the kind of tap. */
  launchBrowser(link: TappedLink) {
    openTapped(link);
  }

  /** "14:05 LT tomorrow" */
  timeText(time: Date): string {
    return playerTime(time).formatHourWithDaysElapsed();
  }

  private _set(values: Partial<ProfilePageState>) {
    Object.assign(this, values);
  }
}

/** Others follow the player's status too: they ask the game for it themselves while the dashboard doesn't. */
function tellSource(source: "provider" | "profile") {
  the("OwnStatusController").statusSource = source;
}

/** The player's order, with each card that it doesn't name at its standard place. */
export function completeOrder(stored: readonly string[], cards: readonly string[]): string[] {
  const order = [...stored];
  cards.forEach((name, place) => {
    if (!order.includes(name)) order.splice(place, 0, name);
  });
  return order;
}
