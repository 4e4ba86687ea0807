import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { type Award, honorOrMedalFromJson } from "../../models/awards/award.ts";
import { type AwardsSortType, awardsSortTypes, sortAwards } from "../../models/awards/awards_sort.ts";
import { platform } from "../../platform/platform.ts";
import { hasErrorKind } from "../../platform/platform_error.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { prefs } from "../../services/prefs.ts";
import {
  type JsonObject,
  type JsonValue,
  listOrUndefined,
  objectOrUndefined,
  RealNumber,
  readJsonObject,
} from "../../utils/exact_json.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** One award in the graph of all awards. */
export interface AwardGraphBar {
  awardName: string;
  /** Number of players who have the award. */
  circulation: number;
  isAchieved: boolean;
  /** Higher for rarer awards. */
  awardRarityScore: number;
}

interface AwardCount {
  achieved: number;
  total: number;
}
const emptyAwardCount: AwardCount = { achieved: 0, total: 0 };

interface AwardsData {
  awards: readonly Award[];
  /** The user's total score for the rarity of their awards: the value from the Ovik site, divided by 10,000. */
  userRarityScore: number;
  /** Counts for each category, in lower case, and for "allawards", "allmedals" and "allhonors". */
  awardCountsByLowerCaseCategory: ReadonlyMap<string, AwardCount>;
  graphBars: readonly AwardGraphBar[];
}

const parseNumberOrZero = (value: JsonValue | undefined) =>
  (value instanceof RealNumber ? value.value : Number(value ?? 0)) || 0;

function parseAwardGraphBar(value: JsonValue): AwardGraphBar | null {
  const [name, circulation, achieved, , rarityScore] = listOrUndefined(value) ?? [];
  if (typeof name !== "string") return null;
  return {
    awardName: HtmlParser.fix(name).trim(),
    circulation: parseNumberOrZero(circulation),
    isAchieved: parseNumberOrZero(achieved) !== 0,
    awardRarityScore: parseNumberOrZero(rarityScore),
  };
}

/** Parses all awards. Skips unreadable ones. */
function parseAwards(response: JsonObject): Award[] {
  const parsedAwards: Award[] = [];
  for (const [group, members] of response.object("awards")) {
    for (const [id, json] of objectOrUndefined(members) ?? []) {
      try {
        const award = objectOrUndefined(json) && honorOrMedalFromJson(id, group, objectOrUndefined(json)!);
        if (award) parsedAwards.push(award);
      } catch (error) {
        log(`Award ${id} can't be read: ${errorText(error)}`);
      }
    }
  }
  return parsedAwards;
}

function parseAwardsResponse(text: string): AwardsData & { pinnedIds: readonly string[] } {
  const response = readJsonObject(text);
  const countsByName = new Map<string, AwardCount>();
  for (const [name, json] of response.object("summaryByType")) {
    const count = objectOrUndefined(json);
    if (count) countsByName.set(name.toLowerCase(), { achieved: count.int("nAwarded"), total: count.int("nAwards") });
  }
  return {
    awards: parseAwards(response),
    userRarityScore: response.object("player").number("awardsScor") / 10_000,
    awardCountsByLowerCaseCategory: countsByName,
    graphBars: response.list("graph", []).flatMap((json) => parseAwardGraphBar(json) ?? []),
    pinnedIds: response.list("pinnedAwards", []).map(String),
  };
}

/** State of the awards page: the user's honors and medals, their sort order and their filter. */
export class AwardsState {
  /** Whether the user has agreed to send their API key to the Ovik site. Null until the setting is loaded. */
  hasConsent: boolean | null = null;
  /**
   * Why the awards couldn't be loaded. "user": the Ovik site doesn't know the user. "login": it refuses the app's login
   * from the configuration. "site": it is unavailable. Null after a success.
   */
  errorCause: "user" | "login" | "site" | null = null;
  /** Sort order of the awards; null for the order in which the Ovik site returns them. */
  currentSort: AwardsSortType | null = "nameAsc";
  hiddenCategories: readonly string[] = [];
  areAchievedAwardsShown = true;
  private _awardsData: AwardsData | null = null;
  #loadPromise: Promise<void> | null = null;
  #settingsPromise: Promise<void> | undefined;

  constructor() {
    makeAutoObservable<this, "_awardsData">(
      this,
      { hiddenCategories: observableRef, _awardsData: observableRef },
      { autoBind: true },
    );
  }

  get isLoaded() {
    return this._awardsData !== null;
  }

  /** Loads the settings and awards. Called each time the page is shown. */
  async onShown() {
    this.#settingsPromise ??= this._loadSettings();
    await this.#settingsPromise;
    if (this.hasConsent) await this.load();
  }

