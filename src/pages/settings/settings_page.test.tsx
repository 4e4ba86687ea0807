/*
 * Tests the settings page and its neighbours against real controllers, with only the network, the
 * cloud and a few platform functions replaced. Before each test a new platform and new controllers
 * are registered, so the page finds them in the registry as it would in the app. Tests steer the
 * game's answers by reassigning createResponse and check requestedApiKeys to see which keys were
 * sent, in order. Time is moved by hand: clock.step changes the time, and taskTicker.runDueTasks
 * then starts what has become due. A test that steps the clock resets it before it ends.
 */
import { act, cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerFeatures } from "../../config/features.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { ApiCallerController } from "../../providers/api/api_caller_controller.ts";
import { ProfileUpload } from "../../providers/cloud/profile_upload.ts";
import { DrawerPageState } from "../../providers/drawer_page_state.ts";
import { NativeUserProvider } from "../../providers/native_login/native_user_provider.ts";
import { Navigation } from "../../providers/navigation.ts";
import { OwnStatusController } from "../../providers/own_status/own_status_controller.ts";
import { coreFeature } from "../../providers/register.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { ShortcutsProvider } from "../../providers/shortcuts_provider.ts";
import { SpiesController } from "../../providers/spies/spies_controller.ts";
import { ThemeProvider } from "../../providers/theme_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { PageHandleContext } from "../../widgets/common/page_handle.ts";
import { SectionInFrontProvider } from "../../widgets/common/use_is_page_visible.ts";
import { SearchablePage } from "../../widgets/settings/searchable_page.tsx";
import { StatsController } from "../../zendra-kuvo-native/stats/stats_controller.ts";
import AlternativeKeysPage from "./alternative_keys_page.tsx";
import { ApiKeySectionWidget } from "./api_key_section.tsx";
import DrawerSectionsPage from "./drawer_sections_page.tsx";
import SettingsPage from "./settings_page.tsx";
import { SettingsPageState } from "./settings_page_state.ts";

const apiKey = "GoodKey123456789";
/**
 * The player's id matches the one that signInPlayer stores. Tests make other answers by replacing
 * text, such as "Ace" with "Hero", so these words must each occur where the replacement is meant
 * to happen.
 */
const profileJson = '{"player_id":7,"name":"Otter","gender":"Male","level":4,"rank":"Ace","life":{"current":90}}';

let platform: TestPlatform;
let userController: UserController;
let requestedApiKeys: string[];
let createResponse: () => Promise<string>;
const authRecovery = { signInAfterKeyEntry: vi.fn() };
const cloudFunctions = {
  uploadUsersProfileDetail: vi.fn(),
  uploadLastActiveTimeAndTokensToFirebase: vi.fn(),
  setVibrationPattern: vi.fn(),
  deleteUserProfile: vi.fn(),
  ownId: vi.fn(),
  forget: vi.fn(),
};

beforeEach(async () => {
  // The mocks in authRecovery and cloudFunctions are shared by the whole module. Without the
  // reset, a rejection or a recorded call from one test would carry over into the next.
  vi.resetAllMocks();
  platform = await createTestPlatform();
  requestedApiKeys = [];
  createResponse = async () => profileJson;
  // Records the key before it asks for the answer, in the same synchronous run. Once a key appears
  // in requestedApiKeys, that request has already called createResponse, so a later reassignment
  // affects only the requests after it.
  const mockRequest = async ({ url }: { url: string }) => {
    // Cuts the address at its first "&" and parses the remainder, so "?a=b&key=abc" gives "abc". A
    // key in the very first parameter would be missed and recorded as an empty string.
    requestedApiKeys.push(new URLSearchParams(url.slice(url.indexOf("&"))).get("key") ?? "");
    return {
      status: 200,
      headers: {},
      setCookieHeaders: [],
      body: new TextEncoder().encode(await createResponse()),
    };
  };
  Object.defineProperty(platform, "http", { value: { request: mockRequest } });
  registerAndInitInstance("ApiCallerController", new ApiCallerController()).onClose();
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("ThemeProvider", new ThemeProvider());
  registerAndInitInstance("Navigation", new Navigation());
  registerAndInitInstance("ProfileUpload", new ProfileUpload());
  registerAndInitInstance("DrawerPageState", new DrawerPageState());
  registerAndInitInstance("ShortcutsProvider", new ShortcutsProvider());
  registerAndInitInstance("SpiesController", new SpiesController());
  registerAndInitInstance("StatsController", new StatsController());
  registerMock("AuthRecovery", authRecovery);
  registerMock("FirestoreHelper", cloudFunctions);
  registerAndInitInstance("NativeUserProvider", new NativeUserProvider());
  userController = registerAndInitInstance("UserController", new UserController());
});
afterEach(async () => {
  // Unmounts the components before the platform ends, so that none of them is still rendered while
  // it is taken down.
  cleanup();
  await prefs.getOwnDetails();
  await platform.end();
});

