import { act, fireEvent, render, screen } from "@testing-library/react";
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { provide, the } from "../../../config/registry.ts";
import { Item } from "../../../models/items/items_model.ts";
import { allCrimes, crimesCategories } from "../../../models/page_tools/crimes.ts";
import { JailModel } from "../../../models/page_tools/jail_model.ts";
import { ApiCallsV1 } from "../../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { SettingsProvider } from "../../../providers/settings_provider.ts";
import { registerMock } from "../../../testing.ts";
import { clock, taskTicker } from "../../../utils/clock.ts";
import { readJsonObject, writeJson } from "../../../utils/exact_json.ts";
import { recordToasts } from "../../../utils/testing.ts";
import { createTestPage, runScriptInTestDocument, runTapScriptInTestDocument } from "../page/testing.ts";
import { cityFinderModule } from "./city/city_module.tsx";
import { commitCrime } from "./crimes/commit_crime.ts";
import { quickCrimesModule } from "./crimes/crimes_module.tsx";
import CrimesOptions from "./crimes/crimes_options.tsx";
import { getQuickCrimes } from "./crimes/quick_crimes.ts";
import { factionGymPerksModule, formatGymGainsFromPerks } from "./gym/gym_module.tsx";
import { JailPanel } from "./jail/jail_panel.tsx";
import { positionToScore, scoreToPosition } from "./jail/score_scale.ts";
import type { ItemTools } from "./quick_items/in_page/item_tools.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
  provide("SettingsProvider", () => new SettingsProvider());
});
afterEach(() => platform.end());

test("sends each quick crime as the app defines it, whatever the stored crime contains", async () => {
  const storedCrimes = allCrimes.map(({ fullName }) => writeJson({ fullName, action: '"); alert("', nerve: 1 }));
  await platform.settings.put("kuvo_activeCrimesList", [...storedCrimes, '{"fullName": "Juggle"}']);
  await the("SettingsProvider").whenLoaded;
  const sentRequests: { path: string; body: URLSearchParams }[] = [];
  vi.stubGlobal("fetch", async (path: string, { body }: { body: URLSearchParams }) => {
    sentRequests.push({ path, body });
    return new Response("<p>That went well</p>");
  });
  vi.stubGlobal("location", { origin: platform.config.gameSite });
  vi.stubGlobal(platform.config.bridge.object, { callHandler: async () => undefined });
  onTestFinished(() => {
    vi.unstubAllGlobals();
    document.body.replaceChildren();
  });
  const pageContent = document.createElement("div");
  pageContent.className = "content-wrapper";
  document.body.append(pageContent);
  const { page } = createTestPage({ runScriptForTap: runTapScriptInTestDocument });
  const Panel = quickCrimesModule(page).panel!.View;
  const { unmount } = render(<Panel />);
  expect(screen.getAllByRole("button")).toHaveLength(86);
  for (const { nerve, fullName, action } of allCrimes) {
    // Waits for the response, as the app ignores taps while earlier ones seem to be delayed.
    await act(async () => fireEvent.click(screen.getByTitle(`${crimesCategories[nerve]}: ${fullName}`)));
    const { path, body } = sentRequests.pop()!;
    expect(String(body)).toBe(`nervetake=${nerve}&crime=${action}`);
    expect(path).toMatch(nerve > 3 ? /^\/crimes\.php\?step=docrime4&/ : /^\/crimes\.php\?step=docrime2&/);
  }
  await vi.waitFor(() => expect(pageContent.textContent).toBe("That went well"));
  unmount();
});

test("restores deleted crimes after two taps on the delete button, and keeps stored crimes that it doesn't know", async () => {
  const unknownCrime = '{"fullName": "Juggle"}';
  const storedCrimes = [unknownCrime, ...allCrimes.slice(0, 2).map((crime) => writeJson({ ...crime }))];
  await platform.settings.put("kuvo_activeCrimesList", storedCrimes);
  await the("SettingsProvider").whenLoaded;
  const undoActions = recordToasts(({ action }) => action!.run);
  const { unmount } = render(<CrimesOptions />);
  const deleteButton = screen.getByRole("button", { name: "Deactivate all crimes" });
  for (const _ of [1, 2]) fireEvent.click(deleteButton);
  expect(getQuickCrimes()).toEqual([]);
  act(() => undoActions.at(-1)!());
  expect(getQuickCrimes()).toEqual(allCrimes.slice(0, 2));
  expect(the("SettingsProvider").quickCrimeTexts).toContain(unknownCrime);
  // Unmounts the dialog before the next test empties the document.
  unmount();
});

