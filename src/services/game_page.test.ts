import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { getGamePage } from "./game_page.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
});
afterEach(() => platform.end());

test.each([
  ["item.php#medical-items", "Items", "items"],
  ["item.php", "", "items"],
  ["item.php", "Error", undefined],
  ["jailview.php", "Login", undefined],
  ["crimes.php?step=docrime4", "Crimes", "crimes"],
  ["page.php?sid=crimes#/burglary", "", "crimes"],
  ["city.php", "Raceway of the city", undefined],
  ["factions.php?step=your#/tab=armoury&start=0&sub=medical", "Otters", "armoury"],
  ["factions.php?step=your&type=1#/tab=crimes", "Otters", "factionCrimes"],
  ["factions.php?step=profile&ID=12", "Foxes", "faction 12"],
  ["trade.php#step=view&ID=77", "Trade", "trade 77"],
  ["profiles.php?XID=12#/", "Ann's Profile", "profile 12"],
  ["profiles.php?NID=Ann", "", "profile"],
  ["page.php?sid=attack&user2ID=9", "", "attack 9"],
  ["loader.php?sid=attack&user2ID=9", "", "attack 9"],
  ["loader2.php?sid=getInAttack&user2ID=9", "", "attack 9"],
  ["bazaar.php#/add", "", "bazaarAdd"],
  ["bazaar.php?userId=5#/", "", "bazaar 5"],
  ["index.php", "Home", undefined],
])("recognises %s with the heading %j as %s", (path, heading, expected) => {
  const currentGamePage = getGamePage(`${platform.config.gameSite}/${path}`, heading);
  expect(currentGamePage ? [currentGamePage.kind, currentGamePage.idInUrl].filter(Boolean).join(" ") : undefined).toBe(
    expected,
  );
});

test("doesn't take another site's page for one of the game's pages", () => {
  expect(getGamePage(`https://evil.example/?x=${platform.config.gameSite}/item.php`)).toBeNull();
});
