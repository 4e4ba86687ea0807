import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../../models/chaining/bars_status_cooldowns_model.ts";
import { OwnProfileExtended } from "../../../models/profile/own_profile_extended.ts";
import { OwnProfileMisc } from "../../../models/profile/own_profile_misc.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { createTestApp, type TestApp } from "../../../testing.ts";
import { clock } from "../../../utils/clock.ts";
import { readJsonObject } from "../../../utils/exact_json.ts";
import { ProfilePageState } from "../profile_page_state.ts";
import { saveHeightsAndVisibleLines } from "../saved_layout.ts";
import { fetchStatsHistoryForCards } from "../stats_chart_download.ts";
import { BarsCard } from "./bars_card.tsx";
import { BasicInfoCard } from "./basic_info_card.tsx";
import { cardNamesInDefaultOrder, findCard } from "./cards.ts";
import { CooldownsCard } from "./cooldowns_card.tsx";
import { CashAndStatusIconsHeader } from "./dashboard_header.tsx";
import { EventsCard } from "./events_card.tsx";
import { MiscCard } from "./misc_card.tsx";
import { StatusCard } from "./status_card.tsx";
import { TravelCard } from "./travel_card.tsx";

let app: TestApp;
let page: ProfilePageState;
const now = 1_700_000_000;

beforeEach(async () => {
  app = await createTestApp();
  clock.stopAt(now * 1000);
  the("SettingsProvider").changeBrowser("external");
  page = new ProfilePageState();
});
afterEach(async () => {
  cleanup();
  await app.end();
  clock.reset();
  localStorage.clear();
});

const setProfile = (profile: object) => {
  const profileJson = readJsonObject(JSON.stringify({ server_time: now, cooldowns: {}, ...profile }));
  page.profile = OwnProfileExtended.fromJson(profileJson);
  the("OwnStatusController").statusModel = BarsStatusCooldownsModel.fromJson(profileJson);
};

const parseMiscProfile = (misc: object) => OwnProfileMisc.fromJson(readJsonObject(JSON.stringify(misc)));

test("shows a status's details as text with one link to the player who caused the status", async () => {
  const details = 'Lost 3 fights to <a href="http://x/profiles.php?XID=42">Eve</a><img src=x onerror=alert(1)>';
  setProfile({ status: { state: "Hospital", color: "red", description: "In hospital for 5 mins ", details } });
  const { container } = render(<StatusCard page={page} />);
  expect(container.querySelector("img, a")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: /^In hospital for 5 mins - Lost 3 fights to Eve/ }));
  await vi.waitFor(() =>
    expect(app.deviceCalls.openedUrls).toEqual([expect.stringMatching(/\/profiles\.php\?XID=42$/)]),
  );
});

test.each([
  ["Traveling", 181, [/Tap to activate alarm travel/], [/Approaching/]],
  ["Traveling", 180, [/Approaching/], [/Tap to activate alarm travel/]],
  ["Hospital", 300, [/Tap to activate alarm travel/], [/Travel Agency/]],
  ["Hospital", 0, [/Travel Agency/], [/Approaching/]],
  ["Abroad", 0, [/Visit/], [/Travel Agency/]],
])(
  "shows the travel card's parts for state %s with %i s left to fly",
  (state, secondsLeft, shownLabels, hiddenLabels) => {
    const travel = { destination: "Japan", timestamp: now + secondsLeft, departed: now - 3600, time_left: secondsLeft };
    setProfile({ status: { state, color: "blue", description: "", details: "" }, travel });
    render(<TravelCard page={page} />);
    for (const name of shownLabels) expect(screen.getByRole("button", { name })).toBeTruthy();
    for (const name of hiddenLabels) expect(screen.queryByRole("button", { name })).toBeNull();
  },
);

test.each([
  [10, 0, true, false],
  [11, 0, true, true],
  [11, 5, true, false],
  [11, 0, false, false],
])("chain with %i hits, cooldown %i, warnings %s: shown is %s", (chainHits, cooldown, areWarningsEnabled, isShown) => {
  setProfile({ energy: { current: 150, maximum: 100 } });
  the("SettingsProvider").changeWarnAboutChains(areWarningsEnabled);
  page.chainModel = { chain: { current: chainHits, max: 25, cooldown, timeout: 9, modifier: 1, start: 0 } };
  render(<BarsCard page={page} />);
  expect(screen.queryByText(`CHAINING (${chainHits}/25)`) !== null).toBe(isShown);
});

