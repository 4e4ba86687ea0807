import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { NativeAuthProvider, Renewal } from "../../../providers/native_login/native_auth_provider.ts";
import { standIn, type TestApp, testApp } from "../../../testing.ts";
import { hearToasts } from "../../../utils/testing.ts";
import type { ToastRequest } from "../../../utils/toasts.ts";
import { LoginErrors, loginModule } from "./login_errors.ts";
import type { ToolPage } from "./page_module.ts";

const form = { refused: false, form: true, typed: false };
const loggedIn = { ...form, form: false };
const granted: Renewal = {
  success: true,
  retryable: false,
  message: "",
  statusCode: null,
  authUrl: "https://game.test/auth?to=",
};
const refused: Renewal = { ...granted, success: false, authUrl: "" };

let app: TestApp;
let page: { isOnGame: boolean; currentUrl: string; shown: typeof form; loads: unknown[][] };
let auth: NativeAuthProvider;
let told: ToastRequest[];
let logins: LoginErrors;
const request = vi.fn(async () => granted);

beforeEach(async () => {
  app = await testApp();
  request.mockReset().mockResolvedValue(granted);
  told = hearToasts((toast) => toast);
  page = { isOnGame: true, currentUrl: "https://game.test/gym.php?a=1&b=2", shown: form, loads: [] };
  standIn("NativeUserProvider", { isLoggedIn: true });
  auth = standIn("NativeAuthProvider", {
    tryAutomaticLogins: true,
    lastAuthRedirect: 1,
    requestZendraRecurrentInitData: request,
  });
  const asked = {
    runScript: async () => page.shown,
    loadFromExterior: (...load: unknown[]) => void page.loads.push(load),
  };
  logins = new LoginErrors(Object.assign(page, asked) as unknown as ToolPage);
});
afterEach(() => app.end());

const texts = () => told.map(({ text }) => text.split("\n")[0]);
const wanted = [true, `${granted.authUrl}https%3A%2F%2Fgame.test%2Fgym.php%3Fa%3D1%26b%3D2`];

test("the login form leads to what the player wanted by one attempt, until a page has shown them logged in", async () => {
  await logins.assess();
  await logins.assess();
  expect(page.loads).toEqual([wanted]);
  page.shown = loggedIn;
  await logins.assess();
  page.shown = form;
  await logins.assess();
  expect(page.loads).toEqual([wanted, wanted]);
});

test("a game that doesn't answer is asked again with the next page or when the player wants that; one that refuses isn't", async () => {
  const late = { ...refused, retryable: true };
  request.mockResolvedValueOnce(late).mockResolvedValueOnce(late).mockResolvedValueOnce(refused);
  await logins.assess();
  await logins.assess();
  told.at(-1)!.action!.run();
  await vi.waitFor(() => expect(texts().at(-1)).toMatch(/^Browser error/));
  expect(told.at(-1)!.action).toBeUndefined();
  await logins.assess();
  expect([request.mock.calls.length, page.loads]).toEqual([3, []]);
});

test("a new login that the player asked for comes with the next page, but not in an attack", async () => {
  page.shown = loggedIn;
  auth.lastAuthRedirect = 0;
  page.currentUrl = "https://game.test/page.php?sid=attack&user2ID=7";
  await logins.assess();
  expect(page.loads).toEqual([]);
  page.currentUrl = "https://game.test/gym.php?a=1&b=2";
  await logins.assess();
  await logins.assess();
  expect(page.loads).toEqual([wanted]);
});

test.each([
  ["a form on another site", () => Object.assign(page, { isOnGame: false }), []],
  ["no automatic logins", () => Object.assign(auth, { tryAutomaticLogins: false }), []],
  ["a player without a login", () => standIn("NativeUserProvider", { isLoggedIn: false }), []],
  ["a wrong password", () => Object.assign(page.shown, { refused: true }), ["Authentication error detected!"]],
])("nothing is sent for %s", async (_, change, said) => {
  page.shown = { ...form };
  change();
  await logins.assess();
  expect([request.mock.calls.length, texts()]).toEqual([0, said]);
});

test("who logs in by hand meanwhile isn't disturbed", async () => {
  request.mockImplementationOnce(async () => {
    page.shown = { ...form, typed: true };
    return granted;
  });
  await logins.assess();
  expect(page.loads).toEqual([]);
});

test("who goes to another page meanwhile is logged in there", async () => {
  request.mockImplementationOnce(async () => {
    // It has no content yet.
    Object.assign(page, { shown: null });
    return granted;
  });
  await logins.assess();
  expect(page.loads).toEqual([]);
  page.shown = form;
  await logins.assess();
  expect(page.loads).toEqual([wanted]);
});

test("a page that was there before the app's own is looked at once the player sees it", () => {
  const assessErrorCases = vi.fn();
  const open = observable({ isSeen: true, progress: 0 });
  const { dispose } = loginModule(Object.assign(open, { assessErrorCases }) as unknown as ToolPage);
  runInAction(() => {
    open.progress = 1;
  });
  expect(assessErrorCases).toHaveBeenCalledOnce();
  dispose?.();
});
