import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { completeTypedAddress, getAddressFormatError, toHttpsUnlessConfiguredAsHttp } from "./secure_address.ts";

let platform: TestPlatform;
beforeAll(async () => {
  platform = await createTestPlatform();
});
afterAll(() => platform.end());

test.each([
  // Accepts a capital letter at the beginning, which phone keyboards produce.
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
])("completes or refuses the typed address %j: %j", (typedAddress, expected) => {
  expect(getAddressFormatError(typedAddress) || completeTypedAddress(typedAddress)).toBe(expected);
});

test("completes the game's page names, and keeps http for a local game", () => {
  const { gameSite } = platform.config;
  const typed = ["gym.php", `${gameSite}/gym.php`.replace("http", "Http")];
  expect(typed.map((text) => getAddressFormatError(text) || completeTypedAddress(text))).toEqual(
    Array(2).fill(`${gameSite}/gym.php`),
  );
});

test("opens tabs from the local game as the same pages of the real game", () => {
  const { config } = platform;
  const originalConfig = { ...config };
  onTestFinished(() => void Object.assign(config, originalConfig));
  const localAddress = `${originalConfig.gameSite}/item.php#medical-items`;
  expect(toHttpsUnlessConfiguredAsHttp(localAddress)).toBe(localAddress);
  Object.assign(config, { usesLocalGame: false, gameSite: "https://www.zendra.test" });
  expect(toHttpsUnlessConfiguredAsHttp(localAddress)).toBe("https://www.zendra.test/item.php#medical-items");
});
