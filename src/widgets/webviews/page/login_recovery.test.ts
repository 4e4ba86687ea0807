import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { LoginAddressResult, NativeAuthProvider } from "../../../providers/native_login/native_auth_provider.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { createTestApp, registerMock, type TestApp } from "../../../testing.ts";
import { recordToasts } from "../../../utils/testing.ts";
import type { ToastRequest } from "../../../utils/toasts.ts";
import { LoginRecovery, loginRecoveryModule } from "./login_recovery.ts";
import type { TabPage } from "./page_module.ts";

const loginFormState = { isLoginRefused: false, hasLoginForm: true, isLoggedIn: false, hasTypedText: false };
const loggedInState = { ...loginFormState, hasLoginForm: false, isLoggedIn: true };
/** A page that has loaded, but hasn't yet drawn what shows whether the user is logged in. */
const undrawnState = { ...loginFormState, hasLoginForm: false };
const grantedReply: LoginAddressResult = {
  success: true,
  retryable: false,
  message: "",
  statusCode: null,
  authUrl: "https://game.test/auth?to=",
};
const refusedReply: LoginAddressResult = { ...grantedReply, success: false, authUrl: "" };

let app: TestApp;
let page: {
  isOnGame: boolean;
  isVisible: boolean;
  currentUrl: string;
  openedPageCount: number;
  loginState: typeof loginFormState;
};
let nativeAuthProvider: NativeAuthProvider;
let shownToasts: ToastRequest[];
let loginRecovery: LoginRecovery;
let openedLoginUrls: string[];
const requestLogin = vi.fn(async () => grantedReply);

beforeEach(async () => {
  app = await createTestApp();
  requestLogin.mockReset().mockResolvedValue(grantedReply);
  shownToasts = recordToasts((toast) => toast);
  page = {
    isOnGame: true,
    isVisible: true,
    currentUrl: "https://game.test/gym.php?a=1&b=2",
    openedPageCount: 0,
    loginState: loginFormState,
  };
  registerMock("NativeUserProvider", { hasStoredLogin: true });
  nativeAuthProvider = registerMock("NativeAuthProvider", {
    tryAutomaticLogins: true,
    lastAuthRedirect: 1,
    requestZendraRecurrentInitData: requestLogin,
  });
  openedLoginUrls = [];
  loginRecovery = new LoginRecovery(Object.assign(page, { runScript: async () => page.loginState }), (url) =>
    openedLoginUrls.push(url),
  );
});
afterEach(() => app.end());

const getToastTitles = () => shownToasts.map(({ text }) => text.split("\n")[0]);
const expectedLoginUrl = `${grantedReply.authUrl}https%3A%2F%2Fgame.test%2Fgym.php%3Fa%3D1%26b%3D2`;

test("logs in once and opens the page that the user wanted, then again only after a page without the login form", async () => {
  await loginRecovery.recoverLogin();
  await loginRecovery.recoverLogin();
  expect(openedLoginUrls).toEqual([expectedLoginUrl]);
  page.loginState = loggedInState;
  await loginRecovery.recoverLogin();
  page.loginState = loginFormState;
  await loginRecovery.recoverLogin();
  expect(openedLoginUrls).toEqual([expectedLoginUrl, expectedLoginUrl]);
});

test("waits for a login form that the page draws late, and returns to the address before the redirect", async () => {
  loginRecovery.onLoadStart(page.currentUrl);
  Object.assign(page, {
    loginState: undrawnState,
    currentUrl: "https://game.test/login.php",
  });
  const recovery = loginRecovery.recoverLogin();
  setTimeout(() => Object.assign(page, { loginState: loginFormState }), 100);
  await recovery;
  expect(openedLoginUrls).toEqual([expectedLoginUrl]);
  // The page after a refused login is a late login form, too.
  page.loginState = undrawnState;
  const nextRecovery = loginRecovery.recoverLogin();
  setTimeout(() => Object.assign(page, { loginState: loginFormState }), 100);
  await nextRecovery;
  expect(openedLoginUrls).toHaveLength(1);
});

