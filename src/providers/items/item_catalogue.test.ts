/*
 * Checks when the catalogue asks the API and when it uses its cache, with a stopped clock and
 * answers queued one per request.
 */
import { afterEach, expect, test, vi } from "vitest";
import { Item } from "../../models/items/items_model.ts";
import { clock } from "../../utils/clock.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { ItemCatalogue } from "./item_catalogue.ts";

afterEach(() => clock.reset());

test("sends one request for many callers, repeats it after an hour, and keeps older items if it fails", async () => {
  clock.stopAt(0);
  const items = new Map([["1", { ...Item.createEmptyRecord(), name: "Teapot" }]]);
  const requestSpy = vi
    .spyOn(ApiCallsV1, "getItems")
    .mockResolvedValueOnce(new ApiError())
    .mockResolvedValueOnce({ items });
  const catalogue = new ItemCatalogue();
  expect(await catalogue.getItems()).toBeInstanceOf(ApiError);
  // Both calls start before the answer arrives, so they share the second request.
  expect(await Promise.all([catalogue.getItems(), catalogue.getItems()])).toEqual([items, items]);
  clock.step(3_599_000);
  await catalogue.getItems();
  expect(requestSpy).toHaveBeenCalledTimes(2);
  // The age is now exactly 3,600,000 ms, which no longer counts as below the limit.
  clock.step(1000);
  requestSpy.mockResolvedValueOnce(new ApiError());
  expect(await catalogue.getItems()).toBe(items);
  expect(requestSpy).toHaveBeenCalledTimes(3);
  // The failure left the fetch time at 0, so the next call sends the fourth request at once,
  // without another hour's wait.
  requestSpy.mockResolvedValueOnce({ items });
  await catalogue.getItems();
  // Sets the clock back, so that the last fetch seems to lie in the future. The items are then fetched again.
  clock.step(-86_400_000);
  requestSpy.mockResolvedValueOnce({ items });
  await catalogue.getItems();
  expect(requestSpy).toHaveBeenCalledTimes(5);
});
