/*
 * Tests the awards page and its pin buttons with real components and a new test app for each test.
 * Spies on the app's awards website count requests or control their responses. Players and
 * sections are changed through the shared registry objects inside act, so that React has applied
 * the updates before the next query.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { honorOrMedalFromJson } from "../../models/awards/award.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { recordToasts } from "../../utils/testing.ts";
import { SectionInFrontProvider } from "../../widgets/common/use_is_page_visible.ts";
import { AwardProgressAndDate } from "./award_progress.tsx";
import AwardsPage from "./awards_page.tsx";
import { PinButton } from "./pin_button.tsx";

let app: TestApp;
beforeEach(async () => {
  app = await createTestApp({ withLocalGame: true });
});
// Unmounts the components first, so that none of them is still rendered when the app ends.
afterEach(async () => {
  cleanup();
  await app.end();
});

/**
 * Loads the profile that belongs to the key and makes it the current user. Throws on an API error,
 * so a failed sign-in stops the test here and not at a later query.
 */
async function signIn(userApiKey: string) {
  const profile = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: userApiKey });
  if (profile instanceof ApiError) throw new Error(profile.zendraErrorDetails);
  act(() => the("UserController").setUserDetails({ ...profile, userApiKey, userApiKeyValid: true }));
}

/**
 * The name is inserted into the JSON without escaping, so it must not contain quotes or
 * backslashes.
 */
const createAward = (id: string, name: string) =>
  honorOrMedalFromJson(id, "Crimes", readJsonObject(`{"awardType":"Honor","achieve":0.5,"name":"${name}"}`))!;

/**
 * Leaves the page rendered with consent given and awards loaded: the button starts the request,
 * and the list's title appears only after it succeeds.
 */
async function openAwards() {
  await signIn(app.game.firstPlayerApiKey);
  act(() => the("DrawerPageState").openSection("awards"));
  render(
    <SectionInFrontProvider section="awards">
      <AwardsPage />
    </SectionInFrontProvider>,
  );
  fireEvent.click(await screen.findByRole("button", { name: "Show my awards" }));
  await screen.findByText("AWARDS LIST");
}

test("hides a player's awards from the next player, who is asked for their own consent", async () => {
  // Without a mock implementation, the spy only records the calls and still runs the real method.
  const fetchAwards = vi.spyOn(app.awardsWebsite, "fetchAwardsJson");
  await openAwards();
  // The page stays rendered during the change of player, so only the new key in AwardsPage gives
  // the second player a separate state.
  act(() => the("DrawerPageState").openSection("settings"));
  await signIn("KuvoLocalPlayer2");
  act(() => the("DrawerPageState").openSection("awards"));
  await screen.findByRole("button", { name: "Show my awards" });
  expect(screen.queryByText("AWARDS LIST")).toBeNull();
  // A second entry would mean that the next player's key was sent before they agreed.
  expect(fetchAwards.mock.calls).toEqual([[app.game.firstPlayerApiKey]]);
});

test("replaces old awards with an explanation when the site no longer knows the player", async () => {
  const fetchAwards = vi.spyOn(app.awardsWebsite, "fetchAwardsJson");
  await openAwards();
  // Only the next request fails. Reopening the section uses up this rejection, which hides the
  // loaded awards, and "Try again" then reaches the real method.
  fetchAwards.mockRejectedValueOnce(new PlatformError("refused", "Who is that?"));
  act(() => the("DrawerPageState").openSection("settings"));
  act(() => the("DrawerPageState").openSection("awards"));
  fireEvent.click(await screen.findByRole("button", { name: "Try again" }));
  await screen.findByText("AWARDS LIST");
});

test("unpins an award once when both of its buttons are tapped repeatedly", async () => {
  const award = createAward("12", "Thief");
  the("AwardsProvider").replacePinnedListLocally([award]);
  const togglePin = vi.spyOn(app.awardsWebsite, "togglePin").mockResolvedValue('{"pinnedAwards":[]}');
  render(
    <>
      <PinButton award={award} />
      <PinButton award={award} />
    </>,
  );
  // Both clicks happen in the same synchronous loop, before the first request can finish.
  for (const button of screen.getAllByRole("button", { name: "Unpin Thief" })) fireEvent.click(button);
  await vi.waitFor(() => expect(the("AwardsProvider").pinnedList).toEqual([]));
  for (const button of screen.getAllByRole("button")) fireEvent.click(button);
  expect(await screen.findAllByRole("button", { name: "Pin Thief" })).toHaveLength(2);
  expect(togglePin).toHaveBeenCalledOnce();
});

test("doesn't show the result of a pin request to a different player", async () => {
  await signIn(app.game.firstPlayerApiKey);
  const shownToasts = recordToasts(({ text }) => text);
  // Keeps the request pending until the other player has signed in.
  const pinResponse = Promise.withResolvers<string>();
  vi.spyOn(app.awardsWebsite, "togglePin").mockReturnValue(pinResponse.promise);
  const award = createAward("12", "Thief");
  render(<PinButton award={award} />);
  fireEvent.click(screen.getByRole("button"));
  await signIn("KuvoLocalPlayer2");
  pinResponse.resolve('{"pinnedAwards":["12"]}');
  // Waits until the response has been handled. Otherwise, the empty list of toasts would prove
  // nothing.
  await vi.waitFor(() => expect(the("AwardsProvider").isChangingPin(award)).toBe(false));
  expect(shownToasts).toEqual([]);
});

test("explains that there is no room when too many awards are pinned in quick succession", async () => {
  const toastTexts = recordToasts(({ text }) => text);
  const pinnedIds: string[] = [];
  // Imitates a site with room for three pins: the fourth request succeeds, but its response lacks
  // "4". Each response is serialized at once, so later pins don't change it.
  vi.spyOn(app.awardsWebsite, "togglePin").mockImplementation(async (_, id) => {
    if (pinnedIds.length < 3) pinnedIds.push(id);
    return JSON.stringify({ pinnedAwards: pinnedIds });
  });
  const awards = ["1", "2", "3", "4"].map((id) => createAward(id, `Thief ${id}`));
  render(awards.map((award) => <PinButton key={award.id} award={award} />));
  for (const pin of screen.getAllByRole("button")) fireEvent.click(pin);
  await vi.waitFor(() => expect(toastTexts).toHaveLength(4));
  expect(toastTexts.at(-1)).toBe("Could not pin Thief 4! Only 3 pinned awards are allowed!");
});

// Percentages are rounded down, so 0.999 must not show as complete. 0.29 and 0.57 guard against
// floating-point errors: 0.29 * 100 is slightly less than 29, and simply cutting it off would show
// 28%.
test.each([
  [0.29, "29%"],
  [0.57, "57%"],
  [0.999, "99%"],
  [1, "100%"],
])("shows progress %d as %s", (achieve, percent) => {
  render(<AwardProgressAndDate award={{ ...createAward("12", "Thief"), achieve }} />);
  expect(screen.getByRole("meter").textContent).toBe(`${percent} - 0/0`);
});
