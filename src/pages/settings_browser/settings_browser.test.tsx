/*
 * Tests the browser's settings pages, dialogs and warning texts against a real settings provider
 * on a test platform, with the faction requests mocked. Each test gets a new platform, new
 * settings and an empty list of toasts, which the shared variables below hold. Most tests render a
 * page, a dialog or a single row, operate it through the labels that users see, and then check the
 * provider's values.
 */
import { cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import type { FactionModel } from "../../models/faction/faction_model.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { registerMock } from "../../testing.ts";
import { recordToasts } from "../../utils/testing.ts";
import { addFriendlyFactionAndGetToast } from "../../widgets/player_lists/add_friendly_faction.ts";
import ChatHighlightAddWordsDialog from "./chat_highlight_add_words_dialog.tsx";
import FriendlyFactionsPage from "./friendly_factions_page.tsx";
import LockedTabsNavigationExceptionsPage from "./locked_tabs_navigation_exceptions_page.tsx";
import { createTravelWarningsSection } from "./warning_sections.tsx";
import { formatBarThreshold } from "./warning_texts.ts";

let platform: TestPlatform;
let settings: SettingsProvider;
let toasts: string[];

beforeEach(async () => {
  // The platform is created before the provider, and loading is awaited, so that the tests change
  // settings that have finished loading.
  platform = await createTestPlatform();
  settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  await settings.whenLoaded;
  // Makes 5 the player's own faction, which the first test then tries to add.
  registerMock("UserController", { factionId: 5 });
  // Keeps just the text of each toast, so that tests can compare plain strings in the order of
  // appearance.
  toasts = recordToasts(({ text }) => text);
});
afterEach(async () => {
  // Unmounts the rendered components while the platform still exists.
  cleanup();
  // Brings back the real API methods, which some tests replace on the shared `ApiCallsV1`.
  vi.restoreAllMocks();
  await platform.end();
});

test("adds a friendly faction once, by its ID or a member's ID, but never the player's own", async () => {
  // An ID that isn't listed gives an empty name, which stands for a faction that can't be found.
  // The HTML entity shows that the name is stored as received but decoded in the toast.
  const namesById: Record<string, string> = { 12: "beta", 7: "Fox &amp; Co" };
  vi.spyOn(ApiCallsV1, "getFaction").mockImplementation(async (id) => ({ name: namesById[id] ?? "" }) as never);
  // Player 70 is in faction 7, and any other player gets faction ID 0, meaning none. The
  // comparison is with text, so the ID has to arrive as a string even though the test passes a
  // number.
  vi.spyOn(ApiCallsV1, "getTarget").mockImplementation(
    async (id) => ({ name: "Otter", faction: { factionId: id === "70" ? 7 : 0 } }) as never,
  );
  const resultTexts: string[] = [];
  // In order: a new faction, a new one through its member 70, then 12 and 7 again as duplicates,
  // the player's own 5, player 71 without a faction, and the unknown ID 99.
  for (const [id, isPlayer] of [
    [12, false],
    [70, true],
    [12, false],
    [7, false],
    [5, false],
    [71, true],
    [99, false],
  ] as const) {
    // Waits for each call before the next, because the duplicates depend on what earlier calls
    // have stored. The first 26 characters are enough to tell the messages apart.
    resultTexts.push((await addFriendlyFactionAndGetToast(id, isPlayer)).text.slice(0, 26));
  }
  expect(settings.friendlyFactions).toEqual([
    { name: "Fox &amp; Co", id: 7 },
    { name: "beta", id: 12 },
  ]);
  expect(resultTexts).toEqual([
    "Added beta!",
    "Added Fox & Co!",
    "This faction is already in",
    "This faction is already in",
    "There is no need to add yo",
    "Otter does not belong to a",
    "Could not retrieve any fac",
  ]);
});

test("adds a friendly faction after the dialog has closed", async () => {
  // A promise that the test resolves by hand keeps the request open for as long as needed.
  const factionResponse = Promise.withResolvers<FactionModel>();
  vi.spyOn(ApiCallsV1, "getFaction").mockReturnValue(factionResponse.promise);
  render(<FriendlyFactionsPage />);
  const pressButton = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
  pressButton("Add");
  // The page and the dialog both have an "Add" button, so the search for the second one is limited
  // to the dialog.
  const addDialog = within(screen.getByRole("dialog"));
  fireEvent.change(addDialog.getByLabelText("Insert faction ID"), { target: { value: "12" } });
  fireEvent.click(addDialog.getByRole("button", { name: "Add" }));
  // The answer may come only after the dialog is gone; resolving earlier would miss the case that
  // this test is about.
  await vi.waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  factionResponse.resolve({ name: "beta" } as FactionModel);
  await vi.waitFor(() => expect(toasts).toEqual(["Added beta!"]));
  expect(settings.friendlyFactions).toMatchObject([{ name: "beta" }]);
});

test("updates the right exception when others are deleted during the edit", () => {
  for (const name of ["a", "b", "c"]) settings.addLockedTabNavigationException(name, name);
  // Removes pairs from the front until the pair of "a" leads, so the test doesn't depend on pairs
  // that the provider may hold already.
  while (settings.lockedTabsNavigationExceptions[0]![0] !== "a") settings.removeLockedTabNavigationException(0);
  render(<LockedTabsNavigationExceptionsPage />);
  const pressButton = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
  const typeIntoField = (label: string, value: string) =>
    fireEvent.change(screen.getByLabelText(label), { target: { value } });
  pressButton("Edit b and b");
  // Moves b from index 1 to index 0 during its edit. With the index from the start of the edit,
  // the update would remove c.
  pressButton("Delete a and a");
  // Two spaces must count as an empty field, and the failed attempt must leave the edit open for
  // the next one.
  typeIntoField("URL 2", "  ");
  pressButton("Update Exception");
  expect(screen.getByRole("alert").textContent).toBe("Both URLs must be provided.");
  typeIntoField("URL 2", " x ");
  pressButton("Update Exception");
  expect(the("SettingsProvider").lockedTabsNavigationExceptions).toEqual([
    ["c", "c"],
    ["b", "x"],
  ]);
  // Simulates an accidental second tap.
  pressButton("Add Exception");
  // Saving has emptied the fields, so a submit that wasn't ignored would show the error about
  // missing URLs.
  expect(screen.queryByRole("alert")).toBeNull();
});

test(`adds a typed word when the dialog is closed without "Add"`, () => {
  render(<ChatHighlightAddWordsDialog />);
  const typeWord = (value: string) => fireEvent.change(screen.getByLabelText("Word"), { target: { value } });
  const finishDialog = () => fireEvent.click(screen.getByRole("button", { name: "Got it" }));
  // The word is expected in lower case, and the blank text of the second round must not add an
  // entry.
  typeWord("Cat");
  finishDialog();
  typeWord(" ");
  finishDialog();
  expect(settings.highlightWordList).toEqual(["cat"]);
});

test.each([
  ["friendly faction", FriendlyFactionsPage],
  ["locked tabs' exception", LockedTabsNavigationExceptionsPage],
])("protects against a second tap after removing a %s", (_, Page) => {
  // Fills both lists whichever page is tested, so that one test body fits both.
  settings.setFriendlyFactions([
    { name: "a", id: 1 },
    { name: "b", id: 2 },
  ]);
  for (const name of ["a", "b"]) settings.addLockedTabNavigationException(name, name);
  render(<Page />);
  // Searches again on each call, since the first button can be another element after a removal.
  // The pattern covers "Remove a" as well as "Delete a and a".
  const getFirstRemoveButton = () => screen.getAllByRole("button", { name: /^(Remove|Delete) [ab]( and .)?$/ })[0]!;
  const tappedButton = getFirstRemoveButton();
  const name = tappedButton.getAttribute("aria-label");
  fireEvent.click(tappedButton);
  // Compares the elements themselves: if the tapped button were reused for the next entry, a
  // second tap would remove that one too.
  expect(getFirstRemoveButton()).not.toBe(tappedButton);
  expect(getFirstRemoveButton().getAttribute("aria-label")).not.toBe(name);
});

test.each([
  ["", "This field cannot be empty", 50_000],
  ["-5", "Invalid number", 50_000],
  ["1e5", "Invalid number", 50_000],
  ["1000000001", "Max 1 billion!", 50_000],
  ["1000000000", "", 1_000_000_000],
  ["500.000", "Invalid number", 50_000],
  ["$500,000", "", 500_000],
])("keeps the minimum cash until '%s' is valid", (text, expectedError, expectedCash) => {
  // Starts from a value that none of the typed texts stands for, so 50,000 at the end means that
  // the old amount was kept. In "1e5" the first character alone is a valid number, yet it must not
  // remain as the new minimum.
  settings.travelWalletMoneyWarningThreshold = 50_000;
  render(createTravelWarningsSection().rows.find(({ label }) => label === "Minimum cash")!.view);
  const field = screen.getByRole("textbox", { name: "Minimum cash" });
  fireEvent.focus(field);
  // Types one character after the other: some of the texts on the way are valid numbers.
  for (let length = 0; length <= text.length; length++)
    fireEvent.change(field, { target: { value: text.slice(0, length) } });
  expect(screen.queryByText(/cannot be empty|Invalid|Max/)?.textContent ?? "").toBe(expectedError);
  expect(settings.travelWalletMoneyWarningThreshold).toBe(expectedCash);
});

test("keeps each end of the energy range where it is while the other one is dragged past it", () => {
  settings.travelEnergyRangeWarningThreshold = { start: 30, end: 80 };
  render(createTravelWarningsSection().rows.find(({ label }) => label === "Range")!.view);
  const [startKnob, endKnob] = screen.getAllByRole("slider");
  // Dragging the start to 110 goes past the end at 80. It has to stop at 70, which leaves a gap of
  // 10, and the end must not be pushed along.
  fireEvent.change(startKnob!, { target: { value: "110" } });
  expect(settings.travelEnergyRangeWarningThreshold).toEqual({ start: 70, end: 80 });
  // The other direction: the end can't go below 80, because the start is at 70 and the same gap
  // applies.
  fireEvent.change(endKnob!, { target: { value: "0" } });
  expect(settings.travelEnergyRangeWarningThreshold).toEqual({ start: 70, end: 80 });
});

test("shows a threshold in points once the bar's maximum is known", () => {
  // 30% of 150 is 45. 110% is above the maximum, so the text names the limit of 60 instead of a
  // calculated 66. Without a known maximum only the percentage is shown.
  expect([
    formatBarThreshold(30, "E", 150),
    formatBarThreshold(110, "N", 60),
    formatBarThreshold(50, "L", null),
  ]).toEqual(["30%\n45 E", "> max\n> 60 N", "50%"]);
});
