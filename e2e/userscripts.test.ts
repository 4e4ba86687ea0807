import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, inject, onTestFinished, test, vi } from "vitest";
import type { HostConfig } from "../host/host_config.ts";
import { createTestPlatform, type TestPlatform } from "../host/testing.ts";
import { noResponse, TestSite } from "../host/web_view/testing.ts";
import { createWebViewService } from "../host/web_view/web_views.ts";
import { type RunningSandbox, startSandbox } from "../sandbox/main.ts";
import { provide, the } from "../src/config/registry.ts";
import { UserScriptModel } from "../src/providers/userscripts/user_script_model.ts";
import { UserScriptsProvider } from "../src/providers/userscripts/user_scripts_provider.ts";
import { resetControllersForTest, WebViewController } from "../src/providers/web_view/web_view_controller.ts";
import { writeJson } from "../src/utils/exact_json.ts";
import { redirectLogTo } from "../src/utils/log.ts";
import { createPageScript } from "../src/utils/page_script.ts";
import { setToastRenderer } from "../src/utils/toasts.ts";
import { WebviewHandlers } from "../src/widgets/webviews/handlers/webview_handlers.ts";
import {
  clearLocalStorageExceptScriptValues,
  scriptValuePrefix,
} from "../src/widgets/webviews/page_scripts/gm_functions.ts";
import { getStartScripts } from "../src/widgets/webviews/page_scripts/start_scripts.ts";
import { waitUntilNextTapAccepted } from "./fingers.ts";
import { Player } from "./player.ts";

const viewSettings = {
  textZoom: 100,
  initialScale: 0,
  background: 0xffffffff,
  prefersDark: false,
  cache: true,
  agentSuffix: "",
  allowDownloads: true,
};
const echoSite = Object.assign(new TestSite(), { origin: "" });
let folder: string;
let localGame: RunningSandbox;
let platform: TestPlatform;
let controller: WebViewController;
let scripts: UserScriptsProvider;
let toasts: string[];
let loadedUrls: string[];
let removeLogListener: () => void;

/** Adds a userscript from its source text, without opening the dialog for it. */
function addScript(name: string, headerLines: string, code: string) {
  const source = `// ==UserScript==\n// @name ${name}\n${headerLines}\n// ==/UserScript==\n${code}`;
  scripts.addUserScriptByModel(UserScriptModel.fromMetaMap(UserScriptModel.parseHeader(source)));
}

async function openUrl(url: string) {
  await platform.webViews.setScriptsOfAllTabs(scripts.getAppAndEnabledUserScripts(localGame.firstPlayerApiKey));
  loadedUrls = [];
  await controller.view.loadUrl(url);
  await vi.waitFor(() => expect(loadedUrls).toContain(url));
}
/** Path of the copy from which a damaged list of userscripts is restored. */
const getBackupPath = ({ app }: Player) => join(app.dataFolder, "documents", "backup", "userscripts_backup.json");
const runInPage = (body: string, args = {}) => controller.view.callAsyncFunction(body, args);

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-scripts-"));
  removeLogListener = redirectLogTo(() => undefined);
  localGame = await startSandbox({ stateFolder: join(folder, "game") });
  echoSite.origin = `http://${await echoSite.startAndGetAddress()}`;
  // Names the local site as a service in the configuration. Userscripts may request no other addresses on this machine.
  const serviceUrls = { ovik: echoSite.origin };
  const allowEchoSite = (config: HostConfig) => ({ ...config, client: { ...config.client, serviceUrls } });
  platform = await createTestPlatform({ folder, localGameServer: localGame, changeConfig: allowEchoSite });
  Object.defineProperty(platform, "webViews", { value: createWebViewService(platform.context) });
  toasts = [];
  setToastRenderer(({ text }) => {
    toasts.push(text);
    return () => undefined;
  });
  scripts = new UserScriptsProvider(getStartScripts, { retryMs: 0, firstSaveDelayMs: 0 });
  provide("UserScriptsProvider", () => scripts);
  expect(the("UserScriptsProvider")).toBe(scripts);
  controller = new WebViewController("tab");
  controller.onEvent = (event) => event.is === "loadStop" && loadedUrls.push(event.url);
  WebviewHandlers.addZendraKuvoCheckHandler(controller);
  WebviewHandlers.addNotificationHandlers(async () => undefined, platform.notifications, controller);
  WebviewHandlers.addScriptApiHandlers(controller);
  WebviewHandlers.addToastHandler(controller);
  await controller.createView({ scripts: [], settings: viewSettings });
  await openUrl(`${platform.config.gameSite}/login.php`);
  await runInPage(
    `const body = new URLSearchParams({ email: "mara@quill.example", password: "kuvo" });
    await fetch("login.php", { method: "POST", body });`,
  );
});
afterAll(async () => {
  controller.dispose();
  resetControllersForTest();
  setToastRenderer(undefined);
  await platform.end();
  await localGame.close();
  echoSite.close();
  removeLogListener();
  rmSync(folder, { recursive: true, force: true });
});

