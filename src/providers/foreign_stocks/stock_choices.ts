/*
 * Holds what the user wants to see of the foreign stocks and decides for each stock whether it is
 * shown. Stored values are loaded once at construction, and every setter passes its change to a
 * deferrer, so it applies on top of the loaded values. A change replaces a whole list, which
 * notifies MobX observers, and then writes it to prefs without waiting. Filters are stored as "1"
 * and "0" by position, without names, so the order of the lists here is part of the stored format.
 */
import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { registerImportedProviderFactory } from "../../config/registry.ts";
import type { ItemType } from "../../models/items/item_type.ts";
import { type CountryName, countriesAndHomeCity } from "../../models/travel/country_name.ts";
import { ForeignStock, type ReportedStock } from "../../models/travel/foreign_stock_in.ts";
import { type StockSortType, stockSortOptions } from "../../models/travel/foreign_stock_sort.ts";
import { prefs } from "../../services/prefs.ts";
import { readEntriesSavingUnreadable } from "../../services/stored_list.ts";
import { TravelTimes } from "../../services/travel/travel_times.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createChangeDeferrerUntilLoaded } from "../defer_changes_until_loaded.ts";

/** Kinds of items in the order in which their filters are stored. */
const stockKindsInStorageOrder = ["Flowers", "Plushies", "Drugs", "Others", "OC Items"] as const;
export type StockKind = (typeof stockKindsInStorageOrder)[number];
/** Kinds of items in the order in which the app shows them. */
export const stockKinds: readonly StockKind[] = ["Flowers", "Plushies", "Drugs", "OC Items", "Others"];

/**
 * Types without an entry, such as MELEE, count as "Others" in getStockKind.
 */
const stockKindByItemType: Partial<Record<ItemType, StockKind>> = {
  FLOWER: "Flowers",
  PLUSHIE: "Plushies",
  DRUG: "Drugs",
  MATERIAL: "OC Items",
  TOOL: "OC Items",
};
export const getStockKind = (type: ItemType): StockKind => stockKindByItemType[type] ?? "Others";

/** All countries abroad in alphabetical order. */
const foreignCountryNames = countriesAndHomeCity.map(([country]) => country).filter((country) => country !== "ZENDRA");
/**
 * Sort key for the order by flight time. The sort is stable and starts from the alphabetical list,
 * so countries with equal times stay in alphabetical order.
 */
const getStandardFlightMinutes = (countryCode: CountryName) =>
  TravelTimes.travelTimeMinutesOneWay("standard", { countryCode });
/** Countries by flight time. The order is the same for every kind of ticket. */
const countriesSortedByFlightTime = foreignCountryNames.toSorted(
  (one, other) => getStandardFlightMinutes(one) - getStandardFlightMinutes(other),
);

/**
 * Countries whose first three letters aren't the name in use: JAPAN would give "JAP". MEXICO needs
 * no entry, as slicing gives "MEX".
 */
const irregularShortCountryNames: Record<string, string> = {
  CHINA: "CHN",
  JAPAN: "JPN",
  SOUTH_AFRICA: "AFR",
  UNITED_KINGDOM: "UK",
};
/** Returns the short name that players use for a country, such as "JPN". Stock data has other codes. */
export const getShortCountryName = (country: CountryName): string =>
  irregularShortCountryNames[country] ?? country.slice(0, 3);

/**
 * Quantity and cost change over time, so only the id and the country identify a stock.
 */
const isSameStock = (one: Pick<ForeignStock, "id" | "countryCode">, other: typeof one) =>
  one.id === other.id && one.countryCode === other.countryCode;
/**
 * Expects names to be a part of the full list without duplicates, since only the count tells
 * whether everything is shown.
 */
const getAllNoneOrShownNames = (names: readonly string[], totalCount: number) =>
  names.length === 0 ? "NONE" : names.length === totalCount ? "ALL" : names.join(", ");
/**
 * Gives one flag per name in the order of allNames. With the kinds in storage order and only
 * "Drugs" hidden, the result is 1, 1, 0, 1, 1.
 */
const createShownFlagsToStore = (allNames: readonly string[], hiddenNames: readonly string[]) =>
  allNames.map((one) => (hiddenNames.includes(one) ? "0" : "1"));

/** The user's filters and sort order for the foreign stocks. Every change is stored. */
export class ForeignStockChoices {
  /**
   * This and the next values apply only until _load replaces them.
   */
  currentSort: StockSortType = "profit";
  areCountriesAlphabetical = true;
  hiddenCountries: readonly CountryName[] = [];
  hiddenKinds: readonly StockKind[] = [];
  /** Stocks that are hidden in one country only, in the order of hiding. */
  hiddenStocks: readonly ForeignStock[] = [];
  /** Ids of items that are hidden in all countries. */
  itemIdsHiddenEverywhere: readonly number[] = [];
  /**
   * Resolves after the loaded values are in place; rejects if reading them fails.
   */
  readonly whenLoaded: Promise<void>;
  /**
   * Setters must read the current lists inside the callback, not before it. Otherwise a change
   * made during loading would be computed from the initial values and overwrite the stored ones.
   */
  readonly #runOnceLoaded: (change: () => void) => void;

