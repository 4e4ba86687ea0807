import { afterAll, beforeAll, expect, test } from "vitest";
import { type TestPlatform, testPlatform } from "../../host/testing.ts";
import { addressFault, typedAddress } from "./secure_address.ts";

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