/**
 * Puts a player with a valid key directly into the controller, without a request to the game. Call
 * it before rendering, so that the page opens with a stored key. The argument is spread last and
 * therefore wins over the defaults.
 */
const signInPlayer = (otherFields: object = {}) =>
  userController.setUserDetails({
    ...OwnProfileBasic.createEmptyRecord(),
    playerId: 7,
    userApiKey: apiKey,
    userApiKeyValid: true,
    ...otherFields,
  });

/**
 * Waits for the key field and returns the element itself, so a test can go on checking the same
 * field after the page has changed.
 */
async function openPage(page = <SettingsPage />) {
  render(page);
  return (await screen.findByLabelText("API key")) as HTMLInputElement;
}
/** Renders only the API key section: the whole page is too slow for tests on a busy machine. */
const openKeySection = () => openPage(<ApiKeySectionWidget state={new SettingsPageState()} />);
const findButton = (name: string) => screen.getByRole("button", { name }) as HTMLButtonElement;

test("cleans a pasted key, loads its player and saves both, even if the cloud is unavailable", async () => {
  cloudFunctions.uploadUsersProfileDetail.mockRejectedValue(new Error("down"));
  platform.push.getUserPushToken = vi.fn(async () => "token");
  // Marks the cloud's data as up to date for the previous player.
  the("SettingsProvider").updateLastUsed(clock.now());
  const keyField = await openKeySection();
  fireEvent.change(keyField, { target: { value: "   " } });
  expect(findButton("Load").disabled).toBe(true);
  // A disabled button doesn't stop the form from being submitted by other means, so the submit
  // handler has to refuse a blank key too, before any request is sent.
  fireEvent.submit(keyField);
  await screen.findByText("The API Key is empty!");
  expect(requestedApiKeys).toEqual([]);

  // The spaces, the hyphen and the line break all have to go: what is left must equal apiKey
  // exactly, as the recorded request shows. Changing the field also removes the earlier error
  // message.
  fireEvent.change(keyField, { target: { value: " GoodKey1-2345 6789\n" } });
  expect(screen.queryByText("The API Key is empty!")).toBeNull();
  fireEvent.click(findButton("Load"));
  await screen.findByText("ZENDRA API USER LOADED");
  expect(requestedApiKeys).toEqual([apiKey]);
  expect(userController).toMatchObject({ apiKey, playerName: "Otter", isApiKeyValid: true });
  // Expects a new push registration, because removing the previous key has cancelled the old one.
  expect(platform.push.getUserPushToken).toHaveBeenCalled();
  await waitFor(async () => expect(await prefs.getStatsFirstLoginTimestamp()).toBeGreaterThan(0));
  // 0 makes the next start update the cloud, instead of the regular update after three days.
  expect(await prefs.getLastAppUse()).toBe(0);
});

