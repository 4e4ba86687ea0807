import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { type TestPlatform, testPlatform } from "../../host/testing.ts";
import { addressFault, secureAddress, typedAddress } from "./secure_address.ts";

let platform: TestPlatform;
beforeAll(async () => {
  platform = await testPlatform();
});
afterAll(() => platform.end());

test.each([
  // As a phone's keyboard begins them.
  ["Https://www.example.com/Ab", "https://www.example.com/Ab"],
  ["Http://example.com", "https://example.com"],
  ["Www.example.com ", "https://Www.example.com"],
  ["example.com:8080/a?b=mailto:c", "https://example.com:8080/a?b=mailto:c"],
  ["https://intranet/", "https://intranet/"],
  ["  ", "Cannot be empty!"],
  ["https://", "Not a web address!"],
  ["https:/example", "Not a web address!"],
  ["Mailto:otter@example.com", "Not a web address!"],
  ["best gym", "Not a web address!"],
])("%j leads to %j", (typed, leadsTo) => {
  expect(addressFault(typed) || typedAddress(typed)).toBe(leadsTo);
});

test("the game's pages need no more than their name, and a game on this computer no https", () => {
  const { gameSite } = platform.config;
  const typed = ["gym.php", `${gameSite}/gym.php`.replace("http", "Http")];
  expect(typed.map((text) => addressFault(text) || typedAddress(text))).toEqual(Array(2).fill(`${gameSite}/gym.php`));
});

test("tabs that were open in the small game lead to the same pages once the player comes to the real one", () => {
  const { config } = platform;
  const before = { ...config };
  onTestFinished(() => void Object.assign(config, before));
  const kept = `${before.gameSite}/item.php#medical-items`;
  expect(secureAddress(kept)).toBe(kept);
  Object.assign(config, { localGame: false, gameSite: "https://www.zendra.test" });
  expect(secureAddress(kept)).toBe("https://www.zendra.test/item.php#medical-items");
});
