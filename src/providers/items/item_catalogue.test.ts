import { afterEach, expect, test, vi } from "vitest";
import { Item } from "../../models/items/items_model.ts";
import { clock } from "../../utils/clock.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { ItemCatalogue } from "./item_catalogue.ts";

afterEach(() => clock.reset());

test("sends one request for many callers, repeats it after an hour, and keeps older items if it fails", async () => {
  clock.stopAt(0);
  const items = new Map([["1", { ...Item.empty(), name: "Teapot" }]]);
  const ask = vi.spyOn(ApiCallsV1, "getItems").mockResolvedValueOnce(new ApiError()).mockResolvedValueOnce({ items });
  const catalogue = new ItemCatalogue();
  expect(await catalogue.get()).toBeInstanceOf(ApiError);
  expect(await Promise.all([catalogue.get(), catalogue.get()])).toEqual([items, items]);
  clock.step(3_599_000);
  await catalogue.get();
  expect(ask).toHaveBeenCalledTimes(2);
  clock.step(1000);
  ask.mockResolvedValueOnce(new ApiError());
  expect(await catalogue.get()).toBe(items);
  expect(ask).toHaveBeenCalledTimes(3);
  ask.mockResolvedValueOnce({ items });
  await catalogue.get();
  // After the clock was set back, the last fetch seems to lie in the future. The items are then fetched again.
  clock.step(-86_400_000);
  ask.mockResolvedValueOnce({ items });
  await catalogue.get();
  expect(ask).toHaveBeenCalledTimes(5);
});
