import { makeAutoObservable, observableRef } from "mobx";
import { the } from "../../config/registry.ts";
import type { ApiError } from "../../providers/api/api_error.ts";
import { approachDurationMs, getLandingMs } from "../../services/travel/flights.ts";
import { clock } from "../../utils/clock.ts";

/** Number of consecutive failed requests that are ignored before the page shows an error. */
const maxIgnoredFailures = 4;

/**
 * Refreshes the user's travel status and counts failed requests. The status itself is stored in
 * `OwnStatusController`.
 */
export class TravelPageState {
  /** Error shown in place of the travel status; null if there is none, or while failed requests are still ignored. */
  shownApiError: ApiError | null = null;
  #ignoredFailureCountSoFar = 0;

  constructor() {
    makeAutoObservable(this, { shownApiError: observableRef }, { autoBind: true });
  }

  get latestTravelStatus() {
    return the("OwnStatusController").statusModel?.travel ?? null;
  }

  /** Refreshes the status unless the user is in the middle of a flight, when nothing changes. */
  async refreshUnlessMidFlight() {
    if (
      !this.latestTravelStatus ||
      this.shownApiError ||
      clock.now() > getLandingMs(this.latestTravelStatus) - approachDurationMs
    )
      await this.refreshStatus();
  }

  async refreshStatus() {
    const statusController = the("OwnStatusController");
    const statusResponse = await statusController.fetchStatus();
    if (statusResponse) this._setErrorAndFailureCount(null, 0);
    else if (statusController.lastError) this._handleStatusError(statusController.lastError);
  }

  private _handleStatusError(error: ApiError) {
    const isFailureIgnored =
      this.latestTravelStatus !== null && !this.shownApiError && this.#ignoredFailureCountSoFar < maxIgnoredFailures;
    this._setErrorAndFailureCount(
      isFailureIgnored ? null : error,
      isFailureIgnored ? this.#ignoredFailureCountSoFar + 1 : 0,
    );
  }

  private _setErrorAndFailureCount(error: ApiError | null, failureCount: number) {
    this.shownApiError = error;
    this.#ignoredFailureCountSoFar = failureCount;
  }
}
