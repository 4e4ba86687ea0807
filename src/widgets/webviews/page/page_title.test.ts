import { expect, test } from "vitest";
import { type Platform, setPlatform } from "../../../platform/platform.ts";
import { getGamePage } from "../../../services/game_page.ts";
import { parseTitlesAndHeading } from "./page_title.ts";

const gameSite = "https://www.game.test";

test.each([
  ["its own heading", { headingHtml: "City", documentTitle: "Zendra" }, "city"],
  ["the heading of another page", { headingHtml: "Raceway", documentTitle: "City | Zendra" }, undefined],
  ["no heading yet, and a general title", { headingHtml: null, documentTitle: "Zendra" }, "city"],
  ["no heading, as on the login page", { headingHtml: null, documentTitle: "Log in | Zendra" }, undefined],
  ["no heading, as on a server's error page", { headingHtml: null, documentTitle: "502 Bad Gateway" }, undefined],
  ["no document, as the request failed", { headingHtml: null, documentTitle: "", isErrorPage: true }, undefined],
])("finds the game's page at an address only if its title fits: %s", (_, read, name) => {
  setPlatform({ config: { gameSite } } as Platform);
  expect(getGamePage(`${gameSite}/city.php`, parseTitlesAndHeading(read).heading)?.kind).toBe(name);
});
