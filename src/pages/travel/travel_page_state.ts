import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import type { ApiError } from "../../providers/api/api_error.ts";
import { approachMs, getLandingTime } from "../../services/travel/flights.ts";
import { clock } from "../../utils/clock.ts";

/** So many failed readings in a row leave the page as it was. */
const maxIgnoredFailures = 4;

/** How the travel section follows the player's journey. The journey itself belongs to their state. */
export class TravelPageState {
  /** Why the game doesn't tell where the player is. */
  error: ApiError | null = null;
  private _ignoredFailureCount = 0;

  constructor() {
    makeAutoObservable<this, "_ignoredFailureCount">(
      this,
      { error: observableRef, _ignoredFailureCount: false },
      { autoBind: true },
    );
  }

  get travel() {
    return the("OwnStatusController").statusModel?.travel ?? null;
  }

  /** While a flight has long to go there is no news of it. */
  async refreshIfNeeded() {
    if (!this.travel || this.error || clock.now() > getLandingTime(this.travel) - approachMs) await this.refresh();
  }

  async refresh() {
    const own = the("OwnStatusController");
    const answer = await own.fetchStatus();
    if (answer) this._setError(null, 0);
    else if (own.lastError) this._handleFailure(own.lastError);
  }

  private _handleFailure(error: ApiError) {
    const isBorne = this.travel !== null && !this.error && this._ignoredFailureCount < maxIgnoredFailures;
    this._setError(isBorne ? null : error, isBorne ? this._ignoredFailureCount + 1 : 0);
  }

  private _setError(error: ApiError | null, failures: number) {
    this.error = error;
    this._ignoredFailureCount = failures;
  }
}
