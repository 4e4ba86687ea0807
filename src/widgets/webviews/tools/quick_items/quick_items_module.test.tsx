import { act, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../../host/testing.ts";
import { provide, the } from "../../../../config/registry.ts";
import { Item } from "../../../../models/items/items_model.ts";
import { QuickItem } from "../../../../models/items/quick_item.ts";
import type { ItemCatalogue } from "../../../../providers/items/item_catalogue.ts";
import { QuickItemsProvider } from "../../../../providers/quick_items/quick_items_provider.ts";
import { SettingsProvider } from "../../../../providers/settings_provider.ts";
import { GameDataRequest } from "../../../../services/game_actions.ts";
import { registerMock } from "../../../../testing.ts";
import { redirectLogTo } from "../../../../utils/log.ts";
import { recordToasts } from "../../../../utils/testing.ts";
import { createTestPage, runScriptInTestDocument, runTapScriptInTestDocument } from "../../page/testing.ts";
import { InPageItemPickerController } from "./item_picker.ts";
import { armouryQuickItemsModule, quickItemsModule } from "./quick_items_module.tsx";

const createItemRow = (item: number, name: string, category: string, more = "") =>
  `<li data-item="${item}" data-sort="${name}" data-category="${category}" ${more}>${name}</li>`;
const catalogueItems = { 1: ["Tea", "DRUG"], 2: ["Pan", "MELEE"], 3: ["Bomb", "TEMPORARY"] } as const;

let platform: TestPlatform;
let cleanups: (() => void)[];
/** The requests sent to the game, except searches. */
let sentRequests: string[];
let responsesByStep: Record<string, (sent: URLSearchParams) => unknown>;
let toastTexts: string[];

beforeEach(async () => {
  platform = await createTestPlatform();
  cleanups = [redirectLogTo(() => undefined)];
  sentRequests = [];
  responsesByStep = {};
  toastTexts = recordToasts(({ text }) => text);
  provide("SettingsProvider", () => new SettingsProvider());
  provide("QuickItemsProvider", () => new QuickItemsProvider("own"));
  provide("QuickItemsProviderFaction", () => new QuickItemsProvider("faction"));
  const items = new Map(
    Object.entries(catalogueItems).map(([id, [name, type]]) => [id, { ...Item.createEmptyRecord(), name, type }]),
  );
  provide("ItemCatalogue", () => ({ getItems: async () => items }) as unknown as ItemCatalogue);
  vi.stubGlobal("fetch", async (path: string, { body = new URLSearchParams() }: { body?: URLSearchParams } = {}) => {
    const step = body.get("step") ?? "";
    if (step !== "getSearchList") sentRequests.push(`${path} ${body}`);
    const gameResponse = (await responsesByStep[step]?.(body)) ?? { success: true, text: "Done." };
    return new Response(JSON.stringify(gameResponse));
  });
  vi.stubGlobal("location", { origin: platform.config.gameSite, pathname: "/item.php", href: "" });
  // biome-ignore lint/suspicious/noDocumentCookie: the quick item scripts read a cookie of the game
  document.cookie = "rfc_v=abc";
});
afterEach(async () => {
  // Removes the picker's click listener, which would otherwise still run in later tests.
  Reflect.get(window, "__zendrakuvo")?.itemPicker?.abort();
  for (const end of cleanups) end();
  vi.unstubAllGlobals();
  document.body.innerHTML = "";
  await platform.end();
});

/** Opens a tab with a page of the game and renders the panel. */
async function openPanel(make: typeof quickItemsModule, path: string, html = "") {
  const { page } = createTestPage({
    currentUrl: `${platform.config.gameSite}/${path}`,
    runScript: runScriptInTestDocument,
    runScriptForTap: runTapScriptInTestDocument,
  });
  const module = make(page);
  const { object } = platform.config.bridge;
  const handlerCall = { origin: "", url: "", isMainFrame: true };
  const callHandler = async (name: string, ...args: unknown[]) => module.gamePageHandlers?.[name]?.(args, handlerCall);
  Reflect.set(window, object, { callHandler });
  cleanups.push(() => module.dispose?.());
  const quickItems = the(path.startsWith("item") ? "QuickItemsProvider" : "QuickItemsProviderFaction");
  await quickItems.whenLoaded;
  const pageContent = document.createElement("main");
  pageContent.innerHTML = `<div class="content-title"></div><ul>${html}</ul>`;
  document.body.append(pageContent);
  const View = module.panel!.View;
  render(<View />);
  const tap = async (name: string | RegExp) => {
    await act(async () => fireEvent.click(screen.getByRole("button", { name })));
  };
  return {
    list: quickItems,
    module,
    tap,
    add: (item: Partial<QuickItem>) => act(() => quickItems.addItem(QuickItem.create({ inventory: null, ...item }))),
  };
}
const waitForResponse = (text: string) =>
  vi.waitFor(() => expect(document.querySelector(".kuvo-item-answer")?.textContent).toBe(text));

test("sends one request for each tap and shows the game's response in the page", async () => {
  const panel = await openPanel(quickItemsModule, "item.php");
  panel.add({ name: "Tea", number: 1, itemType: "DRUG" });
  panel.add({ name: "Pan", number: 2, itemType: "MELEE", instanceId: "77" });
  panel.add({ name: "Loadout 3", isLoadout: true, loadoutNumber: 3, loadoutName: "War kit" });
  responsesByStep.useItem = () => ({
    text: "&lt;b&gt;Tea&lt;/b&gt;, gone",
    links: [{ title: "Use another", class: "next-act" }],
  });
  await panel.tap("Tea");
  await panel.tap("Tea");
  await waitForResponse("Tea, goneUse another");
  fireEvent.click(screen.getByText("Use another"));
  await panel.tap("Pan");
  await waitForResponse("Done.");
  await panel.tap("War kit");
  const useTeaRequest = "/item.php?rfcv=abc step=useItem&itemID=1&item=1";
  expect(sentRequests).toEqual([
    useTeaRequest,
    useTeaRequest,
    useTeaRequest,
    "/item.php?rfcv=abc step=actionForm&confirm=1&action=equip&id=77",
    "/page.php?sid=itemsLoadouts&step=changeLoadout&setID=3&rfcv=abc ",
  ]);
});

test("uses an item once if it is tapped again before the game's response, and refreshes the player's status once", async () => {
  // Waits for the delayed refresh that the last test has caused.
  await new Promise((done) => setTimeout(done, 1000));
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  cleanups.push(() => vi.useRealTimers());
  const refreshAfterGameAction = vi.fn();
  registerMock("OwnStatusController", { refreshAfterGameAction });
  const panel = await openPanel(quickItemsModule, "item.php");
  panel.add({ name: "Tea", number: 1, itemType: "DRUG" });
  panel.add({ name: "Gum", number: 4, itemType: "DRUG" });
  const sendWithoutDelay = fetch;
  vi.stubGlobal("fetch", async (...request: Parameters<typeof fetch>) => {
    void sendWithoutDelay(...request);
    await new Promise((done) => setTimeout(done, 1000));
    // Reading a real response takes real time, which the fake timers don't wait for.
    return { ok: true, text: async () => '{ "text": "Done." }' };
  });
  const oldRequest = new GameDataRequest();
  for (const name of ["Tea", "Gum", "Tea"]) {
    await panel.tap(name);
    await vi.advanceTimersByTimeAsync(400);
  }
  await vi.advanceTimersByTimeAsync(300);
  expect([sentRequests.length, oldRequest.isOutdated, refreshAfterGameAction.mock.calls.length]).toEqual([2, true, 0]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(refreshAfterGameAction).toHaveBeenCalledOnce();
});

test("uses the faction's items and points above the armoury", async () => {
  const panel = await openPanel(armouryQuickItemsModule, "factions.php?step=your#/tab=armoury");
  panel.add({ name: "Tea", number: 1, itemType: "DRUG" });
  panel.add({ name: "Faction nerve refill", isNervePoints: true });
  responsesByStep.useItem = () => ({ text: "This item has already been used" });
  await panel.tap("Tea");
  await waitForResponse("Not available");
  await panel.tap("N Refill");
  expect(sentRequests).toEqual([
    "/item.php?rfcv=abc step=useItem&itemID=1&fac=1",
    "/factions.php?rfcv=abc step=armouryRefillNerve",
  ]);
});

test.each(["{}", '{"text": [1, ', "", "null"])(
  "shows a message of its own if the game's response is empty or invalid: %j",
  async (reply) => {
    const panel = await openPanel(quickItemsModule, "item.php");
    panel.add({ name: "Tea", number: 1, itemType: "DRUG" });
    vi.stubGlobal("fetch", async () => new Response(reply));
    await panel.tap("Tea");
    await waitForResponse("The game sent no result. Check your items");
  },
);

test("shows only the heading of a complete page that the game sends, e.g. to a logged-out user", async () => {
  const panel = await openPanel(quickItemsModule, "item.php");
  panel.add({ name: "Tea", number: 1, itemType: "DRUG" });
  const loginPage = "<!DOCTYPE html><title>x</title><div class=content-title><h4>Login</h4></div><input>";
  vi.stubGlobal("fetch", async () => new Response(loginPage));
  const shownTexts: string[] = [];
  const callHandler = async (_: string, toast?: { text: string }) => void (toast && shownTexts.push(toast.text));
  Reflect.set(window, platform.config.bridge.object, { callHandler });
  await panel.tap("Tea");
  await vi.waitFor(() => expect(shownTexts).toEqual(['The game answers with its page "Login"']));
  expect(document.querySelector(".kuvo-item-answer")).toBeNull();
});

test("equips an item by its current id if the game has changed that", async () => {
  const panel = await openPanel(
    quickItemsModule,
    "item.php",
    createItemRow(3, "Bomb", "Temporary", "data-armoryid=31"),
  );
  panel.add({ name: "Bomb", number: 3, itemType: "TEMPORARY", instanceId: "30" });
  const searchCases = [
    [
      "at its button",
      createItemRow(3, "Bomb", "Temporary").replace("Bomb<", "<a data-action=equip data-id=32></a><"),
      "32",
    ],
    ["at its row", createItemRow(3, "Bomb", "Temporary", "data-armoryid=33"), "33"],
    ["no answer: as the page shows it", undefined, "31"],
    ["none left", "", null],
  ] as const;
  for (const [what, html, id] of searchCases) {
    sentRequests = [];
    responsesByStep.getSearchList = () => ({ html });
    await panel.tap("Bomb");
    const equipRequest = `/item.php?rfcv=abc step=actionForm&confirm=1&action=equip&id=${id}`;
    await vi.waitFor(() => expect(sentRequests, what).toEqual(id ? [equipRequest] : []));
    if (id) await vi.waitFor(() => expect(panel.list.quickItems[0]!.instanceId).toBe(id));
  }
});

test("adds quick items from the game's list while the picker is on", async () => {
  const bonusHtml = '<ul class="bonuses-wrap"><li><i class="x-damage-y"></i><span>20.5</span></li></ul>';
  const rows = [
    createItemRow(1, "Tea", "Drug", 'data-rowkey="g1" data-qty="4"'),
    createItemRow(2, "Pan", "Melee", 'data-rowkey="u2" data-armoryid="21"').replace("</li>", `${bonusHtml}</li>`),
    createItemRow(5, "String", "Other"),
  ];
  const panel = await openPanel(quickItemsModule, "item.php", rows.join(""));
  const getButtonLabels = () =>
    [...document.querySelectorAll("main button")].map((button) => button.getAttribute("aria-label"));
  // Taps the text, which is part of the button's label.
  fireEvent.click(screen.getByText("Tap to add quick items from your list"));
  await vi.waitFor(() => expect(getButtonLabels()).toEqual(["Add Tea to quick items", "Add Pan to quick items"]));
  await panel.tap("Add Tea to quick items");
  await panel.tap("Add Pan to quick items");
  await vi.waitFor(() => expect(panel.list.quickItems).toHaveLength(2));
  expect(panel.list.quickItems).toMatchObject([{ inventory: 4 }, { instanceId: "21", damage: 20.5, inventory: null }]);
  await panel.tap("Stop adding");
  expect(getButtonLabels()).toEqual([]);

  // Checks that a plain tap doesn't start the picker if there are quick items.
  fireEvent.click(screen.getByRole("button", { name: "Add quick items" }), { detail: 1 });
  expect(toastTexts.at(-1)).toBe("Hold to activate!");
  await panel.tap("Add quick items");
  expect(screen.queryByRole("button", { name: "Stop adding" })).not.toBeNull();
  await act(async () => panel.module.onLoadStart?.(""));
  expect(screen.queryByRole("button", { name: "Stop adding" })).toBeNull();

  // Checks that the keyboard still works with the setting for long presses on the panel.
  act(() => {
    the("SettingsProvider").quickItemsHoldToAdd = true;
  });
  await panel.tap("Add quick items");
  await panel.tap("Stop adding");
  expect(getButtonLabels()).toEqual([]);
});

test("keeps the picker's state while the host can't be reached", async () => {
  const { page } = createTestPage({ runScript: async () => undefined });
  const picker = new InPageItemPickerController(page);
  cleanups.push(picker.dispose);
  await picker.turnPickerOnOrOff(true);
  picker.onPickerTurnedOnOrOff(true);
  await picker.turnPickerOnOrOff(false);
  expect([picker.isPickerOn, toastTexts]).toEqual([true, []]);
});

test("counts the items when the page opens, and again after the last of several taps", async () => {
  vi.useFakeTimers({ toFake: ["performance", "setTimeout", "clearTimeout"], now: 1e9 });
  cleanups.push(() => vi.useRealTimers());
  await platform.settings.put("kuvo_quickItemsList_v2", [
    '{"name":"Tea","number":1,"itemType":"Drug","isGrouped":true,"inventory":9}',
    '{"name":"Loadout 3","isLoadout":true,"loadoutNumber":3}',
  ]);
  const searchedNames: (string | null)[] = [];
  responsesByStep.getSearchList = (sent) => {
    searchedNames.push(sent.get("q"));
    const row = (count: number) => createItemRow(1, "Tea", "Drug", `data-qty="${count}" data-rowkey="g1"`);
    return { html: row(2) + row(1) + createItemRow(9, "Tea pot", "Drug", 'data-qty="50"') };
  };
  const firstPanel = await openPanel(quickItemsModule, "item.php");
  const secondPanel = await openPanel(quickItemsModule, "item.php");
  await vi.waitFor(() => expect(firstPanel.list.quickItems[0]!.inventory).toBe(3));
  expect(searchedNames).toEqual(["Tea"]);

  responsesByStep.getSearchList = (sent) => {
    searchedNames.push(sent.get("q"));
    return {};
  };
  const [tea] = screen.getAllByRole("button", { name: "3 Tea" });
  for (const pause of [0, 2900]) {
    await vi.advanceTimersByTimeAsync(pause);
    fireEvent.click(tea!);
  }
  await vi.advanceTimersByTimeAsync(2900);
  expect(searchedNames).toEqual(["Tea"]);
  await vi.advanceTimersByTimeAsync(100);
  expect(searchedNames).toEqual(["Tea", "Tea"]);
  // Checks that a response without a list doesn't change the amount.
  expect(secondPanel.list.quickItems[0]!.inventory).toBe(3);

  // Counts only once the game has used the item, or the old amount would stay.
  responsesByStep.useItem = () => new Promise((done) => setTimeout(() => done({}), 4000));
  fireEvent.click(tea!);
  await vi.advanceTimersByTimeAsync(4000);
  expect(searchedNames).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(3000);
  expect(searchedNames).toHaveLength(3);
});
