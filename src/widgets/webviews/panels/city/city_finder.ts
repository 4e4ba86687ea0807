import { makeAutoObservable, observableRef, reaction, runInAction } from "mobx";
import { the } from "../../../../config/registry.ts";
import type { Item } from "../../../../models/items/items_model.ts";
import { ApiError } from "../../../../providers/api/api_error.ts";
import { RemoteSnippets } from "../../../../providers/userscripts/remote_snippets.ts";
import { createPageScript } from "../../../../utils/page_script.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import type { ToolPage } from "../../page/page_module.ts";
import type { QueryResult } from "../../page/page_query.ts";
import { hideCityItems, markCityItems } from "./mark_items.ts";

const snippet = "city_items_highlight";
RemoteSnippets.register(snippet, { version: "1.0.0", source: () => createPageScript(markCityItems) });

const patienceMs = 32_000;

/**
 * Runs in the city page. Runs the script that finds items on the map. Returns `undefined` while the map is loading,
 * which may take seconds.
 */
function foundBy(source: string): string[] | undefined {
  // biome-ignore lint/security/noGlobalEval: the server may have a newer text
  const told = window.eval(source);
  if (!told || told === "NOT_READY") return undefined;
  const ids = JSON.parse(told);
  return Array.isArray(ids) ? ids.map(String) : [];
}

/** Finds the items on the city's map and calculates their total value. */
export class CityFinder {
  /** In the order of the map; null while unknown. */
  items: readonly Item[] | null = null;
  /** Whether the items' names and values couldn't be fetched from the game. */
  isUnpriced = false;
  /** Whether the map hasn't loaded within the maximum time. */
  hasGivenUp = false;
  /** Whether the user has hidden the rings around the items on this map. */
  isHidden = false;
  private readonly _found: QueryResult<string[]>;
  private readonly _stops: readonly (() => void)[];
  private _timer: ReturnType<typeof setTimeout> | undefined;

  constructor(page: ToolPage) {
    this._found = page.query({
      gamePages: ["city"],
      isEnabled: () => this.isOn,
      getArgument: () => RemoteSnippets.resolve(snippet),
      read: foundBy,
    });
    makeAutoObservable<this, "_found" | "_stops" | "_timer">(
      this,
      { items: observableRef, _found: false, _stops: false, _timer: false },
      { autoBind: true },
    );
    this._stops = [
      // Starts at once if the city page was already open before the app was reloaded.
      reaction(
        () => page.game?.name === "city" && this.isOn,
        (isLooking) => isLooking && this._wait(),
        { fireImmediately: true },
      ),
      // Fetches the values again if the user enters an API key while the page is open.
      reaction(() => [this._found.value, the("UserController").isApiKeyValid], this.learnPrices),
      // Runs when the map is there, as one from before a reload of the app may still show the rings.
      reaction(
        () => (this._found.value ? this.isHidden || !this.isOn : null),
        (hidden) => {
          if (hidden !== null) unawaited(page.runScript(createPageScript(hideCityItems, hidden)), "city finder");
        },
      ),
    ];
  }

  get isOn() {
    return the("SettingsProvider").cityFinderEnabled;
  }

  get count() {
    return this.items?.length ?? this._found.value?.length ?? 0;
  }
  get total() {
    return (this.items ?? []).reduce((sum, { marketValue }) => sum + (marketValue ?? 0), 0);
  }

  /** Called when a page starts loading. Shows the rings again, and repeats a failed request for the values. */
  begin() {
    if (this.isUnpriced) this.learnPrices();
    this.isHidden = false;
    this._wait();
  }
  private _wait() {
    this._setGivenUp(false);
    clearTimeout(this._timer);
    this._timer = setTimeout(() => this._setGivenUp(true), patienceMs);
  }
  private _setGivenUp(hasGivenUp: boolean) {
    this.hasGivenUp = hasGivenUp;
  }
  toggle() {
    this.isHidden = !this.isHidden;
  }
  dispose() {
    clearTimeout(this._timer);
    for (const stop of this._stops) stop();
  }

  learnPrices() {
    unawaited(this._price(this._found.value), "city finder");
  }
  private async _price(ids: string[] | null) {
    const catalogue = ids?.length ? await the("ItemCatalogue").get() : new Map<string, Item>();
    if (ids !== this._found.value) return;
    runInAction(() => {
      this.isUnpriced = catalogue instanceof ApiError;
      this.items = ids && !(catalogue instanceof ApiError) ? ids.flatMap((id) => catalogue.get(id) ?? []) : null;
    });
  }
}
