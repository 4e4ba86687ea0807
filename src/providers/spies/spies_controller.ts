import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { SpiesSource } from "../../models/spies_source.ts";
import { platform } from "../../platform/platform.ts";
import { askSite, isConfigured } from "../../services/outside_site.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { counted } from "../../utils/numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { sites } from "./spies_sites.ts";
import type { Spy } from "./spy.ts";
import { SpyList } from "./spy_list.ts";

const limitMs = 120_000;
const sources = ["ovik", "zendraStats"] as const;

/** How old something seen at this time is, in whole days, months of 30 days or years. */
export function statsOld(seconds: number | null | undefined): string {
  if (!seconds || seconds < 0) return "unknown age";
  const days = Math.trunc((clock.now() / 1000 - seconds) / 86_400);
  if (days >= 365) return `${counted(Math.trunc(days / 365), "year")} old`;
  if (days >= 30) return `${counted(Math.trunc(days / 30), "month")} old`;
  return days >= 1 ? `${counted(days, "day")} old` : "Updated today";
}

/** Older than a month: what it says may well be wrong by now. */
export const isStale = (seconds: number | null): boolean =>
  seconds !== null && clock.now() - seconds * 1000 > 2_630_016_000;

/** The faction's spies of both sites, as they were last fetched. */
export class SpiesController {
  lists: Record<SpiesSource, SpyList> = { ovik: new SpyList(), zendraStats: new SpyList() };
  /** The fetch under way; it goes on without anybody watching. */
  fetching: { source: SpiesSource; id: string } | null = null;
  private _loading: Promise<void> | undefined;

  constructor() {
    makeAutoObservable<this, "_loading">(
      this,
      { lists: observableRef, fetching: observableRef, loaded: false, _loading: false },
      { autoBind: true },
    );
  }

  /** Thousands of spies take a phone a moment: they are read when somebody first looks for one, not at the start. */
  get loaded(): Promise<void> {
    this._loading ??= this._load();
    return this._loading;
  }

  /** The chosen site's list. */
  get list(): SpyList {
    void this.loaded;
    return this.lists[the("SettingsProvider").spiesSource];
  }

  /** False: the chosen site has no address here. */
  get isOffered(): boolean {
    return isConfigured(sites[the("SettingsProvider").spiesSource].service);
  }

  /** What is known of a player: from the chosen site, else from the other one if the player allows that. */
  find(playerId: string, playerName?: string): Spy | undefined {
    void this.loaded;
    const { spiesSource, allowMixedSpiesSources } = the("SettingsProvider");
    const other = spiesSource === "ovik" ? "zendraStats" : "ovik";
    return (
      this.lists[spiesSource].find(playerId, playerName) ??
      (allowMixedSpiesSources ? this.lists[other].find(playerId, playerName) : undefined)
    );
  }

  /** Fetches the chosen site's spies anew. False: it failed or was cancelled, and the old ones stay. */
  async fetchSpies(): Promise<boolean> {
    const source = the("SettingsProvider").spiesSource;
    const { name, service, path, read, keepFetchedAt } = sites[source];
    const fetch = { source, id: crypto.randomUUID() };
    this.cancelRequests();
    this.fetching = fetch;
    try {
      const asked = path();
      const reply = await askSite(service, asked, { totalMs: limitMs, id: fetch.id });
      // What is stored is older and must not come after it.
      await this.loaded;
      if (reply.status !== 200) throw new Error(`status ${reply.status}`);
      // Meanwhile somebody else may play here, of another faction.
      if (this.fetching !== fetch || path() !== asked) return false;
      const { spies, keep } = read(reply.text);
      const list = new SpyList(spies, clock.now());
      this._take(source, list);
      unawaited(keep(), "spies");
      unawaited(keepFetchedAt(list.fetchedAt), "spies");
      return true;
    } catch (error) {
      if (this.fetching === fetch) log(`Error fetching ${name} spies: ${errorText(error)}`);
      return false;
    } finally {
      runInAction(() => {
        if (this.fetching === fetch) this.fetching = null;
      });
    }
  }

  /** Ends the fetch under way, down to its connection. */
  cancelRequests() {
    if (this.fetching) unawaited(platform().http.cancel(this.fetching.id), "cancel spies");
    this.fetching = null;
  }

  deleteSpies() {
    this.cancelRequests();
    // Nothing is left to be read.
    this._loading ??= Promise.resolve();
    for (const source of sources) {
      this._take(source, new SpyList());
      unawaited(sites[source].forget(), "delete spies");
      unawaited(sites[source].keepFetchedAt(0), "delete spies");
    }
  }

  private _take(source: SpiesSource, list: SpyList) {
    this.lists = { ...this.lists, [source]: list };
  }

  private async _load() {
    for (const source of sources) {
      const { stored, fetchedAt } = sites[source];
      const before = this.lists[source];
      const list = new SpyList(await stored(), await fetchedAt());
      // What was fetched or deleted meanwhile is newer.
      if (this.lists[source] === before) this._take(source, list);
    }
  }
}
