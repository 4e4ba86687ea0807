/*
 * Tests how FFScouterComm turns HTTP exchanges into result objects. The hooks give each test its
 * own sandbox game, platform and stopped clock, which the tests share through module variables.
 * The first test sends real requests to the sandbox and walks one API key from unknown to
 * registered, so the order of its calls matters. The other tests replace the platform's `http`
 * with a stub that answers with prepared text, which lets them check failures, the hiding of the
 * key and the parsing of incomplete data.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { type RunningSandbox, startSandbox } from "../../../sandbox/main.ts";
import { estimatedArrival } from "../../models/ffscouter/responses.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { clock } from "../../utils/clock.ts";
import { currentRunInfo } from "../../utils/current_run_info.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { FFScouterComm } from "./ffscouter_comm.ts";

let folder: string;
let game: RunningSandbox;
let platform: TestPlatform;
let logLines: string[];
let removeLogListener: () => void;

beforeEach(async () => {
  logLines = [];
  removeLogListener = redirectLogTo(({ text }) => logLines.push(text));
  folder = mkdtempSync(join(tmpdir(), "kuvo-game-"));
  game = await startSandbox({ stateFolder: folder });
  platform = await createTestPlatform({ localGameServer: game });
  // Months count from zero, so this is noon UTC on 4 May 2026. With the clock stopped, times
  // computed in a test can be compared exactly.
  clock.stopAt(Date.UTC(2026, 4, 4, 12));
});
// Ends the platform before the game whose server it was given, and deletes the folder only once
// the game that keeps its state there is closed.
afterEach(async () => {
  await platform.end();
  await game.close();
  rmSync(folder, { recursive: true, force: true });
  clock.reset();
  removeLogListener();
});

/**
 * Sends a POST if there is a body. Without one, `requestBody && postOptions` is undefined, so that
 * `fetch` falls back to a plain GET.
 */
const callControl = async (path: string, requestBody?: object) => {
  const postOptions = {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(requestBody),
  };
  return (await fetch(`http://127.0.0.1:${game.port}/control/${path}`, requestBody && postOptions)).json();
};

test("checks and registers an API key, and then gets a response to every request", async () => {
  const { firstPlayerApiKey } = game;
  const { players } = await callControl("players");
  const [ownId, otherId] = players.map(({ id }: { id: number }) => id);
  await callControl("player", { player: otherId, travel: { to: "Mexico", seconds: 600 } });

  // Code 6 here means that the service doesn't know the key yet. The same request succeeds below,
  // after the registration.
  expect(await FFScouterComm.getStats(firstPlayerApiKey, [otherId])).toMatchObject({ success: false, errorCode: 6 });
  expect(await FFScouterComm.checkKey(firstPlayerApiKey)).toMatchObject({ data: { isRegistered: false } });
  expect(await FFScouterComm.registerKey("Nobody1234567890")).toMatchObject({ errorCode: 6 });
  expect(await FFScouterComm.registerKey(firstPlayerApiKey)).toMatchObject({ success: true });
  expect(await FFScouterComm.registerKey(firstPlayerApiKey)).toMatchObject({ errorCode: 8 });
  expect(await FFScouterComm.checkKey(firstPlayerApiKey)).toMatchObject({ data: { isRegistered: true } });

  // The ids are requested in the reverse of the listed order, and the entries must come back in
  // the order requested.
  const stats = await FFScouterComm.getStats(firstPlayerApiKey, [otherId, ownId]);
  expect(stats).toMatchObject({ data: [{ playerId: otherId, fairFight: expect.any(Number) }, { playerId: ownId }] });
  const now = clock.getEpochSeconds();
  // A week has 604,800 seconds, which makes 672 buckets of 900 seconds for a player and 168
  // buckets of 3600 seconds for a faction.
  const week = [now - 604_800, now] as const;
  const playerActivity = await FFScouterComm.getActivityPlayer(firstPlayerApiKey, otherId, ...week);
  expect(playerActivity).toMatchObject({ data: { bucketSeconds: 900, buckets: { length: 672 } } });
  const factionActivity = await FFScouterComm.getActivityFaction(firstPlayerApiKey, 41_207, ...week);
  expect(factionActivity).toMatchObject({ data: { bucketSeconds: 3600, buckets: { length: 168 } } });
  const flights = await FFScouterComm.getPlayerFlights(firstPlayerApiKey, otherId);
  // A failed request makes this expression false, which doesn't equal the arrival time either. The
  // flight set up above takes 600 seconds and the clock stands still, hence `now + 600`.
  expect(flights.success && estimatedArrival(flights.data.current!)).toBe(now + 600);

  const { visits } = await callControl("log");
  expect(JSON.stringify(visits)).not.toContain(firstPlayerApiKey);
});

