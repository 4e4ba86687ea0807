import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../../host/testing.ts";
import { standIn } from "../../../testing.ts";
import { setToaster } from "../../../utils/toasts.ts";
import { LoginErrors } from "./login_errors.ts";
import type { ToolPage } from "./page_module.ts";

const form = { refused: false, tooMany: false, form: true };
const granted = { success: true, retryable: false, authUrl: "https://a.test/auth?once=1" };
let platform: TestPlatform;
let page: { isOnGame: boolean; runScript: ReturnType<typeof vi.fn>; loadFromExterior: ReturnType<typeof vi.fn> };
const auth = { tryAutomaticLogins: true, requestZendraRecurrentInitData: vi.fn(async () => granted) };
let told: string[];
let logins: LoginErrors;

beforeEach(async () => {
  platform = await testPlatform();
  vi.useFakeTimers();
  told = [];
  setToaster(({ text }) => {
    told.push(text?.split("\n")[0] ?? "");
    return () => undefined;
  });
  page = { isOnGame: true, runScript: vi.fn(async () => form), loadFromExterior: vi.fn() };
  auth.tryAutomaticLogins = true;
  auth.requestZendraRecurrentInitData.mockReset();
  standIn("UserController", { playerId: 7 });
  standIn("NativeUserProvider", { playerLastLoginMethod: "password", playerSToken: "t" });
  standIn("NativeAuthProvider", auth);
  standIn("WebViewProvider", { autoLoginAttempts: 0, browserShowInForeground: true });
  logins = new LoginErrors(page as unknown as ToolPage);
});
afterEach(async () => {
  vi.useRealTimers();
  await platform.end();
});

test("the game's login form logs the player in again, each time a second later, and out of the tab's history", async () => {
  const failed = { ...granted, success: false, retryable: true };
  auth.requestZendraRecurrentInitData.mockResolvedValueOnce(failed).mockResolvedValueOnce(failed);
  for (const seconds of [1, 2, 3]) {
    const done = logins.assess();
    await vi.advanceTimersByTimeAsync(seconds * 1000 - 1);
    expect(auth.requestZendraRecurrentInitData).toHaveBeenCalledTimes(seconds - 1);
    await vi.advanceTimersByTimeAsync(1);
    await done;
  }
  expect(page.loadFromExterior.mock.calls).toEqual([[true, granted.authUrl]]);
  expect(told.filter((text) => text.startsWith("Temporary"))).toHaveLength(2);
});

test.each([
  ["a form on another site", () => Object.assign(page, { isOnGame: false }), []],
  ["no automatic logins", () => Object.assign(auth, { tryAutomaticLogins: false }), []],
  ["a player without a login", () => standIn("NativeUserProvider", { playerLastLoginMethod: "none" }), []],
  [
    "a wrong password",
    () => page.runScript.mockResolvedValue({ ...form, refused: true }),
    ["Authentication error detected!"],
  ],
  [
    "a player who logged in meanwhile",
    () => page.runScript.mockResolvedValueOnce(form).mockResolvedValue({ ...form, form: false }),
    ["Trying to log back into Zendra"],
  ],
])("nothing is sent for %s", async (_, change, texts) => {
  change();
  const done = logins.assess();
  await vi.advanceTimersByTimeAsync(5000);
  await done;
  expect(auth.requestZendraRecurrentInitData).not.toHaveBeenCalled();
  expect(told).toEqual(texts);
});
