import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { find, registerAndInitInstance } from "../../config/registry.ts";
import type { HttpReply, HttpRequest } from "../../platform/http.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { prefs } from "../../services/prefs.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { currentRunInfo } from "../../utils/current_run_info.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { recordToasts } from "../../utils/testing.ts";
import { ApiCallerController } from "./api_caller_controller.ts";
import { ApiCallsV1 } from "./api_calls_v1.ts";
import { ApiCallsV2 } from "./api_calls_v2.ts";
import { ApiError } from "./api_error.ts";

const apiKey = "SecretKey1234567";
const startTimeMs = Date.UTC(2026, 0, 15, 12);

let platform: TestPlatform;
let controller: ApiCallerController;
let requests: HttpRequest[];
let respond: (request: HttpRequest) => Partial<Omit<HttpReply, "body">> & { body: string };
/** Everything that the client reports elsewhere: log lines, analytics events, crash reports and toasts. */
let reports: string[];
let removeLogListener: () => void;

beforeEach(async () => {
  platform = await createTestPlatform();
  clock.stopAt(startTimeMs);
  requests = [];
  respond = () => ({ body: '{"name":"Otter"}' });
  Object.defineProperty(platform, "http", {
    value: {
      async request(request: HttpRequest): Promise<HttpReply> {
        requests.push(request);
        const { body, ...reply } = respond(request);
        return {
          status: 200,
          reason: "",
          headers: {},
          setCookieHeaders: [],
          body: new TextEncoder().encode(body),
          ...reply,
        };
      },
    },
  });
  const createReporter =
    (what: string) =>
    async (...reportArguments: unknown[]) =>
      void reports.push(`${what} ${JSON.stringify(reportArguments)}`);
  Object.defineProperty(platform, "telemetry", {
    value: {
      logEvent: createReporter("event"),
      addCrashLogLine: createReporter("crash line"),
      sendCrashReport: createReporter("crash report"),
    },
  });
  removeLogListener = redirectLogTo(({ text }) => reports.push(`log ${text}`));
  reports = recordToasts(({ text }) => `toast ${text}`);
  currentRunInfo.cloudServicesReady = true;
  registerAndInitInstance("UserController", { apiKey, signOutIfKeyRejected: () => undefined } as never);
  controller = registerAndInitInstance("ApiCallerController", new ApiCallerController());
  // Waits until the settings have been read.
  await prefs.getDelayApiCalls();
});

afterEach(async () => {
  controller.onClose();
  await prefs.getDelayApiCalls();
  currentRunInfo.cloudServicesReady = false;
  currentRunInfo.apiV2LegacyRequests = "";
  clock.reset();
  await platform.end();
  removeLogListener();
});

const waitForPromises = () => new Promise((done) => setImmediate(done));
async function passSecond() {
  clock.step(1000);
  taskTicker.runDueTasks();
  await waitForPromises();
}

test("starts 94 of 100 calls at once if calls may be delayed, and the others one per second after a minute", async () => {
  controller.delayCalls = true;
  const finishedCallNumbers: number[] = [];
  const calls = Array.from({ length: 100 }, (_, n) =>
    ApiCallsV1.getTarget(String(n)).then(() => finishedCallNumbers.push(n)),
  );
  await waitForPromises();
  expect(requests).toHaveLength(94);
  expect(controller.callCountStream.value).toBe(94);
  expect(controller.queueStatsStream.value).toEqual({ queueLength: 6, avgTime: 0 });

  for (let s = 1; s < 60; s++) await passSecond();
  expect(requests).toHaveLength(94);
  const requestCounts: number[] = [];
  for (let s = 0; s < 7; s++) {
    await passSecond();
    requestCounts.push(requests.length);
  }
  expect(requestCounts).toEqual([95, 96, 97, 98, 99, 100, 100]);
  await Promise.all(calls);
  expect(finishedCallNumbers.slice(94)).toEqual([94, 95, 96, 97, 98, 99]);
  expect(controller.queueStatsStream.value).toEqual({ queueLength: 0, avgTime: 0 });
});

