import { afterEach, beforeEach, expect, test } from "vitest";
import { type TestPlatform, testPlatform } from "../../../../host/testing.ts";
import { gameUrl } from "../../../services/open_link.ts";
import { getPressedItem } from "./long_press.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await testPlatform();
});
afterEach(() => platform.end());

const here = "https://a.test/page";
const there = "https://a.test/other";
const image = "https://a.test/cat.png";

test.each([
  ["a link", 7, there, there, { link: there, image: null }],
  ["a link to this page", 7, here, here, null],
  ["a link into this page", 7, `${here}#`, `${here}#`, null],
  ["an image", 5, image, null, { link: null, image }],
  ["the image that the tab shows", 5, here, null, { link: null, image: here }],
  ["an image in a link", 8, image, there, { link: there, image }],
  ["an honour", 8, "https://a.test/images/honors/1.png", there, null],
  ["an honour without a link", 5, "https://a.test/images/honors/1.png", null, null],
  ["nothing", 0, null, null, null],
] as const)("%s", (_, type, extra, url, expected) => {
  expect(getPressedItem({ type, extra, url }, here)).toEqual(expected);
});

test("shows no menu for players, as the game has its own", () => {
  const profile = gameUrl("profiles.php?XID=7");
  expect(getPressedItem({ type: 7, extra: profile, url: profile }, here)).toBeNull();
});
