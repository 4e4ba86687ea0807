import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { prefs } from "../../services/prefs.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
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

  constructor() {
    makeAutoObservable(
      this,
      { filters: observableRef, colorFilterOut: observableRef, sortFavorites: observableRef, loaded: false },
      { autoBind: true },
    );
    this.loaded = this._load();
  }

  setCurrentSort(sort: TargetSortType) {
    this.currentSort = sort;
    this._store(() => prefs.setTargetsSort(sort));
  }
  isFavorite(sort: TargetSortType) {
    return this.sortFavorites.includes(favoritePrefix + sort);
  }
  toggleFavoriteSort(sort: TargetSortType) {
    const name = favoritePrefix + sort;
    this.sortFavorites = this.isFavorite(sort)
      ? this.sortFavorites.filter((one) => one !== name)
      : [...this.sortFavorites, name];
    this._store(() => prefs.setTargetsSortFavorites([...this.sortFavorites]));
  }
  setHospitalOkayAtTop(isAtTop: boolean) {
    this.hospitalOkayAtTop = isAtTop;
    this._store(() => prefs.setTargetsHospitalOkayAtTop(isAtTop));
  }
  setSecondarySortForOkay(sort: TargetSortType) {
    this.secondarySortForOkay = sort;
    this._store(() => prefs.setTargetsSecondarySortForOkay(sortNames.indexOf(sort)));
  }
  setFilters(filters: TargetsFilters) {
    this.filters = filters;
    this._store(() => prefs.setTargetsFilters(writeJson(TargetsFilters.toJson(filters))));
  }
  setFilterColorsOut(colors: readonly string[]) {
    this.colorFilterOut = colors;
    this._store(() => prefs.setTargetsColorFilter([...colors]));
  }
  setFilterText(text: string) {
    this.filterText = text;
  }

  private _store(write: () => Promise<void>) {
    unawaited(async () => {
      await this.loaded;
      await write();
    }, "order of the targets");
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