test("sends calls with priority before queued ones", async () => {
  controller.delayCalls = true;
  for (let n = 0; n < 99; n++) void ApiCallsV1.getTarget(String(n));
  void ApiCallsV2.getOtherUserProfile_v2({ id: "7", isQueuedAtFront: true });
  void ApiCallsV1.getChainStatus();
  await waitForPromises();
  clock.step(59_000);
  for (let s = 0; s < 3; s++) await passSecond();
  expect(requests.slice(94).map(({ url }) => /selections=chain|id=7|user\/94/.exec(url)?.[0])).toEqual([
    "selections=chain",
    "id=7",
    "user/94",
  ]);
});

test("reports how long queued calls have waited on average, and how many calls there were in the last minute", async () => {
  controller.delayCalls = true;
  for (let n = 0; n < 95; n++) void ApiCallsV1.getTravel();
  clock.step(1000);
  void ApiCallsV1.getTravel();
  clock.step(3000);
  void ApiCallsV1.getTravel();
  expect(controller.queueStatsStream.value).toEqual({ queueLength: 3, avgTime: 7 / 3 });
  clock.step(56_000);
  taskTicker.runDueTasks();
  expect(controller.queueStatsStream.value).toEqual({ queueLength: 2, avgTime: 57.5 });
  for (let s = 0; s < 2; s++) await passSecond();
  expect(controller.queueStatsStream.value).toEqual({ queueLength: 0, avgTime: 0 });
  clock.step(60_000);
  taskTicker.runDueTasks();
  expect(controller.callCountStream.value).toBe(0);
});

test("passes the error on if a queued call can't be started", async () => {
  controller.delayCalls = true;
  for (let n = 0; n < 94; n++) void ApiCallsV1.getTravel();
  const rejectedCall = expect(controller.enqueueApiCall({ apiSelection: "travel" })).rejects.toThrow("no user");
  Object.defineProperty(find("UserController"), "apiKey", {
    get() {
      throw new Error("no user");
    },
  });
  clock.step(60_000);
  taskTicker.runDueTasks();
  await rejectedCall;
});

test("never delays calls if that is switched off, and warns of a high rate at most every 30 s", async () => {
  controller.showApiMaxCallWarning = true;
  for (let n = 0; n < 94; n++) await ApiCallsV1.getTravel();
  expect(reports.filter((line) => line.startsWith("toast"))).toEqual([]);
  for (const waitMs of [0, 10_000, 20_000, 1]) {
    clock.step(waitMs);
    await ApiCallsV1.getTravel();
  }
  expect(requests).toHaveLength(98);
  expect(reports.filter((line) => line.startsWith("toast"))).toEqual([
    "toast API rate (95 calls)!",
    "toast API rate (98 calls)!",
  ]);
});

test("leaves more calls to other tools for a minute after the game has refused one as too many", async () => {
  for (let n = 0; n < 70; n++) await ApiCallsV1.getTravel();
  expect(controller.canSendUrgentCall).toBe(true);
  respond = () => ({ body: '{"error":{"code":5,"error":"Too many requests"}}' });
  await ApiCallsV1.getTravel();
  expect(controller.canSendUrgentCall).toBe(false);
  clock.step(60_000);
  respond = () => ({ body: "{}" });
  for (let n = 0; n < 70; n++) await ApiCallsV1.getTravel();
  expect(controller.canSendUrgentCall).toBe(true);
});

test("stores its settings and loads them at the next start", async () => {
  controller.delayCalls = true;
  controller.showApiRateInDrawer = true;
  await prefs.getDelayApiCalls();
  const restartedController = new ApiCallerController();
  restartedController.onInit();
  await expect
    .poll(() => restartedController.apiSettingsStream.value)
    .toEqual({
      delayCalls: true,
      showApiMaxCallWarning: false,
      showApiRateInDrawer: true,
    });
  restartedController.onClose();
});