test("runs a script before the page loads and another one after it, which calls the app", async () => {
  const site = platform.config.gameSite;
  const match = `// @match ${site}/*`;
  addScript("Start", `${match}\n// @run-at document-start`, "window.bodyAtStart = document.body; // no line break");
  addScript(
    "End",
    match,
    `GM_addStyle("h4 { letter-spacing: 7px }");
    GM_setValue("kept", { a: [1] });
    const api = location.origin.replace("//www.", "//api.");
    window.asked = GM.xmlHttpRequest({ url: api + "/user/?selections=profile&key=###KUVO-APIKEY###" });
    ${platform.config.bridge.object}.callHandler("showToast", { text: "Hello" });`,
  );
  await openUrl(`${site}/index.php`);
  expect(await runInPage("return bodyAtStart")).toBeNull();
  expect(await runInPage("return JSON.parse((await asked).responseText).name")).toEqual(expect.any(String));
  expect(toasts).toEqual(["Hello"]);
  expect(await runInPage('return [GM_getValue("kept").a[0], localStorage.kept, GM_getValue("none", 5)]')).toEqual([
    1,
    'GMV2_{"a":[1]}',
    5,
  ]);
  expect(await runInPage('return getComputedStyle(document.querySelector("h4")).letterSpacing')).toBe("7px");

  // Expects that code runs in the page although the page's own content policy forbids `eval`.
  await runInPage('await KUVO_evaluateJavascript("var evaluated = 1 + 1")');
  expect(await runInPage("return window.evaluated")).toBe(2);
});

test("keeps the values of userscripts when the player clears the browser", async () => {
  await openUrl(`${platform.config.gameSite}/city.php`);
  await runInPage('localStorage.clear(); GM_setValue("kept", 1); GM_setValue("length", [2]); localStorage.own = "GM"');
  await runInPage(createPageScript(clearLocalStorageExceptScriptValues, scriptValuePrefix));
  const code = 'return [GM_getValue("kept"), GM_getValue("length"), localStorage.length]';
  expect(await runInPage(code)).toEqual([1, [2], 2]);
});

