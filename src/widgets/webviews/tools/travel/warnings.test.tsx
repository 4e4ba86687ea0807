import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../../../models/chaining/bars_status_cooldowns_model.ts";
import { ApiCallsV1 } from "../../../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../../../providers/api/api_error.ts";
import type { SettingsProvider } from "../../../../providers/settings_provider.ts";
import { createTestApp, registerMock, type TestApp } from "../../../../testing.ts";
import { clock, taskTicker } from "../../../../utils/clock.ts";
import { readJsonObject } from "../../../../utils/exact_json.ts";
import { recordToasts } from "../../../../utils/testing.ts";
import { createTestPage } from "../../page/testing.ts";
import { chainOrHighEnergyWarningModule, getChainOrHighEnergyWarning } from "../gym/gym_warnings.ts";
import { getFlightWarningGroups } from "./flight_warnings.ts";
import { flyHome } from "./travel_home.tsx";
import { travelWarningsModule } from "./travel_warnings.tsx";

let platform: TestApp;
let settings: SettingsProvider;
beforeEach(async () => {
  platform = await createTestApp();
  settings = the("SettingsProvider");
});
afterEach(() => {
  clock.reset();
  vi.restoreAllMocks();
  return platform.end();
});

const createBar = (current: number, maximum = 100) => ({ current, maximum });
/** Creates a status that causes no warning, with the given changes. */
const createStatus = (more: object) =>
  BarsStatusCooldownsModel.fromJson(
    readJsonObject(
      JSON.stringify({
        energy: createBar(0),
        nerve: createBar(0),
        life: createBar(0),
        money_onhand: 1e6,
        vault_amount: 5,
        cooldowns: { drug: 1e6, booster: 1e6 },
        ...more,
      }),
    ),
  );
const createEnergyRange = (start: number, end: number) => ({ travelEnergyRangeWarningThreshold: { start, end } });

test.each([
  [{ energy: createBar(95) }, {}, "Energy is too high (10% - 100%)!: Gym"],
  [{ energy: createBar(250) }, {}, ""],
  [{ energy: createBar(250) }, createEnergyRange(10, 110), "Energy is too high (> 10%)!: Gym"],
  [{ energy: createBar(40) }, createEnergyRange(50, 100), ""],
  [{ nerve: createBar(50) }, {}, "Nerve is too high (50%)!: Crimes"],
  [{ nerve: createBar(100) }, { travelNerveExcessWarningThreshold: 110 }, ""],
  [{ nerve: createBar(101) }, { travelNerveExcessWarningThreshold: 110 }, "Nerve is too high (> max)!: Crimes"],
  [{ life: createBar(60) }, {}, "Life is too high (50%)!: Items, Faction"],
  [{ life: createBar(60), faction: { faction_id: 0 } }, {}, "Life is too high (50%)!: Items"],
  [{ money_onhand: 49_999 }, {}, "Low on cash! (< 50.0K): Vault"],
  [{ money_onhand: 0, vault_amount: 0 }, {}, "Low on cash! (< 50.0K): "],
  [{ money_onhand: 0 }, { travelWalletMoneyWarning: false }, ""],
  [{ cooldowns: { drug: 3660, booster: 0 } }, {}, "No booster cooldown!: Items, Faction"],
  [{ cooldowns: { drug: 0, booster: 3660 } }, {}, "No drugs cooldown!: Items, Faction"],
  [
    { cooldowns: { drug: 3660, booster: 9e9 } },
    { travelDrugCooldownWarningThreshold: 2 },
    "Drug cooldown: 1h 1m remaining!: Items, Faction",
  ],
])("warns before a flight: %o with settings %o", (given, chosen, expected) => {
  Object.assign(settings, chosen);
  const flightWarnings = getFlightWarningGroups(createStatus(given)).flat();
  expect(flightWarnings.map(({ text, links }) => `${text}: ${links.map(({ name }) => name).join(", ")}`).join()).toBe(
    expected,
  );
});