  /** Stores the user's consent to send their API key to the Ovik site, then loads the awards. */
  async giveConsent() {
    runInAction(() => {
      this.hasConsent = true;
    });
    unawaited(prefs.setAwardsAllowed(true), "awards");
    await this.load();
  }

  private async _loadSettings() {
    const [isAllowed, sort, hidden, showsAchieved] = await Promise.all([
      prefs.getAwardsAllowed(),
      prefs.getAwardsSort(),
      prefs.getHiddenAwardCategories(),
      prefs.getShowAchievedAwards(),
    ]);
    runInAction(() => {
      if (sort !== "") this.currentSort = awardsSortTypes.find((type) => type === sort) ?? null;
      Object.assign(this, {
        hasConsent: isAllowed,
        hiddenCategories: hidden,
        areAchievedAwardsShown: showsAchieved,
      });
    });
  }

  load(): Promise<void> {
    this.#loadPromise ??= this._loadAwardsAndPins().finally(() => {
      this.#loadPromise = null;
    });
    return this.#loadPromise;
  }

  private async _loadAwardsAndPins(): Promise<void> {
    const isSamePlayer = createSamePlayerCheck();
    const { alternativeOvikKey } = the("UserController");
    const awardsProvider = the("AwardsProvider");
    const previousPins = awardsProvider.pinnedList;
    const setError = (fault: AwardsState["errorCause"]) =>
      runInAction(() => {
        this.errorCause = fault;
      });
    try {
      const { pinnedIds, ...data } = parseAwardsResponse(
        await platform().awardsWebsite.fetchAwardsJson(alternativeOvikKey),
      );
      if (!isSamePlayer()) return;
      runInAction(() => {
        this._awardsData = data;
        this.errorCause = null;
      });
      // Ignores the response's pins if the user has pinned or unpinned an award during the request.
      if (awardsProvider.pinnedList === previousPins)
        awardsProvider.replacePinnedListLocally(data.awards.filter(({ id }) => pinnedIds.includes(id)));
    } catch (error) {
      log(`Awards: ${errorText(error)}`);
      setError(hasErrorKind(error, "refused") ? "user" : hasErrorKind(error, "notConfigured") ? "login" : "site");
    }
  }

  get userRarityScore() {
    return this._awardsData?.userRarityScore ?? 0;
  }
  /** Returns the number of achieved and of all awards in a category, "AllAwards", "AllMedals" or "AllHonors". */
  getAchievedAndTotalOfCategory(name: string): AwardCount {
    return this._awardsData?.awardCountsByLowerCaseCategory.get(name.toLowerCase()) ?? emptyAwardCount;
  }
  /** Names of the awards' categories, in the order in which the Ovik site returns them. */
  get categoryNames(): readonly string[] {
    return [...new Set((this._awardsData?.awards ?? []).map(({ category }) => category))];
  }

  private get _sortedAwards(): readonly Award[] {
    const awards = this._awardsData?.awards ?? [];
    return this.currentSort ? sortAwards(awards, this.currentSort) : awards;
  }
  get shownAwards(): readonly Award[] {
    return this._sortedAwards.filter(
      ({ achieve, category }) =>
        (this.areAchievedAwardsShown || achieve < 1) && !this.hiddenCategories.includes(category),
    );
  }
  get isFiltering() {
    return this.hiddenCategories.length > 0 || !this.areAchievedAwardsShown;
  }

  /** Bars for the awards whose category isn't hidden by the filter. */
  get graphBarsOfShownCategories(): readonly AwardGraphBar[] {
    const shownAwardNames = new Set(
      (this._awardsData?.awards ?? [])
        .filter(({ category }) => !this.hiddenCategories.includes(category))
        .map(({ name }) => name),
    );
    return (this._awardsData?.graphBars ?? []).filter(({ awardName }) => shownAwardNames.has(awardName));
  }

  sortBy(sort: AwardsSortType) {
    this.currentSort = sort;
    unawaited(prefs.setAwardsSort(sort), "order of the awards");
  }
  setAchievedAwardsShown(shows: boolean) {
    this.areAchievedAwardsShown = shows;
    unawaited(prefs.setShowAchievedAwards(shows), "achieved awards");
  }
  setCategoryShown(category: string, isShown: boolean) {
    const otherHiddenCategories = this.hiddenCategories.filter((one) => one !== category);
    this._setHiddenCategories(isShown ? otherHiddenCategories : [...otherHiddenCategories, category]);
  }
  setAllCategoriesShown(areShown: boolean) {
    this._setHiddenCategories(areShown ? [] : this.categoryNames);
  }
  private _setHiddenCategories(categories: readonly string[]) {
    this.hiddenCategories = categories;
    unawaited(prefs.setHiddenAwardCategories(categories), "hidden awards");
  }
}