test("loads a stored key automatically without updating the cloud", async () => {
  signInPlayer();
  const statusController = registerAndInitInstance("OwnStatusController", new OwnStatusController());
  render(<SettingsPage />);
  await screen.findByText("Otter [7]");
  expect(requestedApiKeys).toEqual([apiKey]);
  // An automatic load of a stored key shows the player but must not start a sign-in to the cloud;
  // that belongs to a key that the user has entered.
  expect(authRecovery.signInAfterKeyEntry).not.toHaveBeenCalled();

  // Fetches the profile again when the details are opened an hour later.
  createResponse = async () => profileJson.replace("Ace", "Hero");
  // Moves the time on by 3,600,000 milliseconds, one hour, so that the profile from the first load
  // is old enough to be requested again. The new answer differs only in its rank, which proves
  // that the details don't show the earlier one.
  clock.step(3_600_000);
  fireEvent.click(findButton("Details of Otter [7]"));
  await screen.findByText(/Rank: Hero/);
  const hospitalStatus = {
    description: "In a hospital in Spain",
    state: "Hospital",
    details: "",
    color: "red",
    until: 0,
  };
  // Dated one second ahead of the stepped clock. The status is handed to the controller while the
  // details are open, and the text that already shows the rank has to include it without being
  // reopened.
  const externalStatusModel = {
    ...BarsStatusCooldownsModel.createEmptyRecord(),
    serverTime: clock.getEpochSeconds() + 1,
    status: hospitalStatus,
  };
  statusController.statusSource = "profile";
  await act(() => statusController.getOrSetStatus({ externalStatusModel }));
  expect(screen.getByText(/Rank: Hero/).textContent).toContain("Status: In a hospital in Spain");
  clock.reset();
  fireEvent.click(findButton("Copy"));
  await waitFor(() => expect(platform.deviceCalls.copiedTexts).toEqual([apiKey]));
  cloudFunctions.uploadLastActiveTimeAndTokensToFirebase.mockResolvedValue(true);
  // In contrast to the automatic load above, a reload by hand does update the cloud, and the time
  // of the last use is stored once the mocked upload has succeeded.
  fireEvent.click(findButton("Reload"));
  await waitFor(async () => expect(await prefs.getLastAppUse()).toBeGreaterThan(0));
});

test("keeps the stored key after an error that says nothing about the key, and recovers", async () => {
  signInPlayer();
  createResponse = async () => "<p>Bad gateway";
  const keyField = await openPage();
  // Hides a stored key.
  expect([keyField.type, keyField.value]).toEqual(["password", apiKey]);
  // Doesn't mark a stored key as unsaved input, which would prevent an automatic reload.
  expect(keyField.dataset.unsaved).toBe("false");
  // Lets a pasted key replace the hidden one.
  act(() => keyField.focus());
  expect([keyField.selectionStart, keyField.selectionEnd]).toEqual([0, apiKey.length]);
  expect(screen.getByText("ERROR LOADING USER")).toBeTruthy();
  expect(screen.queryByText("NO USER LOADED")).toBeNull();
  expect(userController.isApiKeyValid).toBe(true);
  createResponse = async () => profileJson;
  // No button is clicked for the recovery: after 20 seconds the page's own retry is due, and
  // running the due tasks sends the request that now gets a usable profile.
  clock.step(20_000);
  taskTicker.runDueTasks();
  await screen.findByText("Otter [7]");
  clock.reset();
});

test("asks for a new key in an empty field if the game rejects the stored one", async () => {
  platform.config.usesLocalGame = false;
  signInPlayer();
  render(
    <SectionInFrontProvider section="settings">
      <SettingsPage />
    </SectionInFrontProvider>,
  );
  await screen.findByText("Otter [7]");
  // Covers the settings with another page while an hour passes. Closing that page brings the
  // settings to the front again, and this return, not a click, makes the page check the key and
  // learn that it is rejected.
  act(() => void the("Navigation").openPage("AlternativeKeysPage", {}));
  createResponse = async () => '{"error":{"code":2,"error":"Incorrect key"}}';
  clock.step(3_600_000);
  act(() => the("Navigation").closePage());
  await screen.findByText(/no longer accepts your API key/);
  const keyField = screen.getByLabelText("API key") as HTMLInputElement;
  expect([keyField.type, keyField.value]).toEqual(["text", ""]);
  // Keeps what the user has typed when they look the rest up elsewhere.
  fireEvent.change(keyField, { target: { value: "New" } });
  act(() => keyField.focus());
  // The cursor stands behind the three typed letters and the text isn't selected, so typing
  // continues it. For a hidden stored key, focus selects everything instead.
  expect(keyField.selectionStart).toBe(3);
  clock.step(20_000);
  taskTicker.runDueTasks();
  expect(requestedApiKeys).toHaveLength(3);
  clock.reset();
});