  constructor() {
    // The lists are observed by reference only, so they must be replaced and never changed in
    // place. With autoBind, methods can be passed on as callbacks.
    makeAutoObservable(
      this,
      {
        hiddenCountries: observableRef,
        hiddenKinds: observableRef,
        hiddenStocks: observableRef,
        itemIdsHiddenEverywhere: observableRef,
        whenLoaded: false,
      },
      { autoBind: true },
    );
    // Must precede the next line, which needs the promise. _load assigns nothing before its first
    // await, so the constructor finishes with the initial values.
    this.whenLoaded = this._load();
    this.#runOnceLoaded = createChangeDeferrerUntilLoaded(this.whenLoaded, "choices of the foreign market");
  }

  get allCountriesInChosenOrder(): readonly CountryName[] {
    return this.areCountriesAlphabetical ? foreignCountryNames : countriesSortedByFlightTime;
  }
  get shownCountriesText(): string {
    const shownCountries = this.allCountriesInChosenOrder.filter((country) => !this.hiddenCountries.includes(country));
    return getAllNoneOrShownNames(shownCountries.map(getShortCountryName), foreignCountryNames.length);
  }
  /**
   * Goes through the display order, which puts "OC Items" before "Others", unlike the storage
   * order.
   */
  get shownKindsText(): string {
    return getAllNoneOrShownNames(
      stockKinds.filter((kind) => !this.hiddenKinds.includes(kind)),
      stockKinds.length,
    );
  }

  /**
   * Whether the stock passes the user's filters. With a destination, only that country's stocks do, even if the user
   * has filtered that country out.
   */
  isStockShown(stock: ReportedStock & { itemType: ItemType }, destination?: CountryName): boolean {
    const { country, itemType } = stock;
    // A destination replaces the country filter only. Hidden kinds and individually hidden stocks
    // stay hidden there too.
    const isInCountry = destination ? country === destination : !this.hiddenCountries.includes(country);
    return isInCountry && !this.hiddenKinds.includes(getStockKind(itemType)) && !this.isStockHiddenIndividually(stock);
  }
  /** Whether the user has hidden this single stock or item. Filters don't matter here. */
  isStockHiddenIndividually(stock: Pick<ReportedStock, "id" | "countryCode">): boolean {
    return this.itemIdsHiddenEverywhere.includes(stock.id) || this.hiddenStocks.some((one) => isSameStock(one, stock));
  }