test("combines repeated requests, keeps different ones apart, and ends late ones in time", async () => {
  const site = platform.config.gameSite;
  await openUrl(`${site}/city.php`);
  const statuses = await runInPage(
    `const post = (body) => KUVO_httpPost(url, {}, body);
    const replies = await Promise.all([post({ a: "1" }), post({ a: "2" }), post({ a: "1" })]);
    return replies.map((reply) => reply?.status ?? null);`,
    { url: `${site}/index.php` },
  );
  expect(statuses).toEqual([200, 200, null]);
  // Delays the responses by 3 s, because Chromium runs the timers of a hidden page only once a second.
  await fetch(`http://127.0.0.1:${localGame.port}/control/fault`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ on: "gym.php", seconds: 3 }),
  });
  const abortedRequestsCode = `const ends = [];
    const details = { url, onabort: (e) => ends.push(e.name), ontimeout: (e) => ends.push(e.name), onerror: (e) => ends.push(e.message) };
    await GM.xmlHttpRequest({ ...details, timeout: 50 });
    await GM.xmlHttpRequest({ ...details, url: silentUrl, timeout: 50 });
    const stopped = GM.xmlHttpRequest({ ...details, url: url + "?2" });
    stopped.abort();
    await stopped;
    await GM.xmlHttpRequest({ ...details, url: "" });
    return ends;`;
  // Requests to other sites are sent by the host, whose timer fires before that of the hidden page.
  echoSite.pages.set("/silent", noResponse);
  const urls = { url: `${site}/gym.php`, silentUrl: `${echoSite.origin}/silent` };
  expect(await runInPage(abortedRequestsCode, urls)).toEqual([
    "TimeoutError",
    "TimeoutError",
    "AbortError",
    "Failed to fetch: No URL supplied",
  ]);
});

test("sends any content in requests of userscripts, and returns the response in any form", async () => {
  const site = platform.config.gameSite;
  echoSite.pages.set("/moved", { status: 307, headers: { location: "/echo?moved" } });
  for (const path of ["/echo", "/echo?moved"]) {
    echoSite.pages.set(path, async (request) => {
      const parts: Buffer[] = [];
      for await (const part of request) parts.push(part);
      const { "content-type": type = "none", "x-a": customHeader = "" } = request.headers;
      const body = Buffer.concat(parts);
      return { headers: { "content-type": "text/plain", "x-type": type, "x-own": customHeader }, body };
    });
  }
  await openUrl(`${site}/city.php`);
  const sentBodies = await runInPage(
    `const send = async (data, more) => {
      const reply = await GM.xmlHttpRequest({ url, method: "POST", data, responseType: "arraybuffer", ...more });
      return [/x-type: ([^;\\r]*)/.exec(reply.responseHeaders)[1], [...new Uint8Array(reply.response)].join()];
    };
    const form = new FormData();
    form.set("file", new Blob(["é"], { type: "a/b" }), "f.txt");
    const formReply = await GM.xmlHttpRequest({ url, method: "POST", data: form });
    return {
      bytes: await send(new Uint8Array([0, 128, 255])),
      buffer: await send(new Uint8Array([1, 2]).buffer),
      blob: await send(new Blob([new Uint8Array([3, 200])], { type: "image/x" })),
      binary: await send("\\x00\\xff", { binary: true }),
      text: await send("é"),
      pairs: await send(new URLSearchParams({ a: "1" })),
      fields: await send({ a: "1" }),
      xml: (await send(new DOMParser().parseFromString("<a/>", "text/xml")))[0],
      form: formReply.responseText.replace(/-{4,}\\w+/g, "--").split("\\r\\n"),
    };`,
    { url: `${echoSite.origin}/echo` },
  );
  expect(sentBodies).toEqual({
    bytes: ["none", "0,128,255"],
    buffer: ["none", "1,2"],
    blob: ["image/x", "3,200"],
    binary: ["none", "0,255"],
    text: ["text/plain", "195,169"],
    pairs: ["application/x-www-form-urlencoded", "97,61,49"],
    fields: ["application/x-www-form-urlencoded", "97,61,49"],
    xml: "application/xml",
    form: [
      "--",
      'Content-Disposition: form-data; name="file"; filename="f.txt"',
      "Content-Type: a/b",
      "",
      "é",
      "----",
      "",
    ],
  });

  const responses = await runInPage(
    `const events = [];
    const on = Object.fromEntries(["loadstart", "progress", "readystatechange", "load", "loadend"].map((name) =>
      ["on" + name, ({ readyState, loaded }) => events.push([name, readyState, loaded ?? 0].join(" "))]));
    const data = '{"a":"é"}';
    const get = async (more) => GM.xmlHttpRequest({ url: url + "/moved", method: "POST", data, ...more });
    const json = await get({ responseType: "json", context: 7, headers: { "X-A": 5 }, ...on, onprogress: () => missing() });
    const raw = await get({ overrideMimeType: "text/plain; charset=latin1" });
    const own = await new Promise((onload) => GM_xmlhttpRequest({ url: "gym.php", responseType: "document", onload }));
    const stranger = await new Promise((onload) => GM_xmlhttpRequest({ url: "gym.php", anonymous: true, onload }));
    const { status, statusText, finalUrl, response, context } = json;
    return { events, status, statusText, finalUrl, response, context, own: own.response.querySelector("h4").textContent,
      header: json.responseHeaders.includes("x-own: 5"), raw: raw.responseText, ownUrl: own.finalUrl, stranger: stranger.status,
      lost: await Promise.all([new FormData(), new ArrayBuffer(1)].map((body) => KUVO_httpPost(url, {}, body).catch(({ name }) => name))) };`,
    { url: echoSite.origin },
  );
  expect(responses).toEqual({
    events: ["loadstart 1 0", "readystatechange 4 10", "load 4 10", "loadend 4 10"],
    status: 200,
    statusText: "OK",
    finalUrl: `${echoSite.origin}/echo?moved`,
    response: { a: "é" },
    context: 7,
    own: "Gym",
    header: true,
    raw: '{"a":"Ã©"}',
    ownUrl: `${site}/gym.php`,
    stranger: 200,
    lost: ["TypeError", "TypeError"],
  });
});

