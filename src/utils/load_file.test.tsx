import { afterEach, expect, test } from "vitest";
import { fetchAhead } from "./load_file.ts";

afterEach(() => document.body.replaceChildren());

test("the files for later leave the line to what the player opens, and one that doesn't come holds up none", () => {
  document.body.innerHTML = '<link rel="ahead">'.repeat(5);
  const links = [...document.querySelectorAll("link")];
  const asked = () => links.filter(({ rel }) => rel === "modulepreload").length;
  fetchAhead();
  expect(asked()).toBe(2);
  links[1]!.dispatchEvent(new Event("error"));
  expect(asked()).toBe(3);
  for (const link of links) link.dispatchEvent(new Event("load"));
  expect(asked()).toBe(5);
});
