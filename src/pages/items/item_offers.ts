import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError, unusableResponseError } from "../../providers/api/api_error.ts";
import { clock } from "../../utils/clock.ts";
import { asInt, asObject, type JsonValue } from "../../utils/exact_json.ts";

/** So long they aren't asked for again just because the player looks at them again. */
const freshMs = 60_000;

export interface Offer {
  amount: number;
  price: number;
}

function offerOf(listing: JsonValue): Offer[] {
  const [amount, price] = ["amount", "price"].map((key) => asInt(asObject(listing)?.get(key)));
  return amount === undefined || price === undefined ? [] : [{ amount, price }];
}

/** What the market has of one item. */
export class ItemOffers {
  /** In the game's order, the cheapest first; null: not known yet. */
  offers: readonly Offer[] | null = null;
  /** When they were read, in milliseconds. */
  readAt = 0;
  /** Why the last question has no answer. */
  fault: ApiError | null = null;
  private readonly _id: number;
  private _asking: Promise<void> | null = null;
  private _askedAt = 0;

  constructor(id: number) {
    this._id = id;
    makeAutoObservable<this, "_id" | "_asking" | "_askedAt">(
      this,
      { offers: observableRef, fault: observableRef, _id: false, _asking: false, _askedAt: false },
      { autoBind: true },
    );
  }

  /** The player has them before their eyes again. */
  async follow() {
    if (this.fault || clock.since(this._askedAt) >= freshMs) await this.ask();
  }

  /** One question at a time: the card may open again before the answer is there. */
  ask(): Promise<void> {
    this._asking ??= this._ask().finally(() => {
      this._asking = null;
    });
    return this._asking;
  }

  private async _ask() {
    this._askedAt = clock.now();
    this.fault = null;
    const answer = await ApiCallsV2.getMarketItemApi_v2({ id: this._id });
    runInAction(() => {
      if (answer === null || answer instanceof ApiError) {
        this.fault = answer ?? new ApiError({ zendraErrorDetails: unusableResponseError });
        return;
      }
      this.offers = answer.itemmarket.listings.flatMap(offerOf);
      this.readAt = clock.now();
    });
  }
}
