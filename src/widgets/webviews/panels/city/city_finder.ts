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

/** Runs in the page, which may need seconds for its map. */
function foundBy(source: string): string[] | undefined {
  // biome-ignore lint/security/noGlobalEval: the server may have a newer text
  const told = window.eval(source);
  if (!told || told === "NOT_READY") return undefined;
  const ids = JSON.parse(told);
  return Array.isArray(ids) ? ids.map(String) : [];
}

/** What lies on the city's map, and what it is worth. */
export class CityFinder {
  /** In the map's order; null: not known yet. */
  items: readonly Item[] | null = null;
  /** The game doesn't tell what the items are. */
  isUnpriced = false;
  /** The page has had its time to draw its map. */
  hasGivenUp = false;
  /** The player doesn't want to see the rings on this map. */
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
      // Also when the app was loaded anew and its page goes on.
      reaction(
        () => page.game?.name === "city" && this.isOn,
        (isLooking) => isLooking && this._wait(),
        { fireImmediately: true },
      ),
      // A player without a key may enter one while the page is open.
      reaction(() => [this._found.value, the("UserController").isApiKeyValid], this.learnPrices),
      // Also once the map is there: it may be one from before the app was loaded anew.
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

  /** A new page shows the rings again, and is the player's next try when the game didn't answer. */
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
