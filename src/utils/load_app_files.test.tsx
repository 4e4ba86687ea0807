import { afterEach, expect, test } from "vitest";
import { preloadFiles } from "./load_app_files.ts";

afterEach(() => document.body.replaceChildren());

test("preloads two files at a time and continues after a failed one", () => {
  document.body.innerHTML = '<link rel="ahead">'.repeat(5);
  const preloadLinks = [...document.querySelectorAll("link")];
  const countPreloads = () => preloadLinks.filter(({ rel }) => rel === "modulepreload").length;
  preloadFiles();
  expect(countPreloads()).toBe(2);
  preloadLinks[1]!.dispatchEvent(new Event("error"));
  expect(countPreloads()).toBe(3);
  for (const link of preloadLinks) link.dispatchEvent(new Event("load"));
  expect(countPreloads()).toBe(5);
});
