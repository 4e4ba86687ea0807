import { makeAutoObservable, observableRef } from "mobx";
import { prefs } from "../../services/prefs.ts";
import { readJson, toPlain } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import type { ToolPage } from "../../widgets/webviews/page/page_module.ts";
import { lastPartOf, type Resource } from "./resources.ts";
import { TableSort } from "./table_sort.ts";

const texts = ["name", "initiatorType", "entryType"];

/** A page can say anything here. */
function readResources(answer: unknown): Resource[] {
  const list = typeof answer === "string" ? toPlain(readJson(answer)) : [];
  if (!Array.isArray(list)) throw new Error("not a list");
  return list.map((one) =>
    Object.fromEntries(
      Object.entries(Object(one)).filter(
        ([name, value]) => typeof value === (texts.includes(name) ? "string" : "number"),
      ),
    ),
  );
}

/** What the page has loaded. It is asked when the player opens the tool and when they want news, not to sort. */
export class NetworkState {
  /** Null: on its way. */
  resources: readonly Resource[] | null = null;
  readonly sort = new TableSort<Resource>(
    {
      name: lastPartOf,
      type: ({ initiatorType }) => initiatorType ?? "",
      start: ({ startTime }) => startTime ?? 0,
      time: ({ duration }) => duration ?? 0,
    },
    {
      column: [prefs.getDevToolsNetworkSortColumn, prefs.setDevToolsNetworkSortColumn],
      ascending: [prefs.getDevToolsNetworkSortAscending, prefs.setDevToolsNetworkSortAscending],
    },
    "start",
  );
  private readonly _page: ToolPage;

  constructor(page: ToolPage) {
    this._page = page;
    makeAutoObservable<NetworkState, "_page">(
      this,
      { resources: observableRef, sort: false, _page: false },
      { autoBind: true },
    );
  }

  get sorted(): Resource[] {
    return this.sort.sorted(this.resources ?? []);
  }

  async start() {
    await this.sort.load((index, names) => names[Math.min(Math.max(index, 0), names.length - 1)]!);
    await this.load();
  }

  async load() {
    try {
      const script = 'JSON.stringify(performance.getEntriesByType("resource"))';
      this._set(readResources(await this._page.controller?.view.evaluate(script)));
    } catch (error) {
      log(`Could not fetch performance entries: ${errorText(error)}`);
      this._set([]);
    }
  }
  private _set(resources: readonly Resource[]) {
    this.resources = resources;
  }
}
