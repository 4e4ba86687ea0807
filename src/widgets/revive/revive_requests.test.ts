/*
 * Checks when a revive request is sent, blocked or given up, and which toasts the user sees. Each
 * test runs in a new test app whose HTTP function is a mock, so the number of calls shows how many
 * requests went out. Promises resolved by hand stand for a service that hasn't answered yet. Since
 * `requestReviveAndShowOutcome` resolves before the answer arrives, the tests wait for toasts
 * separately.
 */
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { BarsStatusCooldownsModel } from "../../models/chaining/bars_status_cooldowns_model.ts";
import { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { takeSavedToasts } from "../../services/reload_client.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { recordToasts, stubSessionStorage } from "../../utils/testing.ts";
import { isReviveRequestPending, requestReviveAndShowOutcome } from "./revive_requests.ts";

/**
 * Only the status differs between the players. The request is allowed if the colour is "red" or
 * the state is "Hospital", so a player who must be refused needs other values for both.
 */
const createPlayer = (state: string, color: string) =>
  OwnProfileExtended.fromJson(
    readJsonObject(`{"player_id":12,"name":"Ann","status":{"state":"${state}","color":"${color}"}}`),
  );
const hospitalizedPlayer = createPlayer("Hospital", "red");

let platform: TestApp;
let toasts: string[];
/**
 * Shared by all tests, so it is reset before each one. Otherwise calls and return values of an
 * earlier test would count in the next.
 */
const sendHttpRequest = vi.fn();
let fetchStatus: MockInstance<typeof ApiCallsV1.getBarsAndPlayerStatus>;
beforeEach(async () => {
  platform = await createTestApp();
  the("UserController").apiKey = "key";
  // Must follow `createTestApp`, because it replaces the HTTP function of the app created there.
  platform.http.request = sendHttpRequest;
  sendHttpRequest.mockReset();
  // Without a mocked result the spy calls the real method, so tests that load the status set a
  // result first.
  fetchStatus = vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus");
  toasts = recordToasts(({ text }) => text);
});
afterEach(async () => {
  fetchStatus.mockRestore();
  await platform.end();
});

/**
 * `as const` keeps "nuke" as a literal type. As a plain string it wouldn't fit `ReviveServiceId`.
 */
const reviveRequest = {
  serviceId: "nuke",
  profile: hospitalizedPlayer,
  price: "2 Xanax",
  isCancelled: () => false,
} as const;
const successResponse = { status: 201, reason: "", headers: {}, setCookieHeaders: [], body: new Uint8Array() };

test("sends only one request until the service has answered, however often the user taps", async () => {
  const pendingResponse = Promise.withResolvers<typeof successResponse>();
  sendHttpRequest.mockReturnValue(pendingResponse.promise);
  // Both calls start before either is awaited. The first adds its id to the pending set before its
  // first await, so the second already finds it and returns.
  await Promise.all([requestReviveAndShowOutcome(reviveRequest), requestReviveAndShowOutcome(reviveRequest)]);
  // The earlier calls have resolved, but the service hasn't answered, so this one is blocked as
  // well.
  await requestReviveAndShowOutcome(reviveRequest);
  expect(sendHttpRequest).toHaveBeenCalledTimes(1);
  pendingResponse.resolve(successResponse);
  await vi.waitFor(() => expect(toasts).toEqual(["Revive requested!"]));
  // The answer has removed the pending id, so a new request goes out. The mock returns the same
  // promise, which is already resolved, so the second toast follows without further steps.
  await requestReviveAndShowOutcome(reviveRequest);
  expect(sendHttpRequest).toHaveBeenCalledTimes(2);
  // Waits for the second answer, so that it doesn't arrive after the test app has ended.
  await vi.waitFor(() => expect(toasts).toHaveLength(2));
});

test("lets the next user send a request while the former user's request is unanswered, and shows each only their own answer", async () => {
  const pendingResponses = [
    Promise.withResolvers<typeof successResponse>(),
    Promise.withResolvers<typeof successResponse>(),
  ];
  // Queues one promise per request: the first user's request gets index 0, the next user's gets
  // index 1.
  for (const { promise } of pendingResponses) sendHttpRequest.mockReturnValueOnce(promise);
  await requestReviveAndShowOutcome(reviveRequest);
  // The id of a pending request begins with the player's id, so "13 nuke" is free although the
  // former user's request is still unanswered.
  the("UserController").playerId = 13;
  expect(isReviveRequestPending("nuke")).toBe(false);
  await requestReviveAndShowOutcome(reviveRequest);
  pendingResponses[0]!.resolve({ ...successResponse, status: 400 });
  // The absence of a toast can't be waited for, so this gives the code after the first answer 10
  // ms to run.
  await new Promise((done) => setTimeout(done, 10));
  // The first answer removes the id stored when its own request began, not that of the current
  // player. So the second request stays pending, and the former user's failure isn't shown.
  expect([isReviveRequestPending("nuke"), toasts]).toEqual([true, []]);
  pendingResponses[1]!.resolve(successResponse);
  await vi.waitFor(() => expect(toasts).toEqual(["Revive requested!"]));
});

test("tells the user after a reload that a service may have received their request", async () => {
  stubSessionStorage();
  const pendingResponse = Promise.withResolvers<typeof successResponse>();
  sendHttpRequest.mockReturnValue(pendingResponse.promise);
  await requestReviveAndShowOutcome(reviveRequest);
  const unansweredToast = { text: expect.stringContaining("Nuke hasn't answered, but may have received your request") };
  // Taking the saved toasts while the request is unanswered shows what a reload at this moment
  // would leave for the user.
  expect(takeSavedToasts()).toMatchObject([unansweredToast]);
  pendingResponse.resolve(successResponse);
  await vi.waitFor(() => expect(toasts).toEqual(["Revive requested!"]));
  await requestReviveAndShowOutcome(reviveRequest);
  await vi.waitFor(() => expect(toasts).toHaveLength(2));
  // Once the service has answered, the warning must be gone. Only the texts are compared, because
  // `unansweredToast.text` is a matcher and not a plain string.
  expect(takeSavedToasts().map(({ text }) => text)).not.toContainEqual(unansweredToast.text);
});

test("sends no request if the user closes the dialog while their status is being loaded", async () => {
  // The loaded status is "Hospital", so nothing but the cancellation can stop this request.
  fetchStatus.mockResolvedValue({ ...BarsStatusCooldownsModel.createEmptyRecord(), status: hospitalizedPlayer.status });
  // A null profile makes the function load the status first. It asks `isCancelled` after that and
  // before the other checks, so no toast appears either.
  await requestReviveAndShowOutcome({ ...reviveRequest, profile: null, isCancelled: () => true });
  expect(sendHttpRequest).not.toHaveBeenCalled();
  expect(toasts).toEqual([]);
});

test("sends no request if the user was released while the dialog was open", async () => {
  // The request below still carries the profile with "Hospital", as loaded when the dialog opened.
  // The newer status held by the controller takes precedence, so the request is refused.
  const { status } = createPlayer("Okay", "green");
  const externalStatusModel = { ...BarsStatusCooldownsModel.createEmptyRecord(), status };
  the("OwnStatusController").statusSource = "profile";
  await the("OwnStatusController").getOrSetStatus({ externalStatusModel });
  await requestReviveAndShowOutcome(reviveRequest);
  expect(sendHttpRequest).not.toHaveBeenCalled();
  expect(toasts).toEqual([expect.stringContaining("you are not currently hospitalized")]);
});

// The first call fails on the status in the given profile. The second has no profile, and the
// failed loading leaves none, which leads to a different message. Both are awaited in turn, which
// fixes the order of the toasts.
test("sends no request if the user isn't in hospital or their status can't be loaded", async () => {
  await requestReviveAndShowOutcome({ ...reviveRequest, profile: createPlayer("Okay", "green") });
  fetchStatus.mockResolvedValue(new ApiError());
  await requestReviveAndShowOutcome({ ...reviveRequest, profile: null });
  expect(sendHttpRequest).not.toHaveBeenCalled();
  expect(toasts).toEqual([
    expect.stringContaining("you are not currently hospitalized"),
    expect.stringContaining("error contacting Zendra API"),
  ]);
});