test("doesn't report empty cooldowns or events before the game has responded", () => {
  setProfile({ cooldowns: { drug: 0, medical: 0, booster: 0 } });
  const renderText = () => {
    const { container, unmount } = render(
      <>
        <CooldownsCard page={page} />
        <EventsCard page={page} />
      </>,
    );
    const text = container.textContent;
    unmount();
    return text;
  };
  page.isAllDataLoaded = true;
  page.events.storeResponse(new ApiError({ errorId: 9 }));
  expect(renderText()).toMatch(/so far.*Error: API disabled/);
  page.miscProfile.storeResponse(parseMiscProfile({}));
  page.virus = null;
  page.events.storeResponse([]);
  expect(renderText()).toMatch(/well done!.*Nothing has happened yet/);
});

test.each([
  [{ money: { city_bank: { amount: 5, until: now + 6600 } } }, "until"],
  [{ city_bank: { amount: 5, time_left: 7200 } }, "until"],
  [{ city_bank: { amount: 5, time_left: 600 } }, "ready to collect"],
])("shows when an investment ends from a response ten minutes old: %j", (miscReply, expectedText) => {
  Object.assign(page.miscProfile, { value: parseMiscProfile(miscReply), fetchedAt: (now - 600) * 1000 });
  page.serverTime = clock.date();
  render(<MiscCard page={page} />);
  const expectedEnd = expectedText === "until" ? ` ${page.formatTime(new Date((now + 6600) * 1000))}` : "";
  expect(screen.getByText("Bank:").parentElement?.textContent).toContain(expectedText + expectedEnd);
});

test("shows on every card when something ends", () => {
  const hour = 3600;
  const until = now + hour;
  const bar = { current: 5, maximum: 100, fulltime: hour };
  setProfile({ energy: bar, nerve: bar, cooldowns: { drug: hour, medical: hour, booster: hour } });
  const misc = { education: { complete: [], current: { id: 5, until } }, money: { city_bank: { amount: 5, until } } };
  page.miscProfile.storeResponse(parseMiscProfile(misc));
  Object.assign(page, { virus: { item: { id: 70, name: "Worm" }, until }, serverTime: clock.date() });
  for (const [Card, timeCount] of [
    [BarsCard, 2],
    [CooldownsCard, 5],
    [MiscCard, 3],
  ] as const) {
    const { container, unmount } = render(<Card page={page} />);
    expect(container.textContent.split(page.formatTime(new Date(until * 1000)))).toHaveLength(timeCount + 1);
    unmount();
  }
});

test("shows the virus in the Misc card while its cooldown line is switched off", () => {
  the("SettingsProvider").virusBarEnabled = false;
  const virus = { item: { id: 70, name: "Polymorphic Virus" }, until: now + 60 };
  page.miscProfile.storeResponse(parseMiscProfile({}));
  Object.assign(page, { virus, serverTime: clock.date() });
  render(<MiscCard page={page} />);
  expect(screen.getByText("Virus:").parentElement?.textContent).toContain("Polymorphic Virus until ");
  act(() => runInAction(() => Object.assign(page, { serverTime: new Date((now + 60) * 1000) })));
  expect(screen.queryByText("Virus:")).toBeNull();
});

test("reserves space for late lines that were visible last time, until all data is loaded", () => {
  setProfile({ status: { state: "Okay", color: "green" }, cooldowns: { drug: 60, medical: 0, booster: 0 } });
  const countPlaceholders = () => {
    const { container, unmount } = render(
      <>
        <StatusCard page={page} />
        <CooldownsCard page={page} />
      </>,
    );
    const { length } = container.querySelectorAll(".p-late");
    unmount();
    return length;
  };
  expect(countPlaceholders()).toBe(4);
  page.isAllDataLoaded = true;
  expect(countPlaceholders()).toBe(0);
  page.isAllDataLoaded = false;
  const savedPage = document.createElement("div");
  savedPage.innerHTML = '<p data-line="market"></p>';
  saveHeightsAndVisibleLines(1, savedPage);
  expect(countPlaceholders()).toBe(1);
});

