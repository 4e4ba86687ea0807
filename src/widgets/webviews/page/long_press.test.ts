import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { getPressedItemWithMenu } from "./long_press.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
});
afterEach(() => platform.end());

const currentUrl = "https://a.test/page";
const otherUrl = "https://a.test/other";
const imageUrl = "https://a.test/cat.png";

test.each([
  ["a link", 7, otherUrl, otherUrl, { link: otherUrl, image: null }],
  ["a link to this page", 7, currentUrl, currentUrl, null],
  ["a link into this page", 7, `${currentUrl}#`, `${currentUrl}#`, null],
  ["an image", 5, imageUrl, null, { link: null, image: imageUrl }],
  ["the image that the tab shows", 5, currentUrl, null, { link: null, image: currentUrl }],
  ["an image in a link", 8, imageUrl, otherUrl, { link: otherUrl, image: imageUrl }],
  ["an honour", 8, "https://a.test/images/honors/1.png", otherUrl, null],
  ["an honour without a link", 5, "https://a.test/images/honors/1.png", null, null],
  ["nothing", 0, null, null, null],
] as const)("finds the link or image under a long press: %s", (_, type, extra, url, expected) => {
  expect(getPressedItemWithMenu({ type, extra, url }, currentUrl)).toEqual(expected);
});

test("shows no menu for players, as the game has its own", () => {
  const profile = getGameUrl("profiles.php?XID=7");
  expect(getPressedItemWithMenu({ type: 7, extra: profile, url: profile }, currentUrl)).toBeNull();
});