test("still counts the last minute's calls after a reload", async () => {
  const stored = new Map<string, string>();
  const setItem = (name: string, text: string) => stored.set(name, text);
  vi.stubGlobal("sessionStorage", { getItem: (name: string) => stored.get(name) ?? null, setItem });
  let closePage = () => {};
  vi.stubGlobal("addEventListener", (_: "pagehide", run: () => void) => (closePage = run));
  onTestFinished(() => void vi.unstubAllGlobals());
  controller.onInit();
  onTestFinished(() => controller.onClose());
  for (let call = 0; call < 75; call++) await ApiCallsV1.getTravel();
  closePage();
  const reloadedController = new ApiCallerController();
  reloadedController.onInit();
  expect([reloadedController.canSendBulkCall, reloadedController.callCountStream.value]).toEqual([false, 75]);
  clock.step(60_000);
  expect(reloadedController.canSendBulkCall).toBe(true);
  reloadedController.onClose();
});

test("sends the right address and headers for each request", async () => {
  currentRunInfo.apiV2LegacyRequests = "money,skills";
  await ApiCallsV1.getFaction("123");
  await ApiCallsV1.getEvents(1768000000);
  await ApiCallsV1.getOwnProfileExtended(3);
  await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: " other&key " });
  await ApiCallsV2.getUserTargetsList_v2(100);
  await ApiCallsV2.getOtherUserProfile_v2({ id: "4" });
  await ApiCallsV2.getMarketItemApi_v2({ id: 206 });
  const api = platform.config.gameApi;
  const queryEnd = `&key=${apiKey}&comment=Kuvo-App&limit=`;
  const queryEndV2 = "comment=Kuvo-App&legacy=money%2Cskills";
  expect(requests.map(({ url }) => url.replace(`${api}/`, ""))).toEqual([
    `faction/123?selections=${queryEnd}100`,
    `user/?selections=events${queryEnd}100&from=1768000000`,
    `user/?selections=profile,bars,networth,cooldowns,notifications,travel,icons,money,education,messages${queryEnd}3`,
    "user/?selections=profile,battlestats,bars&key=other%26key&comment=Kuvo-App&limit=100",
    `v2/user/list?cat=Targets&limit=50&offset=100&sort=ASC&${queryEndV2}`,
    `v2/user?selections=profile%2Cpersonalstats%2Cbazaar%2Cfaction%2Cjob%2Cicons&id=4&cat=all&${queryEndV2}`,
    `v2/market/206/itemmarket?${queryEndV2}`,
  ]);
  expect(requests[0]?.headers).toEqual({ "source-app": "zendra-kuvo" });
  expect(requests[4]?.headers).toEqual({ Authorization: `ApiKey ${apiKey}` });
});

test("requests less about other players once the key has no access to their statistics", async () => {
  respond = ({ url }) => ({
    body: url.includes("personalstats")
      ? '{"error":{"code":16,"error":"No access"}}'
      : '{"profile":{"id":4,"status":{"state":"Hospital"}}}',
  });
  for (let n = 0; n < 2; n++)
    expect(await ApiCallsV2.getOtherUserProfile_v2({ id: "4" })).toMatchObject({ statusState: "Hospital" });
  expect(requests).toHaveLength(3);
});

test("sends no request without an API key or with an invalid id", async () => {
  expect(await ApiCallsV1.getTarget("1?selections=money&x=")).toMatchObject({ errorId: 6 });
  Object.assign(find("UserController")!, { apiKey: "" });
  expect(await ApiCallsV1.getTravel()).toMatchObject({ errorId: 999, zendraErrorDetails: "API key not set yet" });
  expect(await ApiCallsV2.getUserVirus_v2()).toMatchObject({ errorId: 999 });
  expect(requests).toEqual([]);
  expect(controller.apiErrorLog.value).toEqual([]);
});

const createFailingResponse = (kind: "timeout" | "network") => () => {
  throw new PlatformError(kind, `It failed at https://game/?key=${apiKey}`);
};
const longText = "x".repeat(400);

