/*
 * Sends real version 1 and version 2 calls through the queueing controller to a sandbox game
 * server on this machine. Before a test, a new state folder, server, platform and controller are
 * set up, and afterwards they are closed again, with the folder removed last. The tests steer the
 * server through its control addresses, which list the requests it has received or make it answer
 * with a chosen fault. Time stands still unless a test moves the clock.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { type RunningSandbox, startSandbox } from "../../../sandbox/main.ts";
import { registerAndInitInstance } from "../../config/registry.ts";
import { prefs } from "../../services/prefs.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { currentRunInfo } from "../../utils/current_run_info.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { ApiCallerController } from "./api_caller_controller.ts";
import { ApiCallsV1 } from "./api_calls_v1.ts";
import { ApiCallsV2 } from "./api_calls_v2.ts";
import { ApiError } from "./api_error.ts";

let folder: string;
let game: RunningSandbox;
let platform: TestPlatform;
let controller: ApiCallerController;
let logLines: string[];
let removeLogListener: () => void;

beforeEach(async () => {
  logLines = [];
  removeLogListener = redirectLogTo(({ text }) => logLines.push(text));
  folder = mkdtempSync(join(tmpdir(), "kuvo-game-"));
  game = await startSandbox({ stateFolder: folder });
  platform = await createTestPlatform({ localGameServer: game });
  // Months count from zero here, so this is noon UTC on 4 May 2026.
  clock.stopAt(Date.UTC(2026, 4, 4, 12));
  // Only the API key is filled in, and the cast hides that from the type checker. Code that reads
  // another field of this controller gets undefined.
  registerAndInitInstance("UserController", { apiKey: game.firstPlayerApiKey } as never);
  controller = registerAndInitInstance("ApiCallerController", new ApiCallerController());
  await prefs.getDelayApiCalls();
});
afterEach(async () => {
  controller.onClose();
  await prefs.getDelayApiCalls();
  await platform.end();
  await game.close();
  rmSync(folder, { recursive: true, force: true });
  clock.reset();
  currentRunInfo.apiV2LegacyRequests = "";
  removeLogListener();
});

/**
 * Without a body, the second argument of `fetch` is undefined, which makes it a GET request. With
 * a body, even an empty object, it is a POST request.
 */
const callControl = async (path: string, requestBody?: object) => {
  const postOptions = {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(requestBody),
  };
  return (await fetch(`http://127.0.0.1:${game.port}/control/${path}`, requestBody && postOptions)).json();
};

test.each(["", "*"])("returns a record for every request, with old formats for %j", async (legacy) => {
  currentRunInfo.apiV2LegacyRequests = legacy;
  const profile = await ApiCallsV1.getOwnProfileBasic();
  if (profile instanceof ApiError) throw new Error(profile.kuvoErrorDetails);
  const { playerId, faction } = profile;
  const id = String(playerId);
  // Requests that aren't listed here are called with undefined. A new request that needs an
  // argument must be added, as the loop below picks it up by itself.
  const argumentsByRequest: Partial<Record<keyof typeof ApiCallsV1 | keyof typeof ApiCallsV2, unknown>> = {
    getOwnProfileExtended: 25,
    getFaction: String(faction?.factionId),
    getOtherProfileBasic: id,
    getTarget: id,
    getFriends: id,
    getAppWidgetInfo: game.firstPlayerApiKey,
    getAppWidgetRankedWars: game.firstPlayerApiKey,
    getOtherUserProfile_v2: { id },
    getMarketItemApi_v2: { id: 14 },
    getUserTargetsList_v2: 0,
  };
  for (const [name, query] of Object.entries({ ...ApiCallsV1, ...ApiCallsV2 })) {
    const result = await (query as (given: unknown) => Promise<unknown>)(
      argumentsByRequest[name as keyof typeof argumentsByRequest],
    );
    // Null fails this check, which is what a version 2 call returns if the game refuses it without
    // a reason. An `ApiError` is an object too and needs the second check.
    expect(result, name).toBeInstanceOf(Object);
    expect(result, name).not.toBeInstanceOf(ApiError);
  }
});

test("sends 94 of 100 calls at once if calls may be delayed, and the others one per second after a minute", async () => {
  const countRequests = async () => (await callControl("log")).visits.length;
  controller.delayCalls = true;
  const calls = Array.from({ length: 100 }, () => ApiCallsV1.getTravel());
  await Promise.all(calls.slice(0, 94));
  expect(await countRequests()).toBe(94);
  // After 59 seconds the count must still be 94. The next second makes it 60 and releases
  // `calls[94]`, the 95th request, and after 65 seconds `calls[99]` has gone out as the last one.
  const pausesSeconds = [59, 1, 1, 1, 1, 1, 1];
  for (const [n, seconds] of pausesSeconds.entries()) {
    clock.step(seconds * 1000);
    taskTicker.runDueTasks();
    await calls[93 + n];
    expect(await countRequests()).toBe(94 + n);
  }
  expect((await Promise.all(calls)).filter((answer) => answer instanceof ApiError)).toEqual([]);
});

// The last two columns are the expected error ids of version 1 and version 2. With code 17 and
// status 500, version 1 checks the status first and picks the code out of the body by pattern,
// while version 2 reads the error object before it looks at the status.
test.each([
  ["refuse", {}, 0, 0],
  ["nonsense", {}, 0, 0],
  ["html", { status: 503 }, 0, 0],
  ["502", {}, 0, 0],
  ["empty", {}, 0, 0],
  ["error", { code: 9 }, 9, 9],
  ["error", { code: 17, status: 500 }, 17, 17],
])(
  "returns an error code, logs it once and hides the API key when the game answers with %s %j",
  async (answer, faultOptions, v1, v2) => {
    // Two faulty answers are enough for one call of each version.
    await callControl("fault", { on: "api/", times: 2, answer, ...faultOptions });
    const errors = [await ApiCallsV1.getTravel(), await ApiCallsV2.getUserMarketItemsApi_v2()] as ApiError[];
    expect(errors.map((error) => error.errorId)).toEqual([v1, v2]);
    const entries = controller.apiErrorLog.value;
    expect(entries.map(({ apiVersion }) => apiVersion)).toEqual(["V1", "V2"]);
    // The key must be missing from the returned errors, the log that the user can open and the
    // lines logged since the setup.
    expect(JSON.stringify([errors, entries, logLines])).not.toContain(game.firstPlayerApiKey);
  },
);
