/*
 * Tests `FFScouterInfoPageState` without rendering the page: checking, registering and storing a
 * key, and the user's consent. A fake `http` object answers each request from `responses` and
 * records its endpoint, so that tests can compare what was asked with what was kept. Settings,
 * user controller and preferences are the real ones on a test platform. `beforeEach` sets up
 * everything anew, and a test then replaces single responses before it calls the page.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { FFScouterFlightsController } from "../../providers/ffscouter/ffscouter_flights_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { recordToasts } from "../../utils/testing.ts";
import { FFScouterInfoPageState } from "./ffscouter_info_page_state.ts";

/**
 * The two keys must differ, because a key equal to the main key is never stored as the dedicated
 * one.
 */
const mainKey = "MainKey123456789";
const dedicatedKey = "OwnKey1234567890";

let platform: TestPlatform;
let settings: SettingsProvider;
let userController: UserController;
let requestedEndpoints: string[];
let toasts: string[];
/** Fake responses of the FFScouter service, by the last part of the URL. */
let responses: Record<string, () => { status?: number; [member: string]: unknown }>;
/**
 * Shared by all tests, so `beforeEach` has to clear its calls.
 */
const closePage = vi.fn();

// The order matters: the fake `http` object is in place before the providers are created, so that
// their requests would reach it, too.
beforeEach(async () => {
  platform = await createTestPlatform();
  requestedEndpoints = [];
  responses = { "check-key": () => ({ is_registered: true }), register: () => ({ message: "Welcome!" }) };
  const handleRequest = async ({ url }: { url: string }) => {
    // Takes the last part of the path: "/api/v1/check-key" gives "check-key". An endpoint without
    // an entry in `responses` makes the request fail.
    const endpoint = /([\w-]+)(\?|$)/.exec(new URL(url).pathname)![1]!;
    requestedEndpoints.push(endpoint);
    // `status` becomes the HTTP status and the other members become the JSON body. If the response
    // function throws, the request rejects, as it does without a connection.
    const { status = 200, ...reply } = responses[endpoint]!();
    return {
      status,
      reason: "",
      headers: {},
      setCookieHeaders: [],
      body: new TextEncoder().encode(JSON.stringify(reply)),
    };
  };
  Object.defineProperty(platform, "http", { value: { request: handleRequest } });
  toasts = recordToasts(({ text }) => text);
  closePage.mockClear();
  settings = registerAndInitInstance("SettingsProvider", new SettingsProvider());
  userController = registerAndInitInstance("UserController", new UserController());
  // Gives the player a main key, which the page compares with the key in the field. The cast
  // allows incomplete user details.
  userController.setUserDetails({ ...userController.basic!, playerId: 7, userApiKey: mainKey } as never);
});
afterEach(async () => {
  await platform.end();
});

const openPage = (openKeySetup = false) => new FFScouterInfoPageState({ openKeySetup, close: closePage });
/**
 * Reads the preferences rather than the page, to prove what was really saved. A key that is saved
 * but switched off counts as null.
 */
const loadStoredKey = async () =>
  (await prefs.getAlternativeFFScouterKeyEnabled()) ? prefs.getAlternativeFFScouterKey() : null;

test("checks and registers a new key before the app saves and uses it", async () => {
  const page = openPage();
  expect(page.isKeySetupExpanded).toBe(true);
  responses["check-key"] = () => ({ is_registered: false });
  // The spaces imitate a careless paste. The stored key is expected without them.
  page.setKeyInTextField(` ${dedicatedKey} `);
  await page.checkAndSaveKey();
  // The check alone must not save an unregistered key; only the registration that follows does.
  expect([page.keySetupProgress.isRegistered, await loadStoredKey()]).toEqual([false, null]);
  await page.registerAndSaveKey();
  expect(page.keySetupProgress).toMatchObject({
    isRegistered: true,
    wasJustRegistered: true,
    isSavedAsAlternative: true,
  });
  expect([await loadStoredKey(), userController.alternativeFFScouterKey]).toEqual([dedicatedKey, dedicatedKey]);
  await page.enableAndCloseUnlessKeyUnregistered();
  expect([settings.ffScouterEnabledStatus, closePage.mock.calls.length]).toEqual([1, 1]);
  // The consent adds no request, because the page already knows that the key is registered.
  expect(requestedEndpoints).toEqual(["check-key", "register"]);

  // A new page starts from the stored key, so its key setup is collapsed unless the caller asks
  // for it.
  const reopenedPage = openPage();
  expect([reopenedPage.isKeySetupExpanded, reopenedPage.keyInTextField, reopenedPage.storedFFScouterKeyKind]).toEqual([
    false,
    dedicatedKey,
    "dedicated",
  ]);
  expect(openPage(true).isKeySetupExpanded).toBe(true);
});