test("never throws and never reveals the API key", async () => {
  // `&` and `#` have a meaning in URLs, so this key breaks the query unless it is escaped. The
  // pattern finds both the plain and the escaped form.
  const key = "Odd&Key#12345678";
  const keyPattern = new RegExp(`${key}|${encodeURIComponent(key)}`);
  currentRunInfo.cloudServicesReady = true;
  const reports = vi.fn(async () => undefined);
  let url = "";
  let respond: () => { status?: number; text: string };
  const request = async (sent: { url: string }) => {
    url = sent.url;
    const { status = 200, text } = respond();
    return { status, reason: "", headers: {}, setCookieHeaders: [], body: new TextEncoder().encode(text) };
  };
  Object.defineProperty(platform, "http", { value: { request } });
  Object.defineProperty(platform, "telemetry", { value: { addCrashLogLine: reports, sendCrashReport: reports } });

  // Each response is built after the stub has stored the URL, so the texts that contain `url`
  // repeat the escaped key of the current request. In the first case, the service's own error text
  // comes back with the key replaced by `***`, and its code 3 is kept.
  const cases: [answer: typeof respond, errorMessage: RegExp, errorCode: number | null][] = [
    [() => ({ status: 403, text: `{"code":3,"error":"no ${key} here"}` }), /^no \*\*\* here$/, 3],
    [() => ({ status: 404, text: "{}" }), /^Unknown error$/, null],
    [() => ({ status: 502, text: `<p>${url}` }), /^FFScouter gave no usable answer$/, null],
    [() => ({ text: `"${key}"` }), /^FFScouter gave no usable answer$/, null],
    [() => ({ text: '[{"player_id":5},{"player_id":"six"}]' }), /^FFScouter gave no usable answer$/, null],
    [
      () => {
        throw new PlatformError("timeout", url);
      },
      /^Request timed out, please try again$/,
      null,
    ],
    [
      () => {
        throw new Error(`no way to ${url}`);
      },
      /^Error contacting FFScouter: no way to/,
      null,
    ],
  ];
  for (const [respondWithFailure, errorMessage, errorCode] of cases) {
    respond = respondWithFailure;
    const result = await FFScouterComm.getStats(key, [1, 22]);
    expect(result).toEqual({ success: false, errorMessage: expect.stringMatching(errorMessage), errorCode });
    // Log lines and reports pile up over the cases, so each round also checks what the earlier
    // ones left behind.
    expect(JSON.stringify([result, logLines, reports.mock.calls])).not.toMatch(keyPattern);
  }
  expect(new URL(url).searchParams.get("key")).toBe(key);
  // The commas between ids must stay unescaped, unlike the special characters in the key.
  expect(url).toMatch(/&targets=1,22$/);
  expect(reports).toHaveBeenCalled();
  // The hooks don't restore this shared flag, so the test has to.
  currentRunInfo.cloudServicesReady = false;

  // 0 and 206 lie just outside the allowed range. The URL stays empty because such lists are
  // refused before a request is sent.
  url = "";
  for (const count of [0, 206]) {
    const result = await FFScouterComm.getStats(key, Array(count).fill(1));
    expect(result).toMatchObject({ errorMessage: "Target list must contain between 1 and 205 IDs" });
  }
  expect(url).toBe("");
});

test("treats an error with status 200 as a failure", async () => {
  const body = new TextEncoder().encode('{"code":7,"error":"Too many attempts"}');
  Object.defineProperty(platform, "http", { value: { request: async () => ({ status: 200, headers: {}, body }) } });
  const key = "SecretKey1234567";
  const failingRequests = [
    FFScouterComm.registerKey(key),
    FFScouterComm.checkKey(key),
    FFScouterComm.getPlayerFlights(key, 5),
    FFScouterComm.getActivityPlayer(key, 5, 0, 1),
  ];
  // `Promise.all` doesn't reject here, as failures arrive as ordinary results.
  for (const result of await Promise.all(failingRequests)) {
    expect(result).toEqual({ success: false, errorMessage: "Too many attempts", errorCode: 7 });
  }
});

// A share that isn't a number is dropped and 25.5 is rounded to 26. A missing player id becomes
// null, whereas the id "six" in the test above makes the whole answer unusable.
test("reads the valid parts of an estimate", async () => {
  const text = `[{"player_id":5,"fair_fight":2,"distribution":{"stats_percentage":{"speed":25.5,"luck":"much"}}},
    {"distribution":{"stats_percentage":{}}}]`;
  const request = async () => ({ status: 200, headers: {}, body: new TextEncoder().encode(text) });
  Object.defineProperty(platform, "http", { value: { request } });
  const result = await FFScouterComm.getStats("SecretKey1234567", [5]);
  expect(result).toMatchObject({
    data: [
      { playerId: 5, fairFight: 2, bsEstimate: null, distribution: { statsPercentage: new Map([["speed", 26]]) } },
      { playerId: null, distribution: { statsPercentage: null } },
    ],
  });
});
