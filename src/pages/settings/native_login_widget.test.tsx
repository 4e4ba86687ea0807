/*
 * Tests the login card through its visible fields and buttons, against a local game server that
 * runs with the test app. Before each test a player is signed in, the card is rendered with a new
 * state and then expanded, so the tests start at the open login form. The tests steer the server
 * through its control address to make it refuse logins or demand a captcha, and read the recorded
 * toasts, the providers and the stored login to see the result.
 */
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import type { LoginRefusal } from "../../platform/game_login.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { createTestApp, registerMock, type TestApp } from "../../testing.ts";
import { recordToasts } from "../../utils/testing.ts";
import { NativeLoginWidget } from "./native_login_widget.tsx";
import { NativeLoginWidgetState } from "./native_login_widget_state.ts";

let app: TestApp;
/**
 * Filled by recordToasts as toasts appear, and replaced before each test, so a test can compare
 * the whole list.
 */
let shownToasts: string[];
const email = "mara@quill.example";
/**
 * Stands in for ending the browser's game session. It is shared by the tests and not reset here,
 * which matters for a second test that counts its calls.
 */
const endSession = vi.fn(async () => undefined);

beforeEach(async () => {
  app = await createTestApp({ withLocalGame: true });
  shownToasts = recordToasts(({ text }) => text);
  // Replaces the web views, so that a logout can be observed without a real browser view.
  Object.defineProperty(app, "webViews", {
    value: { endAndForgetGameSession: endSession, getViewIds: async () => [] },
  });
  // Has to come before the render, because the state creates its same-player check in its
  // constructor.
  await signIn(app.game.firstPlayerApiKey);
  render(<NativeLoginWidget state={new NativeLoginWidgetState()} />);
  tapButton("Details of Zendra authentication");
});
afterEach(async () => {
  cleanup();
  await app.end();
});

/**
 * Makes the key's owner the current player. The key is passed explicitly because it isn't the
 * current user's key yet. The API call returns an error as a value, so it is thrown here to stop
 * the test at the cause.
 */
async function signIn(userApiKey: string) {
  const profile = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: userApiKey });
  if (profile instanceof ApiError) throw new Error(profile.zendraErrorDetails);
  the("UserController").setUserDetails({ ...profile, userApiKey, userApiKeyValid: true });
}
const tapButton = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
function submitLogin(email: string, password: string) {
  fireEvent.change(screen.getByLabelText("Email"), { target: { value: email } });
  fireEvent.change(screen.getByLabelText("Password"), { target: { value: password } });
  tapButton("LOGIN");
}
/**
 * Changes how the local game treats the player, for example with captcha: true. The request body
 * is spread last, so it can also name another player.
 */
const controlGame = (requestBody: object) =>
  app.http.request({
    url: `http://127.0.0.1:${app.game.port}/control/player`,
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ player: "MaraQuill", ...requestBody }),
  });

test("shows errors at their fields, logs in with the right password, and logs out completely", async () => {
  // "mara.quill" has a dot but no @, and the password is empty, so both fields get a different
  // message from one submit.
  submitLogin("mara.quill", "");
  await screen.findByText("Please enter a valid email address!");
  expect(screen.getByText("Cannot be empty!")).toBeTruthy();
  submitLogin(email, "wrong");
  await screen.findByText("Wrong password, please try again!");
  // Any value other than 0 would do; it makes the reset by the login visible.
  the("NativeAuthProvider").lastAuthRedirect = 5;
  // The spaces check that the email is trimmed before it is sent.
  submitLogin(` ${email} `, "kuvo");
  await screen.findByText(`Logged in as ${email}`);
  expect(the("NativeAuthProvider").lastAuthRedirect).toBe(0);
  // Collapses the card, because the text with the login method is in the header of a collapsed
  // card only. The next tap expands it again to reach the logout button.
  tapButton("Details of Zendra authentication");
  expect(screen.getByText("Logged in with Zendra user/pass")).toBeTruthy();
  tapButton("Details of Zendra authentication");
  tapButton("LOGOUT");
  // Expects that a login clears the typed password.
  expect((screen.getByLabelText("Password") as HTMLInputElement).value).toBe("");
  await waitFor(() => expect(endSession).toHaveBeenCalledOnce());
  expect(await app.gameLogin.getStoredLogin(the("UserController").playerId)).toBeNull();
});