test("keeps the working key when the player mistypes another one while the game is unavailable", async () => {
  signInPlayer();
  createResponse = async () => "<p>Bad gateway";
  const keyField = await openKeySection();
  createResponse = async () => '{"error":{"code":2,"error":"Incorrect key"}}';
  fireEvent.change(keyField, { target: { value: "GoodKye123456789" } });
  fireEvent.click(findButton("Load"));
  await screen.findByText("Error: incorrect Key");
  // The rejection concerns the mistyped key, not the stored one. The controller must still hold
  // the old key as valid, because "Use it again" depends on it: the list of requests ends with the
  // stored key once more.
  expect(userController).toMatchObject({ apiKey, isApiKeyValid: true });
  createResponse = async () => profileJson;
  fireEvent.click(findButton("Use it again"));
  await screen.findByText("Otter [7]");
  expect(requestedApiKeys).toEqual([apiKey, "GoodKye123456789", apiKey]);
});

test("names the setting of the API's address until the game has answered there", async () => {
  Object.assign(platform.config, { gameApi: "https://wrong.test", usesLocalGame: false });
  createResponse = async () => "<title>News</title>";
  // Enters a key and returns the resulting error together with the field's unsaved mark. Both are
  // read before cleanup removes the page. Each call renders anew with its own SettingsPageState,
  // so whether the game has ever answered must be remembered outside the page.
  const loadKey = async () => {
    fireEvent.change(await openKeySection(), { target: { value: apiKey } });
    fireEvent.click(findButton("Load"));
    const { textContent } = await screen.findByRole("alert");
    const { unsaved } = screen.getByLabelText("API key").dataset;
    cleanup();
    return { textContent, unsaved };
  };
  // The page has to reload once the user has restarted the app, so the typed key must not prevent that.
  expect(await loadKey()).toEqual({
    textContent: expect.stringContaining('never answered at https://wrong.test. If you are online, compare "api"'),
    unsaved: "false",
  });
  // An error in the game's own format still proves that the address is right. From then on the
  // message no longer mentions the address, even when the next answer is a web page again, and the
  // typed key is marked as unsaved.
  createResponse = async () => '{"error":{"code":2,"error":"Incorrect key"}}';
  expect((await loadKey()).textContent).not.toContain("wrong.test");
  createResponse = async () => "<title>Maintenance</title>";
  expect(await loadKey()).toEqual({
    textContent: expect.stringMatching(/Error: the game gave no usable answer$/),
    unsaved: "true",
  });
});

test("loads another key while a request for the stored key is pending", async () => {
  signInPlayer();
  createResponse = async () => "";
  const keyField = await openPage();
  await screen.findByText("ERROR LOADING USER");
  // Holds the second request for the stored key open until the test resolves it, so that the other
  // key can be loaded in between. Its answer then arrives last, and it must not replace the newer
  // key and player.
  const lateResponse = Promise.withResolvers<string>();
  createResponse = () => lateResponse.promise;
  clock.step(21_000);
  act(() => taskTicker.runDueTasks());
  await waitFor(() => expect(requestedApiKeys).toEqual([apiKey, apiKey]));
  createResponse = async () => profileJson.replace("Otter", "Heron");
  fireEvent.change(keyField, { target: { value: "Another" } });
  fireEvent.click(findButton("Load"));
  await screen.findByText("Heron [7]");
  lateResponse.resolve(profileJson);
  await lateResponse.promise;
  expect([userController.apiKey, userController.playerName]).toEqual(["Another", "Heron"]);
});

test("signs out of all services at once; a slow step delays only the next sign-in", async () => {
  registerFeatures([coreFeature]);
  signInPlayer();
  render(<SettingsPage />);
  await screen.findByText("Otter [7]");
  // Keeps the deletion of the push tokens pending. The profile deletion and the cloud sign-out are
  // expected while it still hangs, which shows that neither waits for it.
  const pushRegistration = Promise.withResolvers<void>();
  platform.push.deleteTokensOfAllBrowsers = vi.fn(() => pushRegistration.promise);
  const signOut = vi.fn(async () => undefined);
  platform.cloud.signOut = signOut;
  fireEvent.click(findButton("Details of Otter [7]"));
  fireEvent.click(findButton("Remove the key"));
  await waitFor(() => expect(cloudFunctions.deleteUserProfile).toHaveBeenCalledOnce());
  expect(signOut).toHaveBeenCalledOnce();
  const onSignedOut = vi.fn();
  void userController.whenPreviousPlayerSignedOut.then(onSignedOut);
  // Lets pending work go on for a while before the check; without a pause, the callback couldn't
  // have run yet and the expectation would prove nothing.
  await prefs.getOwnDetails();
  expect(onSignedOut).not.toHaveBeenCalled();
  // Even a failed step has to end the wait: whenPreviousPlayerSignedOut must fulfil after this
  // rejection, or the next sign-in would be held up for good.
  pushRegistration.reject(new Error("no push"));
  await waitFor(() => expect(onSignedOut).toHaveBeenCalledOnce());
  expect(userController.isApiKeyValid).toBe(false);
  const keyField = screen.getByLabelText("API key") as HTMLInputElement;
  // Shows a new key while it is typed or pasted.
  expect([keyField.type, keyField.value]).toEqual(["text", ""]);
});

