import { makeAutoObservable, observableRef } from "mobx";
import { ApiError } from "../../providers/api/api_error.ts";
import { clock } from "../../utils/clock.ts";

/** Age of data from which a failed request is shown as an error. */
const minDataAgeForErrorMs = 90_000;

/** Data that is fetched repeatedly. After a failed request, the last value stays. */
export class FetchedData<T> {
  value: T;
  /** When `value` was last fetched, in epoch milliseconds. 0 before the first successful request. */
  fetchedAt = 0;
  /** Why `value` is missing or stale. */
  missingOrStaleError: ApiError | null = null;

  /** `initialValue`: the value until the first successful request. */
  constructor(initialValue: T) {
    this.value = initialValue;
    makeAutoObservable(this, { value: observableRef, missingOrStaleError: observableRef });
  }

  get isFetched(): boolean {
    return this.fetchedAt > 0;
  }

  /** Stores a request's result: the new value, or the error if the last value is missing or stale. */
  storeResponse(response: T | ApiError) {
    if (!(response instanceof ApiError)) {
      this.value = response;
      this.fetchedAt = clock.now();
      this.missingOrStaleError = null;
    } else if (clock.getMsSince(this.fetchedAt) > minDataAgeForErrorMs) this.missingOrStaleError = response;
  }
}
