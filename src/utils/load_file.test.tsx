/*
 * Dispatches load and error events by hand and counts the links turned into module preloads, so no
 * real file is needed.
 */
import { afterEach, expect, test } from "vitest";
import { preloadFiles } from "./load_file.ts";

afterEach(() => document.body.replaceChildren());

test("preloads two files at a time and continues after a failed one", () => {
  document.body.innerHTML = '<link rel="ahead">'.repeat(5);
  const links = [...document.querySelectorAll("link")];
  const countPreloads = () => links.filter(({ rel }) => rel === "modulepreload").length;
  preloadFiles();
  expect(countPreloads()).toBe(2);
  links[1]!.dispatchEvent(new Event("error"));
  expect(countPreloads()).toBe(3);
  // The failed second link gets an event too; five links cap the count.
  for (const link of links) link.dispatchEvent(new Event("load"));
  expect(countPreloads()).toBe(5);
});