test("doesn't send the profile to the cloud if the key is removed during the sign-in", async () => {
  const signIn = Promise.withResolvers<void>();
  authRecovery.signInAfterKeyEntry.mockReturnValue(signIn.promise);
  fireEvent.change(await openKeySection(), { target: { value: apiKey } });
  fireEvent.click(findButton("Load"));
  await waitFor(() => expect(authRecovery.signInAfterKeyEntry).toHaveBeenCalledOnce());
  // Records the first login without waiting for the cloud.
  await waitFor(async () => expect(await prefs.getStatsFirstLoginTimestamp()).toBeGreaterThan(0));
  fireEvent.click(findButton("Details of Otter [7]"));
  fireEvent.click(findButton("Remove the key"));
  // The order matters: the key is removed while the sign-in is still pending, and only then may
  // the sign-in finish. What follows it has to notice that the player is gone and skip the upload.
  signIn.resolve();
  await waitFor(async () => expect(await prefs.getOwnDetails()).toBe(""));
  expect(cloudFunctions.uploadUsersProfileDetail).not.toHaveBeenCalled();
});

test("finds rows by label or help text, and whole sections by title", async () => {
  await openPage();
  // Queries by role skip elements that are hidden from assistive technology, so a section that a
  // search merely hides isn't counted, though it may still be in the document.
  const getSectionTitles = () => screen.queryAllByRole("heading", { level: 2 }).map((title) => title.textContent);
  // Waits for the last section, because the page renders its sections in several steps.
  await screen.findByRole("heading", { name: "TROUBLESHOOTING" });
  const allSectionTitles = getSectionTitles();
  fireEvent.click(findButton("Search"));
  expect(screen.queryByLabelText("API key")).toBeNull();
  const searchSettings = (text: string) =>
    fireEvent.change(screen.getByLabelText("Search settings"), { target: { value: text } });

  searchSettings("aPi CALL");
  expect(getSectionTitles()).toEqual(["API CALL RATE"]);
  expect(screen.getAllByRole("switch")).toHaveLength(3);
  searchSettings("dns servers");
  expect(getSectionTitles()).toEqual(["TROUBLESHOOTING"]);
  // Shows the whole help text, because a shortened one might not contain the match.
  expect(await screen.findByText(/DNS servers/)).toBeTruthy();
  // Words for settings that are kept on another page must lead to the one row that opens it, so
  // each search has to leave the browser section and its button.
  for (const browserSetting of ["userscript", "text size", "tabs", "zoom", "full screen", "cache"]) {
    searchSettings(browserSetting);
    expect(getSectionTitles()).toEqual(["BROWSER"]);
    expect(findButton("Advanced browser settings")).toBeTruthy();
  }
  // The note above the rows has no label and is not searched.
  searchSettings("theme");
  expect(getSectionTitles()).toContain("THEME");
  expect(screen.getByText(/main theme selector/).closest("[aria-hidden=true]")).not.toBeNull();
  searchSettings("material theme ");
  expect(getSectionTitles()).toEqual([]);
  // fireEvent.click doesn't move the focus as a real click does. Focusing the button first shows
  // that the page itself returns the focus to the search field after clearing.
  findButton("Clear").focus();
  fireEvent.click(findButton("Clear"));
  expect(document.activeElement).toBe(screen.getByLabelText("Search settings"));
  expect(getSectionTitles()).toEqual(allSectionTitles);
  fireEvent.click(findButton("End the search"));
  expect(await screen.findByLabelText("API key")).toBeTruthy();

  // Gives the button the focus before the search opens, so that there is a place to return to when
  // Escape ends the search.
  findButton("Search").focus();
  fireEvent.click(findButton("Search"));
  fireEvent.keyDown(screen.getByLabelText("Search settings"), { key: "Escape" });
  expect(await screen.findByLabelText("API key")).toBeTruthy();
  expect(document.activeElement).toBe(findButton("Search"));
});

