/*
 * Runs UserController against a test platform with stored preferences and a fake game server, and
 * checks who is signed in, what is stored and which feature hooks are called. The platform, the
 * controller and the server's answer are shared variables that are set up again before each test.
 * Most tests store or set a profile, let the controller act, and then compare its fields with the
 * preferences. A second controller on the same preferences plays the part of a restarted app.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../host/testing.ts";
import { registerFeatures } from "../config/features.ts";
import { registerAndInitInstance } from "../config/registry.ts";
import {
  OwnProfileBasic,
  ownProfileBasicFromJson,
  ownProfileBasicToJson,
} from "../models/profile/own_profile_basic.ts";
import type { ConnectionState } from "../platform/host_connection.ts";
import { prefs } from "../services/prefs.ts";
import { registerMock } from "../testing.ts";
import { readJsonObject } from "../utils/exact_json.ts";
import { ValueStream } from "../utils/value_stream.ts";
import { ApiCallerController } from "./api/api_caller_controller.ts";
import { ApiCallsV1 } from "./api/api_calls_v1.ts";
import { UserController } from "./user_controller.ts";

const apiKey = "SecretKey1234567";

let platform: TestPlatform;
let user: UserController;
/**
 * Called anew for each request, so a test can change the answer midway, count requests or act
 * while one is running.
 */
let respond: () => string | Promise<string>;
/**
 * The spies outlive a single test, so their calls must be cleared before the next one.
 */
const hooks = {
  onFactionChanged: vi.fn(),
  onCompanyChanged: vi.fn(),
  onDifferentPlayerSignedIn: vi.fn(),
  onPreviousPlayerSignedOut: vi.fn(),
};

beforeEach(async () => {
  platform = await createTestPlatform();
  // This isn't JSON, so a test that sets no answer of its own runs as if the game were down.
  respond = () => "<p>down";
  Object.defineProperty(platform, "http", {
    value: {
      // The status is 200 even for errors. Only the body tells the controller what went wrong.
      request: async () => ({
        status: 200,
        headers: {},
        setCookieHeaders: [],
        body: new TextEncoder().encode(await respond()),
      }),
    },
  });
  vi.clearAllMocks();
  registerFeatures([hooks]);
  registerAndInitInstance("ApiCallerController", new ApiCallerController()).onClose();
  user = registerAndInitInstance("UserController", new UserController());
});
afterEach(async () => {
  await prefs.getOwnDetails();
  await platform.end();
});

/**
 * Takes fields by their JSON names, such as player_id. Given fields override the defaults, which
 * describe player 7 with a valid key.
 */
const createProfile = (profileFields: object) =>
  OwnProfileBasic.fromJson(
    readJsonObject(
      JSON.stringify({ userApiKey: apiKey, userApiKeyValid: true, player_id: 7, name: "Otter", ...profileFields }),
    ),
  );

test("loads the stored player and refreshes the profile from the game", async () => {
  await prefs.setOwnDetails(ownProfileBasicToJson(createProfile({ level: 3 })));
  // The answer contains no key, so the key and its validity have to be carried over from the
  // stored profile.
  respond = () => '{"player_id":7,"name":"Grown Otter","level":4}';
  await user.loadPreferences();
  await user.whenProfileRefreshEnded;
  expect(user).toMatchObject({ apiKey, playerId: 7, playerName: "Grown Otter", isApiKeyValid: true });
  const stored = ownProfileBasicFromJson(await prefs.getOwnDetails());
  expect(stored).toMatchObject({ userApiKey: apiKey, userApiKeyValid: true, level: 4 });
});

// None of these answers proves that the key is wrong, so none may cost the user their sign-in.
test.each([
  ["no answer", "<p>down"],
  ["too many requests", '{"error":{"code":5,"error":"x"}}'],
  ["the message that the key is paused", '{"error":{"code":18,"error":"x"}}'],
  ["a profile that can't be read", '{"player_id":7,"status":"gone"}'],
  ["a profile of nobody", '{"level":1}'],
])("keeps the stored player after %s", async (_, reply) => {
  const details = ownProfileBasicToJson(createProfile({ level: 3 }));
  await prefs.setOwnDetails(details);
  respond = () => reply;
  await user.loadPreferences();
  await user.whenProfileRefreshEnded;
  expect(user).toMatchObject({ playerName: "Otter", isApiKeyValid: true });
  // Compares the whole stored text, so a partly applied answer would be noticed too.
  expect(await prefs.getOwnDetails()).toBe(details);
});

