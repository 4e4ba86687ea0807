import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import type { ApiError } from "../../providers/api/api_error.ts";
import { approachMs, getLandingTime } from "../../services/travel/flights.ts";
import { clock } from "../../utils/clock.ts";

/** Number of consecutive failed requests that are ignored before the page shows an error. */
const maxIgnoredFailures = 4;

/**
 * Refreshes the player's travel status and counts failed requests. The status itself is stored in
 * `OwnStatusController`.
 */
export class TravelPageState {
  /** Error shown on the page; null if the travel status is available. */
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

  /** Refreshes the status unless the player is in the middle of a flight, when nothing changes. */
  async refreshIfNeeded() {
    if (!this.travel || this.error || clock.now() > getLandingTime(this.travel) - approachMs) await this.refresh();
  }

  async refresh() {
    const statusController = the("OwnStatusController");
    const response = await statusController.fetchStatus();
    if (response) this._setError(null, 0);
    else if (statusController.lastError) this._handleFailure(statusController.lastError);
  }

  private _handleFailure(error: ApiError) {
    const isIgnored = this.travel !== null && !this.error && this._ignoredFailureCount < maxIgnoredFailures;
    this._setError(isIgnored ? null : error, isIgnored ? this._ignoredFailureCount + 1 : 0);
  }

  private _setError(error: ApiError | null, failures: number) {
    this.error = error;
    this._ignoredFailureCount = failures;
  }
}
