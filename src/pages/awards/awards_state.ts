import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import { type Award, awardFromJson } from "../../models/awards/award.ts";
import { type AwardsSortType, awardsSortTypes, sortAwards } from "../../models/awards/awards_sort.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { hasOvik } from "../../providers/targets/ovik_targets.ts";
import { prefs } from "../../services/prefs.ts";
import { asList, asObject, type JsonObject, type JsonValue, Real, readJsonObject } from "../../utils/exact_json.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { errorText, log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** A bar of the chart. */
export interface GraphEntry {
  name: string;
  circulation: number;
  isAchieved: boolean;
  rarity: number;
}

interface Count {
  achieved: number;
  total: number;
}
const none: Count = { achieved: 0, total: 0 };

interface Told {
  awards: readonly Award[];
  /** A ten-thousandth of the site's own. */
  score: number;
  /** By the site's names in small letters: "allawards", "crimes". */
  counts: ReadonlyMap<string, Count>;
  graph: readonly GraphEntry[];
}

const numberOf = (value: JsonValue | undefined) => (value instanceof Real ? value.value : Number(value ?? 0)) || 0;

function graphEntryOf(value: JsonValue): GraphEntry[] {
  const [name, circulation, achieved, , rarity] = asList(value) ?? [];
  if (typeof name !== "string") return [];
  const isAchieved = numberOf(achieved) !== 0;
  return [
    { name: HtmlParser.fix(name).trim(), circulation: numberOf(circulation), isAchieved, rarity: numberOf(rarity) },
  ];
}

/** One award that can't be read costs no other. */
function awardsIn(reply: JsonObject): Award[] {
  const found: Award[] = [];
  for (const [group, members] of reply.object("awards")) {
    for (const [id, json] of asObject(members) ?? []) {
      try {
        const award = asObject(json) && awardFromJson(id, group, asObject(json)!);
        if (award) found.push(award);
      } catch (error) {
        log(`Award ${id} can't be read: ${errorText(error)}`);
      }
    }
  }
  return found;
}

function read(text: string): Told & { pinned: readonly string[] } {
  const reply = readJsonObject(text);
  const counts = new Map<string, Count>();
  for (const [name, json] of reply.object("summaryByType")) {
    const count = asObject(json);
    if (count) counts.set(name.toLowerCase(), { achieved: count.int("nAwarded"), total: count.int("nAwards") });
  }
  return {
    awards: awardsIn(reply),
    score: reply.object("player").number("awardsScor") / 10_000,
    counts,
    graph: reply.list("graph", []).flatMap(graphEntryOf),
    pinned: reply.list("pinnedAwards", []).map(String),
  };
}

/** The player's honors and medals, in their order and choice. */
export class AwardsState {
  /** Null until the stored choices are here; false: the player hasn't agreed to send their key to the site. */
  isAllowed: boolean | null = null;
  /** "user": the site doesn't know the player; "off": it isn't configured here. */
  fault: "user" | "site" | "off" | null = null;
  /** Null: as the site has them. */
  sort: AwardsSortType | null = "nameAsc";
  hidden: readonly string[] = [];
  showsAchieved = true;
  private _told: Told | null = null;
  private _loading: Promise<void> | null = null;
  private _recalled: Promise<void> | undefined;

  constructor() {
    makeAutoObservable<this, "_told" | "_loading" | "_recalled">(
      this,
      { hidden: observableRef, _told: observableRef, _loading: false, _recalled: false },
      { autoBind: true },
    );
  }

  get isLoaded() {
    return this._told !== null;
  }

  /** Each time the player comes to the section. */
  async open() {
    this._recalled ??= this._recall();
    await this._recalled;
    if (this.isAllowed) await this.load();
  }

  /** Their key leaves for the site from now on. */
  async allow() {
    runInAction(() => {
      this.isAllowed = true;
    });
    unawaited(prefs.setAwardsAllowed(true), "awards");
    await this.load();
  }

  private async _recall() {
    const [isAllowed, sort, hidden, showsAchieved] = await Promise.all([
      prefs.getAwardsAllowed(),
      prefs.getAwardsSort(),
      prefs.getHiddenAwardCategories(),
      prefs.getShowAchievedAwards(),
    ]);
    runInAction(() => {
      if (sort !== "") this.sort = awardsSortTypes.find((type) => type === sort) ?? null;
      // Where there is no such site, there is nothing to agree to.
      Object.assign(this, { isAllowed: isAllowed || !hasOvik(), hidden, showsAchieved });
    });
  }

  load(): Promise<void> {
    this._loading ??= this._load().finally(() => {
      this._loading = null;
    });
    return this._loading;
  }

  private async _load(): Promise<void> {
    const { playerId, alternativeOvikKey } = the("UserController");
    const pins = the("AwardsProvider");
    const before = pins.pinnedList;
    const set = (fault: AwardsState["fault"]) =>
      runInAction(() => {
        this.fault = fault;
      });
    try {
      const { pinned, ...told } = read(await platform().awards.list(alternativeOvikKey));
      if (playerId !== the("UserController").playerId) return;
      runInAction(() => {
        this._told = told;
        this.fault = null;
      });
      // What the player has pinned meanwhile is newer.
      if (pins.pinnedList === before) pins.setPinned(told.awards.filter(({ id }) => pinned.includes(id)));
    } catch (error) {
      log(`Awards: ${errorText(error)}`);
      set(isFailure(error, "refused") ? "user" : isFailure(error, "notConfigured") ? "off" : "site");
    }
  }

  get score() {
    return this._told?.score ?? 0;
  }
  countOf(name: string): Count {
    return this._told?.counts.get(name.toLowerCase()) ?? none;
  }
  /** In the site's order. */
  get categories(): readonly string[] {
    return [...new Set((this._told?.awards ?? []).map(({ category }) => category))];
  }

  private get _sorted(): readonly Award[] {
    const awards = this._told?.awards ?? [];
    return this.sort ? sortAwards(awards, this.sort) : awards;
  }
  get shown(): readonly Award[] {
    return this._sorted.filter(
      ({ achieve, category }) => (this.showsAchieved || achieve < 1) && !this.hidden.includes(category),
    );
  }
  get isFiltering() {
    return this.hidden.length > 0 || !this.showsAchieved;
  }

  /** Of the categories that the player sees. */
  get graph(): readonly GraphEntry[] {
    const seen = new Set(
      (this._told?.awards ?? []).filter(({ category }) => !this.hidden.includes(category)).map(({ name }) => name),
    );
    return (this._told?.graph ?? []).filter(({ name }) => seen.has(name));
  }

  sortBy(sort: AwardsSortType) {
    this.sort = sort;
    unawaited(prefs.setAwardsSort(sort), "order of the awards");
  }
  showAchieved(shows: boolean) {
    this.showsAchieved = shows;
    unawaited(prefs.setShowAchievedAwards(shows), "achieved awards");
  }
  showCategory(category: string, isShown: boolean) {
    const others = this.hidden.filter((one) => one !== category);
    this._hide(isShown ? others : [...others, category]);
  }
  showAll(areShown: boolean) {
    this._hide(areShown ? [] : this.categories);
  }
  private _hide(categories: readonly string[]) {
    this.hidden = categories;
    unawaited(prefs.setHiddenAwardCategories(categories), "hidden awards");
  }
}
