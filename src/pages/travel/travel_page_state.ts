import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import type { ApiError } from "../../providers/api/api_error.ts";
import { approachMs, getLandingTime } from "../../services/travel/flights.ts";
import { clock } from "../../utils/clock.ts";

/** So many failed readings in a row leave the page as it was. */
const failuresBorne = 4;

/** How the travel section follows the player's journey. The journey itself belongs to their state. */
export class TravelPageState {
  /** Why the game doesn't tell where the player is. */
  error: ApiError | null = null;
  private _failures = 0;

  constructor() {
    makeAutoObservable<this, "_failures">(this, { error: observableRef, _failures: false }, { autoBind: true });
  }

  get travel() {
    return the("OwnStatusController").statusModel?.travel ?? null;
  }

  /** While a flight has long to go there is no news of it. */
  async follow() {
    if (!this.travel || this.error || clock.now() > getLandingTime(this.travel) - approachMs) await this.read();
  }

  async read() {
    const own = the("OwnStatusController");
    const answer = await own.fetchStatus();
    if (answer) this._become(null, 0);
    else if (own.lastError) this._fail(own.lastError);
  }

  private _fail(error: ApiError) {
    const isBorne = this.travel !== null && !this.error && this._failures < failuresBorne;
    this._become(isBorne ? null : error, isBorne ? this._failures + 1 : 0);
  }

  private _become(error: ApiError | null, failures: number) {
    this.error = error;
    this._failures = failures;
  }
}
