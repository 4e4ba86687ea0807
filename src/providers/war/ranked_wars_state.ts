import { makeAutoObservable, observableRef, runInAction } from "mobx";
import type { RankedWar } from "../../models/chaining/ranked_wars_model.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";

export const warStatuses = ["active", "upcoming", "finished"] as const;
export type WarStatus = (typeof warStatuses)[number];

export const rankedWarSorts = {
  timeAsc: "Sort by time (asc)",
  timeDes: "Sort by time (des)",
  progressAsc: "Sort by progress (asc)",
  progressDes: "Sort by progress (des)",
};
export type RankedWarSort = keyof typeof rankedWarSorts;
const allSorts = Object.keys(rankedWarSorts) as RankedWarSort[];
/** Returns the orders for a tab. Sorting by progress is possible only for active wars. */
export const sortsOf = (status: WarStatus) => (status === "active" ? allSorts : allSorts.slice(0, 2));

type Sorts = Readonly<Record<WarStatus, RankedWarSort>>;
const standard: Sorts = { active: "progressDes", upcoming: "timeDes", finished: "timeDes" };

/**
 * Parses the stored orders, e.g. "active#progressDes-upcoming#timeAsc". Invalid entries are replaced by the defaults.
 */
export function readSorts(text: string): Sorts {
  const sorts = { ...standard };
  for (const entry of text.split("-")) {
    const [name, sort, ...more] = entry.split("#");
    const status = warStatuses.find((one) => one === name);
    if (!status || sort === undefined || more.length > 0) continue;
    sorts[status] = sortsOf(status).find((one) => one === sort) ?? standard[status];
  }
  return sorts;
}
const writeSorts = (sorts: Sorts) => warStatuses.map((status) => `${status}#${sorts[status]}`).join("-");

export function statusOf({ war }: RankedWar, now: number): WarStatus | null {
  if (!war) return null;
  const { start, end } = war;
  if (start !== null && start > now) return "upcoming";
  if (end) return "finished";
  return start !== null && end === 0 ? "active" : null;
}

/** Returns the lead divided by the target score: from 0 to 1, or more once the war is won. */
export function progressOf({ factions, war }: RankedWar): number {
  const [one = 0, other = 0] = [...(factions?.values() ?? [])].map(({ score }) => score ?? 0);
  return war?.target ? Math.abs(one - other) / war.target : 0;
}

export type ListedWar = readonly [id: string, war: RankedWar];

function sortValue(war: RankedWar, status: WarStatus, sort: RankedWarSort): number {
  if (status === "active" && sort.startsWith("progress")) return progressOf(war);
  return (status === "finished" ? war.war?.end : war.war?.start) ?? 0;
}

const bears = ({ factions }: RankedWar, text: string) =>
  [...(factions?.values() ?? [])].some(({ name }) =>
    HtmlParser.fix(name ?? "")
      .toLowerCase()
      .includes(text.trim().toLowerCase()),
  );

/** The list of the game's ranked wars, with the user's search and order. */
export class RankedWarsState {
  /** Ranked wars by id, or null before the first successful fetch. */
  wars: ReadonlyMap<string, RankedWar> | null = null;
  /** The error of the last fetch, or null if that succeeded. */
  error: ApiError | null = null;
  status: WarStatus = "active";
  sorts: Sorts = standard;
  /** The text of the search field, or null if that is closed. */
  search: string | null = null;
  /** When `wars` was last fetched, in epoch milliseconds. */
  loadedAt = 0;
  private _loading: Promise<void> | null = null;

  constructor() {
    makeAutoObservable<RankedWarsState, "_loading">(
      this,
      { wars: observableRef, error: observableRef, sorts: observableRef, _loading: false },
      { autoBind: true },
    );
  }

  load(): Promise<void> {
    this._loading ??= this._load().finally(() => {
      this._loading = null;
    });
    return this._loading;
  }

  show(status: WarStatus) {
    this.status = status;
  }
  sortBy(sort: RankedWarSort) {
    this.sorts = { ...this.sorts, [this.status]: sort };
    unawaited(prefs.setRankerWarSortPerTab(writeSorts(this.sorts)), "order of the ranked wars");
  }
  searchFor(text: string | null) {
    this.search = text;
  }

  /** Returns the number of wars that have started. */
  begunBy(now: number): number {
    return [...(this.wars ?? [])].filter(([, { war }]) => (war?.start ?? 0) <= now).length;
  }

  /** Returns the faction against which the user's faction has an active or upcoming war. */
  enemyOf(ownFaction: number, now: number): { id: string; name: string } | undefined {
    const isOn = (war: RankedWar) => ["active", "upcoming"].includes(statusOf(war, now) ?? "");
    const own = [...(this.wars?.values() ?? [])].find((war) => war.factions?.has(String(ownFaction)) && isOn(war));
    const [id, faction] = [...(own?.factions ?? [])].find(([one]) => one !== String(ownFaction)) ?? [];
    return id && faction ? { id, name: HtmlParser.fix(faction.name ?? "") } : undefined;
  }

  /** Returns the wars in the current tab that match the search: the user's own war, and the others in order. */
  listOf(ownFaction: number, now: number): { own: ListedWar | undefined; others: ListedWar[] } {
    const { status, search } = this;
    const sort = this.sorts[status];
    const fitting = [...(this.wars ?? [])].filter(([, war]) => statusOf(war, now) === status);
    const own = fitting.find(([, { factions }]) => factions?.has(String(ownFaction)));
    const found = fitting.filter(([, war]) => !search || bears(war, search));
    const direction = sort.endsWith("Asc") ? 1 : -1;
    return {
      own: found.find((one) => one === own),
      others: found
        .filter((one) => one !== own)
        .sort(([, one], [, other]) => direction * (sortValue(one, status, sort) - sortValue(other, status, sort))),
    };
  }

  private async _load() {
    const isFirst = this.wars === null;
    const [stored, answer] = await Promise.all([prefs.getRankerWarSortPerTab(), ApiCallsV1.getRankedWars()]);
    runInAction(() => {
      if (isFirst) this.sorts = readSorts(stored);
      this.error = answer instanceof ApiError ? answer : null;
      if (answer instanceof ApiError) return;
      this.wars = answer.rankedwars ?? new Map();
      this.loadedAt = clock.now();
    });
  }
}
