import { makeAutoObservable } from "mobx";
import { the } from "../../config/registry.ts";
import type { Spy } from "../../providers/spies/spy.ts";

/** State of the list of spy reports, which is sorted by name and can be searched. */
export class SpiesSearch {
  query = "";

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
  }

  setQuery(query: string) {
    this.query = query;
  }

  /** Sorted only when the reports change, not on every key press. */
  private get _sortedSearchEntries() {
    return the("SpiesController")
      .spyListFromChosenSource.spies.map((spy) => ({
        spy,
        name: spy.playerName.trim(),
        lowerCaseName: spy.playerName.toLowerCase(),
      }))
      .sort((one, other) => (one.name < other.name ? -1 : one.name > other.name ? 1 : 0));
  }

  get matchingSpies(): Spy[] {
    const searchText = this.query.trim().toLowerCase();
    return this._sortedSearchEntries
      .filter(({ spy, lowerCaseName }) => lowerCaseName.includes(searchText) || spy.playerId.includes(searchText))
      .map(({ spy }) => spy);
  }
}
