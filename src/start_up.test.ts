import { afterEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../host/testing.ts";
import { prefs } from "./services/prefs.ts";
import { type StartUpParts, startUp } from "./start_up.ts";
import { onLog } from "./utils/log.ts";
import { runFlags } from "./utils/run_flags.ts";

const flags = { ...runFlags };
let device: TestPlatform;

afterEach(async () => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  Object.assign(runFlags, flags);
  await device.end();
});

test("distinguishes a first start, a normal start and a start after an update", async () => {
  device = await testPlatform();
  const start = async () => {
    Object.assign(runFlags, flags);
    await startUp({ registerControllers: () => undefined });
    return [runFlags.firstRunThisInstall, runFlags.appUpdatedThisRun];
  };
  expect(await start()).toEqual([true, false]);
  expect(await start()).toEqual([false, false]);
  device.config.buildNumber = "666";
  expect(await start()).toEqual([false, true]);
  expect(await start()).toEqual([false, false]);
});

test.each([
  ["dark", "light", true, "extraDark", "extraDark"],
  ["dark", "light", true, "nonsense", "light"],
  ["dark", "light", false, "extraDark", "light"],
  ["light", "dark", true, "extraDark", "light"],
  ["dark", null, false, "extraDark", "dark"],
] as const)(
  "on a %s device with the theme %s, following the device: %s, and %s as dark theme, starts with %s",
  async (...row) => {
    const [brightness, chosen, follows, forDark, theme] = row;
    device = await testPlatform({ brightness });
    if (chosen) await prefs.setAppTheme(chosen);
    await prefs.setSyncDeviceTheme(follows);
    await prefs.setDarkThemeToSync(forDark);
    let shown = "";
    await startUp({
      async registerControllers() {
        shown = await prefs.getAppTheme();
      },
    });
    expect(shown).toBe(theme);
  },
);

test("runs every later step when one fails or hangs", async () => {
  device = await testPlatform();
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const lines: string[] = [];
  const stopLog = onLog(({ text }) => text.startsWith("Error initializing") && lines.push(text));
  const fail = async () => {
    throw new Error("broken");
  };
  vi.spyOn(device.device, "info").mockImplementation(fail);
  vi.spyOn(device.cloud, "init").mockImplementation(fail);
  vi.spyOn(prefs, "syncBackgroundPrefs").mockImplementation(fail);
  vi.spyOn(prefs, "setAppCompilation").mockImplementation(fail);
  const parts: StartUpParts = {
    drainPushInbox: fail,
    importBackup: fail,
    registerControllers: fail,
    setUpNotifications: () => new Promise(() => setImmediate(() => vi.advanceTimersByTime(3000))),
  };
  await startUp(parts);
  await vi.waitFor(() => expect(lines).toHaveLength(8));
  stopLog();
  expect(lines).toEqual([
    "Error initializing push inbox: broken",
    "Error initializing background settings: broken",
    "Error initializing app compilation: broken",
    "Error initializing platform specifics: broken",
    "Error initializing backup and theme: broken",
    "Error initializing Firebase: broken",
    "Error initializing controllers: broken",
    "Error initializing notifications: took too long",
  ]);
  expect(runFlags.cloudServicesReady).toBe(false);
});