test.each([
  ["a logout that redirects to the login page", "https://game.test/login.php", "https://game.test/logout.php"],
  ["a logout that shows the login form itself", "https://game.test/page.php?sid=logout", ""],
  ["a visit to the login page", "https://game.test/login.php", ""],
])("opens the home page after %s", async (_, currentUrl, urlBeforeRedirect) => {
  page.currentUrl = currentUrl;
  loginRecovery.onLoadStart(urlBeforeRedirect);
  await loginRecovery.recoverLogin();
  expect(openedLoginUrls).toEqual([`${grantedReply.authUrl}${encodeURIComponent(getGameUrl(""))}`]);
});

test("repeats a failed login on the next page or by the user's tap, but not a refused one", async () => {
  const retryableReply = { ...refusedReply, retryable: true };
  requestLogin
    .mockResolvedValueOnce(retryableReply)
    .mockResolvedValueOnce(retryableReply)
    .mockResolvedValueOnce(refusedReply);
  await loginRecovery.recoverLogin();
  await loginRecovery.recoverLogin();
  shownToasts.at(-1)!.action!.run();
  await vi.waitFor(() => expect(getToastTitles().at(-1)).toMatch(/^Browser error/));
  expect(shownToasts.at(-1)!.action).toBeUndefined();
  await loginRecovery.recoverLogin();
  expect([requestLogin.mock.calls.length, openedLoginUrls]).toEqual([3, []]);
});

test("logs in on the next page when the user asks for it, but not during an attack", async () => {
  page.loginState = loggedInState;
  nativeAuthProvider.lastAuthRedirect = 0;
  page.currentUrl = "https://game.test/page.php?sid=attack&user2ID=7";
  await loginRecovery.recoverLogin();
  expect(openedLoginUrls).toEqual([]);
  page.currentUrl = "https://game.test/gym.php?a=1&b=2";
  await loginRecovery.recoverLogin();
  await loginRecovery.recoverLogin();
  expect(openedLoginUrls).toEqual([expectedLoginUrl]);
});

test.each([
  ["a form on another site", () => Object.assign(page, { isOnGame: false }), []],
  ["automatic logins switched off", () => Object.assign(nativeAuthProvider, { tryAutomaticLogins: false }), []],
  ["no stored login", () => registerMock("NativeUserProvider", { hasStoredLogin: false }), []],
  [
    "a wrong password",
    () => Object.assign(page.loginState, { isLoginRefused: true }),
    ["Authentication error detected!"],
  ],
])("sends no login request with %s", async (_, change, said) => {
  page.loginState = { ...loginFormState };
  change();
  await loginRecovery.recoverLogin();
  expect([requestLogin.mock.calls.length, getToastTitles()]).toEqual([0, said]);
});

test("doesn't disturb a user who has started to log in by hand", async () => {
  requestLogin.mockImplementationOnce(async () => {
    page.loginState = { ...loginFormState, hasTypedText: true };
    return grantedReply;
  });
  await loginRecovery.recoverLogin();
  expect(openedLoginUrls).toEqual([]);
});

test("logs in on the next page if the user opens one during the request", async () => {
  requestLogin.mockImplementationOnce(async () => {
    // Simulates a new page that has no content yet.
    Object.assign(page, { loginState: null });
    return grantedReply;
  });
  await loginRecovery.recoverLogin();
  expect(openedLoginUrls).toEqual([]);
  page.loginState = loginFormState;
  await loginRecovery.recoverLogin();
  expect(openedLoginUrls).toEqual([expectedLoginUrl]);
});

test("logs in again if another page was opened before the login had loaded, but not after a refused login", async () => {
  const loadLoginForm = async () => {
    loginRecovery.onLoadStart();
    await loginRecovery.recoverLogin();
  };
  await loadLoginForm();
  page.openedPageCount++;
  await loadLoginForm();
  expect(openedLoginUrls).toHaveLength(2);
  // The second login leads to the form again. The user then opens another page.
  await loadLoginForm();
  page.openedPageCount++;
  await loadLoginForm();
  expect(openedLoginUrls).toHaveLength(2);
});

test("checks the login as soon as the document exists, and again after the load", () => {
  const assessErrorCases = vi.fn();
  const openPage = observable({ isVisible: true, loadPhase: "requested" });
  const { dispose } = loginRecoveryModule(Object.assign(openPage, { assessErrorCases }) as unknown as TabPage);
  const callCounts = ["started", "documentReady", "ended"].map((loadPhase) => {
    runInAction(() => Object.assign(openPage, { loadPhase }));
    return assessErrorCases.mock.calls.length;
  });
  expect(callCounts).toEqual([0, 1, 2]);
  dispose?.();
});