const createChain = (current: number, cooldown = 0) => ({ chain: { current, cooldown }, energy: createBar(900) });
test.each([
  ["both warnings on", createChain(11), true, true, /chaining/],
  ["too few hits", createChain(10), true, true, /stacking/],
  ["a chain that is over", createChain(11, 60), true, true, /stacking/],
  ["only the energy warning on", createChain(11), false, true, /stacking/],
  ["only the chain warning on, and no chain", createChain(10), true, false, /^$/],
])("warns before training: %s", (_, given, chains, energy, expected) => {
  settings.changeWarnAboutChains(chains);
  settings.changeWarnAboutExcessEnergy(energy);
  expect(getChainOrHighEnergyWarning(createStatus(given)) ?? "").toMatch(expected);
});

/** Opens a tab that isn't at the gym yet, and records its warnings. */
function openTabOutsideGym(isVisible: boolean) {
  const showEnergyWarningMessage = vi.fn();
  registerMock("WebViewProvider", { showEnergyWarningMessage });
  registerMock("UserController", { apiKey: "key", setFactionAndCompanyIfKnown: () => undefined });
  const { page } = createTestPage({ isVisible, properties: { key: "tab" } as never });
  const module = chainOrHighEnergyWarningModule(page);
  const updatePage = (change: Partial<typeof page>) => runInAction(() => Object.assign(page, change));
  return { warnings: module, updatePage, showEnergyWarningMessage, gym: `${platform.config.gameSite}/gym.php` };
}

const setAppHidden = (isHidden: boolean) => {
  vi.spyOn(document, "hidden", "get").mockReturnValue(isHidden);
  document.dispatchEvent(new Event("visibilitychange"));
};
const waitForEvents = () => new Promise((done) => setTimeout(done));

test("warns whenever the user opens, reloads or returns to the gym, and sends requests only if a warning is on", async () => {
  const getStatus = vi
    .spyOn(ApiCallsV1, "getBarsAndPlayerStatus")
    .mockImplementation(async () => createStatus(createChain(11)));
  const { warnings, updatePage, showEnergyWarningMessage, gym } = openTabOutsideGym(false);
  updatePage({ currentUrl: gym });
  expect(getStatus).not.toHaveBeenCalled();
  const waysToReturn = [
    () => updatePage({ isVisible: true }),
    () => (["requested", "started"] as const).forEach((loadPhase) => void updatePage({ loadPhase })),
    () => [true, false].forEach(setAppHidden),
  ];
  for (const [index, returnToGym] of waysToReturn.entries()) {
    clock.step(6000);
    returnToGym();
    await waitForEvents();
    expect(showEnergyWarningMessage.mock.calls).toHaveLength(index + 1);
    expect(getStatus).toHaveBeenCalledTimes(index + 1);
  }
  clock.step(6000);
  settings.changeWarnAboutChains(false);
  settings.changeWarnAboutExcessEnergy(false);
  for (const returnToGym of waysToReturn) returnToGym();
  await waitForEvents();
  expect(getStatus).toHaveBeenCalledTimes(waysToReturn.length);
  warnings.dispose?.();
});

test("warns once about a chain that begins while the gym is on the screen, also after a failed request", async () => {
  const getStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockResolvedValue(new ApiError());
  const { warnings, updatePage, showEnergyWarningMessage, gym } = openTabOutsideGym(true);
  updatePage({ currentUrl: gym });
  const passTwentySeconds = async () => {
    clock.step(20_000);
    taskTicker.runDueTasks();
    await waitForEvents();
  };
  await passTwentySeconds();
  getStatus.mockResolvedValue(createStatus({}));
  await passTwentySeconds();
  expect(showEnergyWarningMessage).not.toHaveBeenCalled();
  getStatus.mockImplementation(async () => createStatus(createChain(11)));
  await passTwentySeconds();
  await passTwentySeconds();
  expect(showEnergyWarningMessage).toHaveBeenCalledTimes(1);
  const callCount = getStatus.mock.calls.length;
  setAppHidden(true);
  await passTwentySeconds();
  expect(getStatus).toHaveBeenCalledTimes(callCount);
  warnings.dispose?.();
});

