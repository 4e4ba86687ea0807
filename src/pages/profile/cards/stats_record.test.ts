/*
 * Tests the recording of stats against a mocked HTTP request, from the key in the URL to the
 * message for the user. Each test starts with a new platform, new providers and a cleared mock.
 * The cases cover how responses are told apart, the lock against parallel requests, a change of
 * player during a request, and the effect on the saved chart history.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { provide, the } from "../../../config/registry.ts";
import { OwnProfileBasic } from "../../../models/profile/own_profile_basic.ts";
import { PlatformError } from "../../../platform/platform_error.ts";
import { SettingsProvider } from "../../../providers/settings_provider.ts";
import { UserController } from "../../../providers/user_controller.ts";
import { loadStatsHistory } from "../stats_chart_download.ts";
import { recordStatsAndGetResult } from "./stats_record.ts";

/**
 * Contains "/" and "?", which would end the path segment or start a query if the key weren't
 * encoded.
 */
const apiKey = "Geheim/Key?1";
let platform: TestPlatform;
const sendRequest = vi.fn();
beforeEach(async () => {
  platform = await createTestPlatform();
  platform.http.request = sendRequest;
  // The mock is shared by the tests, so without the reset its calls and queued responses would
  // carry over and spoil the call count below.
  sendRequest.mockReset();
  provide("SettingsProvider", () => new SettingsProvider());
  provide("UserController", () => new UserController());
  the("UserController").alternativeZendraStatsKeyEnabled = true;
  the("UserController").alternativeZendraStatsKey = apiKey;
});
afterEach(() => platform.end());

const createResponse = (status: number, body: string) => ({
  status,
  reason: "",
  headers: {},
  setCookieHeaders: [],
  body: new TextEncoder().encode(body),
});

// HTTP 200 counts as recorded only with a true `status` and a message, so the third row fails. The
// "<html>" body can't be read as JSON and ends in the general error. The text of a 404 decides
// between an unknown user and a missing resource.
test.each([
  [200, `{"status":true,"message":"Gained 5"}`, true, "Gained 5"],
  [200, `{"status":false,"message":"ERROR: too soon"}`, false, "Error updating stats: too soon"],
  [200, `{"status":true}`, false, "Error updating stats: Unknown error"],
  [200, "<html>", false, "Error updating stats: Zendra Stats could not be reached"],
  [404, "User not found", false, "Error updating stats: User not found. Please make sure"],
  [404, "", false, "Error updating stats: Zendra Stats could not find this resource"],
])("reports the result of HTTP %d with body %s", async (status, body, isRecorded, message) => {
  sendRequest.mockResolvedValue(createResponse(status, body));
  const recordingResult = await recordStatsAndGetResult();
  expect(recordingResult?.isRecorded).toBe(isRecorded);
  expect(recordingResult?.message).toContain(message);
});

test("encodes the key in the URL, keeps it out of messages, and sends one request at a time", async () => {
  // The error quotes the URL with the raw key, so the test fails if the error's own text reaches
  // the message.
  sendRequest.mockRejectedValue(new Error(`no way to http://stats/api/v2/${apiKey}/battlestats/record`));
  // The first call sets the pending flag before its first `await`, so the second already finds it
  // set and returns null without a request.
  const [firstResult, secondResult] = await Promise.all([recordStatsAndGetResult(), recordStatsAndGetResult()]);
  expect(secondResult).toBeNull();
  expect(firstResult?.message).not.toContain("Geheim");
  expect(sendRequest).toHaveBeenCalledTimes(1);
  expect(sendRequest.mock.calls[0]![0].url).toMatch(/\/api\/v2\/Geheim%2FKey%3F1\/battlestats\/record$/);
  // This call also proves that the failure above cleared the flag; otherwise it would return null.
  sendRequest.mockRejectedValue(new PlatformError("timeout", "slow"));
  expect((await recordStatsAndGetResult())?.message).toContain("did not respond");
});

test.each([200, 500])(
  "doesn't show a response %d to a different player who has signed in meanwhile",
  async (status) => {
    const userController = the("UserController");
    // The user is removed while the request is running, after the function has noted who started
    // it. Status 500 checks that an error isn't shown to the next player either.
    sendRequest.mockImplementation(async () => {
      userController.removeUser();
      return createResponse(status, `{"status":true,"message":"Recorded for Mara: 492,907"}`);
    });
    userController.setUserDetails({ ...OwnProfileBasic.createEmptyRecord(), playerId: 7, userApiKey: apiKey });
    expect(await recordStatsAndGetResult()).toBeNull();
  },
);

test("reloads the chart after recording, however fresh the saved history is", async () => {
  const createHistory = (strength: number) => `{"status":true,"data":[{"strength":${strength},"timestamp":1}]}`;
  const getShownStrength = async () => (await loadStatsHistory())?.chart?.data[0]?.strength;
  // Queues the responses in the order of use: a history, the recording and a newer history.
  for (const body of [createHistory(1), `{"status":true,"message":"Gained 5"}`, createHistory(6)]) {
    sendRequest.mockResolvedValueOnce(createResponse(200, body));
  }
  // The second load must come from the saved history. A request would use up the recording's
  // response and break the sequence.
  expect([await getShownStrength(), await getShownStrength()]).toEqual([1, 1]);
  await recordStatsAndGetResult();
  // A strength of 6 exists only in the last response, so the recording must have expired the saved
  // history.
  expect(await getShownStrength()).toBe(6);
});
