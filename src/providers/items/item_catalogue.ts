import type { Item } from "../../models/items/items_model.ts";
import { clock } from "../../utils/clock.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";

/** Items by their ids. */
export type ItemsById = ReadonlyMap<string, Item>;

/** How long fetched items are used. Their market values change once a day. */
const maxCacheAgeMs = 3_600_000;

/** All items of the game with their market values. Fetched once for all callers and then cached. */
export class ItemCatalogue {
  /** Error of the last request; null: it succeeded. After an error, older items stay in use. */
  lastRequestError: ApiError | null = null;
  private _items: ItemsById | null = null;
  private _fetchedAt = 0;
  private _runningRequest: Promise<ItemsById | ApiError> | null = null;

  /** Returns the items. If the request fails, returns the older ones if there are any. */
  async getItems(): Promise<ItemsById | ApiError> {
    if (this._items && clock.getMsSince(this._fetchedAt) < maxCacheAgeMs) return this._items;
    this._runningRequest ??= this._fetchItems().finally(() => {
      this._runningRequest = null;
    });
    const items = await this._runningRequest;
    this.lastRequestError = items instanceof ApiError ? items : null;
    return items instanceof ApiError ? (this._items ?? items) : items;
  }

  private async _fetchItems(): Promise<ItemsById | ApiError> {
    const response = await ApiCallsV1.getItems();
    if (response instanceof ApiError) return response;
    if (!response.items?.size) return new ApiError({ errorId: 101 });
    this._items = response.items;
    this._fetchedAt = clock.now();
    return this._items;
  }
}