test("shows no gym warning on a page opened during the request, but at the next visit to the gym", async () => {
  const statusRequest = Promise.withResolvers<ReturnType<typeof createStatus>>();
  vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus")
    .mockReturnValueOnce(statusRequest.promise)
    .mockImplementation(async () => createStatus(createChain(11)));
  const { warnings, updatePage, showEnergyWarningMessage, gym } = openTabOutsideGym(true);
  updatePage({ currentUrl: gym });
  updatePage({ currentUrl: `${platform.config.gameSite}/loader.php?sid=attack&user2ID=1` });
  statusRequest.resolve(createStatus(createChain(11)));
  await new Promise((done) => setTimeout(done));
  expect(showEnergyWarningMessage).not.toHaveBeenCalled();
  updatePage({ currentUrl: gym });
  await vi.waitFor(() => expect(showEnergyWarningMessage).toHaveBeenCalledOnce());
  warnings.dispose?.();
});

test("shows the travel warning only while the page is on the screen, also if the user has left it during the request", async () => {
  const closeToast = vi.fn();
  const toasts = recordToasts(({ text }) => text, closeToast);
  const statusRequest = Promise.withResolvers<ReturnType<typeof createStatus>>();
  const createFullEnergyStatus = () => createStatus({ energy: createBar(100) });
  vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus")
    .mockReturnValueOnce(statusRequest.promise)
    .mockImplementation(async () => createFullEnergyStatus());
  registerMock("UserController", { apiKey: "key", setFactionAndCompanyIfKnown: () => undefined });
  const { page } = createTestPage({ isVisible: true, runScript: async () => [{ it: "agency" }] });
  const module = travelWarningsModule(page);
  const updatePage = (change: Partial<typeof page>) => runInAction(() => Object.assign(page, change));
  updatePage({ currentUrl: `${platform.config.gameSite}/page.php?sid=travel` });
  await vi.waitFor(() => expect(ApiCallsV1.getBarsAndPlayerStatus).toHaveBeenCalledOnce());
  updatePage({ isVisible: false });
  statusRequest.resolve(createFullEnergyStatus());
  await new Promise((done) => setTimeout(done));
  const isWarningShown = () => toasts.some((text) => text.startsWith("This could be a waste!"));
  expect(isWarningShown()).toBe(false);
  updatePage({ isVisible: true });
  await vi.waitFor(() => expect(isWarningShown()).toBe(true));
  expect(closeToast).not.toHaveBeenCalled();
  updatePage({ isVisible: false });
  expect(closeToast).toHaveBeenCalledOnce();
  module.dispose?.();
});

test("confirms the visible question when travelling home, not a hidden one", async () => {
  document.body.innerHTML = `<p class="travel-back-link"><a class="travel-home"></a><button class="zendra-btn" hidden></button></p>
    <a class="travel-home-header-button"></a><p id="travel-home-panel"><button class="zendra-btn" hidden></button></p>`;
  Element.prototype.checkVisibility ??= () => true;
  vi.spyOn(Element.prototype, "checkVisibility").mockImplementation(function (this: Element) {
    return !this.hasAttribute("hidden");
  });
  const [, yes] = document.querySelectorAll("button");
  document.querySelector(".travel-home-header-button")!.addEventListener("click", () => yes!.removeAttribute("hidden"));
  const onConfirmed = vi.fn();
  yes!.addEventListener("click", onConfirmed);
  flyHome();
  await vi.waitFor(() => expect(onConfirmed).toHaveBeenCalledOnce());
  document.body.replaceChildren();
});
