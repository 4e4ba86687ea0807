import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { SpiesSource } from "../../models/spies_source.ts";
import { platform } from "../../platform/platform.ts";
import { hasServiceAddress, requestService } from "../../services/outside_service.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, log } from "../../utils/log.ts";
import { formatCountWithUnit } from "../../utils/numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { spiesSites } from "./spies_sites.ts";
import type { Spy } from "./spy.ts";
import { SpyList } from "./spy_list.ts";

const requestTimeoutMs = 120_000;
const spiesSourceIds = ["ovik", "zendraStats"] as const;

/** Returns the age of data as text, e.g. "3 months old". `seconds` is the time of the data in epoch seconds. */
export function statsOld(seconds: number | null | undefined): string {
  if (!seconds || seconds < 0) return "unknown age";
  const days = Math.trunc((clock.now() / 1000 - seconds) / 86_400);
  if (days >= 365) return `${formatCountWithUnit(Math.trunc(days / 365), "year")} old`;
  if (days >= 30) return `${formatCountWithUnit(Math.trunc(days / 30), "month")} old`;
  return days >= 1 ? `${formatCountWithUnit(days, "day")} old` : "Updated today";
}

/** Returns whether data is more than a month old. `seconds` is its time in epoch seconds; null means "not older". */
export const isOlderThanMonth = (seconds: number | null): boolean =>
  seconds !== null && clock.now() - seconds * 1000 > 2_630_016_000;

/** Fetches and stores the battle stats that the user's faction has spied, from either of two sites. */
export class SpiesController {
  listsBySource: Record<SpiesSource, SpyList> = { ovik: new SpyList(), zendraStats: new SpyList() };
  /** Site and id of the running request for spies, or null. The request continues when its dialog is closed. */
  runningRequestSourceAndId: { source: SpiesSource; id: string } | null = null;
  #loadPromise: Promise<void> | undefined;

  constructor() {
    makeAutoObservable(
      this,
      {
        listsBySource: observableRef,
        runningRequestSourceAndId: observableRef,
        whenLoaded: false,
      },
      { autoBind: true },
    );
  }

  /**
   * Resolves when the stored spies are loaded. Loading starts with the first use, because thousands of spies would slow
   * down the start of the app.
   */
  get whenLoaded(): Promise<void> {
    this.#loadPromise ??= this._loadSpies();
    return this.#loadPromise;
  }

  /** Spies from the site that the user has chosen. */
  get spyListFromChosenSource(): SpyList {
    void this.whenLoaded;
    return this.listsBySource[the("SettingsProvider").spiesSource];
  }

  /** Whether the host's configuration contains an address of the chosen site. */
  get isSourceAddressConfigured(): boolean {
    return hasServiceAddress(spiesSites[the("SettingsProvider").spiesSource].service);
  }

  /** Whether there is anything to manage: a site in the host's configuration, or spies that were stored before. */
  get hasConfiguredSiteOrSpies(): boolean {
    if (Object.values(spiesSites).some(({ service }) => hasServiceAddress(service))) return true;
    void this.whenLoaded;
    return Object.values(this.listsBySource).some(({ spies }) => spies.length > 0);
  }

  /** Finds a player's battle stats from the chosen site, else from the other site if the user allows that. */
  findSpy(playerId: string, playerName?: string): Spy | undefined {
    void this.whenLoaded;
    const { spiesSource, allowMixedSpiesSources } = the("SettingsProvider");
    const otherSource = spiesSource === "ovik" ? "zendraStats" : "ovik";
    return (
      this.listsBySource[spiesSource].findSpy(playerId, playerName) ??
      (allowMixedSpiesSources ? this.listsBySource[otherSource].findSpy(playerId, playerName) : undefined)
    );
  }

  /**
   * Fetches the spies from the chosen site. Resolves to false if that fails or is cancelled, and the old spies stay.
   */
  async refreshSpyList(): Promise<boolean> {
    const source = the("SettingsProvider").spiesSource;
    const { name, service, getRequestPath, parseReply, saveFetchedAt } = spiesSites[source];
    const newFetch = { source, id: crypto.randomUUID() };
    this.cancelRequests();
    this.runningRequestSourceAndId = newFetch;
    try {
      const requestPath = getRequestPath();
      const reply = await requestService(service, requestPath, {
        timeoutMs: requestTimeoutMs,
        cancellationId: newFetch.id,
      });
      // Waits until the older, stored spies are loaded, so that they don't replace the new ones.
      await this.whenLoaded;
      if (reply.status !== 200) throw new Error(`status ${reply.status}`);
      // Discards the response if the fetch was cancelled or another player has signed in.
      if (this.runningRequestSourceAndId !== newFetch || getRequestPath() !== requestPath) return false;
      const { spies, saveParsedSpies } = parseReply(reply.text);
      const list = new SpyList(spies, clock.now());
      this._setSpyListInMemory(source, list);
      unawaited(saveParsedSpies(), "spies");
      unawaited(saveFetchedAt(list.fetchedAt), "spies");
      return true;
    } catch (error) {
      if (this.runningRequestSourceAndId === newFetch) log(`Error fetching ${name} spies: ${errorText(error)}`);
      return false;
    } finally {
      runInAction(() => {
        if (this.runningRequestSourceAndId === newFetch) this.runningRequestSourceAndId = null;
      });
    }
  }

  /** Cancels the running fetch and closes its connection. */
  cancelRequests() {
    if (this.runningRequestSourceAndId)
      unawaited(platform().http.cancel(this.runningRequestSourceAndId.id), "cancel spies");
    this.runningRequestSourceAndId = null;
  }

  /** Deletes the spies of both sites, also from the store. */
  deleteSpies() {
    this.cancelRequests();
    // Prevents a later load, because nothing is stored any more.
    this.#loadPromise ??= Promise.resolve();
    for (const source of spiesSourceIds) {
      this._setSpyListInMemory(source, new SpyList());
      unawaited(spiesSites[source].deleteStoredSpies(), "delete spies");
      unawaited(spiesSites[source].saveFetchedAt(0), "delete spies");
    }
  }

  private _setSpyListInMemory(source: SpiesSource, list: SpyList) {
    this.listsBySource = { ...this.listsBySource, [source]: list };
  }

  private async _loadSpies() {
    for (const source of spiesSourceIds) {
      const { loadStoredSpies, loadFetchedAt } = spiesSites[source];
      const listBeforeLoad = this.listsBySource[source];
      const list = new SpyList(await loadStoredSpies(), await loadFetchedAt());
      // Keeps spies that were fetched or deleted during loading, because they are newer.
      if (this.listsBySource[source] === listBeforeLoad) this._setSpyListInMemory(source, list);
    }
  }
}
