/*
 * The tests call the page-facing handlers through the platform's request entry point, so a call
 * meets the caller check before its handler's own code. Before each test, a new platform, a
 * stopped clock and a controller with the handlers are set up and kept in shared variables. The
 * tests then read the effects from the replies, the recorded toasts, the device calls, and the
 * pending notifications and alarms. One test replaces the platform and controller midway; the
 * cleanup works on whatever the shared variables hold at the end, so a replacement must be
 * assigned to them.
 */
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../host/testing.ts";
import { provide, the } from "../../../config/registry.ts";
import { UserScriptModel } from "../../../providers/userscripts/user_script_model.ts";
import { UserScriptsProvider } from "../../../providers/userscripts/user_scripts_provider.ts";
import { resetControllersForTest, WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import { registerMock } from "../../../testing.ts";
import { clock } from "../../../utils/clock.ts";
import { redirectLogTo } from "../../../utils/log.ts";
import { recordToasts } from "../../../utils/testing.ts";
import type { ToastRequest } from "../../../utils/toasts.ts";
import { registerGameHandlers } from "./handler_permissions.ts";
import { WebviewHandlers } from "./webview_handlers.ts";

/**
 * Months count from 0, so this is 4 May 2026, 12:30 in the local time zone. The expected texts are
 * also in local time and therefore hold in any zone.
 */
const now = new Date(2026, 4, 4, 12, 30).getTime();
const foreignOrigin = "https://elsewhere.test";
let platform: TestPlatform;
let controller: WebViewController;
let toasts: ToastRequest[];
let gamePageCaller: { origin: string; url: string; isMainFrame: boolean };
let theme: { currentTheme: string; changeTheme(theme: string): void };
let settings: { syncZendraWebTheme: boolean; darkThemeToSync: string };
let removeLogListener: () => void;
/**
 * Set only by the test that sends HTTP requests, which is why the cleanup uses optional calls.
 */
let server: Server | undefined;

/** Calls a handler as the engine does, with the caller's address. */
const callHandlerFrom = (caller: typeof gamePageCaller, name: string, ...args: unknown[]) =>
  platform.callClientRequestHandler(
    "webView.handler",
    ["tab", { name, args, ...caller }] as never,
    1000,
    null as never,
  ) as Promise<unknown>;
/**
 * Calls as the game's own main frame, which passes the caller check, so that a test sees the
 * handler's own result.
 */
const callHandler = (name: string, ...args: unknown[]) => callHandlerFrom(gamePageCaller, name, ...args);

beforeEach(async () => {
  platform = await createTestPlatform();
  // Times must stand still, as the tests compare alarm and timer times to the millisecond, for
  // example `now + 90_000` for a timer of 90 seconds.
  clock.stopAt(now);
  removeLogListener = redirectLogTo(() => undefined);
  toasts = recordToasts((request) => request);
  provide("UserScriptsProvider", () => new UserScriptsProvider(() => [], { retryMs: 0, firstSaveDelayMs: 0 }));
  const origin = platform.config.gameSite;
  gamePageCaller = { origin, url: `${origin}/index.php`, isMainFrame: true };
  theme = {
    currentTheme: "light",
    // Relies on `this`, so it works only when called as a method of `theme`, as the theme handler
    // does.
    changeTheme(next) {
      this.currentTheme = next;
    },
  };
  settings = { syncZendraWebTheme: true, darkThemeToSync: "dark" };
  // The theme handler calls `recordWebTheme` right after it changes the theme, and would throw
  // without this method.
  registerMock("WebViewProvider", { recordWebTheme() {} });
  // The id must equal the first argument that `callHandlerFrom` passes, as that names the view
  // whose handler is called.
  controller = new WebViewController("tab");
  const tabs = { isTabUidActive: (uid: string) => uid === "uid", browserShowInForeground: false };
  WebviewHandlers.addTabStateHandler("uid", tabs, controller);
  WebviewHandlers.addZendraKuvoCheckHandler(controller);
  WebviewHandlers.addCopyToClipboardHandler(controller);
  WebviewHandlers.addPageReloadHandler(controller);
  WebviewHandlers.addThemeChangeHandler(settings as never, theme as never, controller);
  WebviewHandlers.addNotificationHandlers(async () => undefined, platform.notifications, controller);
  WebviewHandlers.addLoadoutChangeHandler(controller);
  WebviewHandlers.addScriptApiHandlers(controller);
  WebviewHandlers.addToastHandler(controller);
  WebviewHandlers.addLaunchIntentHandler(controller);
  WebviewHandlers.addExitFullScreenHandler(() => undefined, controller);
  WebviewHandlers.addShareFileHandler(controller);
});
afterEach(async () => {
  resetControllersForTest();
  removeLogListener();
  clock.reset();
  // Ends open connections first, because `close` by itself only stops new ones and lets active
  // requests go on.
  server?.closeAllConnections();
  server?.close();
  server = undefined;
  await platform.end();
});

test("accepts calls only from the game's main frame and from pages with a userscript", async () => {
  // Copies the names before "changesItems" is registered further down, so the loop covers only the
  // handlers from the setup.
  const handlerNames = [...controller.handlers.keys()];
  // Pins the number of handlers the loop tries. Registering another one in the setup means
  // changing this number too.
  expect(handlerNames).toHaveLength(23);
  const strangerCallers = [
    { origin: foreignOrigin, url: `${foreignOrigin}/`, isMainFrame: true },
    { ...gamePageCaller, isMainFrame: false },
    { origin: gamePageCaller.origin.replace("www.", "www.evil."), url: gamePageCaller.url, isMainFrame: true },
    // Has an address that the userscript below matches, but another origin, as in a sandboxed document.
    { origin: "null", url: "https://scripted.test/a", isMainFrame: true },
  ];
  const scripts = the("UserScriptsProvider");
  const source = "// ==UserScript==\n// @name A\n// @match https://scripted.test/a*\n// ==/UserScript==";
  scripts.addUserScriptByModel(UserScriptModel.fromMetaMap(UserScriptModel.parseHeader(source)));
  // Passes no arguments, yet expects the message of the caller check: permission is decided before
  // a handler looks at its arguments. With 4 callers and 23 names, this makes 92 refusals.
  for (const stranger of strangerCallers) {
    for (const name of handlerNames) {
      await expect(callHandlerFrom(stranger, name), `${name} ${stranger.url}`).rejects.toThrow("may not call");
    }
  }
  const scriptedCaller = { origin: "https://scripted.test", url: "https://scripted.test/abc", isMainFrame: true };
  expect(await callHandlerFrom(scriptedCaller, "isZendraKuvo")).toEqual({ isZendraKuvo: true });
  // Handlers registered this way answer the game's page but refuse a page that merely has a
  // matching userscript.
  registerGameHandlers(controller, { changesItems: () => "done" });
  expect(await callHandler("changesItems")).toBe("done");
  await expect(callHandlerFrom(scriptedCaller, "changesItems")).rejects.toThrow("may not call");
  // The origin is the same as before, but "/b" doesn't match "/a*", so a userscript opens the
  // handlers for matching addresses and not for its whole site.
  await expect(
    callHandlerFrom({ ...scriptedCaller, url: "https://scripted.test/b" }, "isZendraKuvo"),
  ).rejects.toThrow();
  // Repeats an address that was accepted above. Disabling the script must work at the next call,
  // without registering the handlers again.
  scripts.changeUserScriptEnabled(scripts.userScriptList[0]!, false);
  await expect(callHandlerFrom(scriptedCaller, "isZendraKuvo")).rejects.toThrow();
});

test("allows only notifications on the configured test page", async () => {
  const page = { origin: foreignOrigin, url: `${foreignOrigin}/try.html`, isMainFrame: true };
  await expect(callHandlerFrom(page, "getPlatform")).rejects.toThrow("may not call");
  // Changes the configuration after the handlers were registered, so the page's address has to be
  // looked up at each call.
  Object.assign(platform.config.serviceUrls, { userscripts_notifications_test: page.url });
  const notification = { id: 7, title: "Race", timestamp: now + 60_000 };
  expect(await callHandlerFrom(page, "scheduleNotification", notification)).toMatchObject({ status: "success" });
  expect(await callHandlerFrom(page, "isZendraKuvo")).toEqual({ isZendraKuvo: true });
  await expect(callHandlerFrom({ ...page, isMainFrame: false }, "getPlatform")).rejects.toThrow("may not call");
  // The request handlers are registered for the game and userscripts only, so this page is refused
  // although its notification calls succeed.
  await expect(callHandlerFrom(page, "KUVO_httpGet", foreignOrigin, {})).rejects.toThrow("may not call");
});

test("handles tab state, clipboard, theme, full screen and loadout calls", async () => {
  expect(await callHandler("KUVO_getTabState")).toEqual({ uid: "uid", isActiveTab: true, isWebViewVisible: false });
  await callHandler("copyToClipboard", "[a], b");
  // Texts are joined as they are and other values as JSON, with ", " between them.
  await callHandler("copyToClipboard", "a", 1, { b: 2 });
  expect(platform.deviceCalls.copiedTexts).toEqual(["[a], b", 'a, 1, {"b":2}']);
  await callHandler("webThemeChange", "dark");
  expect(theme.currentTheme).toBe("dark");
  // The handler reads this setting at each call, so "light" is now ignored and the theme stays
  // dark.
  settings.syncZendraWebTheme = false;
  await callHandler("webThemeChange", "light");
  expect(theme.currentTheme).toBe("dark");
  expect(await callHandler("zendraKuvoExitFullScreen", "exit")).toEqual({ success: true });
  expect(await callHandler("zendraKuvoExitFullScreen")).toEqual({ success: false, error: "Invalid command" });
  // The handler takes the one digit after "equippedSet" as the loadout's number. A reply without
  // it counts as a failed change and gives the second toast.
  await callHandler("loadoutChangeHandler", '{"equippedSet":3}');
  await callHandler("loadoutChangeHandler", "{}");
  expect(toasts.map(({ text }) => text)).toEqual([
    "Loadout 3 activated!",
    "There was a problem activating the loadout, are you already using it?",
  ]);
});

test("shows a toast in the page's colours", async () => {
  expect(await callHandler("showToast", { text: "  " })).toMatchObject({ status: "error" });
  // Red 300 wraps around to 300 - 256 = 44, or 0x2c. Missing channels come from opaque blue, which
  // gives 0xff2c00ff. For the text they come from opaque white, so setting only green to 0 gives
  // 0xffff00ff.
  await callHandler("showToast", { text: "Hi", bgColor: { r: 300 }, textColor: { g: 0 }, clickClose: true });
  // The text "9" isn't an integer, so the toast keeps the default of 3 seconds. Without any
  // `bgColor`, the palette's blue is used and not the opaque blue that fills in missing channels.
  await callHandler("showToast", { text: "Ho", seconds: "9" });
  expect(toasts).toMatchObject([
    { color: 0xff2c00ff, textColor: 0xffff00ff, closesOnTap: true, seconds: 3 },
    { color: 0xff1976d2, closesOnTap: false, seconds: 3 },
  ]);
});

test("opens only safe addresses in other apps", async () => {
  // All of these parse as URLs, so they get past the format check and are refused by the device's
  // check of the address. The last one shows that capitals make no difference.
  for (const url of ["javascript:alert(1)", "data:text/html,x", "file:///etc/passwd", "JavaScript:1"]) {
    expect(await callHandler("launchIntent", url)).toMatchObject({ success: false });
  }
  expect(await callHandler("launchIntent", "no address")).toEqual({ success: false, error: "Invalid URL format" });
  expect(platform.deviceCalls.openedUrls).toEqual([]);
  expect(await callHandler("launchIntent", "mailto:a@b.test")).toEqual({ success: true });
  expect(platform.deviceCalls.openedUrls).toEqual(["mailto:a@b.test"]);
});

test("keeps only the last part of a shared file's name", async () => {
  const base64Data = "data:text/plain;base64,aGk=";
  expect(await callHandler("shareFile", { base64Data, fileName: "../../up/a.txt" })).toMatchObject({
    status: "success",
  });
  expect(platform.deviceCalls.sharedTextsAndFileNames).toEqual(["a.txt"]);
  // The last part is "..", and a name of nothing but dots is refused.
  expect(await callHandler("shareFile", { base64Data, fileName: "a/.." })).toMatchObject({ status: "error" });
  // Without a comma, the whole text is taken as base64, and decoding "%" fails. The handler turns
  // that into an error reply instead of rejecting.
  expect(await callHandler("shareFile", { base64Data: "%", fileName: "a" })).toMatchObject({ status: "error" });
  expect(await callHandler("shareFile", { fileName: "a" })).toMatchObject({
    message: "Missing base64Data or fileName",
  });
});

test("sends requests for userscripts, but not to this computer or the local network", async () => {
  const requests: { method?: string; body: string; type?: string }[] = [];
  // Records a request before answering it, so `requests` also counts those that are redirected or
  // get a 404.
  server = createServer(async (request: IncomingMessage, response) => {
    let body = "";
    for await (const part of request) body += part;
    requests.push({ method: request.method, body, type: request.headers["content-type"] });
    if (request.url === "/away") response.writeHead(302, { location: "http://127.0.0.1:9/" }).end();
    else
      response
        .writeHead(404, { "x-a": ["1", "2"], "set-cookie": ["a=1", "b=2"] })
        .end(Buffer.from("caf\xe9\x80", "latin1"));
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens. The
  // platform therefore has to be created again with that address.
  await new Promise<void>((done) => server!.listen(0, "127.0.0.1", done));
  const { port } = server.address() as AddressInfo;
  const folder = platform.folder;
  // Ends the first platform before another one opens the same folder.
  await platform.end();
  // Configures the test server as one of the app's outside services, which userscripts may call on any computer.
  platform = await createTestPlatform({
    folder,
    changeConfig: (config) => ({
      ...config,
      client: { ...config.client, serviceUrls: { ovik: `http://127.0.0.1:${port}` } },
    }),
  });
  // The new controller reuses the id "tab", so the earlier one is cleared first.
  resetControllersForTest();
  controller = new WebViewController("tab");
  WebviewHandlers.addScriptApiHandlers(controller);

  const url = `http://127.0.0.1:${port}/`;
  // An object as body is sent as a form: the space becomes "+" and "ü" its two UTF-8 bytes. A 404
  // is a normal reply and doesn't reject. Its bytes are read as Latin-1, so 0xe9 becomes "é" and
  // 0x80 stays the character with that code.
  const reply = (await callHandler("KUVO_httpPost", url, {}, { a: "1 2", b: "ü" })) as Record<string, unknown>;
  expect(reply).toMatchObject({ status: 404, statusText: "Not Found", responseText: "café\x80" });
  expect(String(reply.responseHeaders).split("\r\n")).toContain("set-cookie: a=1, b=2");
  // A content type given by the script is kept, while the text sent by PUT below gets the plain
  // text default.
  await callHandler("KUVO_httpPatch", url, { "Content-Type": "application/json" }, "{}");
  await callHandler("KUVO_httpPut", url, {}, "x");
  await callHandler("KUVO_httpDelete", url, {});
  expect(requests).toEqual([
    { method: "POST", body: "a=1+2&b=%C3%BC", type: "application/x-www-form-urlencoded; charset=utf-8" },
    { method: "PATCH", body: "{}", type: "application/json" },
    { method: "PUT", body: "x", type: "text/plain; charset=utf-8" },
    { method: "DELETE", body: "", type: undefined },
  ]);
  // The first address differs from the configured service only in its port, so the port counts
  // too. The others cover different names for this computer, a redirect to it, another scheme, a
  // header value that isn't a text, and missing headers.
  const refusedArguments: unknown[][] = [
    ["http://127.0.0.1:9/", {}],
    ["http://localhost:9/", {}],
    ["http://[::1]:9/", {}],
    [`${url}away`, {}],
    ["file:///etc/passwd", {}],
    [url, { a: 1 }],
    [url],
  ];
  for (const args of refusedArguments)
    await expect(callHandler("KUVO_httpGet", ...args), String(args[0])).rejects.toThrow();
  // Four requests came from the calls above and the fifth is "/away", whose redirect was not
  // followed. The calls with unsuitable headers never reached the server.
  expect(requests).toHaveLength(5);
});

test("evaluates code only on the caller's own site, even if the view has moved on", async () => {
  const evaluate = vi.fn(async (_view: string, _source: string) => null);
  vi.spyOn(platform, "webViews", "get").mockReturnValue({ evaluate } as never);
  // The quotes and the brace in this code would break the surrounding script if it weren't
  // embedded as a JSON string.
  await callHandler("KUVO_evaluateJavascript", "mark('}')");
  const getEvaluatedCode = (origin: string) => {
    const fakeEval = vi.fn();
    // Parameters named `location` and `eval` hide the globals, so the generated script sees the
    // given origin and its code is recorded instead of run. `new Function` allows a parameter
    // called `eval` because its body isn't in strict mode.
    new Function("location", "eval", evaluate.mock.calls[0]![1])({ origin }, fakeEval);
    return fakeEval.mock.calls;
  };
  expect(getEvaluatedCode(foreignOrigin)).toEqual([]);
  expect(getEvaluatedCode(gamePageCaller.origin)).toEqual([["mark('}')"]]);
});

test.each([
  [[], "No arguments provided for scheduleNotification"],
  [[{ id: 1 }], "Missing required parameter(s): title, timestamp"],
  [[{ id: 10_000, title: "a", timestamp: now }], 'Parameter "id" must be an integer between 0 and 9999'],
  [
    [{ id: 1, title: "a", timestamp: now - 1000 }],
    'Parameter "timestamp" must be a future Unix timestamp in milliseconds',
  ],
  [[{ id: 1, title: "a", timestamp: now, urlCallback: 5 }], 'Parameter "urlCallback" must be a string'],
  ...["ftp://a.test", "www.a.test", "javascript:1"].map((urlCallback): [unknown[], string] => [
    [{ id: 1, title: "a", timestamp: now + 1, urlCallback }],
    "Error: Provided payload does not contain a valid URL",
  ]),
])("refuses an invalid notification: %j", async (args, message) => {
  expect(await callHandler("scheduleNotification", ...args)).toEqual({ status: "error", message });
  expect(await platform.notifications.getScheduledNotifications()).toEqual([]);
});

test("schedules, finds, replaces and cancels a page's notifications", async () => {
  const at = now + 60_000;
  const notification = { id: 7, title: "Race", timestamp: at, urlCallback: "http://a.test/b" };
  expect(await callHandler("scheduleNotification", notification)).toEqual({
    status: "success",
    message: "Notification scheduled successfully with ID 7",
  });
  const toastText = "Notification scheduled for 2026-05-04 12:31:00.000\nArrives only in the app's tray";
  // The toast is waited for because the helper starts it without awaiting it, so the reply may
  // come first.
  await vi.waitFor(() => expect(toasts[0]?.text).toBe(toastText));
  // Id 7 becomes 887, as the app puts 88 before a page's id. The payload joins the time and the
  // address, which was changed from http to https.
  expect(await platform.notifications.getScheduledNotifications()).toMatchObject([
    { id: 887, title: "Race", payload: `${at}##-88-##https://a.test/b`, channel: { id: "Manual webview medium" } },
  ]);
  expect(await callHandler("scheduleNotification", notification)).toMatchObject({ status: "error" });
  const replacement = { ...notification, title: "Gym", urlCallback: "", overwriteID: true, launchNativeToast: false };
  expect(await callHandler("scheduleNotification", replacement)).toMatchObject({ status: "success" });
  expect(await callHandler("getNotification", { id: 7 })).toMatchObject({
    status: "success",
    data: { id: 7, timestamp: at, title: "Gym", body: "" },
  });
  expect(await callHandler("cancelNotification", { id: 7 })).toMatchObject({ status: "success" });
  expect(await callHandler("getNotification", { id: 7 })).toMatchObject({ status: "error" });
  // An id given as a text rejects the call, unlike an unknown id, which gets an error reply.
  await expect(callHandler("cancelNotification", { id: "7" })).rejects.toThrow();
  // Still only the first toast: the repeated request was refused before reaching that step, and
  // the replacement turned its toast off.
  expect(toasts).toHaveLength(1);
});

test("rings alarms at the next such time of day, and timers after their duration", async () => {
  // Only the hour and minute count for an alarm. As it is 12:30 now, 23:59 is still to come today,
  // so the alarm is expected on 4 May.
  const tomorrow = new Date(2026, 4, 5, 23, 59).getTime();
  expect(await callHandler("setAlarm", { timestamp: tomorrow, sound: false })).toEqual({
    status: "success",
    message: "Alarm set successfully for 2026-05-05 23:59:00.000",
  });
  // 12:29 has already passed today, so this alarm moves to 12:29 on 5 May.
  await callHandler("setAlarm", { timestamp: now - 60_000, message: "Early" });
  await callHandler("setTimer", { seconds: 90 });
  expect(await callHandler("setTimer", {})).toMatchObject({ message: "Missing required parameter: seconds" });
  const pendingAlarms = await platform.alarms.getScheduledAlarms();
  // Sorted by time, the timer comes first at 12:31:30, then today's alarm and then tomorrow's. The
  // calls left out `vibrate` and the timer's message, so those values are the defaults.
  expect(pendingAlarms.sort((a, b) => a.at - b.at)).toMatchObject([
    { kind: "timer", at: now + 90_000, message: "ZENDRA KUVO Timer" },
    { kind: "alarm", at: new Date(2026, 4, 4, 23, 59).getTime(), silent: true, vibrate: true },
    { kind: "alarm", at: new Date(2026, 4, 5, 12, 29).getTime(), silent: false, message: "Early" },
  ]);
});