  setSortOrder(sort: StockSortType) {
    this.#runOnceLoaded(() => {
      this.currentSort = sort;
      unawaited(prefs.setStockSort(sort), "order of the foreign market");
    });
  }

  /** Shows or hides the stocks of a country. Null: of all countries. */
  setCountryShown(country: CountryName | null, isShown: boolean) {
    this.#runOnceLoaded(() => {
      const allOrNone = isShown ? [] : foreignCountryNames;
      // Taking the country out first keeps the list free of duplicates: hiding MEXICO twice leaves
      // one entry. For null, this list goes unused.
      const others = this.hiddenCountries.filter((one) => one !== country);
      this._setCountryFilterAndOrder(
        country === null ? allOrNone : isShown ? others : [...others, country],
        this.areCountriesAlphabetical,
      );
    });
  }
  toggleCountriesAlphabetical() {
    // Hidden countries are kept by name, so they survive the new order; only their stored switches
    // change places.
    this.#runOnceLoaded(() => this._setCountryFilterAndOrder(this.hiddenCountries, !this.areCountriesAlphabetical));
  }

  setKindShown(kind: StockKind, isShown: boolean) {
    this.#runOnceLoaded(() => {
      const others = this.hiddenKinds.filter((one) => one !== kind);
      this._setHiddenKinds(isShown ? others : [...others, kind]);
    });
  }
  showAllKinds() {
    this.#runOnceLoaded(() => this._setHiddenKinds([]));
  }

  hideStock({ id, name, quantity, cost, countryCode }: ReportedStock) {
    // Copies the fields before the change is deferred and leaves out the others, such as
    // lastUpdated.
    const stock = { id, name, quantity, cost, countryCode };
    this.#runOnceLoaded(() => {
      // Hiding a stock again changes and stores nothing, so the first entry keeps its place,
      // quantity and cost.
      if (!this.hiddenStocks.some((one) => isSameStock(one, stock)))
        this._setHiddenStocks([...this.hiddenStocks, stock]);
    });
  }
  unhideStock(stock: ForeignStock) {
    // Matches by id and country, so a stock with a newer cost or quantity also removes the entry.
    this.#runOnceLoaded(() => this._setHiddenStocks(this.hiddenStocks.filter((one) => !isSameStock(one, stock))));
  }
  setItemHiddenEverywhere(id: number, isHidden: boolean) {
    this.#runOnceLoaded(() => {
      // Removing the id first avoids a duplicate; hiding an item again moves it to the end.
      const others = this.itemIdsHiddenEverywhere.filter((one) => one !== id);
      this.itemIdsHiddenEverywhere = isHidden ? [...others, id] : others;
      unawaited(prefs.setBlacklistedForeignStockItems(this.itemIdsHiddenEverywhere.map(String)), "foreign blacklist");
    });
  }

  /**
   * Stores the filter together with the order of the countries, as the filter has one value per country in that order.
   */
  private _setCountryFilterAndOrder(hiddenCountries: readonly CountryName[], areCountriesAlphabetical: boolean) {
    this.hiddenCountries = hiddenCountries;
    // Has to be set before the switches are created, because allCountriesInChosenOrder depends on
    // it.
    this.areCountriesAlphabetical = areCountriesAlphabetical;
    // One switch per country, then one that is "1" only if no country is hidden. With just Mexico
    // and Argentina shown by flight time, this gives 100001000000. _load doesn't need the last
    // one.
    const switches = [
      ...createShownFlagsToStore(this.allCountriesInChosenOrder, hiddenCountries),
      hiddenCountries.length === 0 ? "1" : "0",
    ];
    // Both values must be saved as one. Switches read with the other order would hide the wrong
    // countries.
    const storedFilters = prefs.saveTogether({
      kuvo_countriesAlphabeticalFilter: areCountriesAlphabetical,
      kuvo_stockCountryFilter: switches,
    });
    unawaited(storedFilters, "countries of the foreign market");
  }
  private _setHiddenKinds(hiddenKinds: readonly StockKind[]) {
    this.hiddenKinds = hiddenKinds;
    unawaited(
      prefs.setStockTypeFilter(createShownFlagsToStore(stockKindsInStorageOrder, hiddenKinds)),
      "kinds of the foreign market",
    );
  }
  private _setHiddenStocks(hiddenStocks: readonly ForeignStock[]) {
    this.hiddenStocks = hiddenStocks;
    // Each stock becomes a JSON text of its own, so one unreadable entry doesn't cost the others
    // when loading.
    const texts = hiddenStocks.map((stock) => writeJson(ForeignStock.toJson(stock)));
    unawaited(prefs.setHiddenForeignStocks(texts), "hidden foreign stocks");
  }

  private async _load() {
    const areCountriesAlphabetical = await prefs.getCountriesAlphabeticalFilter();
    const sort = await prefs.getStockSort();
    const countrySwitches = await prefs.getStockCountryFilter();
    const kindSwitches = await prefs.getStockTypeFilter();
    // Only an exact "0" hides. A missing switch reads as undefined and counts as shown, so a list
    // with four kinds leaves the fifth, "OC Items", visible.
    const createHiddenCheck = (switches: string[]) => (_: unknown, index: number) => switches[index] === "0";
    // Everything is read before anything is assigned, so a failed read leaves the initial values
    // whole. The stored country order decides which country each switch belongs to.
    const loadedChoices = {
      areCountriesAlphabetical,
      // Converts "inventoryQuantity", which older versions stored for the sort by country.
      currentSort:
        sort === "inventoryQuantity" ? "country" : (stockSortOptions.find(([name]) => name === sort)?.[0] ?? "name"),
      hiddenCountries: (areCountriesAlphabetical ? foreignCountryNames : countriesSortedByFlightTime).filter(
        createHiddenCheck(countrySwitches),
      ),
      hiddenKinds: stockKindsInStorageOrder.filter(createHiddenCheck(kindSwitches)),
      hiddenStocks: await readEntriesSavingUnreadable(
        "hidden_foreign_stocks",
        await prefs.getHiddenForeignStocks(),
        (text) => ForeignStock.fromJson(readJsonObject(text)),
      ),
      itemIdsHiddenEverywhere: (await prefs.getBlacklistedForeignStockItems())
        .filter((id) => /^\d+$/.test(id))
        .map(Number),
    };
    // Code after an await is no longer inside a MobX action. One action for all values also lets
    // observers react once, never to a half-loaded state.
    runInAction(() => Object.assign(this, loadedChoices));
  }
}

registerImportedProviderFactory("ForeignStockChoices", () => new ForeignStockChoices());
