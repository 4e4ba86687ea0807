/*
 * Checks how typed addresses are completed or refused, and how addresses of a local game move to
 * the present one. One platform serves all tests here, and the tested code reads its configuration
 * at each call. A test that changes the configuration therefore has to restore it.
 */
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
  // A valid address gives the error "", so || goes on to the completed address. One column can
  // thus hold either result.
  expect(getAddressFormatError(typedAddress) || completeTypedAddress(typedAddress)).toBe(expected);
});

test("completes the game's page names, and keeps http for a local game", () => {
  const { gameSite } = platform.config;
  // The capital letter is put into the scheme only. The second text doesn't match the page name
  // pattern and gets its scheme back in lower case from toHttpsUnlessConfiguredAsHttp.
  const typed = ["gym.php", `${gameSite}/gym.php`.replace("http", "Http")];
  expect(typed.map((text) => getAddressFormatError(text) || completeTypedAddress(text))).toEqual(
    Array(2).fill(`${gameSite}/gym.php`),
  );
});

test.each(["https://www.zendra.test", "http://www.zendra.localhost:9000"])(
  "opens tabs from any local game as the same pages of the present game: %s",
  (gameSite) => {
    const { config } = platform;
    const originalConfig = { ...config };
    onTestFinished(() => void Object.assign(config, originalConfig));
    Object.assign(config, { gameSite });
    // Only the origin is replaced, so the path and the fragment must survive, whatever the port
    // was.
    expect(toHttpsUnlessConfiguredAsHttp("http://www.zendra.localhost:8090/item.php#medical-items")).toBe(
      `${gameSite}/item.php#medical-items`,
    );
  },
);
