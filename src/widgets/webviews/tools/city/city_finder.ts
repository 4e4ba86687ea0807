import { makeAutoObservable, observableRef, reaction, runInAction } from "mobx";
import { the } from "../../../../config/registry.ts";
import type { Item } from "../../../../models/items/items_model.ts";
import { ApiError } from "../../../../providers/api/api_error.ts";
import { RemoteSnippets } from "../../../../providers/userscripts/remote_snippets.ts";
import { createPageScript } from "../../../../utils/page_script.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import type { TabPage } from "../../page/page_module.ts";
import type { ObservablePageValue } from "../../page/page_value.ts";
import { findAndMarkCityItems, setItemMarkersHidden } from "./mark_items.ts";

const highlightSnippetId = "city_items_highlight";
RemoteSnippets.registerReplaceableBuiltInSnippet(highlightSnippetId, {
  version: "1.0.0",
  getSource: () => createPageScript(findAndMarkCityItems),
});

const maxMapWaitMs = 32_000;

/**
 * Runs in the city page. Returns the ids of the items that the given script finds on the map, or `undefined` while the
 * map and its items are loading, which may take seconds.
 */
function runFinderScript(source: string): string[] | undefined {
  // biome-ignore lint/security/noGlobalEval: runs the app's own script or the server's newer version
  const result = window.eval(source);
  if (!result || result === "NOT_READY") return undefined;
  const page = window as unknown as { __zendrakuvo?: { cityMapSeenAt?: number } };
  page.__zendrakuvo ??= {};
  page.__zendrakuvo.cityMapSeenAt ??= performance.now();
  const parsedResult = JSON.parse(result);
  const ids = Array.isArray(parsedResult) ? parsedResult.map(String) : [];
  // Waits ten seconds before the map counts as empty, as the game may add the items after the map.
  return ids.length === 0 && performance.now() - page.__zendrakuvo.cityMapSeenAt < 10_000 ? undefined : ids;
}

/** Finds the items on the city's map and calculates their total value. */
export class CityItemFinder {
  /** The items on the map, in the map's order; null while unknown. */
  items: readonly Item[] | null = null;
  /** Whether the items' names and values couldn't be fetched from the game. */
  hasValueRequestFailed = false;
  /** Whether the map hasn't loaded within the maximum time. */
  hasMapTimedOut = false;
  /** Whether the user has hidden the markers of the items on this map. */
  areItemMarkersHidden = false;
  readonly #observableItemIdsOnMap: ObservablePageValue<string[]>;
  readonly #reactionDisposers: readonly (() => void)[];
  #mapTimeoutTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(page: TabPage) {
    this.#observableItemIdsOnMap = page.watchPageValueAsObservable({
      gamePages: ["city"],
      isEnabled: () => this.isEnabled,
      getArgument: () => RemoteSnippets.resolve(highlightSnippetId),
      readValue: runFinderScript,
    });
    makeAutoObservable(this, { items: observableRef }, { autoBind: true });
    this.#reactionDisposers = [
      // Starts the time limit for the map, also if the city page was already open before the app was reloaded.
      reaction(
        () => page.currentGamePage?.kind === "city" && this.isEnabled,
        (isLooking) => isLooking && this._restartMapTimeoutTimer(),
        { fireImmediately: true },
      ),
      // Fetches the items' values once the items are found, and again when the user enters an API key.
      reaction(() => [this.#observableItemIdsOnMap.value, the("UserController").isApiKeyValid], this.fetchItemValues),
      // Shows or hides the item markers, also on a map that still has them from before a reload of the app.
      reaction(
        () => (this.#observableItemIdsOnMap.value ? this.areItemMarkersHidden || !this.isEnabled : null),
        (hidden) => {
          if (hidden !== null) unawaited(page.runScript(createPageScript(setItemMarkersHidden, hidden)), "city finder");
        },
      ),
    ];
  }

  get isEnabled() {
    return the("SettingsProvider").cityFinderEnabled;
  }

  get itemCount() {
    return this.items?.length ?? this.#observableItemIdsOnMap.value?.length ?? 0;
  }
  get totalValue() {
    return (this.items ?? []).reduce((sum, { marketValue }) => sum + (marketValue ?? 0), 0);
  }

  /** Called when a page starts loading. Shows the item markers again, and repeats a failed request for the values. */
  onLoadStart() {
    if (this.hasValueRequestFailed) this.fetchItemValues();
    this.areItemMarkersHidden = false;
    this._restartMapTimeoutTimer();
  }
  private _restartMapTimeoutTimer() {
    this._setHasMapTimedOut(false);
    clearTimeout(this.#mapTimeoutTimer);
    this.#mapTimeoutTimer = setTimeout(() => this._setHasMapTimedOut(true), maxMapWaitMs);
  }
  private _setHasMapTimedOut(hasTimedOut: boolean) {
    this.hasMapTimedOut = hasTimedOut;
  }
  toggleItemMarkers() {
    this.areItemMarkersHidden = !this.areItemMarkersHidden;
  }
  dispose() {
    clearTimeout(this.#mapTimeoutTimer);
    for (const stop of this.#reactionDisposers) stop();
  }

  fetchItemValues() {
    unawaited(this._setItemsFromCatalogue(this.#observableItemIdsOnMap.value), "city finder");
  }
  private async _setItemsFromCatalogue(ids: string[] | null) {
    const catalogue = ids?.length ? await the("ItemCatalogue").getItems() : new Map<string, Item>();
    if (ids !== this.#observableItemIdsOnMap.value) return;
    runInAction(() => {
      this.hasValueRequestFailed = catalogue instanceof ApiError;
      this.items = ids && !(catalogue instanceof ApiError) ? ids.flatMap((id) => catalogue.get(id) ?? []) : null;
    });
  }
}
