import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerFeatures } from "../../config/features.ts";
import { provide, registerAndInitInstance, the } from "../../config/registry.ts";
import { ChainDetails, type ChainModel } from "../../models/chaining/chain_model.ts";
import { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import { OwnProfileBasic } from "../../models/profile/own_profile_basic.ts";
import { chainingFeature } from "../../pages/chaining/register.ts";
import type { ConnectionState } from "../../platform/host_connection.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { recordGameAction } from "../../services/game_actions.ts";
import { prefs } from "../../services/prefs.ts";
import { registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { recordToasts } from "../../utils/testing.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { AudioController } from "../audio_controller.ts";
import { Navigation } from "../navigation.ts";
import { OwnStatusController } from "../own_status/own_status_controller.ts";
import { UserController } from "../user_controller.ts";
import { ChainStatusController } from "./chain_status_controller.ts";
import { followWatcherState } from "./follow_watcher_state.ts";

const startTimeMs = Date.UTC(2026, 4, 4, 12);
let platform: TestPlatform;
let removeLogListener: () => void;
let chainController: ChainStatusController;
/** The chain's state in the game, with times in seconds since the start of the test. */
let gameChain: { hits: number; breaks: number; cooledDown: number; began: number; isDown: boolean };
let requestTimes: number[];
let bringForwardCount: number;

const getSeconds = () => (Date.now() - startTimeMs) / 1000;

function createChainResponse(): ChainModel | ApiError {
  requestTimes.push(getSeconds());
  if (gameChain.isDown) return new ApiError({ errorId: 9 });
  const { hits: current, began } = gameChain;
  const timeout = Math.max(0, gameChain.breaks - getSeconds());
  const cooldown = Math.max(0, gameChain.cooledDown - getSeconds());
  return { chain: { ...ChainDetails.createEmptyRecord(), current, max: 50, timeout, cooldown, start: began } };
}

/** Lets this many seconds pass, with one tick per second. */
async function passSeconds(count: number, onSecondPassed: () => unknown = () => undefined) {
  for (let n = 0; n < count; n++) {
    vi.setSystemTime(Date.now() + 1000);
    taskTicker.runDueTasks();
    await waitForPromises();
    onSecondPassed();
  }
}
const waitForPromises = () => new Promise((done) => setImmediate(done));

function createController(): ChainStatusController {
  registerAndInitInstance("OwnStatusController", new OwnStatusController());
  return registerAndInitInstance("ChainStatusController", new ChainStatusController());
}

beforeEach(async () => {
  removeLogListener = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  vi.useFakeTimers({ toFake: ["Date"], now: startTimeMs });
  gameChain = { hits: 47, breaks: 250, cooledDown: 0, began: 1, isDown: false };
  requestTimes = [];
  bringForwardCount = 0;
  vi.spyOn(ApiCallsV1, "getChainStatus").mockImplementation(async () => createChainResponse());
  vi.spyOn(ApiCallsV1, "getBarsAndPlayerStatus").mockResolvedValue(new ApiError({ errorId: 9 }));
  const user = registerAndInitInstance("UserController", new UserController());
  user.playerId = 7;
  user.factionId = 8;
  registerAndInitInstance("AudioController", new AudioController());
  provide("Navigation", () => new Navigation());
  provide("DeviceNotifications", () => ({ canShow: false, isClientHidden: false }) as never);
  provide("DrawerPageState", () => ({ bringAppInFrontOfBrowser: () => bringForwardCount++ }) as never);
  chainController = createController();
  await chainController.watcherSettings.whenLoaded;
});
afterEach(async () => {
  chainController.deactivateWatcher();
  vi.useRealTimers();
  vi.restoreAllMocks();
  await platform.end();
  removeLogListener();
});

const getPlayedSounds = () => platform.deviceCalls.playedSounds.map((path) => path.split("/").at(-1));
const getNotifications = async () =>
  (await platform.notifications.getShownNotifications()).map(({ title, body }) => `${title} ${body}`);

test("raises the alarm of each alert band at the right second", async () => {
  const alarms: string[] = [];
  await chainController.activateWatcher();
  let soundCount = getPlayedSounds().length;
  await passSeconds(249, () => {
    if (getPlayedSounds().length > soundCount)
      alarms.push(`${chainController.clockText} ${chainController.watchDefcon} ${getPlayedSounds().at(-1)}`);
    soundCount = getPlayedSounds().length;
  });
  expect(alarms).toEqual([
    "02:00 orange1 alert1.wav",
    "01:30 orange2 alert2.wav",
    "01:00 red1 warning1.wav",
    "00:30 red2 warning2.wav",
  ]);
  expect(platform.deviceCalls.vibrationPatterns).toHaveLength(4);
  await vi.waitFor(async () =>
    expect(await getNotifications()).toEqual(["RED CHAIN ALERT! Less than 00:30 remaining!"]),
  );
  expect([chainController.watchDefcon, chainController.pulseColor]).toEqual(["green1", "#4caf50"]);
  const timesBeforeDanger = Array.from({ length: 22 }, (_, n) => n * 10);
  const timesInDanger = Array.from({ length: 15 }, (_, n) => 220 + n * 2);
  expect(requestTimes).toEqual([...timesBeforeDanger, ...timesInDanger]);
});

test("waits until the alarm sounds are stored before the watcher counts as on, even if the connection fails once", async () => {
  vi.spyOn(platform.clientDevice, "preloadSoundsForOffline").mockRejectedValueOnce(new TypeError("Failed to fetch"));
  const onActivated = vi.fn();
  const activation = chainController.activateWatcher().then(onActivated);
  await waitForPromises();
  expect(onActivated).not.toHaveBeenCalled();
  await passSeconds(3);
  await activation;
});

test("extends the time only after a hit, and ignores late and outdated responses", async () => {
  chainController.keepChainUpdated();
  await waitForPromises();
  gameChain.breaks = 270;
  await passSeconds(10);
  expect(chainController.secondsLeft).toBe(240);
  Object.assign(gameChain, { hits: 48, breaks: 310 });
  await passSeconds(10);
  expect(chainController.secondsLeft).toBe(290);
  vi.mocked(ApiCallsV1.getChainStatus).mockResolvedValueOnce({
    chain: { ...ChainDetails.createEmptyRecord(), current: 47, timeout: 25, start: 1 },
  });
  await passSeconds(10);
  expect(chainController.secondsLeft).toBe(280);

  const delayedResponse = Promise.withResolvers<ChainModel | ApiError>();
  vi.mocked(ApiCallsV1.getChainStatus).mockReturnValueOnce(delayedResponse.promise);
  await passSeconds(20);
  delayedResponse.resolve({ chain: { ...ChainDetails.createEmptyRecord(), current: 48, timeout: 3, start: 1 } });
  await waitForPromises();
  expect(chainController.secondsLeft).toBe(260);
});

test("shows the new time left as soon as the player comes from a fight", async () => {
  await chainController.activateWatcher();
  await passSeconds(3);
  gameChain = { ...gameChain, hits: 48, breaks: getSeconds() + 300 };
  recordGameAction();
  await waitForPromises();
  expect(chainController.secondsLeft).toBe(300);
});

test("shows soon that somebody has saved the chain, and sends few requests without a chain", async () => {
  registerMock("WebViewProvider", { isBrowserOnScreen: true, currentTabUrl: () => null });
  gameChain.breaks = getSeconds() + 25;
  await chainController.activateWatcher();
  await passSeconds(3);
  gameChain = { ...gameChain, hits: 48, breaks: getSeconds() + 300 };
  await passSeconds(2);
  expect(chainController.secondsLeft).toBeGreaterThan(290);
  chainController.activatePanicMode();
  gameChain.breaks = getSeconds() + 46;
  await passSeconds(11);
  gameChain = { ...gameChain, hits: 49, breaks: getSeconds() + 300 };
  await passSeconds(2);
  expect(chainController.secondsLeft).toBeGreaterThan(290);
  gameChain = { ...gameChain, hits: 0, breaks: 0 };
  await passSeconds(10);
  vi.mocked(ApiCallsV1.getChainStatus).mockClear();
  for (let seconds = 0; seconds < 10; seconds++) {
    recordGameAction();
    await passSeconds(1);
  }
  expect(vi.mocked(ApiCallsV1.getChainStatus).mock.calls.length).toBeLessThan(2);
  // A few hits aren't a chain yet that the user could lose.
  gameChain = { ...gameChain, hits: 5, breaks: getSeconds() + 45 };
  await passSeconds(20);
  vi.mocked(ApiCallsV1.getChainStatus).mockClear();
  await passSeconds(10);
  expect(chainController.secondsLeft).toBe(15);
  expect(vi.mocked(ApiCallsV1.getChainStatus).mock.calls.length).toBeLessThan(2);
});

test("ignores an outdated response after the chain has ended", async () => {
  gameChain.breaks = 20;
  await chainController.activateWatcher();
  await passSeconds(19);
  const soundCountBefore = getPlayedSounds().length;
  vi.mocked(ApiCallsV1.getChainStatus).mockResolvedValueOnce({
    chain: { ...ChainDetails.createEmptyRecord(), current: 47, timeout: 15, start: 1 },
  });
  await passSeconds(3);
  expect([chainController.secondsLeft, chainController.watchDefcon, getPlayedSounds().length]).toEqual([
    0,
    "green1",
    soundCountBefore,
  ]);
});

test("retries a failed first request as often as for a running chain", async () => {
  gameChain.isDown = true;
  chainController.keepChainUpdated();
  await passSeconds(9);
  gameChain.isDown = false;
  await passSeconds(1);
  expect(chainController.secondsLeft).toBe(240);
});

test("counts a new chain after a cooldown from its own first hits", async () => {
  chainController.keepChainUpdated();
  Object.assign(gameChain, { breaks: 0, cooledDown: 3725 });
  await passSeconds(10);
  expect([chainController.clockText, chainController.pulseColor]).toEqual(["01:01:55", "transparent"]);
  Object.assign(gameChain, { hits: 12, breaks: 330, cooledDown: 0, began: 30 });
  await passSeconds(20);
  expect([chainController.clockText, chainController.secondsLeft]).toEqual(["05:00", 300]);
});

test("raises no alarm when the clock is set, but does so after a sleep of the machine", async () => {
  await chainController.activateWatcher();
  await passSeconds(1);
  const soundCountBefore = getPlayedSounds().length;
  // Moves the end of the chain along with the clock, because changing the device's clock doesn't shorten the chain.
  gameChain.breaks += 150;
  vi.setSystemTime(Date.now() + 150_000);
  await passSeconds(3);
  expect([getPlayedSounds().length, chainController.watchDefcon, chainController.secondsLeft]).toEqual([
    soundCountBefore,
    "green1",
    246,
  ]);

  vi.setSystemTime(Date.now() + 150_000);
  await passSeconds(2);
  expect([chainController.watchDefcon, chainController.secondsLeft]).toEqual(["orange1", 94]);
});

test("asks the game for the time left before it raises an alarm after the page has slept", async () => {
  // Simulates a sleep of the page instead of a changed clock: `performance.now()` advances, too.
  vi.spyOn(performance, "now").mockImplementation(() => Date.now());
  await chainController.activateWatcher();
  await passSeconds(1);
  const soundCountBefore = getPlayedSounds().length;
  Object.assign(gameChain, { hits: 48, breaks: 500 });
  vi.setSystemTime(Date.now() + 200_000);
  await passSeconds(1);
  expect([getPlayedSounds().length, chainController.watchDefcon, chainController.secondsLeft]).toEqual([
    soundCountBefore,
    "green1",
    298,
  ]);

  // Simulates a throttled page, which ticks only every 20 seconds, while the game doesn't respond. The alarm must still
  // sound.
  vi.setSystemTime(Date.now() + 200_000);
  await passSeconds(1);
  expect([chainController.watchDefcon, getPlayedSounds().at(-1)]).toEqual(["orange1", "alert1.wav"]);
  gameChain.isDown = true;
  for (let n = 0; n < 2; n++) {
    vi.setSystemTime(Date.now() + 20_000);
    await passSeconds(1);
  }
  expect(chainController.watchDefcon).toBe("red1");
});

test.each([
  { name: "a fast game", latencyMs: 200, hitAt: 41, expectedAlarmAt: null },
  { name: "a game that takes a second", latencyMs: 1000, hitAt: 43, expectedAlarmAt: null },
  { name: "a slow game", latencyMs: 4000, hitAt: 42, expectedAlarmAt: null },
  { name: "a slow game that still owes an earlier response", latencyMs: 4400, hitAt: 42.5, expectedAlarmAt: null },
  { name: "a slow game without a hit", latencyMs: 4000, hitAt: null, expectedAlarmAt: "00:40" },
  { name: "a game that suddenly is slow", latencyMs: 12_000, slowFrom: 60, hitAt: null, expectedAlarmAt: "00:39" },
  { name: "a game that stops responding", latencyMs: 200, lastResponseAt: 45, hitAt: null, expectedAlarmAt: "00:39" },
])("asks $name for the latest hits before it raises an alarm", async ({ latencyMs, hitAt, ...expected }) => {
  vi.spyOn(performance, "now").mockImplementation(() => Date.now());
  const { slowFrom = Infinity, lastResponseAt = 0, expectedAlarmAt } = expected;
  gameChain.breaks = 255;
  const getSecondsLeft = () => 255 - getSeconds();
  /** Requests on their way to the game, and responses on their way back. */
  const pendingSteps: { dueAt: number; run: () => void }[] = [];
  const wait = (ms: number) => new Promise<void>((run) => pendingSteps.push({ dueAt: Date.now() + ms, run }));
  vi.mocked(ApiCallsV1.getChainStatus).mockImplementation(async () => {
    const halfLatencyMs = (getSecondsLeft() > slowFrom ? 200 : latencyMs) / 2;
    await wait(halfLatencyMs);
    const response = createChainResponse();
    await wait(halfLatencyMs);
    return getSecondsLeft() < lastResponseAt ? new Promise(() => undefined) : response;
  });
  chainController.activatePanicMode();
  await chainController.activateWatcher();
  let alarmAt: string | null = null;
  while (getSecondsLeft() > 35) {
    vi.setSystemTime(Date.now() + 100);
    if (hitAt === getSecondsLeft()) Object.assign(gameChain, { hits: 48, breaks: getSeconds() + 300 });
    for (const step of pendingSteps.splice(0)) step.dueAt <= Date.now() ? step.run() : pendingSteps.push(step);
    await waitForPromises();
    if (Number.isInteger(getSeconds())) taskTicker.runDueTasks();
    if (chainController.watchDefcon === "panic") alarmAt ??= chainController.clockText;
  }
  expect(alarmAt).toBe(expectedAlarmAt);
});

test("ignores outdated responses when the game's clock is corrected", async () => {
  onTestFinished(() => clock.reset());
  await chainController.activateWatcher();
  await passSeconds(20);
  for (const offset of [5_000, -5_000]) {
    clock.setOffset(offset);
    vi.mocked(ApiCallsV1.getChainStatus).mockResolvedValueOnce({
      chain: { ...ChainDetails.createEmptyRecord(), current: 47, timeout: 250, start: 1 },
    });
    await passSeconds(10);
  }
  expect(chainController.secondsLeft).toBe(210);
});

test("raises no alarm from outdated data when the player returns and switches the watcher on", async () => {
  const stopFollowing = chainController.keepChainUpdated();
  await passSeconds(10);
  stopFollowing();
  vi.setSystemTime(Date.now() + 215_000);
  Object.assign(gameChain, { hits: 48, breaks: 500 });
  const lateResponse = Promise.withResolvers<ChainModel | ApiError>();
  vi.mocked(ApiCallsV1.getChainStatus).mockReturnValueOnce(lateResponse.promise);
  chainController.keepChainUpdated();
  await chainController.activateWatcher();
  await passSeconds(2);
  expect(getPlayedSounds()).toEqual(["tick.wav"]);
  lateResponse.resolve(createChainResponse());
  await waitForPromises();
  expect([chainController.watchDefcon, chainController.secondsLeft, getPlayedSounds()]).toEqual([
    "green1",
    273,
    ["tick.wav"],
  ]);
});

test("shows no time left after a long absence until the game has responded", async () => {
  const stopFollowing = chainController.keepChainUpdated();
  await passSeconds(10);
  stopFollowing();
  vi.setSystemTime(Date.now() + 300_000);
  Object.assign(gameChain, { hits: 51, breaks: 500 });
  chainController.keepChainUpdated();
  const initialTimeText = chainController.clockText;
  await waitForPromises();
  expect([initialTimeText, chainController.clockText]).toEqual(["", "03:10"]);
});

test("raises an alarm when the game doesn't respond, and keeps the last known time", async () => {
  await chainController.activateWatcher();
  await passSeconds(1);
  gameChain.isDown = true;
  await passSeconds(28);
  expect(chainController.apiFailed).toBe(false);
  await passSeconds(2);
  expect([chainController.watchDefcon, getPlayedSounds().at(-1)]).toEqual(["apiFail", "connection.wav"]);
  const expectedNotification = "API FAILED UNDER WATCH! Last positive check was at 03:40 remaining!";
  await vi.waitFor(async () => expect(await getNotifications()).toEqual([expectedNotification]));
  gameChain.isDown = false;
  await passSeconds(11);
  expect([chainController.watchDefcon, chainController.clockText]).toEqual(["green1", "03:28"]);
});

test("doesn't mention a last check if the game never responded since the reload", async () => {
  vi.spyOn(performance, "now").mockImplementation(() => Date.now());
  gameChain.isDown = true;
  await chainController.activateWatcher();
  await passSeconds(31);
  const expectedNotification = "API FAILED UNDER WATCH! The time left is unknown!";
  await vi.waitFor(async () => expect(await getNotifications()).toEqual([expectedNotification]));
});

test("says at once why an alarm sounds without a connection, instead of by a notification after the reconnect", async () => {
  vi.spyOn(performance, "now").mockImplementation(() => Date.now());
  const toastTexts = recordToasts(({ text }) => text);
  registerMock("HostConnection", { stateStream: new ValueStream<ConnectionState>("lost") });
  gameChain.isDown = true;
  await chainController.activateWatcher();
  await passSeconds(31);
  expect(toastTexts).toEqual(["The time left is unknown!\nThis device has no connection."]);
  expect(await getNotifications()).toEqual([]);
});

test("attacks once per danger in panic mode, above everything on screen, and silences other alarms", async () => {
  // Simulates an app that is still starting. The panic browser must wait, because the start section closes all open
  // pages.
  const settingsLoad = Promise.withResolvers<void>();
  registerMock("DrawerPageState", {
    bringAppInFrontOfBrowser: () => bringForwardCount++,
    whenAppLoaded: settingsLoad.promise,
  });
  for (const id of [5, 6, 5])
    chainController.addPanicTarget({ ...PanicTargetModel.createEmptyRecord(), id, name: `Player${id}` });
  chainController.activatePanicMode();
  await chainController.activateWatcher();
  await passSeconds(209);
  expect([chainController.pulseColor, getPlayedSounds()]).toEqual(["#ffeb3b", ["tick.wav"]]);
  const colors = new Set<string>();
  await passSeconds(10, () => colors.add(chainController.pulseColor));
  expect([...colors]).toEqual(["#000", "#ffeb3b"]);
  expect(the("Navigation").pages).toEqual([]);
  settingsLoad.resolve();
  await vi.waitFor(() => expect(bringForwardCount).toBe(1));
  expect(getPlayedSounds()).toEqual(["tick.wav", "warning2.wav"]);
  Object.assign(gameChain, { hits: 48, breaks: 270 });
  await passSeconds(12);
  await vi.waitFor(() => expect(bringForwardCount).toBe(2));
  expect(the("Navigation").pages).toMatchObject([
    { name: "WebViewPanic", props: { attackIdList: ["5", "6"], attackNameList: ["Player5", "Player6"] } },
  ]);
});

test("keeps a running attack open when the game doesn't respond for a while", async () => {
  chainController.addPanicTarget({ ...PanicTargetModel.createEmptyRecord(), id: 5 });
  chainController.activatePanicMode();
  gameChain.breaks = 100;
  await chainController.activateWatcher();
  await passSeconds(65);
  await vi.waitFor(() => expect(the("Navigation").pages).toHaveLength(1));
  const [attack] = the("Navigation").pages;
  gameChain.isDown = true;
  await passSeconds(15);
  expect(chainController.watchDefcon).toBe("panic");
  await passSeconds(15);
  expect(chainController.watchDefcon).toBe("apiFail");
  Object.assign(gameChain, { hits: 48, breaks: 135, isDown: false });
  await passSeconds(10);
  expect(chainController.watchDefcon).toBe("panic");
  await vi.waitFor(() => expect(bringForwardCount).toBe(3));
  expect(the("Navigation").pages).toEqual([attack]);
});

test("resets the chain for another player or faction, and stops watching when the player signs out", async () => {
  await chainController.activateWatcher();
  await passSeconds(1);
  registerFeatures([chainingFeature]);
  the("UserController").factionId = 9;
  await vi.waitFor(() => expect([chainController.chainModel, chainController.watcherActive]).toEqual([null, true]));
  await passSeconds(1);
  expect(chainController.chainModel).not.toBeNull();
  the("UserController").removeUser();
  expect([chainController.chainModel, chainController.watcherActive, chainController.statusTimersActive]).toEqual([
    null,
    false,
    false,
  ]);
});

test("raises an alarm after the game has rejected the API key, and keeps watching with a new one", async () => {
  registerFeatures([chainingFeature]);
  Object.assign(the("DrawerPageState"), { openApiKeyForm: () => undefined });
  const user = the("UserController");
  user.apiKey = "DeletedKey";
  await chainController.activateWatcher();
  await passSeconds(1);
  vi.spyOn(ApiCallsV1, "getOwnProfileBasic").mockResolvedValueOnce(new ApiError({ errorId: 2 }));
  await user.signOutIfKeyRejected("DeletedKey");
  gameChain.isDown = true;
  await passSeconds(30);
  expect([chainController.watchDefcon, getPlayedSounds().at(-1)]).toEqual(["apiFail", "connection.wav"]);
  const signIn = (playerId: number, userApiKey: string) =>
    user.setUserDetails({ ...OwnProfileBasic.createEmptyRecord(), playerId, userApiKey, userApiKeyValid: true });
  signIn(7, "NewKey");
  gameChain.isDown = false;
  await passSeconds(10);
  expect([chainController.watcherActive, chainController.watchDefcon]).toEqual([true, "green1"]);
  signIn(8, "OtherPlayersKey");
  await vi.waitFor(() => expect(chainController.watcherActive).toBe(false));
});

/** Simulates a reload of the client: creates a new controller, which reads the state from the host. */
async function reloadWatcher() {
  chainController = createController();
  await followWatcherState();
}
const getStoredState = async () => ((await platform.keyValue.get("kuvo_watch")) as string[])[0];

test("keeps the chain watcher as the user has last set it, and warns about blocked sounds", async () => {
  const toastTexts: string[] = recordToasts(
    ({ text }) => text,
    () => void toastTexts.pop(),
  );
  registerMock("HostConnection", { stateStream: new ValueStream<ConnectionState>("open") });
  platform.clientDevice.canPlaySound = () => false;
  // Earlier versions also stored the settings here.
  await platform.keyValue.set("kuvo_watch", ["panic", String(startTimeMs), "7", "{}", "sound"]);
  // Simulates a start at which the user isn't loaded yet.
  the("UserController").factionId = 0;
  await reloadWatcher();
  expect(chainController).toMatchObject({ watcherActive: true, panicModeActive: true });
  Object.assign(the("UserController"), { apiKey: "key", factionId: 8 });
  await passSeconds(1);
  expect(chainController.secondsLeft).toBe(249);
  expect(toastTexts).toEqual([expect.stringMatching("silent until you tap the page")]);
  platform.clientDevice.canPlaySound = () => true;
  await passSeconds(1);
  expect(toastTexts).toEqual([]);

  chainController.enablePanicMode(false);
  await reloadWatcher();
  expect(chainController).toMatchObject({ watcherActive: true, panicModeActive: false });
  expect(getPlayedSounds()).toEqual([]);
  chainController.deactivateWatcher();
  await reloadWatcher();
  expect(chainController.watcherActive).toBe(false);
});

test.each([
  { change: "nothing else", expectedState: "chain" },
  { change: "a later choice on another device", stateChosenLater: "panic", expectedState: "panic" },
  { change: "another player", player: 8, expectedState: "" },
  { change: "the use of another device", isUsedElsewhere: true, expectedState: "" },
])(
  "keeps the newest choice if one on this device is followed by a reload and $change",
  async ({ expectedState, ...changes }) => {
    const { stateChosenLater, player = 7, isUsedElsewhere = false } = changes;
    const values = new Map<string, string>();
    const getItem = (key: string) => values.get(key) ?? null;
    const [setItem, removeItem] = [values.set.bind(values), values.delete.bind(values)];
    vi.stubGlobal("sessionStorage", { getItem, setItem, removeItem });
    onTestFinished(() => void vi.unstubAllGlobals());
    await reloadWatcher();
    await platform.keyValue.set("kuvo_watch", ["", String(startTimeMs - 1000), "7"]);
    vi.spyOn(platform.keyValue, "set").mockRejectedValueOnce(new PlatformError("gone", ""));
    await chainController.activateWatcher();
    await prefs.setLastPlayerId(player);
    if (stateChosenLater) await platform.keyValue.set("kuvo_watch", [stateChosenLater, String(startTimeMs + 1), "7"]);
    if (isUsedElsewhere)
      platform.context.emitToHostAndClient("sounds", { watcherState: [], watcherSettings: [], alarms: [] });
    await reloadWatcher();
    expect([chainController.watcherActive, await getStoredState()]).toEqual([expectedState !== "", expectedState]);
  },
);

test("tells each new client that the chain watcher went off, until the user has read it or switches it on", async () => {
  const toasts = recordToasts((toast) => toast);
  await platform.keyValue.set("kuvo_watch", ["unwatched"]);
  await reloadWatcher();
  await reloadWatcher();
  expect([chainController.watcherActive, toasts.length]).toEqual([false, 2]);
  toasts[1]!.action!.run();
  toasts[1]!.onClosed!();
  expect([chainController.watcherActive, await getStoredState()]).toEqual([true, "chain"]);
  chainController.deactivateWatcher();
  await reloadWatcher();
  expect([chainController.watcherActive, toasts.length]).toEqual([false, 2]);
});

test("sounds a waiting client's alarms with the active client's settings, and leaves attacks and the screen to it", async () => {
  const connectionState = new ValueStream<ConnectionState>("open");
  registerMock("HostConnection", { stateStream: connectionState });
  await followWatcherState();
  const keepScreenOn = vi.spyOn(platform.clientDevice, "keepScreenOn");
  chainController.addPanicTarget({ ...PanicTargetModel.createEmptyRecord(), id: 1 });
  connectionState.set("elsewhere");
  keepScreenOn.mockClear();
  // Expects that the chain isn't requested for a chain bar under the notice that covers the app.
  const hideChainBar = chainController.keepChainUpdated();
  requestTimes = [];
  await passSeconds(60);
  expect(requestTimes).toEqual([]);

  const { watcherSettings: settingsOnOtherDevice } = new ChainStatusController();
  settingsOnOtherDevice.changeSettings({ panicValue: 100, vibration: false });
  await vi.waitFor(async () => expect(await prefs.getChainWatcherSettings()).toContain('Value":100'));
  const emitState = (state: string, playerId = "7") =>
    platform.context.emitToHostAndClient("sounds", {
      watcherState: [state, "0", playerId],
      watcherSettings: [],
      alarms: [],
    });
  emitState("panic");
  await passSeconds(95);
  expect([chainController.watchDefcon, getPlayedSounds()]).toEqual(["panic", ["warning2.wav"]]);
  // Expects no second alarm when the user goes on to another device while the chain is in danger.
  emitState("panic");
  await passSeconds(2);
  expect(getPlayedSounds()).toEqual(["warning2.wav"]);
  expect([platform.deviceCalls.vibrationPatterns, bringForwardCount]).toEqual([[], 0]);
  expect(ApiCallsV1.getBarsAndPlayerStatus).not.toHaveBeenCalled();
  expect(keepScreenOn).not.toHaveBeenCalledWith(true);
  emitState("chain");
  expect(chainController).toMatchObject({ watcherActive: true, panicModeActive: false });
  // Another player has signed in, whose chain this client can't request.
  emitState("chain", "8");
  expect(chainController.watcherActive).toBe(false);
  hideChainBar();
});

test("stores the player's choices, and skips only unreadable entries", async () => {
  chainController.watcherSettings.changeSettings({ vibration: false, apiFailurePanic: false });
  chainController.enablePanicMode(true);
  chainController.watcherSettings.changeBands((bands) => bands.setBandRange("red2", 0, 50));
  for (const id of [1, 2, 3]) chainController.addPanicTarget({ ...PanicTargetModel.createEmptyRecord(), id });
  chainController.watcherSettings.reorderPanicTarget(0, 2);
  await vi.waitFor(async () => expect(await prefs.getChainWatcherPanicTargets()).toHaveLength(3));
  await prefs.setChainWatcherPanicTargets(["{", ...(await prefs.getChainWatcherPanicTargets())]);

  const { watcherSettings: choices } = createController();
  // Changes the list before the stored targets are loaded.
  choices.addPanicTarget({ ...PanicTargetModel.createEmptyRecord(), id: 4 });
  await vi.waitFor(() => expect(choices.panicTargets.map(({ id }) => id)).toEqual([2, 3, 1, 4]));
  expect(choices).toMatchObject({ sound: true, vibration: false, apiFailurePanic: false, panicModeEnabled: true });
  expect(choices.alertBands.getBand("red1")).toEqual({ enabled: true, min: 40, max: 60 });

  await prefs.setChainWatcherSettings("no settings");
  const { watcherSettings: defaultSettings } = createController();
  await vi.waitFor(() => expect(defaultSettings.panicTargets).toHaveLength(4));
  expect(defaultSettings.alertBands.getBand("red1")).toEqual({ enabled: true, min: 30, max: 60 });
});
