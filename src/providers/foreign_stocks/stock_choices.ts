import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { provideWithPages } from "../../config/registry.ts";
import type { ItemType } from "../../models/items/item_type.ts";
import { type CountryName, countries } from "../../models/travel/country_name.ts";
import { ForeignStock, type SeenStock } from "../../models/travel/foreign_stock_in.ts";
import { type StockSortType, stockSorts } from "../../models/travel/foreign_stock_sort.ts";
import { platform } from "../../platform/platform.ts";
import { prefs } from "../../services/prefs.ts";
import { readableOf } from "../../services/stored_list.ts";
import { TravelTimes } from "../../services/travel/travel_times.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { onceLoaded } from "../once_loaded.ts";

/** In the order in which they are stored. */
const kinds = ["Flowers", "Plushies", "Drugs", "Others", "OC Items"] as const;
export type StockKind = (typeof kinds)[number];
/** What is left over comes last. */
export const stockKinds: readonly StockKind[] = ["Flowers", "Plushies", "Drugs", "OC Items", "Others"];

const kindsOfTypes: Partial<Record<ItemType, StockKind>> = {
  FLOWER: "Flowers",
  PLUSHIE: "Plushies",
  DRUG: "Drugs",
  MATERIAL: "OC Items",
  TOOL: "OC Items",
};
export const kindOf = (type: ItemType): StockKind => kindsOfTypes[type] ?? "Others";

const abroad = countries.map(([country]) => country).filter((country) => country !== "ZENDRA");
const minutesTo = (countryCode: CountryName) => TravelTimes.travelTimeMinutesOneWay("standard", { countryCode });
/** The same order with every ticket. */
const nearestFirst = abroad.toSorted((one, other) => minutesTo(one) - minutesTo(other));

const shortNames: Record<string, string> = { CHINA: "CHN", JAPAN: "JPN", SOUTH_AFRICA: "AFR", UNITED_KINGDOM: "UK" };
/** "JPN": as players know them, not as stock data has them. */
export const shortNameOf = (country: CountryName): string => shortNames[country] ?? country.slice(0, 3);

const isSame = (one: Pick<ForeignStock, "id" | "countryCode">, other: typeof one) =>
  one.id === other.id && one.countryCode === other.countryCode;
const shownOf = (names: readonly string[], all: number) =>
  names.length === 0 ? "NONE" : names.length === all ? "ALL" : names.join(", ");
const bits = (all: readonly string[], off: readonly string[]) => all.map((one) => (off.includes(one) ? "0" : "1"));

/** What of the foreign market the player wants to see, and in which order. Every change is stored. */
export class StockChoices {
  sort: StockSortType = "profit";
  isAlphabetical = true;
  countriesOff: readonly CountryName[] = [];
  kindsOff: readonly StockKind[] = [];
  /** In one country, in the order of hiding. */
  hidden: readonly ForeignStock[] = [];
  /** Items by id, wherever they are sold. */
  blacklisted: readonly number[] = [];
  readonly loaded: Promise<void>;
  private readonly _onceLoaded: (change: () => void) => void;

  constructor() {
    makeAutoObservable<this, "_onceLoaded">(
      this,
      {
        countriesOff: observableRef,
        kindsOff: observableRef,
        hidden: observableRef,
        blacklisted: observableRef,
        loaded: false,
        _onceLoaded: false,
      },
      { autoBind: true },
    );
    this.loaded = this._load();
    this._onceLoaded = onceLoaded(this.loaded, "choices of the foreign market");
  }

  get countries(): readonly CountryName[] {
    return this.isAlphabetical ? abroad : nearestFirst;
  }
  get countriesText(): string {
    const on = this.countries.filter((country) => !this.countriesOff.includes(country));
    return shownOf(on.map(shortNameOf), abroad.length);
  }
  get kindsText(): string {
    return shownOf(
      stockKinds.filter((kind) => !this.kindsOff.includes(kind)),
      stockKinds.length,
    );
  }

  /** With a destination only that country's, also where the player else leaves it out. */
  shows(stock: SeenStock & { itemType: ItemType }, destination?: CountryName): boolean {
    const { country, itemType } = stock;
    const isInCountry = destination ? country === destination : !this.countriesOff.includes(country);
    return isInCountry && !this.kindsOff.includes(kindOf(itemType)) && !this.isHidden(stock);
  }
  /** By the player's own hand, whatever the filters say. */
  isHidden(stock: Pick<SeenStock, "id" | "countryCode">): boolean {
    return this.blacklisted.includes(stock.id) || this.hidden.some((one) => isSame(one, stock));
  }