test("gives a page without matching scripts no script and no access to the app", async () => {
  const otherSite = platform.config.gameSite.replace("//www.", "//control.");
  await openUrl(`${otherSite}/`);
  const callTemplate = `try { return await bridge.callHandler("isZendraKuvo") } catch (error) { return error.message }`;
  const source = callTemplate.replace("bridge", platform.config.bridge.object);
  expect(await runInPage("return window.seen === undefined")).toBe(true);
  expect(await runInPage(source)).toBe("This page may not call the app");
  addScript("Control", `// @match ${otherSite}/*`, "");
  expect(await runInPage(source)).toEqual({ isZendraKuvo: true });
});

test("keeps a script away from pages that its header excludes", async () => {
  const { gameSite } = platform.config;
  for (const when of ["start", "idle"]) {
    addScript(`Not in the gym ${when}`, `// @exclude *gym.php*\n// @run-at document-${when}`, `window.${when} = true`);
  }
  for (const [page, shouldRun] of [
    ["gym.php", false],
    ["city.php", true],
  ] as const) {
    await openUrl(`${gameSite}/${page}`);
    await vi.waitFor(async () =>
      expect(await runInPage("return [!!window.start, !!window.idle]")).toEqual([shouldRun, shouldRun]),
    );
  }
});

test("runs each script once in each document, after any kind of navigation and any number of reloads", async () => {
  const createReportCode = (name: string) =>
    `fetch("/ran?" + new URLSearchParams(["${name}", performance.timeOrigin].entries()));`;
  const createReportingScript = (name: string, time: string, more = "") =>
    UserScriptModel.fromMetaMap({ name, source: createReportCode(name) + more }, { time: time as "start" });
  const reportingScripts = [
    createReportingScript("First", "start"),
    createReportingScript("Last", "end", `document.querySelector("h4").onclick = () => history.back()`),
    createReportingScript("Old", "start"),
    createReportingScript("Old last", "end"),
  ];
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_userScriptsList: writeJson(reportingScripts), kuvo_userScriptsV2FirstTime: false },
  });
  onTestFinished(() => player.end());
  const { page, referenceBrowser } = player;
  /** Returns the names of the scripts that ran in each document, in the order of the documents. */
  const getRunsByDocument = async () => {
    const { visits } = (await (await fetch(`${referenceBrowser.gameControlUrl}/log`)).json()) as {
      visits: { path: string }[];
    };
    const documents = new Map<string, string[]>();
    for (const { path } of visits) {
      if (!path.includes("ran?")) continue;
      const [name = "", document = ""] = new URL(path, referenceBrowser.siteUrl).searchParams.values();
      documents.set(document, [...(documents.get(document) ?? []), name].sort());
    }
    const runs = [...documents.values()];
    // Skips a first page that was still loading. On a busy machine, the app may replace a slow view by a new one.
    return runs.slice(runs.findIndex((names) => names.includes("Last")));
  };
  const allScriptNames = ["First", "Last", "Old", "Old last"];
  const expected = [allScriptNames, allScriptNames];
  const expectRuns = async (names: string[]) => {
    expected.push(names);
    await expect.poll(getRunsByDocument).toEqual(expected);
  };
  await player.followGameMenuLink("Gym");
  await expectRuns(allScriptNames);
  await player.followGameMenuLink("Events");
  await expectRuns(allScriptNames);
  await player.getButton("Close browser").tap();
  await player.getButton("Browser").tap();
  await player.tapWebPageElement("h4", "events.php");
  await expectRuns(allScriptNames);

  for (let reloadIndex = 0; reloadIndex < 4; reloadIndex++) {
    await page.reload();
    if (reloadIndex === 0) {
      await player.getButton("Advanced browser settings").tap();
      await player.getButton("Manage scripts").tap();
      for (const name of ["Old", "Old last"]) await page.getByRole("switch", { name, exact: true }).tap();
      await player.getButton("Back").tap();
      await player.getButton("Back").tap();
      // Waits until the host has stored that both scripts are off. A reload before that would switch them on again.
      await expect.poll(() => readFileSync(getBackupPath(player), "utf8").match(/"enabled":false/g)).toHaveLength(2);
    }
    await player.getButton("Browser").tap();
    await player.waitForTitle("Gym");
  }
  await player.getButton("Reload").tap();
  await expectRuns(["First", "Last"]);
});

