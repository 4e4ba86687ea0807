import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../../models/chaining/bars_status_cooldowns_model.ts";
import { OwnProfileExtended } from "../../../models/profile/own_profile_extended.ts";
import { OwnProfileMisc } from "../../../models/profile/own_profile_misc.ts";
import { ApiError } from "../../../providers/api/api_error.ts";
import { type TestApp, testApp } from "../../../testing.ts";
import { clock } from "../../../utils/clock.ts";
import { readJsonObject } from "../../../utils/exact_json.ts";
import { keepRooms } from "../card_rooms.ts";
import { ProfilePageState } from "../profile_page_state.ts";
import { statsHistory } from "../stats_chart_download.ts";
import { BarsCard } from "./bars_card.tsx";
import { BasicInfoCard } from "./basic_info_card.tsx";
import { cardNames, cardOf } from "./cards.ts";
import { CooldownsCard } from "./cooldowns_card.tsx";
import { EventsCard } from "./events_card.tsx";
import { HeaderStrip } from "./header_strip.tsx";
import { MiscCard } from "./misc_card.tsx";
import { StatusCard } from "./status_card.tsx";
import { TravelCard } from "./travel_card.tsx";

let platform: TestApp;
let page: ProfilePageState;
const now = 1_700_000_000;

beforeEach(async () => {
  platform = await testApp();
  clock.stopAt(now * 1000);
  the("SettingsProvider").changeBrowser("external");
  page = new ProfilePageState();
});
afterEach(async () => {
  cleanup();
  await platform.end();
  clock.reset();
  localStorage.clear();
});

const become = (profile: object) => {
  const json = readJsonObject(JSON.stringify({ server_time: now, cooldowns: {}, ...profile }));
  page.profile = OwnProfileExtended.fromJson(json);
  the("OwnStatusController").statusModel = BarsStatusCooldownsModel.fromJson(json);
};

test("the details of a state are text and one link to the player who caused it", async () => {
  const details = 'Lost 3 fights to <a href="http://x/profiles.php?XID=42">Eve</a><img src=x onerror=alert(1)>';
  become({ status: { state: "Hospital", color: "red", description: "In hospital for 5 mins ", details } });
  const { container } = render(<StatusCard page={page} />);
  expect(container.querySelector("img, a")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: /^In hospital for 5 mins - Lost 3 fights to Eve/ }));
  await vi.waitFor(() => expect(platform.did.opened).toEqual([expect.stringMatching(/\/profiles\.php\?XID=42$/)]));
});

test.each([
  ["Traveling", 181, [/Tap to activate alarm travel/], [/Approaching/]],
  ["Traveling", 180, [/Approaching/], [/Tap to activate alarm travel/]],
  ["Hospital", 300, [/Tap to activate alarm travel/], [/Travel Agency/]],
  ["Hospital", 0, [/Travel Agency/], [/Approaching/]],
  ["Abroad", 0, [/Visit/], [/Travel Agency/]],
])("travel card: %s with %i s in the air", (state, left, there, missing) => {
  const travel = { destination: "Japan", timestamp: now + left, departed: now - 3600, time_left: left };
  become({ status: { state, color: "blue", description: "", details: "" }, travel });
  render(<TravelCard page={page} />);
  for (const name of there) expect(screen.getByRole("button", { name })).toBeTruthy();
  for (const name of missing) expect(screen.queryByRole("button", { name })).toBeNull();
});

test.each([
  [10, 0, true, false],
  [11, 0, true, true],
  [11, 5, true, false],
  [11, 0, false, false],
])("%i hits, cooldown %i, warnings %s: chain shown %s", (current, cooldown, warned, shown) => {
  become({ energy: { current: 150, maximum: 100 } });
  the("SettingsProvider").changeWarnAboutChains(warned);
  page.chainModel = { chain: { current, max: 25, cooldown, timeout: 9, modifier: 1, start: 0 } };
  render(<BarsCard page={page} />);
  expect(screen.queryByText(`CHAINING (${current}/25)`) !== null).toBe(shown);
});

