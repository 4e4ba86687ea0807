import { makeAutoObservable } from "mobx";
import { the } from "../../config/registry.ts";
import { writtenOnce } from "../../models/record.ts";
import { Stakeout } from "../../models/stakeouts/stakeout.ts";
import { prefs } from "../../services/prefs.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { inTime } from "../../utils/in_time.ts";
import { log } from "../../utils/log.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { type Added, type AddOptions, type Fresh, KeptPlayers } from "../kept_players/kept_players.ts";
import { nextInTurn, restMs } from "./next_in_turn.ts";
import { enabledKinds, newsBetween, type StakeoutKind, stakeoutKinds } from "./stakeout_kinds.ts";

const tickSeconds = 2;
const silenceMs = 600_000;
/** Older states are renewed before the alerts begin again; the player waits no longer for that than this. */
const outdatedMs = 30_000;
const mostWaitMs = 20_000;

/** Shows what has come true about somebody, over whatever is in front. */
export type TellNews = (stakeout: Stakeout, news: readonly StakeoutKind[]) => void;

/** Players whom the player waits for: the game is asked about one after the other while the app is in front. */
export class StakeoutsController {
  /** The switch was turned on; what is known of the players is still being renewed. */
  isEnabling = false;
  readonly list = new KeptPlayers<Stakeout>({
    name: "stakeouts",
    twice: "already exists!",
    idOf: ({ id }) => Number(id),
    read: (text) => Stakeout.fromJson(readJsonObject(text)),
    write: writtenOnce(Stakeout),
    stored: prefs.getStakeouts,
    store: prefs.setStakeouts,
    refreshing: () => this._askAbout,
    mostUnpaced: 90,
  });
  private readonly _tell: TellNews;
  /** When it was whose turn, or they were asked about for another reason. */
  private readonly _picked = new Map<string, number>();
  private _questions = 0;
  private readonly _asked = new Set<string>();
  /** Nobody watched them lately: what the game tells next is how they are, and no news. */
  private readonly _unwatched = new Set<string>();
  private _stopTicking: (() => void) | undefined;

  constructor(tell: TellNews) {
    this._tell = tell;
    type Unseen = "_tell" | "_picked" | "_asked" | "_unwatched" | "_stopTicking" | "_questions";
    makeAutoObservable<this, Unseen>(
      this,
      {
        list: false,
        _tell: false,
        _picked: false,
        _questions: false,
        _asked: false,
        _unwatched: false,
        _stopTicking: false,
      },
      { autoBind: true },
    );
  }

  startTimer() {
    this.stopTimer();
    this._stopTicking = ticker.every(tickSeconds, this._tick);
  }
  stopTimer() {
    this._stopTicking?.();
  }

  get stakeoutsEnabled() {
    return the("SettingsProvider").stakeoutsEnabled && !this.isEnabling;
  }

  addStakeout(playerId: string, options?: AddOptions): Promise<Added> {
    return this.list.add(playerId, this._askAbout, options);
  }

  /** What happened while they were off is no news: alerts begin from how the players are now. */
  async enableStakeOuts() {
    if (this.isEnabling) return;
    this._setEnabling(true);
    the("SettingsProvider").stakeoutsEnabled = true;
    try {
      await this.list.loaded;
      const outdated = this.list.players.filter(
        (one) => enabledKinds(one).length > 0 && clock.since(one.lastFetch ?? 0) > outdatedMs,
      );
      const run = this.list.updateSome(
        outdated.map(({ id }) => Number(id)),
        outdated.length,
      );
      await inTime(run.finished, mostWaitMs, new Error("The game takes its time")).catch(run.stop);
      if (run.total === 0 || run.updated > 0) return;
      showToast({
        text: "Stakeouts have been enabled but targets could not be updated (API returned error).\n\nBe aware that you might get false notifications when API information is regained.",
        color: toastColors.orange,
        seconds: 8,
      });
    } finally {
      this._setEnabling(false);
    }
  }
  disableStakeouts() {
    the("SettingsProvider").stakeoutsEnabled = false;
  }

