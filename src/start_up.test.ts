import { afterEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../host/testing.ts";
import { prefs } from "./services/prefs.ts";
import { type InjectedStartUpSteps, runStartUpSteps } from "./start_up.ts";
import { currentRunInfo } from "./utils/current_run_info.ts";
import { redirectLogTo } from "./utils/log.ts";

const originalRunFlags = { ...currentRunInfo };
let testDevice: TestPlatform;

afterEach(async () => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  Object.assign(currentRunInfo, originalRunFlags);
  await testDevice.end();
});

test("distinguishes a first start, a normal start and a start after an update", async () => {
  testDevice = await createTestPlatform();
  const startApp = async () => {
    Object.assign(currentRunInfo, originalRunFlags);
    await runStartUpSteps({ registerControllers: () => undefined });
    return [currentRunInfo.firstRunThisInstall, currentRunInfo.appUpdatedThisRun];
  };
  expect(await startApp()).toEqual([true, false]);
  expect(await startApp()).toEqual([false, false]);
  testDevice.config.buildNumber = "666";
  expect(await startApp()).toEqual([false, true]);
  expect(await startApp()).toEqual([false, false]);
});

test.each([
  ["dark", "light", true, "extraDark", "extraDark"],
  ["dark", "light", true, "nonsense", "light"],
  ["dark", "light", false, "extraDark", "light"],
  ["light", "dark", true, "extraDark", "light"],
  ["dark", null, false, "extraDark", "dark"],
] as const)(
  "on a %s device with the theme %s, following the device: %s, and %s as dark theme, starts with %s",
  async (...themeCase) => {
    const [brightness, chosenTheme, isFollowingDevice, darkTheme, expectedTheme] = themeCase;
    testDevice = await createTestPlatform({ colorScheme: brightness });
    if (chosenTheme) await prefs.setAppTheme(chosenTheme);
    await prefs.setSyncDeviceTheme(isFollowingDevice);
    await prefs.setDarkThemeToSync(darkTheme);
    let shownTheme = "";
    await runStartUpSteps({
      async registerControllers() {
        shownTheme = await prefs.getAppTheme();
      },
    });
    expect(shownTheme).toBe(expectedTheme);
  },
);

test("runs every later step when one fails or hangs", async () => {
  testDevice = await createTestPlatform();
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const logLines: string[] = [];
  const stopLog = redirectLogTo(({ text }) => text.startsWith("Error initializing") && logLines.push(text));
  const failStep = async () => {
    throw new Error("broken");
  };
  vi.spyOn(testDevice.hostComputer, "getSimulatedPhone").mockImplementation(failStep);
  vi.spyOn(testDevice.cloud, "init").mockImplementation(failStep);
  vi.spyOn(prefs, "syncBackgroundPrefs").mockImplementation(failStep);
  vi.spyOn(prefs, "setAppCompilation").mockImplementation(failStep);
  const startUpSteps: InjectedStartUpSteps = {
    drainPushInbox: failStep,
    showImportOutcomeAndGetSuccess: failStep,
    registerControllers: failStep,
    setUpNotifications: () => new Promise(() => setImmediate(() => vi.advanceTimersByTime(3000))),
  };
  await runStartUpSteps(startUpSteps);
  await vi.waitFor(() => expect(logLines).toHaveLength(8));
  stopLog();
  expect(logLines).toEqual([
    "Error initializing push inbox: broken",
    "Error initializing background settings: broken",
    "Error initializing app compilation: broken",
    "Error initializing platform specifics: broken",
    "Error initializing backup and theme: broken",
    "Error initializing Firebase: broken",
    "Error initializing controllers: broken",
    "Error initializing notifications: took too long",
  ]);
  expect(currentRunInfo.cloudServicesReady).toBe(false);
});