test("signs the user out and asks for a new key, also after a restart, when the game rejects theirs twice", async () => {
  const openApiKeyForm = vi.fn();
  registerMock("DrawerPageState", { openApiKeyForm });
  await prefs.setOwnDetails(ownProfileBasicToJson(createProfile({})));
  // The first `rejectionCount` requests are rejected and later ones succeed. Setting both
  // variables again starts a new round.
  let [requestCount, rejectionCount] = [0, 1];
  respond = () =>
    ++requestCount <= rejectionCount ? '{"error":{"code":2,"error":"Incorrect key"}}' : '{"player_id":7}';
  await user.loadPreferences();
  // The first request is rejected and the second succeeds, so a single rejection must leave the
  // key valid and the form closed.
  await vi.waitFor(() => expect(requestCount).toBe(2));
  await ApiCallsV1.getTravel();
  expect([user.isApiKeyValid, openApiKeyForm.mock.calls.length]).toEqual([true, 0]);

  // Nine is more than the requests made in this round, so the second attempt is rejected as well.
  [requestCount, rejectionCount] = [0, 9];
  await ApiCallsV1.getTravel();
  await vi.waitFor(() => expect(user.isApiKeyValid).toBe(false));
  expect(await ApiCallsV1.getTravel()).toMatchObject({ errorId: 999 });
  // The two requests are the rejected call and one more that confirms the rejection. The call
  // after the sign-out failed without reaching the server, and the form opened only once.
  expect([requestCount, openApiKeyForm.mock.calls.length]).toEqual([2, 1]);
  expect([user.isApiKeyRejected, await prefs.getOwnDetails()]).toEqual([true, ""]);

  // This controller knows of the rejection only through the preferences, as the stored profile is
  // already empty.
  const restartedController = new UserController();
  await restartedController.loadPreferences();
  expect(restartedController.isApiKeyRejected).toBe(true);
  restartedController.setUserDetails(createProfile({ userApiKey: "RenewedKey" }));
  expect([restartedController.isApiKeyRejected, await prefs.getApiKeyRejected()]).toEqual([false, false]);

  // A late answer to a request with the old key.
  await restartedController.signOutIfKeyRejected(apiKey);
  // The rejected key is no longer the current one, so the renewed key stays valid.
  expect(restartedController.isApiKeyValid).toBe(true);
});

test("ignores a late response for a player who was removed during the request", async () => {
  await prefs.setOwnDetails(ownProfileBasicToJson(createProfile({})));
  // Removes the user after the request was sent but before its answer arrives. The answer must not
  // bring the player back, in memory or in the preferences.
  respond = () => {
    user.removeUser();
    return '{"player_id":7,"name":"Otter"}';
  };
  await user.loadPreferences();
  await user.whenProfileRefreshEnded;
  expect(user).toMatchObject({ apiKey: "", playerId: 0, playerName: "", isApiKeyValid: false });
  expect(await prefs.getOwnDetails()).toBe("");
});

test("takes newer values only for the player who is signed in", () => {
  user.setUserDetails(createProfile({ total: 100 }));
  // An update without a player id is taken as one for the current player.
  user.updateProfile({ total: 200 });
  // The id 8 doesn't match player 7, so neither the total nor the empty key may be applied.
  user.updateProfile({ playerId: 8, total: 300, userApiKey: "" });
  expect(user).toMatchObject({ basic: { total: 200 }, apiKey, playerName: "Otter" });
  user.removeUser();
  user.updateProfile({ total: 400 });
  expect(user).toMatchObject({ basic: { total: null }, isApiKeyValid: false });
});

test("repeats the sign-out after a key's removal if the host restarts meanwhile", async () => {
  const state = new ValueStream<ConnectionState>("lost");
  registerMock("HostConnection", { stateStream: state });
  // This promise never settles, like a sign-out that the restart cuts off. Only the first call
  // gets it.
  hooks.onPreviousPlayerSignedOut.mockReturnValueOnce(new Promise(() => undefined));
  // Not awaited, because the hook's promise never settles. The next line also requires that the
  // hook is called before control returns here.
  void user.removeUserAndSignOutOfServers();
  expect(hooks.onPreviousPlayerSignedOut).toHaveBeenCalledTimes(1);
  state.set("restarted");
  expect(hooks.onPreviousPlayerSignedOut).toHaveBeenCalledTimes(2);
});

test("treats an unreadable stored profile as no user", async () => {
  await prefs.setOwnDetails("{broken");
  await user.loadPreferences();
  expect(user).toMatchObject({ apiKey: "", isApiKeyValid: false });
});