  sleepStakeouts() {
    the("SettingsProvider").stakeoutsSleepTime = clock.now() + silenceMs;
    tellOfSilence("Stakeouts silenced for 10 minutes!");
  }
  disableSleepStakeouts() {
    the("SettingsProvider").stakeoutsSleepTime = 0;
    tellOfSilence("Stakeouts alerts re-enabled!");
  }

  /** Turns one of somebody's alerts on or off. */
  async setEnabled(stakeout: Stakeout, { enabled }: StakeoutKind, on: boolean) {
    const isFirst = on && enabledKinds(stakeout).length === 0;
    if (isFirst && clock.since(stakeout.lastFetch ?? 0) > restMs) unawaited(this._beginToWatch(stakeout), "stakeout");
    await this._change(stakeout, { [enabled]: on });
  }
  async setLimit(stakeout: Stakeout, limit: "lifePercentageLimit" | "offlineTimeLimit", value: number) {
    await this._change(stakeout, { [limit]: value });
  }

  private _change({ id }: Stakeout, change: Partial<Stakeout>) {
    return this.list.change((players) => players.map((one) => (one.id === id ? { ...one, ...change } : one)));
  }

  private async _beginToWatch({ id }: Stakeout) {
    this._unwatched.add(id);
    if (await this.list.update(Number(id))) this._unwatched.delete(id);
  }

  private _setEnabling(isEnabling: boolean) {
    this.isEnabling = isEnabling;
  }

  private get _isWatching() {
    return this.stakeoutsEnabled && the("UserController").apiKey !== "";
  }

  private async _tick() {
    const settings = the("SettingsProvider");
    await settings.loaded;
    const now = clock.now();
    if (settings.stakeoutsSleepTime > 0 && settings.stakeoutsSleepTime < now) settings.stakeoutsSleepTime = 0;
    if (!this._isWatching || !the("ApiCallerController").hasRoom) return;
    const next = nextInTurn(this.list.players, this._picked, now);
    if (!next) return;
    this._picked.set(next.id, now);
    if (enabledKinds(next).length > 0) await this._look(next);
  }

  private async _look({ id }: Stakeout) {
    // Without a connection the last question may still be on its way.
    if (this._asked.has(id)) return;
    this._asked.add(id);
    const seen = await this.list.look(Number(id)).finally(() => this._asked.delete(id));
    if (!seen || seen instanceof ApiError || this._unwatched.delete(id) || !this._isWatching) return;
    const { stakeoutsSleepTime, stakeoutsFetchDelayLimit } = the("SettingsProvider");
    if (stakeoutsSleepTime >= clock.now()) return;
    const { before, now } = seen;
    if (clock.since(before.lastFetch ?? 0) > stakeoutsFetchDelayLimit * 60_000) {
      log(`Stakeouts: skipping ${now.name} alert due > ${stakeoutsFetchDelayLimit} minutes delay`);
      return;
    }
    const news = newsBetween(before, now);
    if (news.length === 0) return;
    log(`[${news.map((kind) => `${now.name} ${kind.news(now)}`).join(", ")}]`);
    this._tell(now, news);
    // Another page that takes the app over doesn't tell it again.
    unawaited(this.list.save(), "stakeouts");
  }

  private async _askAbout(playerId: number): Promise<Fresh<Stakeout> | ApiError> {
    const id = String(playerId);
    const question = ++this._questions;
    this._picked.set(id, clock.now());
    const profile = await ApiCallsV1.getOtherProfileBasic(id);
    if (profile instanceof ApiError) return profile;
    const { status, lastAction, name } = profile;
    const seen = { status, lastAction, lastFetch: clock.now(), question };
    const newcomer = { ...Stakeout.empty(), id: String(profile.playerId), name, offlineTimeLimit: 2 };
    return (before = newcomer) => {
      // A late answer would bring back what is over, and then a false alert.
      if (before.question > question) return before;
      const flags = stakeoutKinds.map(({ last, holds }) => [last, holds(profile, before)]);
      return { ...before, ...seen, ...Object.fromEntries(flags) };
    };
  }
}

/** The later one holds. */
const tellOfSilence = (text: string) =>
  showToast({ text, color: toastColors.blue, seconds: 2, about: "silence of stakeouts" });