test("hides the API key section during a search, but not the login to the game", async () => {
  signInPlayer();
  render(<SettingsPage />);
  await screen.findByText("Otter [7]");
  fireEvent.click(findButton("Search"));
  // Queries by text also find hidden elements, so the section must be gone from the document, not
  // just out of sight. The authentication article has to remain reachable by its role.
  expect(screen.queryByText("Otter [7]")).toBeNull();
  expect(screen.getByRole("article", { name: "Zendra authentication" })).toBeTruthy();
});

test("closes the search before the page when the player goes back", async () => {
  const closePage = vi.fn();
  // The only page in the mock has the same id as the handle provided below, so the two describe
  // the same page.
  registerMock("Navigation", { pages: [{ id: 1 }] });
  render(
    <PageHandleContext.Provider value={{ id: 1, close: closePage }}>
      <SearchablePage title="Settings" sectionFactories={[]} />
    </PageHandleContext.Provider>,
  );
  fireEvent.click(findButton("Search"));
  // Emits one request to go back and waits for its effects. The first must be used up by the open
  // search, and only the second may reach the page's close function.
  const goBack = () => act(async () => the("SettingsProvider").goBackRequests.emitInMicrotask(true));
  await goBack();
  expect(findButton("Search")).toBeTruthy();
  expect(closePage).not.toHaveBeenCalled();
  await goBack();
  expect(closePage).toHaveBeenCalledOnce();
});

test("restores a service's own key when it is switched on again, or uses the game's key", async () => {
  await prefs.setAlternativeOvikKey("OldOvikKey");
  signInPlayer();
  await userController.loadPreferences();
  render(<AlternativeKeysPage />);
  // Limits queries to the section around a title, because getByRole throws when it finds several
  // switches on the page.
  const getSection = (title: string) => within(screen.getByText(title).closest("section")!);
  fireEvent.click(getSection("OVIK").getByRole("switch"));
  fireEvent.click(getSection("FFSCOUTER").getByRole("switch"));
  const getKeyField = (name: string) => screen.getByLabelText(`${name} key`) as HTMLInputElement;
  // OVIK has a stored key of its own and gets it back. FFSCOUTER has none, so its field stays
  // empty although the controller uses the game's key for it.
  expect([getKeyField("OVIK").value, getKeyField("FFSCOUTER").value]).toEqual(["OldOvikKey", ""]);
  expect([userController.alternativeOvikKey, userController.alternativeFFScouterKey]).toEqual(["OldOvikKey", apiKey]);

  fireEvent.change(getKeyField("OVIK"), { target: { value: " new " } });
  expect(userController.alternativeOvikKey).toBe("new");
  fireEvent.change(getKeyField("OVIK"), { target: { value: "" } });
  expect(the("UserController").alternativeOvikKey).toBe(apiKey);
  // The fallback to the game's key exists only in the controller. The preference stays empty, so
  // the game's key is never stored as if it were the service's own.
  await waitFor(async () => expect(await prefs.getAlternativeOvikKey()).toBe(""));
  expect(await prefs.getAlternativeFFScouterKey()).toBe("");
});

test("keeps the drawer's divider visible after a restart once the player has shown it", async () => {
  // Waits for the first load, which could otherwise finish after the click and overwrite the
  // change with the stored value.
  await the("SettingsProvider").whenLoaded;
  render(<DrawerSectionsPage />);
  fireEvent.click(findButton("Show Divider"));
  await prefs.getDrawerSectionHidden();
  // Loading the preferences again stands in for a restart: the button stays away only if the
  // choice was actually stored.
  await the("SettingsProvider").loadPreferences();
  expect(screen.queryByRole("button", { name: "Show Divider" })).toBeNull();
});
