import { makeAutoObservable, observableRef } from "mobx";
import { prefs } from "../../services/prefs.ts";
import { readJson, toPlainValue } from "../../utils/exact_json.ts";
import { errorText, log } from "../../utils/log.ts";
import type { TabPage } from "../../widgets/webviews/page/page_module.ts";
import { getNameForSorting, type Resource } from "./resources.ts";
import { TableSort } from "./table_sort.ts";

const stringResourceFields = ["name", "initiatorType", "entryType"];

/** Parses the list of loaded files. Drops fields of the wrong type, because a web page can return anything. */
function parseResources(json: unknown): Resource[] {
  const parsedResources = typeof json === "string" ? toPlainValue(readJson(json)) : [];
  if (!Array.isArray(parsedResources)) throw new Error("not a list");
  return parsedResources.map((one) =>
    Object.fromEntries(
      Object.entries(Object(one)).filter(
        ([name, value]) => typeof value === (stringResourceFields.includes(name) ? "string" : "number"),
      ),
    ),
  );
}

/** State of the network tab. The list of files is loaded when the tab opens and on refresh, but not for sorting. */
export class NetworkState {
  /** Files that the web page has loaded; null while loading. */
  resources: readonly Resource[] | null = null;
  readonly tableSort = new TableSort<Resource>(
    {
      name: getNameForSorting,
      type: ({ initiatorType }) => initiatorType ?? "",
      start: ({ startTime }) => startTime ?? 0,
      time: ({ duration }) => duration ?? 0,
    },
    {
      sortColumnIndexAccessors: [prefs.getDevToolsNetworkSortColumn, prefs.setDevToolsNetworkSortColumn],
      isAscendingAccessors: [prefs.getDevToolsNetworkSortAscending, prefs.setDevToolsNetworkSortAscending],
    },
    "start",
  );
  readonly #page: TabPage;

  constructor(page: TabPage) {
    this.#page = page;
    makeAutoObservable(this, { resources: observableRef, tableSort: false }, { autoBind: true });
  }

  get sortedResources(): Resource[] {
    return this.tableSort.sortRows(this.resources ?? []);
  }

  async loadSortAndResources() {
    await this.tableSort.load((index, names) => names[Math.min(Math.max(index, 0), names.length - 1)]!);
    await this.loadResources();
  }

  async loadResources() {
    try {
      const script = 'JSON.stringify(performance.getEntriesByType("resource"))';
      this._setResources(parseResources(await this.#page.controller?.view.evaluate(script)));
    } catch (error) {
      log(`Could not fetch performance entries: ${errorText(error)}`);
      this._setResources([]);
    }
  }
  private _setResources(resources: readonly Resource[]) {
    this.resources = resources;
  }
}