test("reports a login that the website rejects, also after a reload, until it works again", async () => {
  submitLogin(email, "kuvo");
  await screen.findByText(`Logged in as ${email}`);
  const refusalText = /website has refused this login/;
  // Makes the stored login outdated on the server, so that the following recurrent request is
  // refused.
  await controlGame({ newLogin: true });
  await the("NativeAuthProvider").requestZendraRecurrentInitData();
  await screen.findByText(refusalText);
  expect(screen.getByText(`Logged in as ${email}`)).toBeTruthy();
  // Imitates a reload: the login is dropped from the provider and then loaded again, and the
  // warning has to come back with it.
  the("NativeUserProvider").applyStoredLogin(null);
  await the("NativeUserProvider").loadPreferences();
  await screen.findByText(refusalText);
  // The warning moves from the details to the header when the card collapses. getByText fails on
  // several matches, so this also checks that it is shown once.
  tapButton("Details of Zendra authentication");
  expect(screen.getByText(refusalText)).toBeTruthy();
  await the("NativeAuthProvider").requestZendraFirstStandardLoginAuth(email, "kuvo");
  await waitFor(() => expect(screen.queryByText(refusalText)).toBeNull());
});

test("retries the login after the player has solved the captcha", async () => {
  await controlGame({ captcha: true });
  // Plays the user who solves the captcha: the server stops asking for it before the dialog
  // reports success, so the retry can pass.
  const openDialog = vi.fn(async () => {
    await controlGame({ captcha: false });
    return "success";
  });
  registerMock("Navigation", { openDialog: openDialog as never });
  submitLogin("Mara@Quill.example", "kuvo");
  await screen.findByText("Logged in as Mara@Quill.example");
  // The address has the email in lower case with @ encoded as %40, although the user typed
  // capitals; the login itself keeps the typed spelling.
  const url = `${app.config.gameSite}/mobileCaptcha.php?email=mara%40quill.example`;
  expect(openDialog).toHaveBeenCalledWith("WebPageDialog", { url, title: "Captcha", closesOnSuccess: true });
});

test("ignores a late login error of a previous player", async () => {
  // A second state beside the rendered one. It belongs to the first player, since it is created
  // before the other player signs in.
  const state = new NativeLoginWidgetState();
  const typedEmail = "tobias@fenn.example";
  state.setEmail(typedEmail);
  state.setPassword("kuvo");
  const loginResponse = Promise.withResolvers<LoginRefusal>();
  // Holds back just the first login request; the later one from the rendered form reaches the
  // local game.
  vi.spyOn(app.gameLogin, "logInWithPassword").mockReturnValueOnce(loginResponse.promise);
  const slowLogin = state.logIn();
  await signIn("KuvoLocalPlayer2");
  await the("UserController").whenPreviousPlayerSignedOut;
  submitLogin(typedEmail, "kuvo");
  await screen.findByText(`Logged in as ${typedEmail}`);
  // The refusal arrives after the new player has logged in. It must neither show a toast nor erase
  // the login that is stored by now.
  loginResponse.resolve({
    refusalMessage: "This is the login of another player than the API key's",
    captchaRequired: false,
  });
  await slowLogin;
  expect([await app.gameLogin.getStoredLogin(the("UserController").playerId), shownToasts]).toEqual([
    { email: typedEmail, method: "password" },
    [],
  ]);
});

test.each([
  ["offline", "Please check your Internet connection and try again!"],
  ["silent", "There was an error with the authentication, please try again!"],
])("keeps the typed login for a retry when the game is %s", async (state, text) => {
  // "offline" fails the reachability check, while "silent" passes it and fails just the login
  // request. This separates the two messages.
  app.gameReachability.isGameReachable = async () => state !== "offline";
  app.gameLogin.logInWithPassword = () => Promise.reject(new PlatformError("network", state));
  submitLogin(email, "kuvo");
  await waitFor(() => expect(shownToasts).toEqual([text]));
  // The toast appears before the running login is cleared, so the button needs its own wait.
  await waitFor(() => expect(screen.getByRole<HTMLButtonElement>("button", { name: "LOGIN" }).disabled).toBe(false));
  expect((screen.getByLabelText("Password") as HTMLInputElement).value).toBe("kuvo");
});
