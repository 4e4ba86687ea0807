/*
 * Checks `callMedic` from both ends by replacing the platform's HTTP function with a mock. One
 * table compares the path and body that are sent, another feeds in a status and body and reads the
 * resulting outcome, and the last test makes the request itself fail. All of them send the same
 * patient and price, so differences between rows come from the service and its response.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { HttpRequest } from "../../platform/http.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { callMedic, type ReviveServiceId } from "./revive_services.ts";

/**
 * The travel destination differs from the hospital country below, so the expected bodies show
 * which of the two a service receives: "Japan" for nuke, "Switzerland" for wtf.
 */
const patientProfile = OwnProfileExtended.fromJson(
  readJsonObject(
    `{"player_id":12,"name":"Ann","faction":{"faction_id":5,"faction_name":"Fox"},"travel":{"destination":"Japan"}}`,
  ),
);
const reviveRequest = { profile: patientProfile, hospitalCountry: "Switzerland", price: "2 Xanax" };
const getUnknownError = (name: string) =>
  `Error: an unknown error has occurred, please report this to ${name} leadership`;

let platform: TestPlatform;
const httpMock = vi.fn();
beforeEach(async () => {
  platform = await createTestPlatform();
  // The mock is shared by all tests. Resetting it drops earlier calls as well as prepared
  // responses, so `mock.calls[0]` is the present test's own request.
  platform.http.request = httpMock;
  httpMock.mockReset();
});
afterEach(() => platform.end());

const respondWith = (status: number, body: string) =>
  httpMock.mockResolvedValue({
    status,
    reason: "",
    headers: {},
    setCookieHeaders: [],
    body: new TextEncoder().encode(body),
  });

// Bodies are compared as exact text, so the order of the keys and the type of each value count:
// uhc gets the player's id as the number 12, wtf as the text "12".
test.each<[ReviveServiceId, string, string]>([
  [
    "nuke",
    "/revive_nuke/api/revive-request",
    `{"zendra_player_id":12,"zendra_player_name":"Ann [12]","faction_id":5,"zendra_player_country":"Japan","app_info":"Zendra Kuvo v3.14.3"}`,
  ],
  [
    "uhc",
    "/revive_uhc/api/request",
    `{"userID":12,"userName":"Ann","factionName":"Fox","factionID":5,"source":"Zendra Kuvo v3.14.3"}`,
  ],
  [
    "wtf",
    "/revive_wtf/wtfapi/revive",
    `{"userID":"12","userName":"Ann","Faction":"Fox","Country":"Switzerland","requestChannel":"Zendra Kuvo v3.14.3"}`,
  ],
  [
    "midnight",
    "/revive_midnight/request",
    `{"vendor":"Midnight X","zendraid":12,"username":"Ann","source":"Zendra Kuvo v3.14.3","type":"revive"}`,
  ],
  ["combat_ready", "/revive_combat_ready/", `{"userId":"12","userName":"Ann","faction":"Fox","country":"Japan"}`],
])("sends the request format of %s", async (name, path, body) => {
  // This response only lets the call finish. Its outcome isn't checked, and nuke would count it as
  // a refusal because it expects 201.
  respondWith(200, "{}");
  await callMedic(name, reviveRequest);
  const sentRequest = httpMock.mock.calls[0]![0] as HttpRequest;
  expect(new URL(sentRequest.url).pathname).toBe(path);
  expect(sentRequest).toMatchObject({
    method: "POST",
    body,
    headers: { "Content-Type": "application/json; charset=UTF-8" },
  });
});

// Columns are the service, status, body, whether the request is accepted, and a part of the text.
// Several rows depend on the order of steps in the parser. With 403 and "no", combat_ready fails
// to parse the body before its fixed text for 403 is chosen, so the general error appears. With
// 500, wtf's fixed text wins over the message "Oops". The web page with status 200 is first
// accepted by uhc's parser and then rejected because its text starts with "<".
test.each<[ReviveServiceId, number, string, boolean, string]>([
  ["nuke", 201, "", true, "Revive requested!"],
  ["nuke", 200, "", false, "There was an error contacting Nuke"],
  ["uhc", 200, "", true, "Request received by UHC!\n\nPlease pay your reviver 2 Xanax!"],
  ["uhc", 200, "<!doctype html><h1>Back soon</h1>", false, "There was an error contacting UHC"],
  ["uhc", 302, "", false, "There was an error contacting UHC"],
  ["uhc", 400, `{"reason":"Not today"}`, false, "Not today"],
  ["uhc", 400, "<html>", false, "There was an error contacting UHC"],
  ["uhc", 400, "{}", false, "There was an error contacting UHC"],
  ["wtf", 200, `{"message":"Coming"}`, true, "Coming"],
  ["wtf", 403, `{"message":"Pay first"}`, false, "Pay first"],
  ["wtf", 500, `{"message":"Oops"}`, false, getUnknownError("WTF")],
  ["combat_ready", 403, `{"message":"No"}`, false, "Your account is blacklisted from Combat Ready"],
  ["combat_ready", 403, "no", false, getUnknownError("Combat Ready")],
  ["combat_ready", 200, "{}", true, "Request has been sent to Combat Ready."],
  [
    "midnight",
    200,
    `{"contract":false}`,
    true,
    "Request has been sent to Midnight X. Please pay your reviver 2 Xanax.",
  ],
  ["wolverines", 200, `{"contract":true}`, true, "Contract request has been sent to The Wolverines. Thank you!"],
  ["wolverines", 200, "{}", false, getUnknownError("The Wolverines")],
  ["wolverines", 404, "", false, getUnknownError("The Wolverines")],
  ["wolverines", 429, "", false, "Error: you have already submitted a request to be revived"],
])("reads the response of %s with status %d and body %s", async (name, status, body, done, text) => {
  respondWith(status, body);
  const reviveOutcome = await callMedic(name, reviveRequest);
  expect(reviveOutcome.isAccepted).toBe(done);
  expect(reviveOutcome.text).toContain(text);
});

test("tells the user that a request without a response may have been received", async () => {
  // A timeout is recognised by its kind, the broken connection by its code. In both cases the
  // service may already have the request, so the text asks the user to wait instead of inviting a
  // second, possibly paid, one.
  for (const error of [
    new PlatformError("timeout", "too slow"),
    new PlatformError("network", "it broke", "ECONNRESET"),
  ]) {
    httpMock.mockRejectedValue(error);
    expect((await callMedic("nuke", reviveRequest)).text).toContain("may have received your request");
  }
  // A refused connection means that nothing was delivered, so the service's ordinary failure text
  // is right although the error has the same kind, "network", as the one above.
  httpMock.mockRejectedValue(new PlatformError("network", "no way", "ECONNREFUSED"));
  expect((await callMedic("nuke", reviveRequest)).text).toContain("There was an error contacting Nuke");
  // Three calls of `callMedic` make exactly three requests, which proves that a failure doesn't
  // trigger a retry.
  expect(httpMock).toHaveBeenCalledTimes(3);
});
