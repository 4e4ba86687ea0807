import type { Item } from "../../models/items/items_model.ts";
import { clock } from "../../utils/clock.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";

/** By id. */
export type Items = ReadonlyMap<string, Item>;

/** Market values change once a day. */
const keptMs = 3_600_000;

/** All items of the game, with their market values. It is asked for once, however many want it. */
export class ItemCatalogue {
  /** Why the last question had no answer; what is known is older then. */
  fault: ApiError | null = null;
  private _items: Items | null = null;
  private _readMs = 0;
  private _asking: Promise<Items | ApiError> | null = null;

  /** An older one is better than none. */
  async get(): Promise<Items | ApiError> {
    if (this._items && clock.since(this._readMs) < keptMs) return this._items;
    this._asking ??= this._ask().finally(() => {
      this._asking = null;
    });
    const items = await this._asking;
    this.fault = items instanceof ApiError ? items : null;
    return items instanceof ApiError ? (this._items ?? items) : items;
  }

  private async _ask(): Promise<Items | ApiError> {
    const answer = await ApiCallsV1.getItems();
    if (answer instanceof ApiError) return answer;
    if (!answer.items?.size) return new ApiError({ errorId: 101 });
    this._items = answer.items;
    this._readMs = clock.now();
    return this._items;
  }
}
