import { afterEach, expect, test } from "vitest";
import { preloadFiles } from "./load_file.ts";

afterEach(() => document.body.replaceChildren());

test("preloads two files at a time and continues after a failed one", () => {
  document.body.innerHTML = '<link rel="ahead">'.repeat(5);
  const links = [...document.querySelectorAll("link")];
  const asked = () => links.filter(({ rel }) => rel === "modulepreload").length;
  preloadFiles();
  expect(asked()).toBe(2);
  links[1]!.dispatchEvent(new Event("error"));
  expect(asked()).toBe(3);
  for (const link of links) link.dispatchEvent(new Event("load"));
  expect(asked()).toBe(5);
});