// The game's response, then the expected error code, error details, title in the error log, and analytics event.
test.each<[string, typeof respond, number, string, string, string | null]>([
  ["a game error", () => ({ body: '{"error":{"code":2,"error":"Bad key"}}' }), 2, "", "Zendra Error Code: 2", null],
  ["a time-out", createFailingResponse("timeout"), 100, "", "Zendra Timed Out", null],
  [
    "no connection",
    createFailingResponse("network"),
    0,
    "API CALL ERROR\n[It failed",
    "HTTP Connection Crash",
    "api_call_error",
  ],
  ["a list as error", () => ({ body: '{"error":[]}' }), 0, "API CALL ERROR", "HTTP Connection Crash", "api_call_error"],
  ["an empty object", () => ({ body: "{}" }), 0, "ERROR\n[200: {}]", "HTTP Error Code: 200", "api_status_error"],
  [
    "a status with a code",
    () => ({ status: 502, body: '{"error":{"code":17,"error":"x"}}' }),
    17,
    "API STATUS ERROR\n[502: {",
    "HTTP Error Code: 502",
    "api_status_error",
  ],
  [
    "a status with a text for a code",
    () => ({ status: 500, body: '{"error":{"code":"a","error":"x"}}' }),
    0,
    "API STATUS ERROR\n[500: {",
    "HTTP Error Code: 500",
    "api_status_error",
  ],
  [
    "a page",
    () => ({ body: longText }),
    0,
    `[Reply: ${longText.slice(0, 300)}]`,
    "not JSON at character 0",
    "api_reply_error",
  ],
  ["nothing", () => ({ body: "" }), 0, "returning empty information", "not JSON at character 0", "api_reply_error"],
])(
  "returns a coded error of version 1 for %s, and records it once",
  async (_, failingResponse, errorId, details, title, event) => {
    respond = failingResponse;
    const error = (await ApiCallsV1.getTravel()) as ApiError;
    expect(error).toBeInstanceOf(ApiError);
    expect(error.errorId).toBe(errorId);
    expect(error.kuvoErrorDetails).toContain(details);
    expect(controller.apiErrorLog.value).toMatchObject([{ title, apiVersion: "V1", timestamp: new Date(startTimeMs) }]);
    expect(reports.filter((line) => line.startsWith("event")).map((line) => JSON.parse(line.slice(6))[0])).toEqual(
      event ? [event] : [],
    );
    expect(reports.filter((line) => line.startsWith("crash"))).toEqual([]);
  },
);

test("reports a missing connection only if the request itself failed", async () => {
  const getErrorTexts = async () => {
    const errors = [await ApiCallsV1.getTravel(), await ApiCallsV2.getUserVirus_v2()];
    return errors.map((error) => (error as ApiError).zendraErrorDetails);
  };
  respond = createFailingResponse("network");
  expect(await getErrorTexts()).toEqual(["no connection", "no connection"]);
  for (const unusableResponse of [{ body: "<p>The city sleeps" }, { status: 500, body: "{}" }]) {
    respond = () => unusableResponse;
    expect(await getErrorTexts()).toEqual(["the game gave no usable answer", "the game gave no usable answer"]);
  }
});

test.each<[string, typeof respond, number | null, string, string | null]>([
  [
    "a game error",
    () => ({ body: '{"error":{"code":16,"error":"x"}}' }),
    16,
    "Zendra Api Error: 16",
    "api_status_error",
  ],
  ["a time-out", createFailingResponse("timeout"), 100, "Zendra Timed Out: It failed at https://game/?key=***", null],
  ["a list", () => ({ body: "[]" }), 0, "HTTP Connection Crash: status 200", "api_v2_call_error"],
  ["a broken record", () => ({ body: "{}" }), 0, "HTTP Connection Crash: status 200", "api_v2_call_error"],
  ["a refusal without a reason", () => ({ status: 500, body: "{}" }), null, "", null],
])("records an error of version 2 for %s once", async (_, failingResponse, errorId, title, event) => {
  respond = failingResponse;
  const result = await ApiCallsV2.getUserMarketItemsApi_v2();
  expect(result && (result as ApiError).errorId).toBe(errorId);
  expect(controller.apiErrorLog.value.map((entry) => entry.title)).toEqual(title ? [title] : []);
  expect(reports.filter((line) => line.startsWith("event")).map((line) => JSON.parse(line.slice(6))[0])).toEqual(
    event ? [event] : [],
  );
});

