import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { prefs } from "../../services/prefs.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { onceLoaded } from "../once_loaded.ts";
import { TargetsFilters } from "./target_filters.ts";
import { type TargetSortType, targetSorts } from "./target_order.ts";

const sortNames: readonly TargetSortType[] = targetSorts.map(([name]) => name);
const standardSort: TargetSortType = "levelDes";
/** Favourites are stored with it. */
const favoritePrefix = "TargetSortType.";

/** In which order the player wants the target list, and whom of it. Every change is stored. */
export class TargetChoices {
  /** Null: as the list was stored. */
  currentSort: TargetSortType | null = null;
  sortFavorites: readonly string[] = [];
  hospitalOkayAtTop = false;
  secondarySortForOkay: TargetSortType = standardSort;
  filters: TargetsFilters = TargetsFilters.empty();
  /** Colours of notes whose players are hidden; "z" is none. */
  colorFilterOut: readonly string[] = [];
  /** Part of a name. It isn't stored. */
  filterText = "";
  readonly loaded: Promise<void>;
  private readonly _onceLoaded: (change: () => void) => void;

  constructor() {
    makeAutoObservable<this, "_onceLoaded">(
      this,
      {
        filters: observableRef,
        colorFilterOut: observableRef,
        sortFavorites: observableRef,
        loaded: false,
        _onceLoaded: false,
      },
      { autoBind: true },
    );
    this.loaded = this._load();
    this._onceLoaded = onceLoaded(this.loaded, "order of the targets");
  }

  setCurrentSort(currentSort: TargetSortType) {
    this._set({ currentSort }, () => prefs.setTargetsSort(currentSort));
  }
  isFavorite(sort: TargetSortType) {
    return this.sortFavorites.includes(favoritePrefix + sort);
  }
  toggleFavoriteSort(sort: TargetSortType) {
    this._onceLoaded(() => {
      const name = favoritePrefix + sort;
      const others = this.sortFavorites.filter((one) => one !== name);
      const sortFavorites = this.isFavorite(sort) ? others : [...others, name];
      this._set({ sortFavorites }, () => prefs.setTargetsSortFavorites(sortFavorites));
    });
  }
  setHospitalOkayAtTop(hospitalOkayAtTop: boolean) {
    this._set({ hospitalOkayAtTop }, () => prefs.setTargetsHospitalOkayAtTop(hospitalOkayAtTop));
  }
  setSecondarySortForOkay(sort: TargetSortType) {
    this._set({ secondarySortForOkay: sort }, () => prefs.setTargetsSecondarySortForOkay(sortNames.indexOf(sort)));
  }
  setFilters(filters: TargetsFilters) {
    this._set({ filters }, () => prefs.setTargetsFilters(writeJson(TargetsFilters.toJson(filters))));
  }
  setFilterColorsOut(colorFilterOut: readonly string[]) {
    this._set({ colorFilterOut }, () => prefs.setTargetsColorFilter(colorFilterOut));
  }
  setFilterText(text: string) {
    this.filterText = text;
  }

  private _set(values: Partial<TargetChoices>, write: () => Promise<void>) {
    this._onceLoaded(() => {
      Object.assign(this, values);
      unawaited(write, "order of the targets");
    });
  }

  private async _load() {
    const sort = (await prefs.getTargetsSort()) || standardSort;
    const values = {
      currentSort: sortNames.find((name) => name === sort) ?? null,
      colorFilterOut: await prefs.getTargetsColorFilter(),
      sortFavorites: await prefs.getTargetsSortFavorites(),
      filters: readFilters(await prefs.getTargetsFilters()),
      hospitalOkayAtTop: await prefs.getTargetsHospitalOkayAtTop(),
      secondarySortForOkay: sortNames[await prefs.getTargetsSecondarySortForOkay()] ?? standardSort,
    };
    runInAction(() => Object.assign(this, values));
  }
}

function readFilters(text: string): TargetsFilters {
  if (text === "") return TargetsFilters.empty();
  try {
    return TargetsFilters.fromJson(readJsonObject(text));
  } catch {
    // Nothing that the player entered is lost with them: everybody shows.
    return TargetsFilters.empty();
  }
}