test.each(["checkAndSaveKey", "registerAndSaveKey", "enableAndCloseUnlessKeyUnregistered"] as const)(
  "stores no key when the player edits it or leaves the page during %s",
  async (method) => {
    for (const interrupt of [
      (page: FFScouterInfoPageState) => page.setKeyInTextField("OwnKey12"),
      ({ dispose }: FFScouterInfoPageState) => dispose(),
    ]) {
      const page = openPage();
      page.setKeyInTextField(dedicatedKey);
      // Not awaited yet, so the interruption comes before the answer. The result must then be
      // dropped.
      const pendingCall = page[method]();
      interrupt(page);
      await pendingCall;
      expect(page.keySetupProgress).toMatchObject({
        isChecking: false,
        isRegistering: false,
        isEnabling: false,
        isRegistered: null,
      });
      // Both rounds share one platform, so a key stored in the first would also show up in the
      // second. The status -1 means that the user hasn't decided yet.
      expect([await loadStoredKey(), settings.ffScouterEnabledStatus, toasts.length]).toEqual([null, -1, 0]);
    }
  },
);

test("registers the key in use when the player comes because it isn't registered", async () => {
  const page = new FFScouterInfoPageState({ openKeySetup: true, isKeyUnregistered: true, close: closePage });
  expect([page.keyInTextField, page.keySetupProgress.isRegistered, page.isKeySetupExpanded]).toEqual([
    mainKey,
    false,
    true,
  ]);
  // Registers the main key directly, without a check before it. Null at the end shows that it
  // wasn't saved as a dedicated key.
  await page.registerAndSaveKey();
  expect([page.keySetupProgress.wasJustRegistered, requestedEndpoints, await loadStoredKey()]).toEqual([
    true,
    ["register"],
    null,
  ]);
});

test.each([false, true])(
  "fetches refused data again once the key is registered (player leaves the page meanwhile: %s)",
  async (leavesPage) => {
    settings.ffScouterEnabledStatus = 1;
    const { playerFlightsCache: players } = new FFScouterFlightsController();
    responses["player-flights"] = () => ({ status: 401, code: 6, error: "Unknown key" });
    // The refusal for player 5 must not be remembered after the registration, or the last fetch
    // would return null again. This holds even if the page is disposed meanwhile, although an
    // interrupted page stores no key.
    expect(await players.fetchResponse(5)).toBeNull();
    responses["player-flights"] = () => ({ player_id: 5 });
    const page = new FFScouterInfoPageState({ isKeyUnregistered: true, close: closePage });
    const registration = page.registerAndSaveKey();
    if (leavesPage) page.dispose();
    await registration;
    expect(await players.fetchResponse(5)).toMatchObject({ playerId: 5 });
  },
);

// Codes 7 and 6 have messages of their own, while another code such as 3 shows the service's text.
// `isRegistered` stays null, not false, since a refusal doesn't tell whether the key is
// registered.
test.each([
  [7, "Too many attempts. Please wait and try again."],
  [6, "Key is invalid. Please check and try again."],
  [3, "The service's own words"],
])("shows the reason when a registration is refused with error %i", async (code, registerError) => {
  responses.register = () => ({ status: 400, code, error: "The service's own words" });
  const page = openPage();
  page.setKeyInTextField(dedicatedKey);
  await page.registerAndSaveKey();
  expect([page.keySetupProgress.registerError, page.keySetupProgress.isRegistered, await loadStoredKey()]).toEqual([
    registerError,
    null,
    null,
  ]);
});

test("never stores the main key as the dedicated key", async () => {
  // Error 8 doesn't count as a failure here: the key is still registered afterwards.
  responses.register = () => ({ status: 400, code: 8, error: "known" });
  const page = openPage();
  page.setKeyInTextField(mainKey);
  await page.checkAndSaveKey();
  await page.registerAndSaveKey();
  expect([page.isSameAsMainKey, page.keySetupProgress.isRegistered, await loadStoredKey()]).toEqual([true, true, null]);
});

// Columns: name, key in the field, answer to the check, expected status, stored key and toast.
// Only an unregistered key holds back the consent. If the service is down, the consent counts, but
// the key isn't stored and a toast tells why.
test.each([
  ["no key", "", () => ({}), 1, null, ""],
  ["half a key", "Own", () => ({}), 1, null, ""],
  ["the main key", mainKey, () => ({}), 1, null, ""],
  ["a registered key", dedicatedKey, () => ({ is_registered: true }), 1, dedicatedKey, "FFScouter key saved."],
  [
    "an unregistered key",
    dedicatedKey,
    () => ({ is_registered: false }),
    -1,
    null,
    "Your FFScouter key isn't registered yet.",
  ],
  [
    "a service that is down",
    dedicatedKey,
    () => {
      throw new PlatformError("timeout", "");
    },
    1,
    null,
    "Request timed out",
  ],
])("handles the player's consent with %s in the field", async (_, key, answer, status, stored, toast) => {
  responses["check-key"] = answer;
  const page = openPage();
  page.setKeyInTextField(key);
  // Collapses the key setup first, so that the check below can tell whether the consent has opened
  // it again.
  page.isKeySetupExpanded && page.toggleKeySetup();
  await page.enableAndCloseUnlessKeyUnregistered();
  expect([settings.ffScouterEnabledStatus, closePage.mock.calls.length]).toEqual([status, status === 1 ? 1 : 0]);
  expect([await loadStoredKey(), page.isKeySetupExpanded]).toEqual([stored, status !== 1]);
  // Expects exactly one toast that contains the text, or none if the text is empty.
  expect(toasts).toEqual(toast ? [expect.stringContaining(toast)] : []);
});
