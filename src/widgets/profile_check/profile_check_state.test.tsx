/*
 * Runs the profile check against a test platform with mocked API calls, so that each test decides
 * when and in which order the game answers. The setup registers the shared instances that the
 * module looks up. Most tests then open a page with `openTab`, settle an entry of
 * `pendingResponses` and check what the card shows. Two tests do without the card and call the
 * profile cache or `getRelationsAndBounty` directly.
 */
import { act, cleanup, render, screen } from "@testing-library/react";
import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import { FriendModel } from "../../models/friends/friend_model.ts";
import type { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../providers/api/api_calls_v2.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { PlayerNotesController } from "../../providers/notes/player_notes_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { ProfileCache } from "../../providers/strength/profile_cache.ts";
import { UserController } from "../../providers/user_controller.ts";
import { registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { createTestPage, runScriptInTestDocument } from "../webviews/page/testing.ts";
import { profileCheckModule } from "./profile_check_module.tsx";
import { getRelationsAndBounty } from "./relations.ts";

let platform: TestPlatform;
let settings: SettingsProvider;
let user: UserController;
/** Pending responses of the game, by player id. */
let pendingResponses: Map<number, PromiseWithResolvers<OtherProfileKuvo | ApiError>>;
const playerNames: Record<number, string> = { 7: "Otter", 8: "Heron" };

/**
 * `more` comes last, so it can replace any default, even the id. The cast to `never` lets the
 * incomplete object pass wherever a full profile is expected.
 */
const createProfile = (playerId: number, more: Partial<OtherProfileKuvo> = {}) =>
  ({
    playerId,
    name: playerNames[playerId],
    rank: "",
    factionId: 5,
    companyId: null,
    spouseId: null,
    ...more,
  }) as never;

beforeEach(async () => {
  platform = await createTestPlatform();
  settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  await settings.whenLoaded;
  user = registerAndInitInstance("UserController", new UserController());
  // Player 1 is the user. Without a valid API key the card is disabled and requests nothing.
  Object.assign(user, { apiKey: "k", basic: { userApiKeyValid: true }, playerId: 1 });
  registerAndInitInstance("PlayerNotesController", new PlayerNotesController());
  registerAndInitInstance("ProfileCache", new ProfileCache());
  pendingResponses = new Map();
  // The user's own stats fail unless a test replaces this mock; the profile has to show
  // regardless.
  vi.spyOn(ApiCallsV1, "getOwnPersonalStats").mockResolvedValue(new ApiError());
  // A repeated request replaces the entry of the same player, so `pendingResponses.get(7)` is the
  // latest one. Before the first request there is no entry, and resolving it throws.
  vi.spyOn(ApiCallsV2, "getOtherUserProfile_v2").mockImplementation(({ id }) => {
    const response = Promise.withResolvers<OtherProfileKuvo | ApiError>();
    pendingResponses.set(Number(id), response);
    return response.promise;
  });
});
afterEach(async () => {
  cleanup();
  // `cleanup` removes only what `render` added, not the link that a test puts into the body
  // itself.
  document.body.replaceChildren();
  vi.restoreAllMocks();
  await platform.end();
});

/** Opens a browser tab with the card above its web page. */
function openTab(path: string) {
  const getUrl = (path: string) => `${platform.config.gameSite}/${path}`;
  // The script runs in the test document, which has a different address, so the page's URL is put
  // into the source as a quoted string. `page` is declared below, which works as long as the
  // script first runs after `createTestPage` has returned.
  const runScript = (source: string) =>
    runScriptInTestDocument(source.replace("location.href", JSON.stringify(page.currentUrl)));
  const { page, reader } = createTestPage({ currentUrl: getUrl(path), runScript });
  const { View } = profileCheckModule(page).panel!;
  render(<View />);
  // `act` lets React finish rendering, so a test can check the card on the very next line.
  const openPath = (path: string) => act(() => runInAction(() => Object.assign(page, { currentUrl: getUrl(path) })));
  return { go: openPath, reader, page };
}
/**
 * An empty array means that no card is shown, be it during loading or on a page without a player.
 */
const getCardLabels = () => screen.queryAllByRole("region").map((card) => card.getAttribute("aria-label"));

test("shows each page's own player, whatever the order of the responses, and sends one request for each", async () => {
  const { go } = openTab("profiles.php?XID=7");
  go("loader.php?sid=attack&user2ID=8");
  pendingResponses.get(8)!.resolve(createProfile(8));
  await screen.findByRole("region", { name: "About Heron" });
  // The late answer for player 7 must not replace Heron: the state compares the requested id with
  // the current one and drops it. The cache still keeps it for the way back.
  pendingResponses.get(7)!.resolve(createProfile(7));
  await vi.waitFor(() => expect(getCardLabels()).toEqual(["About Heron"]));
  go("profiles.php?XID=7");
  // Even a cached profile arrives asynchronously, so the card is empty for a moment instead of
  // showing Heron on Otter's page.
  expect(getCardLabels()).toEqual([]);
  await screen.findByRole("region", { name: "About Otter" });
  go("gym.php");
  expect(getCardLabels()).toEqual([]);
  // One request each for players 7 and 8. The return to 7 is served by the cache, and the gym page
  // has no player.
  expect(ApiCallsV2.getOtherUserProfile_v2).toHaveBeenCalledTimes(2);
});

test("waits until the web page shows the player if the URL has no player id", async () => {
  const link = document.body.appendChild(document.createElement("a"));
  link.className = "profile-image-wrapper";
  link.href = "/profiles.php?XID=7";
  // The lower-case name also checks that the comparison with "Otter" ignores case.
  const { go, reader } = openTab("profiles.php?NID=otter");
  reader.onPageContentMayHaveChanged();
  // The callback throws until the id has been read and the request sent, and `waitFor` repeats it
  // until then.
  await vi.waitFor(() => pendingResponses.get(7)!.resolve(createProfile(7)));
  await screen.findByRole("region", { name: "About Otter" });
  // The web page's script changes the URL before it shows the new player.
  go("profiles.php?NID=Heron");
  // The link still leads to player 7, but "Otter" doesn't match the "Heron" in the URL, so the old
  // profile is hidden.
  expect(getCardLabels()).toEqual([]);
  link.href = "/profiles.php?XID=8";
  reader.onPageContentMayHaveChanged();
  await vi.waitFor(() => pendingResponses.get(8)!.resolve(createProfile(8)));
  await screen.findByRole("region", { name: "About Heron" });
  reader.dispose();
});

test.each([
  ["after a tap", () => screen.getByRole("button", { name: "Try again" }).click()],
  [
    "by itself after 30 seconds",
    () => {
      // One second more than the retry interval, so that the task is due when the ticker runs.
      clock.step(31_000);
      taskTicker.runDueTasks();
    },
  ],
])("shows an error and loads the data again %s, and once more for another user", async (_, retry) => {
  openTab("profiles.php?XID=7");
  // The error must not count as a denied access, because the card doesn't retry those by itself.
  pendingResponses.get(7)!.resolve(new ApiError({ errorId: 5 }));
  await screen.findByRole("alert");
  retry();
  await vi.waitFor(() => expect(ApiCallsV2.getOtherUserProfile_v2).toHaveBeenCalledTimes(2));
  pendingResponses.get(7)!.resolve(createProfile(7));
  await screen.findByRole("region", { name: "About Otter" });
  // The reaction watches both ids, so its key changes from "7,1" to "7,2" although the page stays
  // the same.
  act(() => runInAction(() => Object.assign(user, { playerId: 2 })));
  expect(getCardLabels()).toEqual([]);
  // The third request shows that the profile cached for the former user isn't reused.
  expect(ApiCallsV2.getOtherUserProfile_v2).toHaveBeenCalledTimes(3);
});

test("loads the data again when the user returns to the tab after a while", async () => {
  const { page } = openTab("profiles.php?XID=7");
  pendingResponses.get(7)!.resolve(createProfile(7, { hasBounty: true, bountyText: "$25,000" }));
  await screen.findByText("$25,000");
  const setVisible = (isVisible: boolean) => act(() => runInAction(() => Object.assign(page, { isVisible })));
  setVisible(false);
  // An hour, which is long enough for the cached profile to count as outdated.
  clock.step(3_600_000);
  setVisible(true);
  // This has to be the entry of a second request. Without one, it would resolve a settled promise
  // again, which does nothing, and the bounty would stay.
  pendingResponses.get(7)!.resolve(createProfile(7));
  await vi.waitFor(() => expect(screen.queryByText("$25,000")).toBeNull());
});

test("warns before an attack as soon as the game has sent the faction, and of a friend at once", async () => {
  // These stats never arrive, which proves that neither warning waits for them.
  vi.mocked(ApiCallsV1.getOwnPersonalStats).mockReturnValue(new Promise(() => {}));
  Object.assign(user, { factionId: 5 });
  registerMock("FriendsProvider", { friendList: { getPlayer: () => FriendModel.createEmptyRecord() } });
  openTab("loader.php?sid=attack&user2ID=7");
  // Checked before the response: the friend list is known to the app, whereas the faction needs
  // the profile.
  expect(screen.getByRole("alert").textContent).toBe("CAUTION: this is a friend of yours!");
  pendingResponses.get(7)!.resolve(createProfile(7));
  await screen.findByText("CAUTION: this is a fellow faction member!");
});

test("loads the user's own figures again if that failed before, but not the other player's profile", async () => {
  const loadProfile = async () => {
    const profileRequest = the("ProfileCache").getProfileWithSummary(7);
    // In the second round no new request is made, so this resolves a settled promise without
    // effect.
    pendingResponses.get(7)!.resolve(createProfile(7));
    await profileRequest;
    return vi.mocked(ApiCallsV1.getOwnPersonalStats).mock.calls.length;
  };
  // The elements are evaluated in order, so the second load starts after the first has ended. The
  // count rises from 1 to 2 because the failed stats are requested again.
  expect([await loadProfile(), await loadProfile()]).toEqual([1, 2]);
  expect(ApiCallsV2.getOtherUserProfile_v2).toHaveBeenCalledOnce();
});

// Each row has a name, the fields that differ from the default profile, and the expected warnings
// in their order.
test.each<[string, Partial<OtherProfileKuvo>, string[]]>([
  ["a stranger", {}, []],
  ["a friend", { playerId: 8 }, ["CAUTION: this is a friend of yours!"]],
  [
    "the user, who is also in the same company",
    { playerId: 1, factionId: 12, companyId: 3 },
    ["This is you, you're beautiful!"],
  ],
  [
    "a spouse in the user's own faction, which is also listed as friendly",
    { spouseId: 1, gender: "Enby", factionId: 12, factionPosition: "Co-leader" },
    ["CAUTION: this is your partner! Are you really that mad?", "CAUTION: this is a fellow faction member!"],
  ],
  [
    "an ally with a bounty who is also a colleague",
    { factionId: 9, factionName: "Fox &amp; Co", companyId: 3, hasBounty: true, bountyText: null },
    [
      "CAUTION: this is an allied faction member!",
      "CAUTION: this is a work colleague!",
      "This player has an active bounty!",
    ],
  ],
])("lists the player's relations to the user before an attack: %s", (_, profile, cautions) => {
  Object.assign(user, { factionId: 12, companyId: 3 });
  registerMock("FriendsProvider", {
    friendList: { getPlayer: (id) => (id === 8 ? FriendModel.createEmptyRecord() : undefined) },
  });
  // Faction 12 is the user's own and also on the friendly list, to check that a fellow member
  // isn't called an ally too.
  settings.setFriendlyFactions([9, 12].map((id) => ({ id, name: "" })));
  const relations = getRelationsAndBounty(profile.playerId ?? 7, createProfile(7, profile));
  // An entry without its own warning, such as the bounty, counts with its normal text.
  expect(relations.map(({ text, attackWarning = text }) => attackWarning)).toEqual(cautions);
});