  sortBy(sort: StockSortType) {
    this._onceLoaded(() => {
      this.sort = sort;
      unawaited(prefs.setStockSort(sort), "order of the foreign market");
    });
  }

  /** No country: all of them. */
  showCountry(country: CountryName | null, isShown: boolean) {
    this._onceLoaded(() => {
      const all = isShown ? [] : abroad;
      const others = this.countriesOff.filter((one) => one !== country);
      this._setCountries(country === null ? all : isShown ? others : [...others, country], this.isAlphabetical);
    });
  }
  turnOrder() {
    this._onceLoaded(() => this._setCountries(this.countriesOff, !this.isAlphabetical));
  }

  showKind(kind: StockKind, isShown: boolean) {
    this._onceLoaded(() => {
      const others = this.kindsOff.filter((one) => one !== kind);
      this._setKinds(isShown ? others : [...others, kind]);
    });
  }
  showAllKinds() {
    this._onceLoaded(() => this._setKinds([]));
  }

  hide({ id, name, quantity, cost, countryCode }: SeenStock) {
    const stock = { id, name, quantity, cost, countryCode };
    this._onceLoaded(() => {
      if (!this.hidden.some((one) => isSame(one, stock))) this._setHidden([...this.hidden, stock]);
    });
  }
  unhide(stock: ForeignStock) {
    this._onceLoaded(() => this._setHidden(this.hidden.filter((one) => !isSame(one, stock))));
  }
  blacklist(id: number, isListed: boolean) {
    this._onceLoaded(() => {
      const others = this.blacklisted.filter((one) => one !== id);
      this.blacklisted = isListed ? [...others, id] : others;
      unawaited(prefs.setBlacklistedForeignStockItems(this.blacklisted.map(String)), "foreign blacklist");
    });
  }

  /** The switches are stored in the order of the flags, so both go together. */
  private _setCountries(countriesOff: readonly CountryName[], isAlphabetical: boolean) {
    this.countriesOff = countriesOff;
    this.isAlphabetical = isAlphabetical;
    const switches = [...bits(this.countries, countriesOff), countriesOff.length === 0 ? "1" : "0"];
    const stored = platform().settings.putAll([
      ["kuvo_countriesAlphabeticalFilter", isAlphabetical],
      ["kuvo_stockCountryFilter", switches],
    ]);
    unawaited(stored, "countries of the foreign market");
  }
  private _setKinds(kindsOff: readonly StockKind[]) {
    this.kindsOff = kindsOff;
    unawaited(prefs.setStockTypeFilter(bits(kinds, kindsOff)), "kinds of the foreign market");
  }
  private _setHidden(hidden: readonly ForeignStock[]) {
    this.hidden = hidden;
    const texts = hidden.map((stock) => writeJson(ForeignStock.toJson(stock)));
    unawaited(prefs.setHiddenForeignStocks(texts), "hidden foreign stocks");
  }

  private async _load() {
    const isAlphabetical = await prefs.getCountriesAlphabeticalFilter();
    const sort = await prefs.getStockSort();
    const countrySwitches = await prefs.getStockCountryFilter();
    const kindSwitches = await prefs.getStockTypeFilter();
    const isOff = (switches: string[]) => (_: unknown, place: number) => switches[place] === "0";
    const values = {
      isAlphabetical,
      // Its first name was that of a quantity that isn't known any more.
      sort: sort === "inventoryQuantity" ? "country" : (stockSorts.find(([name]) => name === sort)?.[0] ?? "name"),
      countriesOff: (isAlphabetical ? abroad : nearestFirst).filter(isOff(countrySwitches)),
      kindsOff: kinds.filter(isOff(kindSwitches)),
      hidden: await readableOf("hidden_foreign_stocks", await prefs.getHiddenForeignStocks(), (text) =>
        ForeignStock.fromJson(readJsonObject(text)),
      ),
      blacklisted: (await prefs.getBlacklistedForeignStockItems()).filter((id) => /^\d+$/.test(id)).map(Number),
    };
    runInAction(() => Object.assign(this, values));
  }
}

provideWithPages("ForeignStockChoices", () => new StockChoices());