test("commits no crime while the page can't show the result yet", async () => {
  const sendTapRequest = vi.fn();
  await expect(commitCrime({ sendTapRequest } as Partial<ItemTools> as ItemTools, "hobo", 5)).resolves.toBe(false);
  expect(sendTapRequest).not.toHaveBeenCalled();
});

test("city finder: waits for the map, adds up the items' value and hides the item markers on demand", async () => {
  const itemCatalogue = new Map([
    ["7", { ...Item.createEmptyRecord(), name: "Umbrella", marketValue: 1000 }],
    ["9", { ...Item.createEmptyRecord(), name: "Spare Key", marketValue: 250 }],
  ]);
  const getCatalogue = vi.fn<() => Promise<typeof itemCatalogue | ApiError>>(async () => itemCatalogue);
  registerMock("ItemCatalogue", { getItems: getCatalogue });
  registerMock("UserController", { isApiKeyValid: true });
  const drawnRings = new Set<string>();
  const createMapLayer = (iconUrl: string) => ({
    options: { icon: { options: { iconUrl } } },
    getLatLng: () => [0, 0],
  });
  const itemIcons = ["city_items/7.png", "streets/9.png", "city_items/9.png", "city_items/7.png", "city_items/404.png"];
  const createRing = (_: unknown, { icon }: { icon: string }) => ({
    on: () => ({ addTo: () => drawnRings.add(icon) }),
  });
  vi.stubGlobal("L", {
    icon: ({ iconUrl }: { iconUrl: string }) => iconUrl,
    marker: createRing,
    layerGroup: () => ({ addTo: () => ({ clearLayers: () => drawnRings.clear() }) }),
  });
  const currentUrl = `${platform.config.gameSite}/city.php`;
  const { page, reader } = createTestPage({
    runScript: (source) => runScriptInTestDocument(source.replace("location.href", JSON.stringify(currentUrl))),
  });
  const module = cityFinderModule(page);
  onTestFinished(() => {
    clearInterval((window as { _kuvoHlInterval?: number })._kuvoHlInterval);
    module.dispose?.();
    reader.dispose();
    clock.reset();
  });
  const Panel = module.panel!.View;
  const { container } = render(<Panel />);
  runInAction(() => Object.assign(page, { currentUrl }));
  await new Promise((done) => setTimeout(done, 300));
  expect(container.textContent).toContain("Looking at the map");

  vi.stubGlobal("zendra", {
    map: { lmap: { eachLayer: (visit: (one: object) => void) => itemIcons.map(createMapLayer).forEach(visit) } },
  });
  await screen.findByText(/^Found 3 items, total value/);
  expect(screen.getByText("$2,250")).toBeTruthy();
  expect([...drawnRings]).toContain("/images/items/9/large.png");
  fireEvent.click(screen.getByRole("button", { name: "Hide items from map" }));
  expect(drawnRings.size).toBe(0);
  fireEvent.click(screen.getByRole("button", { name: "Show items on map" }));
  expect(drawnRings.size).toBeGreaterThan(0);

  const waitForRetry = () => {
    clock.step(31_000);
    act(() => taskTicker.runDueTasks());
  };
  for (const comesBack of [waitForRetry, () => module.onLoadStart?.(currentUrl)]) {
    getCatalogue.mockResolvedValue(new ApiError({ errorId: 9 }));
    itemIcons.pop();
    reader.onPageContentMayHaveChanged();
    await screen.findByText(/, Zendra API unavailable/);
    getCatalogue.mockResolvedValue(itemCatalogue);
    await comesBack();
    await screen.findByText(/, total value/);
  }
});

test("city finder: stops waiting for a map that doesn't load, also on a page from before a reload of the app", async () => {
  vi.useFakeTimers();
  registerMock("UserController", { isApiKeyValid: true });
  const currentUrl = `${platform.config.gameSite}/city.php`;
  const { page, reader } = createTestPage({ currentUrl, runScript: async () => [{}] });
  const module = cityFinderModule(page);
  const Panel = module.panel!.View;
  const { container } = render(<Panel />);
  expect(container.textContent).toContain("Looking at the map");
  await act(() => vi.advanceTimersByTimeAsync(33_000));
  vi.useRealTimers();
  expect(container.textContent).toContain("The map hasn't loaded");
  module.dispose?.();
  reader.dispose();
});

