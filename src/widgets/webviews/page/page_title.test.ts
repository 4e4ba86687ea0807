import { expect, test } from "vitest";
import { type Platform, setPlatform } from "../../../platform/platform.ts";
import { gamePageOf } from "../../../services/game_page.ts";
import { pageTitleOf } from "./page_title.ts";

const site = "https://www.game.test";

test.each([
  ["its own heading", { heading: "City", title: "Zendra" }, "city"],
  ["that of another page", { heading: "Raceway", title: "City | Zendra" }, undefined],
  ["none yet, and a title that names no page", { heading: null, title: "Zendra" }, "city"],
  ["none, as on the login page", { heading: null, title: "Log in | Zendra" }, undefined],
  ["none, as on a server's own page of an error", { heading: null, title: "502 Bad Gateway" }, undefined],
  ["none, as it didn't come", { heading: null, title: "", isMissing: true }, undefined],
])("the game's page at an address is known by %s", (_, read, name) => {
  setPlatform({ config: { gameSite: site } } as Platform);
  expect(gamePageOf(`${site}/city.php`, pageTitleOf(read).heading)?.name).toBe(name);
});