test("leaves no gap where job, faction or spouse details are missing", () => {
  setProfile({
    name: "Mara",
    job: { job: "Company", company_id: 5, company_name: "Kiosk", position: null },
    faction: { faction_id: 7, faction_name: null, position: null, days_in_faction: 1400 },
    married: { spouse_id: 9, spouse_name: null, duration: 1 },
  });
  page.isBasicInfoCardOpen = true;
  const { container } = render(<BasicInfoCard page={page} />);
  const factTexts = [...container.querySelectorAll(".k-fact")].map(({ textContent }) => textContent?.trim());
  expect(factTexts).toEqual(expect.arrayContaining(["Job:Kiosk", "Faction:[7] (1,400 days)", "Spouse:[9] (1 day)"]));
});

test("ignores the release of a long press on the life bar when its dialog opens under the finger", async () => {
  setProfile({ life: { current: 50, maximum: 100 } });
  render(<BarsCard page={page} />);
  const lifeBar = screen.getByRole("button", { name: /^life/ });
  vi.useFakeTimers();
  fireEvent.pointerDown(lifeBar);
  act(() => void vi.advanceTimersByTime(600));
  const inventoryButton = screen.getByRole("button", { name: "Inventory" });
  fireEvent.pointerUp(lifeBar);
  fireEvent.click(inventoryButton);
  expect(app.deviceCalls.openedUrls).toEqual([]);
  vi.advanceTimersByTime(600);
  vi.useRealTimers();
  fireEvent.click(inventoryButton);
  await vi.waitFor(() =>
    expect(app.deviceCalls.openedUrls).toEqual([expect.stringMatching(/item\.php#medical-items$/)]),
  );
});

test("shows each part of the dashboard only while its setting is on", async () => {
  const settings = the("SettingsProvider");
  const inOneHour = now + 3600;
  setProfile({
    money_onhand: 5,
    // The icons may be older than the status.
    icons: { icon3: "Donator: 3 days", icon15: "Hospital: 9 mins" },
    job: { job: "None", company_id: 0 },
    faction: { faction_id: 7, faction_name: "Fox" },
    status: { state: "Okay", color: "green" },
  });
  const rentedVilla = {
    id: 1,
    property: { id: 2, name: "Villa" },
    status: "rented",
    rented_by: { id: 9, name: "Eve" },
  };
  const misc = { education: { complete: [], current: { id: 5, until: inOneHour } }, properties: [rentedVilla] };
  page.miscProfile.storeResponse(parseMiscProfile(misc));
  Object.assign(page, {
    virus: { item: { id: 70, name: "Worm" }, until: inOneHour },
    serverTime: clock.date(),
    pollQueryAndGetLastResult: (query: unknown) =>
      query === fetchStatsHistoryForCards ? { chart: null, errorMessage: "No chart" } : null,
  });
  await vi.waitFor(() => expect(the("ShortcutsProvider").allShortcuts.length).toBeGreaterThan(0));
  const { container } = render(
    [CashAndStatusIconsHeader, ...cardNamesInDefaultOrder.map((name) => findCard(name)!.View)].map(
      (View, viewIndex) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
        <View key={viewIndex} page={page} />
      ),
    ),
  );
  const findButton = (name: RegExp) => () => screen.queryByRole("button", { name });
  const findText = (shown: string | RegExp) => () => screen.queryByText(shown);
  expect(findButton(/^Hospital/)()).toBeNull();
  const settingButtons = {
    showHeaderWallet: findButton(/^Wallet: /),
    showHeaderIcons: findButton(/^Donator/),
    shortcutsEnabledProfile: () => screen.queryByLabelText("Shortcuts"),
    showShortcutEditIcon: findButton(/shortcuts/i),
    rankedWarsInProfile: () => container.querySelector(".p-war"),
    educationBarEnabled: findText("Education"),
    virusBarEnabled: findText("Virus"),
    joblessWarningEnabled: findText("You have no job!"),
    showAllRentedOutProperties: findText("Let:"),
    zendraStatsChartEnabled: findText("No chart"),
    dedicatedTravelCard: findText("Travel"),
  };
  for (const [setting, findPart] of Object.entries(settingButtons)) {
    const visibilities = [true, false, true].map((on) => {
      act(() => settings.setBooleanSetting(setting as keyof typeof settingButtons, on));
      return findPart() !== null;
    });
    expect([setting, ...visibilities]).toEqual([setting, true, false, true]);
  }
});