test("installs a script from an address typed into the browser, and restores a damaged list from its copy", async () => {
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_userScriptsList: "[]", kuvo_userScriptsV2FirstTime: false },
  });
  onTestFinished(() => player.end());
  const { page } = player;
  await player.browserTitleBar.tap();
  const services = player.referenceBrowser.siteUrl.replace("//www.", "//services.");
  await page.getByRole("textbox", { name: "Browse URL" }).fill(`${services}/userscripts/custom_gym_ratios.user.js`);
  for (const step of ["Go", "Fetch", "Load", "Continue"]) await player.getButton(step).tap();
  await page.getByText("Script successfully added!").waitFor();
  await player.waitForTitle("Home");
  await expect.poll(() => readFileSync(getBackupPath(player), "utf8")).toContain("Custom Gym Ratios");
  await player.getButton("Close browser").tap();

  await player.restartWithSettings({ kuvo_userScriptsList: "KUVO_B64:damaged" });
  await page.getByText("Scripts were recovered from backup").waitFor();
  await player.getButton("Advanced browser settings").tap();
  // Playwright scrolls both buttons to the same place, because the message covers them.
  await waitUntilNextTapAccepted(page);
  await player.getButton("Manage scripts").tap();
  await page.getByRole("switch", { name: "Custom Gym Ratios" }).waitFor();
});

test("shows the example script's prices in the item rows, which the page draws after it has loaded", async () => {
  const site = platform.config.gameSite;
  const source = readFileSync(new URL("../sandbox/userscripts/bazaar_auto_pricing.user.js", import.meta.url), "utf8");
  scripts.addUserScriptByModel(UserScriptModel.fromMetaMap(UserScriptModel.parseHeader(source)));
  await openUrl(`${site}/item.php`);
  await vi.waitFor(async () =>
    expect(await runInPage('return document.querySelector(".items > li > .bazaar-price")?.textContent')).toMatch(/^\$/),
  );
});
