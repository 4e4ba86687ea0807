import { makeAutoObservable, observableRef, runInAction } from "mobx";
import type { RankedWar } from "../../models/chaining/ranked_wars_model.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";

/** The phases of a ranked war. The page has a tab for each of them. */
export const warStatuses = ["active", "upcoming", "finished"] as const;
export type WarStatus = (typeof warStatuses)[number];

/** The orders in which ranked wars can be sorted, with their titles in the menu. */
export const rankedWarSortTitles = {
  timeAsc: "Sort by time (asc)",
  timeDes: "Sort by time (des)",
  progressAsc: "Sort by progress (asc)",
  progressDes: "Sort by progress (des)",
};
export type RankedWarSort = keyof typeof rankedWarSortTitles;
const allRankedWarSorts = Object.keys(rankedWarSortTitles) as RankedWarSort[];
/** Returns the orders for a tab. Sorting by progress is possible only for active wars. */
export const getAvailableSorts = (status: WarStatus) =>
  status === "active" ? allRankedWarSorts : allRankedWarSorts.slice(0, 2);

type SortsByStatus = Readonly<Record<WarStatus, RankedWarSort>>;
const defaultSorts: SortsByStatus = { active: "progressDes", upcoming: "timeDes", finished: "timeDes" };

/**
 * Parses the stored orders, e.g. "active#progressDes-upcoming#timeAsc". Invalid entries are replaced by the defaults.
 */
export function parseSorts(text: string): SortsByStatus {
  const sorts = { ...defaultSorts };
  for (const entry of text.split("-")) {
    const [name, sort, ...extraParts] = entry.split("#");
    const status = warStatuses.find((one) => one === name);
    if (!status || sort === undefined || extraParts.length > 0) continue;
    sorts[status] = getAvailableSorts(status).find((one) => one === sort) ?? defaultSorts[status];
  }
  return sorts;
}
const serializeSorts = (sorts: SortsByStatus) => warStatuses.map((status) => `${status}#${sorts[status]}`).join("-");

/** Returns the war's phase, or null if the game hasn't sent its times. */
export function getWarStatus({ war }: RankedWar, nowSeconds: number): WarStatus | null {
  if (!war) return null;
  const { start, end } = war;
  if (start !== null && start > nowSeconds) return "upcoming";
  if (end) return "finished";
  return start !== null && end === 0 ? "active" : null;
}

/** Returns the leading faction's lead, divided by the lead that wins the war: from 0 to 1, or more after the end. */
export function getWarProgressFraction({ factions, war }: RankedWar): number {
  const [firstScore = 0, secondScore = 0] = [...(factions?.values() ?? [])].map(({ score }) => score ?? 0);
  return war?.target ? Math.abs(firstScore - secondScore) / war.target : 0;
}

export type WarWithId = readonly [id: string, war: RankedWar];

function getWarSortValue(war: RankedWar, status: WarStatus, sort: RankedWarSort): number {
  if (status === "active" && sort.startsWith("progress")) return getWarProgressFraction(war);
  return (status === "finished" ? war.war?.end : war.war?.start) ?? 0;
}

const hasMatchingFaction = ({ factions }: RankedWar, text: string) =>
  [...(factions?.values() ?? [])].some(({ name }) =>
    HtmlParser.fix(name ?? "")
      .toLowerCase()
      .includes(text.trim().toLowerCase()),
  );

/** The list of the game's ranked wars, with the user's search and order. */
export class RankedWarsState {
  /** Ranked wars by id, or null before the first successful fetch. */
  warsById: ReadonlyMap<string, RankedWar> | null = null;
  /** The error of the last fetch, or null if that succeeded. */
  lastError: ApiError | null = null;
  selectedStatus: WarStatus = "active";
  sortOrderPerStatus: SortsByStatus = defaultSorts;
  /** The text of the search field, or null if that is closed. */
  searchText: string | null = null;
  /** When `warsById` was last fetched, in epoch milliseconds. */
  fetchedAt = 0;
  #runningFetch: Promise<void> | null = null;

  constructor() {
    makeAutoObservable(
      this,
      { warsById: observableRef, lastError: observableRef, sortOrderPerStatus: observableRef },
      { autoBind: true },
    );
  }

  fetchWars(): Promise<void> {
    this.#runningFetch ??= this._fetchWarsAndLoadSorts().finally(() => {
      this.#runningFetch = null;
    });
    return this.#runningFetch;
  }

  selectStatus(status: WarStatus) {
    this.selectedStatus = status;
  }
  setSortOfSelectedStatus(sort: RankedWarSort) {
    this.sortOrderPerStatus = { ...this.sortOrderPerStatus, [this.selectedStatus]: sort };
    unawaited(prefs.setRankerWarSortPerTab(serializeSorts(this.sortOrderPerStatus)), "order of the ranked wars");
  }
  setSearchText(text: string | null) {
    this.searchText = text;
  }

  /** Returns the number of wars that have started, including finished ones. */
  countWarsEverStarted(nowSeconds: number): number {
    return [...(this.warsById ?? [])].filter(([, { war }]) => (war?.start ?? 0) <= nowSeconds).length;
  }

  /** Returns the faction against which the user's faction has an active or upcoming war. */
  findEnemyFaction(ownFactionId: number, nowSeconds: number): { id: string; name: string } | undefined {
    const isCurrentWar = (war: RankedWar) => ["active", "upcoming"].includes(getWarStatus(war, nowSeconds) ?? "");
    const ownWar = [...(this.warsById?.values() ?? [])].find(
      (war) => war.factions?.has(String(ownFactionId)) && isCurrentWar(war),
    );
    const [id, faction] = [...(ownWar?.factions ?? [])].find(([factionId]) => factionId !== String(ownFactionId)) ?? [];
    return id && faction ? { id, name: HtmlParser.fix(faction.name ?? "") } : undefined;
  }

  /** Returns the wars in the current tab that match the search: the user's own war, and the others in order. */
  getShownOwnAndOtherWars(
    ownFactionId: number,
    nowSeconds: number,
  ): { ownWar: WarWithId | undefined; otherWars: WarWithId[] } {
    const { selectedStatus, searchText } = this;
    const sort = this.sortOrderPerStatus[selectedStatus];
    const warsInTab = [...(this.warsById ?? [])].filter(([, war]) => getWarStatus(war, nowSeconds) === selectedStatus);
    const ownWar = warsInTab.find(([, { factions }]) => factions?.has(String(ownFactionId)));
    const foundWars = warsInTab.filter(([, war]) => !searchText || hasMatchingFaction(war, searchText));
    const direction = sort.endsWith("Asc") ? 1 : -1;
    return {
      ownWar: foundWars.find((one) => one === ownWar),
      otherWars: foundWars
        .filter((one) => one !== ownWar)
        .sort(
          ([, one], [, other]) =>
            direction * (getWarSortValue(one, selectedStatus, sort) - getWarSortValue(other, selectedStatus, sort)),
        ),
    };
  }

  private async _fetchWarsAndLoadSorts() {
    const isFirstFetch = this.warsById === null;
    const [storedSorts, response] = await Promise.all([prefs.getRankerWarSortPerTab(), ApiCallsV1.getRankedWars()]);
    runInAction(() => {
      if (isFirstFetch) this.sortOrderPerStatus = parseSorts(storedSorts);
      this.lastError = response instanceof ApiError ? response : null;
      if (response instanceof ApiError) return;
      this.warsById = response.rankedwars ?? new Map();
      this.fetchedAt = clock.now();
    });
  }
}
