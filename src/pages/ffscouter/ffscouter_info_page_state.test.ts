import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { register } from "../../config/registry.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { FFScouterFlightsController } from "../../providers/ffscouter/ffscouter_flights_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { recordToasts } from "../../utils/testing.ts";
import { FFScouterInfoPageState } from "./ffscouter_info_page_state.ts";

const mainKey = "MainKey123456789";
const ownKey = "OwnKey1234567890";

let platform: TestPlatform;
let settings: SettingsProvider;
let user: UserController;
let asked: string[];
let toasts: string[];
/** What the service says, by the end of its address. */
let answers: Record<string, () => { status?: number; [member: string]: unknown }>;
const close = vi.fn();

beforeEach(async () => {
  platform = await testPlatform();
  asked = [];
  answers = { "check-key": () => ({ is_registered: true }), register: () => ({ message: "Welcome!" }) };
  const request = async ({ url }: { url: string }) => {
    const what = /([\w-]+)(\?|$)/.exec(new URL(url).pathname)![1]!;
    asked.push(what);
    const { status = 200, ...reply } = answers[what]!();
    return { status, reason: "", headers: {}, cookies: [], body: new TextEncoder().encode(JSON.stringify(reply)) };
  };
  Object.defineProperty(platform, "http", { value: { request } });
  toasts = recordToasts(({ text }) => text);
  close.mockClear();
  settings = register("SettingsProvider", new SettingsProvider());
  user = register("UserController", new UserController());
  user.setUserDetails({ ...user.basic!, playerId: 7, userApiKey: mainKey } as never);
});
afterEach(async () => {
  await platform.end();
});

const open = (openKeySetup = false) => new FFScouterInfoPageState({ openKeySetup, close });
const storedKey = async () =>
  (await prefs.getAlternativeFFScouterKeyEnabled()) ? prefs.getAlternativeFFScouterKey() : null;

test("a new key is checked, registered, saved, and then used", async () => {
  const page = open();
  expect(page.keySetupExpanded).toBe(true);
  answers["check-key"] = () => ({ is_registered: false });
  page.edit(` ${ownKey} `);
  await page.checkKey();
  expect([page.about.registered, await storedKey()]).toEqual([false, null]);
  await page.registerKey();
  expect(page.about).toMatchObject({ registered: true, registeredNow: true, savedAsAlternative: true });
  expect([await storedKey(), user.alternativeFFScouterKey]).toEqual([ownKey, ownKey]);
  await page.acceptAndEnable();
  expect([settings.ffScouterEnabledStatus, close.mock.calls.length]).toEqual([1, 1]);
  expect(asked).toEqual(["check-key", "register"]);

  const again = open();
  expect([again.keySetupExpanded, again.key, again.alternativeKey]).toEqual([false, ownKey, "dedicated"]);
  expect(open(true).keySetupExpanded).toBe(true);
});

test.each(["checkKey", "registerKey", "acceptAndEnable"] as const)(
  "who types on, or leaves, during %s gets no key stored that wasn't checked",
  async (ask) => {
    for (const goOn of [
      (page: FFScouterInfoPageState) => page.edit("OwnKey12"),
      ({ dispose }: FFScouterInfoPageState) => dispose(),
    ]) {
      const page = open();
      page.edit(ownKey);
      const asking = page[ask]();
      goOn(page);
      await asking;
      expect(page.about).toMatchObject({ checking: false, registering: false, enabling: false, registered: null });
      expect([await storedKey(), settings.ffScouterEnabledStatus, toasts.length]).toEqual([null, -1, 0]);
    }
  },
);

test("who comes because the key in use isn't registered can register just that one", async () => {
  const page = new FFScouterInfoPageState({ openKeySetup: true, isUnregistered: true, close });
  expect([page.key, page.about.registered, page.keySetupExpanded]).toEqual([mainKey, false, true]);
  await page.registerKey();
  expect([page.about.registeredNow, asked, await storedKey()]).toEqual([true, ["register"], null]);
});

test.each([false, true])(
  "what the service refused to a key it answers as soon as that is registered (left: %s)",
  async (leaves) => {
    settings.ffScouterEnabledStatus = 1;
    const { players } = new FFScouterFlightsController();
    answers["player-flights"] = () => ({ status: 401, code: 6, error: "Unknown key" });
    expect(await players.fetch(5)).toBeNull();
    answers["player-flights"] = () => ({ player_id: 5 });
    const page = new FFScouterInfoPageState({ isUnregistered: true, close });
    const registration = page.registerKey();
    if (leaves) page.dispose();
    await registration;
    expect(await players.fetch(5)).toMatchObject({ playerId: 5 });
  },
);

test.each([
  [7, "Too many attempts. Please wait and try again."],
  [6, "Key is invalid. Please check and try again."],
  [3, "The service's own words"],
])("a registration refused with %i says so", async (code, registerError) => {
  answers.register = () => ({ status: 400, code, error: "The service's own words" });
  const page = open();
  page.edit(ownKey);
  await page.registerKey();
  expect([page.about.registerError, page.about.registered, await storedKey()]).toEqual([registerError, null, null]);
});

test("the main key is never stored as another one", async () => {
  answers.register = () => ({ status: 400, code: 8, error: "known" });
  const page = open();
  page.edit(mainKey);
  await page.checkKey();
  await page.registerKey();
  expect([page.isSameAsMainKey, page.about.registered, await storedKey()]).toEqual([true, true, null]);
});

test.each([
  ["no key", "", () => ({}), 1, null, ""],
  ["half a key", "Own", () => ({}), 1, null, ""],
  ["the main key", mainKey, () => ({}), 1, null, ""],
  ["a registered key", ownKey, () => ({ is_registered: true }), 1, ownKey, "FFScouter key saved."],
  [
    "an unregistered key",
    ownKey,
    () => ({ is_registered: false }),
    -1,
    null,
    "Your FFScouter key isn't registered yet.",
  ],
  [
    "a service that is down",
    ownKey,
    () => {
      throw new PlatformError("timeout", "");
    },
    1,
    null,
    "Request timed out",
  ],
])("the player agrees with %s in the field", async (_, key, answer, status, stored, toast) => {
  answers["check-key"] = answer;
  const page = open();
  page.edit(key);
  page.keySetupExpanded && page.toggleKeySetup();
  await page.acceptAndEnable();
  expect([settings.ffScouterEnabledStatus, close.mock.calls.length]).toEqual([status, status === 1 ? 1 : 0]);
  expect([await storedKey(), page.keySetupExpanded]).toEqual([stored, status !== 1]);
  expect(toasts).toEqual(toast ? [expect.stringContaining(toast)] : []);
});