test("removes an API key from errors and logs if a failure or response repeats it", async () => {
  // Places the API key where long texts are cut.
  const textWithKey = `${"x".repeat(292)}${apiKey}`;
  const replies: (typeof respond)[] = [
    createFailingResponse("network"),
    createFailingResponse("timeout"),
    () => ({ body: `<p>${textWithKey}` }),
    () => ({ status: 403, body: `{"a":"${textWithKey}"}` }),
    () => ({ status: 403, body: `{"a":"${"x".repeat(85)}${apiKey}"}` }),
    () => ({ body: `{"error":{"code":77,"error":"Unknown ${apiKey}"}}` }),
  ];
  const errors: unknown[] = [];
  for (respond of replies) {
    errors.push(await ApiCallsV1.getTravel(), await ApiCallsV2.getUserMarketItemsApi_v2());
  }
  expect(errors.filter((error) => error instanceof ApiError).length).toBeGreaterThan(9);
  const loggedText = JSON.stringify([errors, controller.apiErrorLog.value, reports]);
  expect(loggedText).toContain("***");
  expect(loggedText).not.toContain(apiKey.slice(0, 6));
});

test("keeps the newest 30 entries of the error log", () => {
  for (let n = 0; n < 31; n++) controller.recordApiError(`${n}`, "", "V1");
  expect(controller.apiErrorLog.value.map(({ title }) => title)).toEqual(
    Array.from({ length: 30 }, (_, n) => `${n + 1}`),
  );
});

test("returns error 101 and sends a crash report for an unreadable response", async () => {
  respond = () => ({ body: '{"player_id":4,"status":"gone"}' });
  for (const query of [ApiCallsV1.getChainStatus, ApiCallsV1.getOwnProfileBasic, ApiCallsV1.getEvents]) {
    reports = [];
    const error = (await query()) as ApiError;
    expect(error).toMatchObject({ errorId: 101, zendraErrorDetails: "issue with Kuvo data model" });
    expect(reports.filter((line) => line.startsWith("crash report"))).toHaveLength(1);
  }
  respond = () => ({ body: "[1]" });
  expect(await ApiCallsV1.getTravel()).toMatchObject({ errorId: 101 });
});

test("treats missing events, crimes and viruses as no data, not as an error", async () => {
  respond = () => ({ body: '{"events":[],"crimes":null,"virus":null}' });
  expect(await ApiCallsV1.getEvents()).toEqual([]);
  expect(await ApiCallsV1.getFactionCrimes()).toBeNull();
  expect(await ApiCallsV2.getUserVirus_v2()).toBeNull();
  expect(reports.filter((line) => !line.startsWith("log"))).toEqual([]);
});

test("keeps the game's order of events, though their ids are numbers", async () => {
  respond = () => ({ body: '{"events":{"9":{"timestamp":2,"event":"b"},"1":{"timestamp":1,"event":"a"}}}' });
  expect(await ApiCallsV1.getEvents()).toEqual([
    { timestamp: 2, event: "b" },
    { timestamp: 1, event: "a" },
  ]);
});

test("sends requests of the home-screen widgets without the app, and past its full queue", async () => {
  controller.delayCalls = true;
  for (let n = 0; n < 96; n++) void ApiCallsV1.getTravel();
  requests = [];
  respond = () => ({ body: '{"rankedwars":{}}' });
  expect(await ApiCallsV1.getAppWidgetRankedWars("WidgetKey")).not.toBeInstanceOf(ApiError);
  expect(requests[0]?.url).toContain("key=WidgetKey&comment=Kuvo-App&limit=100");
  await ApiCallsV1.getAppWidgetInfo("WidgetKey");
  expect(requests[1]?.url).toContain("&limit=0");
  expect(controller.apiErrorLog.value).toEqual([]);
});
