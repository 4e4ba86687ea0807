import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { prefs } from "../../services/prefs.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createChangeDeferrerUntilLoaded } from "../defer_changes_until_loaded.ts";
import { TargetsFilters } from "./target_filters.ts";
import { type TargetSortType, targetSortOptions } from "./target_order.ts";

const sortTypes: readonly TargetSortType[] = targetSortOptions.map(([name]) => name);
const defaultSort: TargetSortType = "levelDes";
/** Prefix of the names under which favourite orders are stored. */
const prefixOfStoredFavoriteSorts = "TargetSortType.";

/** The user's settings for the order and the filters of the target list. Every change is saved. */
export class TargetListSettings {
  /** Null until the order is loaded, or if the stored name is unknown. Loaded targets then aren't sorted. */
  currentSort: TargetSortType | null = null;
  /** The user's favourite orders. Each name begins with `prefixOfStoredFavoriteSorts`, as in the stored settings. */
  sortFavorites: readonly string[] = [];
  /** Whether players who aren't in hospital come first when the list is sorted by hospital time. */
  hospitalOkayAtTop = false;
  /** Order of the players who aren't in hospital while the list is sorted by hospital time. */
  secondarySortForOkay: TargetSortType = defaultSort;
  filters: TargetsFilters = TargetsFilters.createEmptyRecord();
  /** Note colours whose players are hidden; "z" means "no colour". */
  colorFilterOut: readonly string[] = [];
  /** Text that must be part of a target's name. Not saved. */
  filterText = "";
  readonly whenLoaded: Promise<void>;
  readonly #runOnceLoaded: (change: () => void) => void;

  constructor() {
    makeAutoObservable(
      this,
      {
        filters: observableRef,
        colorFilterOut: observableRef,
        sortFavorites: observableRef,
        whenLoaded: false,
      },
      { autoBind: true },
    );
    this.whenLoaded = this._loadSettings();
    this.#runOnceLoaded = createChangeDeferrerUntilLoaded(this.whenLoaded, "order of the targets");
  }

  setCurrentSort(currentSort: TargetSortType) {
    this._setAndSave({ currentSort }, () => prefs.setTargetsSort(currentSort));
  }
  isFavoriteSort(sort: TargetSortType) {
    return this.sortFavorites.includes(prefixOfStoredFavoriteSorts + sort);
  }
  toggleFavoriteSort(sort: TargetSortType) {
    this.#runOnceLoaded(() => {
      const name = prefixOfStoredFavoriteSorts + sort;
      const others = this.sortFavorites.filter((one) => one !== name);
      const sortFavorites = this.isFavoriteSort(sort) ? others : [...others, name];
      this._setAndSave({ sortFavorites }, () => prefs.setTargetsSortFavorites(sortFavorites));
    });
  }
  setHospitalOkayAtTop(hospitalOkayAtTop: boolean) {
    this._setAndSave({ hospitalOkayAtTop }, () => prefs.setTargetsHospitalOkayAtTop(hospitalOkayAtTop));
  }
  setSecondarySortForOkay(sort: TargetSortType) {
    this._setAndSave({ secondarySortForOkay: sort }, () =>
      prefs.setTargetsSecondarySortForOkay(sortTypes.indexOf(sort)),
    );
  }
  setFilters(filters: TargetsFilters) {
    this._setAndSave({ filters }, () => prefs.setTargetsFilters(writeJson(TargetsFilters.toJson(filters))));
  }
  /** Sets the note colours whose players are hidden. */
  setFilterColorsOut(colorFilterOut: readonly string[]) {
    this._setAndSave({ colorFilterOut }, () => prefs.setTargetsColorFilter(colorFilterOut));
  }
  setFilterText(text: string) {
    this.filterText = text;
  }

  private _setAndSave(values: Partial<TargetListSettings>, save: () => Promise<void>) {
    this.#runOnceLoaded(() => {
      Object.assign(this, values);
      unawaited(save, "order of the targets");
    });
  }

  private async _loadSettings() {
    const sort = (await prefs.getTargetsSort()) || defaultSort;
    const values = {
      currentSort: sortTypes.find((name) => name === sort) ?? null,
      colorFilterOut: await prefs.getTargetsColorFilter(),
      sortFavorites: await prefs.getTargetsSortFavorites(),
      filters: parseTargetFilters(await prefs.getTargetsFilters()),
      hospitalOkayAtTop: await prefs.getTargetsHospitalOkayAtTop(),
      secondarySortForOkay: sortTypes[await prefs.getTargetsSecondarySortForOkay()] ?? defaultSort,
    };
    runInAction(() => Object.assign(this, values));
  }
}

function parseTargetFilters(text: string): TargetsFilters {
  if (text === "") return TargetsFilters.createEmptyRecord();
  try {
    return TargetsFilters.fromJson(readJsonObject(text));
  } catch {
    // Replaces damaged filters by the defaults, which show all targets.
    return TargetsFilters.createEmptyRecord();
  }
}