test("no answer doesn't read as if there were nothing", () => {
  become({ cooldowns: { drug: 0, medical: 0, booster: 0 } });
  const shown = () => {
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
  Object.assign(page, { complete: true, eventsError: new ApiError({ errorId: 9 }) });
  expect(shown()).toMatch(/so far.*Error: API disabled/);
  Object.assign(page, { misc: { education: {} }, virusKnown: true, eventsError: null, eventsKnown: true });
  expect(shown()).toMatch(/well done!.*Nothing has happened yet/);
});

test.each([
  [{ money: { city_bank: { amount: 5, until: now + 6600 } } }, "until"],
  [{ city_bank: { amount: 5, time_left: 7200 } }, "until"],
  [{ city_bank: { amount: 5, time_left: 600 } }, "ready to collect"],
])("an investment of which the game told ten minutes ago ends when it does: %j", (reply, shown) => {
  page.misc = OwnProfileMisc.fromJson(readJsonObject(JSON.stringify(reply)));
  Object.assign(page, { miscAt: (now - 600) * 1000, serverTime: clock.date() });
  render(<MiscCard page={page} />);
  const end = shown === "until" ? ` ${page.timeText(new Date((now + 6600) * 1000))}` : "";
  expect(screen.getByText("Bank:").parentElement?.textContent).toContain(shown + end);
});

test("whoever has no virus among their cooldowns still finds it with what else runs out, until it is done", () => {
  the("SettingsProvider").virusBarEnabled = false;
  const virus = { item: { id: 70, name: "Polymorphic Virus" }, until: now + 60 };
  Object.assign(page, { misc: OwnProfileMisc.fromJson(readJsonObject("{}")), virus, serverTime: clock.date() });
  render(<MiscCard page={page} />);
  expect(screen.getByText("Virus:").parentElement?.textContent).toContain("Polymorphic Virus until ");
  act(() => runInAction(() => Object.assign(page, { serverTime: new Date((now + 60) * 1000) })));
  expect(screen.queryByText("Virus:")).toBeNull();
});

test("what comes late keeps its place until the page knows all, unless it wasn't there last time", () => {
  become({ status: { state: "Okay", color: "green" }, cooldowns: { drug: 60, medical: 0, booster: 0 } });
  const places = () => {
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
  expect(places()).toBe(4);
  page.complete = true;
  expect(places()).toBe(0);
  page.complete = false;
  const lastTime = document.createElement("div");
  lastTime.innerHTML = '<p data-line="market"></p>';
  keepRooms(1, lastTime);
  expect(places()).toBe(1);
});

test("what the game leaves out of job, faction and marriage leaves no gap", () => {
  become({
    name: "Mara",
    job: { job: "Company", company_id: 5, company_name: "Kiosk", position: null },
    faction: { faction_id: 7, faction_name: null, position: null, days_in_faction: 1400 },
    married: { spouse_id: 9, spouse_name: null, duration: 1 },
  });
  page.basicInfoOpen = true;
  const { container } = render(<BasicInfoCard page={page} />);
  const facts = [...container.querySelectorAll(".k-fact")].map(({ textContent }) => textContent?.trim());
  expect(facts).toEqual(expect.arrayContaining(["Job:Kiosk", "Faction:[7] (1,400 days)", "Spouse:[9] (1 day)"]));
});

test("a finger that held the life bar doesn't answer the question that opens under it", async () => {
  become({ life: { current: 50, maximum: 100 } });
  render(<BarsCard page={page} />);
  const bar = screen.getByRole("button", { name: /^life/ });
  vi.useFakeTimers();
  fireEvent.pointerDown(bar);
  act(() => void vi.advanceTimersByTime(600));
  const inventory = screen.getByRole("button", { name: "Inventory" });
  fireEvent.pointerUp(bar);
  fireEvent.click(inventory);
  expect(platform.did.opened).toEqual([]);
  vi.advanceTimersByTime(600);
  vi.useRealTimers();
  fireEvent.click(inventory);
  await vi.waitFor(() => expect(platform.did.opened).toEqual([expect.stringMatching(/item\.php#medical-items$/)]));
});

test("whatever a setting hides on the dashboard is there while it is on, and only then", async () => {
  const settings = the("SettingsProvider");
  const later = now + 3600;
  become({
    money_onhand: 5,
    icons: { icon3: "Donator: 3 days" },
    job: { job: "None", company_id: 0 },
    faction: { faction_id: 7, faction_name: "Fox" },
    status: { state: "Okay", color: "green" },
  });
  const villa = { id: 1, property: { id: 2, name: "Villa" }, status: "rented", rented_by: { id: 9, name: "Eve" } };
  const misc = { education: { complete: [], current: { id: 5, until: later } }, properties: [villa] };
  Object.assign(page, {
    misc: OwnProfileMisc.fromJson(readJsonObject(JSON.stringify(misc))),
    virus: { item: { id: 70, name: "Worm" }, until: later },
    serverTime: clock.date(),
    answer: (question: unknown) => (question === statsHistory ? { chart: null, error: "No chart" } : null),
  });
  await vi.waitFor(() => expect(the("ShortcutsProvider").allShortcuts.length).toBeGreaterThan(0));
  const { container } = render(
    [HeaderStrip, ...cardNames.map((name) => cardOf(name)!.View)].map((View, place) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they stay
      <View key={place} page={page} />
    )),
  );
  const button = (name: RegExp) => () => screen.queryByRole("button", { name });
  const text = (shown: string | RegExp) => () => screen.queryByText(shown);
  const parts = {
    showHeaderWallet: button(/^Wallet: /),
    showHeaderIcons: button(/^Donator/),
    shortcutsEnabledProfile: () => screen.queryByLabelText("Shortcuts"),
    showShortcutEditIcon: button(/shortcuts/i),
    rankedWarsInProfile: () => container.querySelector(".p-war"),
    educationBarEnabled: text("Education"),
    virusBarEnabled: text("Virus"),
    joblessWarningEnabled: text("You have no job!"),
    showAllRentedOutProperties: text("Let:"),
    zendraStatsChartEnabled: text("No chart"),
    dedicatedTravelCard: text("Travel"),
  };
  for (const [setting, find] of Object.entries(parts)) {
    const seen = [true, false, true].map((on) => {
      act(() => settings.turn(setting as keyof typeof parts, on));
      return find() !== null;
    });
    expect([setting, ...seen]).toEqual([setting, true, false, true]);
  }
});