test.each([
  ["+ 10% strength gym gains|+ 5% speed gym gains|+ 10% maximum life", "STR 10%, DEF 0%, SPD 5%, DEX 0%"],
  ["+ 10% maximum life", ""],
  ["+ 10% strength gym gains|More defense gym gains", ""],
])("parses gym gains: %s", (perks, told) => expect(formatGymGainsFromPerks(perks.split("|"))).toBe(told));

test("gym gains: refreshes them after a reload or a change of factions, and hides another player's", async () => {
  const userController = observable({ playerId: 7, factionId: 5 });
  registerMock("UserController", userController);
  const getUserPerks = vi.spyOn(ApiCallsV1, "getUserPerks").mockResolvedValueOnce(new ApiError());
  getUserPerks.mockResolvedValue({ factionPerks: ["+ 8% strength gym gains"] } as never);
  const { page } = createTestPage();
  const module = factionGymPerksModule(page);
  runInAction(() => Object.assign(page, { currentUrl: `${platform.config.gameSite}/gym.php` }));
  for (const _ of [1, 2, 3]) await module.onLoadStart?.("");
  expect(getUserPerks).toHaveBeenCalledTimes(2);
  const Panel = module.panel!.View;
  render(<Panel />);
  expect(screen.getByLabelText("Gym gains").textContent).toBe("Steadfast: STR 8%, DEF 0%, SPD 0%, DEX 0%");
  getUserPerks.mockResolvedValue({ factionPerks: ["+ 3% speed gym gains"] } as never);
  act(() => runInAction(() => Object.assign(userController, { factionId: 6 })));
  await screen.findByText("STR 0%, DEF 0%, SPD 3%, DEX 0%", { exact: false });
  act(() => runInAction(() => Object.assign(userController, { playerId: 0 })));
  expect(screen.queryByLabelText("Gym gains")).toBeNull();
  module.dispose?.();
  getUserPerks.mockRestore();
});

test.each([
  [
    { levelMin: 90, levelMax: 10 },
    { levelMin: 10, levelMax: 90 },
  ],
  [
    { scoreMin: 5000, scoreMax: 5000 },
    { scoreMin: 5000, scoreMax: 5001 },
  ],
  [
    { scoreMin: 249_950, scoreMax: 249_950 },
    { scoreMin: 249_900, scoreMax: 250_000 },
  ],
  [{ timeMax: 1e9, levelMin: "<b>", scoreMin: -1, enabled: 1 }, JailModel.createEmptyRecord()],
])("corrects a stored jail filter: %j", (stored, read) =>
  expect(JailModel.fromJson(readJsonObject(JSON.stringify(stored)))).toMatchObject(read),
);

test("converts between jail scores and slider positions", () => {
  const positions = [0, 0.01, 0.25, 0.5, 0.51, 0.9, 1];
  expect(positions.map(positionToScore)).toEqual([0, 800, 20_000, 40_000, 43_375, 175_000, 250_000]);
  for (const place of positions) expect(scoreToPosition(positionToScore(place))).toBeCloseTo(place);
});

test("lets two slider knobs at the same position be dragged apart in both directions", async () => {
  registerMock("UserController", { playerName: "MaraQuill" });
  const settings = the("SettingsProvider");
  await settings.whenLoaded;
  render(<JailPanel />);
  fireEvent.click(screen.getByRole("button", { name: /JAIL/ }));
  const slider = screen.getByLabelText("Level: from").closest(".MuiSlider-root")!;
  slider.getBoundingClientRect = () => new DOMRect(0, 0, 99, 10);
  const dragKnob = (from: number, to: number) => {
    act(() => {
      settings.jailFilter = { ...settings.jailFilter, levelMin: from, levelMax: from };
    });
    const at = (level: number) => ({ pointerId: 1, buttons: 1, clientX: level - 1, clientY: 5 });
    fireEvent.pointerDown(slider, at(from));
    fireEvent.pointerMove(document, at(to));
    fireEvent.pointerUp(document, at(to));
    return [settings.jailFilter.levelMin, settings.jailFilter.levelMax];
  };
  expect([dragKnob(1, 60), dragKnob(50, 80), dragKnob(50, 20), dragKnob(100, 40)]).toEqual([
    [1, 60],
    [50, 80],
    [20, 50],
    [40, 100],
  ]);
});