test("reports a new faction or company once", async () => {
  user.setUserDetails(createProfile({ faction: { faction_id: 123 }, job: { company_id: 9 } }));
  await vi.waitFor(() => expect(hooks.onCompanyChanged).toHaveBeenCalledOnce());
  expect(await prefs.getLastKnownFaction()).toBe(123);

  // The faction is the same as before, so it must not be reported again.
  user.setUserDetails(createProfile({ faction: { faction_id: 123 } }));
  // Removing the user keeps the last known faction, so this isn't reported as a change to 0
  // either.
  user.removeUser();
  expect(user.factionId).toBe(123);
  user.factionId = 0;
  await vi.waitFor(async () => expect(await prefs.getLastKnownFaction()).toBe(0));
  await vi.waitFor(() => expect(hooks.onFactionChanged.mock.calls).toEqual([[123], [0]]));
});

test("stores a new faction with its name, and a new company, for a next start without the game", async () => {
  user.setUserDetails(createProfile({ faction: { faction_id: 0 }, job: { company_id: 9 } }));
  await vi.waitFor(() => expect(hooks.onCompanyChanged).toHaveBeenCalledOnce());
  user.setFactionAndCompanyIfKnown(
    createProfile({ faction: { faction_id: 123, faction_tag: "ASH" }, job: { company_id: 0 } }),
  );
  await vi.waitFor(() => expect(hooks.onCompanyChanged).toHaveBeenCalledTimes(2));

  // The default answer is unreadable, so everything expected below must come from the preferences.
  user = registerAndInitInstance("UserController", new UserController());
  await user.loadPreferences();
  await user.whenProfileRefreshEnded;
  expect(user).toMatchObject({ playerName: "Otter", isApiKeyValid: true, factionId: 123, companyId: 0 });
  expect(user.basic?.faction?.factionTag).toBe("ASH");
  await prefs.getLastKnownCompany();
  // The initial faction 0 isn't reported, but leaving company 9 is, as 0. The restart adds no
  // calls, since nothing changed compared with the stored values.
  expect([hooks.onFactionChanged.mock.calls, hooks.onCompanyChanged.mock.calls]).toEqual([[[123]], [[9], [0]]]);
});

test("uses a service's own key only while that key is enabled", async () => {
  await prefs.setAlternativeOvikKeyEnabled(true);
  await prefs.setAlternativeOvikKey(" ovik ");
  await prefs.setAlternativeFFScouterKey("unused");
  await user.loadPreferences();
  user.setUserDetails(createProfile({}));
  // The stored key is used without its surrounding spaces. The other service's key was never
  // enabled, so the player's game key takes its place.
  expect([user.alternativeOvikKey, user.alternativeFFScouterKey]).toEqual(["ovik", apiKey]);
  user.alternativeOvikKeyEnabled = false;
  expect(user.alternativeOvikKey).toBe(apiKey);
});

test("keeps a service's key for its player and deletes it for another, even if the page closes in between", async () => {
  await prefs.setAlternativeOvikKeyEnabled(true);
  await prefs.setAlternativeOvikKey("own ovik key");
  await user.loadPreferences();
  user.setUserDetails(createProfile({}));
  await user.removeUserAndSignOutOfServers();
  expect(hooks.onPreviousPlayerSignedOut).toHaveBeenCalledOnce();
  // The same player returns, so the service's key is kept and the hook for a different player
  // isn't called.
  user.setUserDetails(createProfile({}));
  expect([user.alternativeOvikKey, hooks.onDifferentPlayerSignedIn.mock.calls]).toEqual(["own ovik key", []]);
  user.removeUser();
  // Keeps the hook for player 8 unfinished, as if the page closed while it was running.
  hooks.onDifferentPlayerSignedIn.mockReturnValueOnce(new Promise(() => undefined));
  user.setUserDetails(createProfile({ player_id: 8, userApiKey: "AnotherPlayersKey" }));
  expect(user.alternativeOvikKey).toBe("AnotherPlayersKey");
  // The former player's key has to be deleted without waiting for the hook, or it would still be
  // there after a restart.
  expect(await prefs.getAlternativeOvikKey()).toBe("");

  user = registerAndInitInstance("UserController", new UserController());
  await user.loadPreferences();
  await vi.waitFor(async () => expect(await prefs.getLastPlayerId()).toBe(8));
  // The first call never finished, so the restarted controller calls the hook again for player 8.
  // The last player id becomes 8 this time.
  expect(hooks.onDifferentPlayerSignedIn.mock.calls).toEqual([[8], [8]]);
});

test("delays the next player's cloud sign-in until that player is stored", async () => {
  user.setUserDetails(createProfile({}));
  // Player 7 must be stored first, so that the next sign-in counts as a change of player.
  await vi.waitFor(async () => expect(await prefs.getLastPlayerId()).toBe(7));
  user.setUserDetails(createProfile({ player_id: 8, userApiKey: "AnotherPlayersKey" }));
  await user.whenPreviousPlayerSignedOut;
  // Read right after the wait and without retries, so the id must already be stored when the
  // promise resolves.
  expect(await prefs.getLastPlayerId()).toBe(8);
});
