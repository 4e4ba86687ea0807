import { type BrowserContext, chromium } from "playwright-core";
import { afterAll, beforeAll, expect, inject, onTestFinished, test } from "vitest";
import { createTestApp, type TestApp } from "../src/testing.ts";
import { redirectLogTo } from "../src/utils/log.ts";
import type { TabPage } from "../src/widgets/webviews/page/page_module.ts";
import { wrapScriptWithHelpers } from "../src/widgets/webviews/page/page_script_helpers.ts";
import { createTestPage } from "../src/widgets/webviews/page/testing.ts";
import { pageModuleCreators } from "../src/widgets/webviews/tools/page_modules.ts";
import { InPageItemPickerController } from "../src/widgets/webviews/tools/quick_items/item_picker.ts";
import { addFillOwnedAmountButtons } from "../src/widgets/webviews/tools/shops/bazaar_fill.tsx";
import { desktopSize, phoneSize } from "./app.ts";
import { createContext } from "./browser.ts";

let app: TestApp;
let context: BrowserContext;
let bazaarOwnerId: number;

/** Moves the player to a city without a flight. */
const movePlayerTo = (city: string) =>
  fetch(`http://127.0.0.1:${app.game.port}/control/player`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ player: "MaraQuill", travel: { to: city, seconds: 0 } }),
  });

beforeAll(async () => {
  app = await createTestApp({ withLocalGame: true });
  const removeLogListener = redirectLogTo(() => undefined);
  const { players } = await (await fetch(`http://127.0.0.1:${app.game.port}/control/players`)).json();
  bazaarOwnerId = players.find(({ name }: { name: string }) => name === "TobiasFenn").id;
  context = await createContext(await chromium.connect(inject("sharedBrowserAddress")));
  // The tools report to the app, which isn't there.
  await context.addInitScript((bridgeName) => {
    Reflect.set(window, bridgeName, { callHandler: async () => undefined });
  }, app.config.bridge.object);
  const page = await context.newPage();
  await page.goto(app.config.gameSite);
  await page.getByLabel("Password").fill("kuvo");
  await page.getByRole("button", { name: "Log in" }).click();
  await page.getByText("Log out").waitFor();
  return removeLogListener;
});
afterAll(async () => {
  await context.close();
  await app.end();
});

/** Runs in a web page before our tools. Remembers its elements as those of the game. */
function rememberGameElements() {
  Reflect.set(window, "gameElements", new Set(document.querySelectorAll("*")));
}

/**
 * Runs in a web page after our tools. Checks the centre and the quarter points of each of the game's buttons, links and
 * fields. Returns those that lie under an element of ours, as fractions of the control's width and height.
 */
function findCoveredPoints() {
  const gameElements = Reflect.get(window, "gameElements") as Set<Element>;
  const fractions = [0.25, 0.5, 0.75];
  return [...document.querySelectorAll("a[href], button, input, select, textarea, summary")].flatMap((control) => {
    if (!gameElements.has(control) || !control.checkVisibility({ visibilityProperty: true })) return [];
    control.scrollIntoView({ block: "center" });
    const { x, y, width, height } = control.getBoundingClientRect();
    const points = fractions.flatMap((across) => fractions.map((down) => [across, down] as const));
    return points.flatMap(([across, down]) => {
      const hitElement = document.elementFromPoint(x + width * across, y + height * down);
      if (!hitElement || gameElements.has(hitElement)) return [];
      return `${control.outerHTML} at ${across}, ${down}: ${hitElement.outerHTML}`;
    });
  });
}

const fillButtonsScript = `(${wrapScriptWithHelpers(addFillOwnedAmountButtons)})(new AbortController().signal)`;
const showFillButtons = (page: TabPage) => page.runScript(fillButtonsScript);
const showItemPicker = (page: TabPage) => new InPageItemPickerController(page).turnPickerOnOrOff(true);

test.each<{
  path: string;
  /** Text on the elements that our tools add, if they add any. */
  addedText?: string;
  city?: string;
  /** Switches a tool on that the user opens by a button of the app. */
  switchToolOn?: (page: TabPage) => Promise<unknown>;
}>([
  { path: "bazaar.php?userId=", addedText: "MAX" },
  { path: "bazaar.php#/add", addedText: "FILL", switchToolOn: showFillButtons },
  { path: "shops.php?step=candy", addedText: "MAX" },
  { path: "item.php", addedText: "ADD QUICK", switchToolOn: showItemPicker },
  { path: "page.php?sid=travel", addedText: "MAX", city: "Mexico" },
  { path: "jailview.php" },
  { path: "bounties.php" },
  { path: "city.php" },
  { path: "gym.php" },
  { path: "crimes.php" },
  { path: "properties.php#/p=options&tab=vault" },
  { path: "trade.php#step=view&ID=8001" },
  { path: "profiles.php?XID=" },
  { path: "factions.php?step=your#/tab=crimes" },
])("leaves the game's buttons free in $path", async ({ path, addedText, city = "Zendra", switchToolOn }) => {
  await movePlayerTo(city);
  const webPage = await context.newPage();
  const url = `${app.config.gameSite}/${path}${path.endsWith("=") ? bazaarOwnerId : ""}`;
  await webPage.goto(url);
  await webPage.waitForFunction(() => !document.querySelector("template[data-late], [alt=Loading]"));
  await webPage.evaluate(rememberGameElements);
  const { page } = createTestPage({
    currentUrl: url,
    runScript: (source) => webPage.evaluate(source),
    properties: { tabUid: "tab" } as TabPage["properties"],
    attackNavigator: { series: null, endSeriesAndRefreshTargets: () => undefined } as TabPage["attackNavigator"],
  });
  const modules = pageModuleCreators.map((createModule) => createModule(page));
  onTestFinished(() => {
    for (const module of modules) module.dispose?.();
    return webPage.close();
  });
  for (const module of modules) await module.onLoadStop?.(url);
  await switchToolOn?.(page);
  if (addedText) await webPage.getByText(addedText, { exact: true }).first().waitFor();
  for (const size of [phoneSize, desktopSize]) {
    await webPage.setViewportSize(size);
    expect(await webPage.evaluate(findCoveredPoints)).toEqual([]);
  }
});
