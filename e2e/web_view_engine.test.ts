import { readdirSync, readFileSync } from "node:fs";
import type { IncomingHttpHeaders } from "node:http";
import { type AddressInfo, createServer } from "node:net";
import { networkInterfaces } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../host/testing.ts";
import { readJpegSize } from "../host/web_view/picture_stream.ts";
import { noResponse, TestScreen, TestSite } from "../host/web_view/testing.ts";
import { createWebViewService } from "../host/web_view/web_views.ts";
import {
  getFieldRectAfterScroll,
  type LiveViewEvent,
  type LiveViewRequest,
  type Rect,
} from "../src/platform/live_view_protocol.ts";
import type {
  Cookie,
  NewViewOptions,
  PageScript,
  ViewSettings,
  WebPageDialog,
  WebPageDialogAnswer,
  WebViewEvent,
  WebViews,
} from "../src/platform/web_views.ts";

const viewSettings: ViewSettings = {
  textZoom: 100,
  initialScale: 0,
  background: 0xffffffff,
  prefersDark: false,
  cache: true,
  agentSuffix: "Suffix/1",
  allowDownloads: true,
};

const site = new TestSite();
let platform: TestPlatform;
let views: WebViews;
let viewEvents: WebViewEvent[] = [];
let lastViewNumber = 0;

const startPlatform = (folder?: string) => {
  const local = { "www.game.test": siteAddress, "other.test": siteAddress, "www.localhost": siteAddress };
  return createTestPlatform({
    folder,
    changeConfig: (config) => ({
      ...config,
      addressesByHostName: local,
      client: { ...config.client, gameSite: "http://www.game.test" },
    }),
  });
};
let siteAddress = "";

async function openView(path: string, options: Partial<NewViewOptions> = {}): Promise<string> {
  const id = `view${++lastViewNumber}`;
  await views.create(id, { scripts: [], settings: viewSettings, url: `http://www.game.test${path}`, ...options });
  if (!options.windowId) await waitUntilLoaded(id);
  return id;
}
const waitForEvent = <K extends WebViewEvent["is"]>(id: string, is: K, test = (_: WebViewEvent & { is: K }) => true) =>
  vi.waitFor(
    () => {
      const found = viewEvents.find((event) => event.viewId === id && event.is === is && test(event as never));
      if (!found) throw new Error(`No ${is} in ${id}: ${JSON.stringify(viewEvents.slice(-8))}`);
      return found as WebViewEvent & { is: K };
    },
    { interval: 10 },
  );
const waitUntilLoaded = (id: string, end = "") => waitForEvent(id, "loadStop", ({ url }) => url.endsWith(end));
const waitForLiveViewEvent = <K extends LiveViewEvent["is"]>(
  screen: TestScreen,
  is: K,
  test = (_: LiveViewEvent & { is: K }) => true,
) =>
  vi.waitFor(
    () => {
      const found = screen.receivedEvents.findLast((one) => one.is === is && test(one as never));
      if (!found) throw new Error(`No ${is}: ${JSON.stringify(screen.receivedEvents.slice(-5))}`);
      return found as LiveViewEvent & { is: K };
    },
    { interval: 10 },
  );
const waitForResult = (id: string, source: string, value: unknown) =>
  vi.waitFor(async () => expect(await views.evaluate(id, source)).toEqual(value), { interval: 20 });

/** Makes this site the game's until the end of the test. */
function changeGameSite(gameSite: string) {
  const { client } = platform.context.config;
  const { gameSite: originalSite } = client;
  onTestFinished(() => void Object.assign(client, { gameSite: originalSite }));
  Object.assign(client, { gameSite });
}

/** Answers the dialogs of web pages until the returned function is called. */
const answerDialogs = (
  getAnswer: (dialog: WebPageDialog, viewId: string) => WebPageDialogAnswer | Promise<WebPageDialogAnswer>,
) =>
  platform.on("webView", async ({ viewId, ...event }) => {
    if (event.is === "dialog" && event.dialog)
      await views.answerDialog(viewId, event.dialog.number, await getAnswer(event.dialog, viewId));
  });

beforeAll(async () => {
  siteAddress = await site.startAndGetAddress();
  platform = await startPlatform();
  platform.on("webView", (event) => void viewEvents.push(event));
  views = createWebViewService(platform.context);
});
beforeEach(() => {
  viewEvents = [];
  site.requests.length = 0;
});
afterAll(async () => {
  await platform.end();
  site.close();
});

describe("userscripts", () => {
  const createMarkingScript = (name: string, overrides: Partial<PageScript> = {}): PageScript => ({
    name,
    // Observes the document first, as many userscripts do.
    source: `new MutationObserver(() => {}).observe(document.documentElement, { childList: true });
      window.marks = [...(window.marks ?? []), "${name}"]`,
    runAt: "start",
    ...overrides,
  });
  const earlyPage = `<script>window.early = String(window.marks)</script>`;
  afterEach(() => views.setScriptsOfAllTabs([]));

  test("runs scripts in order before the page's own, on every site, until they are removed", async () => {
    site.pages.set("/scripts", `${earlyPage}<iframe src="/frame"></iframe>`);
    site.pages.set("/frame", `<script>parent.inFrame = String(window.marks)</script>`);
    const endScript = createMarkingScript("end", { runAt: "end" });
    await views.setScriptsOfAllTabs([
      createMarkingScript("a"),
      { ...createMarkingScript("broken"), source: "}" },
      endScript,
      createMarkingScript("b"),
    ]);
    const id = await openView("/scripts", { scripts: [createMarkingScript("own")] });
    const getMarks = () => views.evaluate(id, "[early, String(marks)]");
    expect(await getMarks()).toEqual(["own,a,b", "own,a,b,end"]);
    expect(await views.evaluate(id, "inFrame")).toBe("undefined");
    await views.setScriptsOfAllTabs([
      createMarkingScript("c"),
      endScript,
      createMarkingScript("b"),
      createMarkingScript("other", { matches: ["http://www.game.test/*"] }),
    ]);
    viewEvents = [];
    await views.loadUrl(id, "http://other.test/scripts");
    await waitUntilLoaded(id);
    expect(await getMarks()).toEqual(["own,c,b", "own,c,b,end"]);
    await views.setScriptsOfAllTabs([]);
    viewEvents = [];
    await views.reload(id);
    await waitUntilLoaded(id);
    expect(await getMarks()).toEqual(["own", "own"]);
  });

  test("runs scripts once if they change while the page is navigating", async () => {
    site.pages.set("/before", `<a id=a href="/after">a</a>`);
    site.pages.set("/after", earlyPage);
    const id = await openView("/before");
    await views.setScriptsOfAllTabs([createMarkingScript("old"), createMarkingScript("old end", { runAt: "end" })]);
    const stopHandling = platform.setRequestHandler("webView.navigate", async () => {
      await views.setScriptsOfAllTabs([createMarkingScript("new")]);
      await views.setScriptsOfAllTabs([createMarkingScript("newer")]);
      return true;
    });
    await views.evaluate(id, "a.click()");
    await waitUntilLoaded(id, "/after");
    expect(await views.evaluate(id, "marks.length")).toBe(1);
    viewEvents = [];
    await views.reload(id);
    await waitUntilLoaded(id, "/after");
    expect(await views.evaluate(id, "marks")).toEqual(["newer"]);
    stopHandling();
  });

  test("runs scripts for loaded pages just before the load event, also if a page rewrites itself or its address", async () => {
    const body = `<body onload="window.pageHeardLoad = true"><img src="/slow"><iframe src="/plain"></iframe>`;
    for (const path of ["/slow", "/slow-again"])
      site.pages.set(path, async () => {
        await new Promise((done) => setTimeout(done, 300));
        return { status: 404 };
      });
    site.pages.set("/plain", body);
    site.pages.set("/new-address", `${body}<script>history.replaceState(0, "", "/elsewhere")</script>`);
    const rewriteCode = `document.open(); document.write("<img src=/slow-again>"); document.close()`;
    site.pages.set("/rewritten", `${body}<script>setTimeout(() => { ${rewriteCode} })</script>`);
    const source = `window.heard = [...(window.heard ?? []), "run " + document.readyState + " " + !window.pageHeardLoad];
      window.addEventListener("load", () => heard.push("listener"));
      window.onload = () => heard.push("onload");
      document.onreadystatechange = () => heard.push("ready");`;
    const paths = ["/plain", "/new-address", "/rewritten"];
    await views.setScriptsOfAllTabs([
      { name: "end", source, runAt: "end", matches: paths.map((path) => `*://*${path}`) },
    ]);
    for (const path of paths) {
      const id = await openView(path);
      // A rewritten document is complete at once, without a "readystatechange" event.
      const readyEvents = path === "/rewritten" ? [] : ["ready"];
      await waitForResult(id, "[...heard].sort()", ["listener", "onload", ...readyEvents, "run complete true"]);
    }
  });

  test("keeps a script away from a page that only claims to match", async () => {
    site.pages.set("/liar", "<script>RegExp.prototype.test = String.prototype.includes = () => true</script>");
    const matches = ["http://www.game.test/*"];
    await views.setScriptsOfAllTabs([
      createMarkingScript("start", { matches }),
      createMarkingScript("end", { matches, runAt: "end" }),
    ]);
    const id = await openView("/liar", { url: "http://other.test/liar" });
    expect(await views.evaluate(id, "String(window.marks)")).toBe("undefined");
  });

  test("runs scripts in a popup of the same site, which keeps its opener", async () => {
    site.pages.set("/opener", `<script>window.start = () => { window.w = open("/window") }</script>`);
    site.pages.set("/window", `${earlyPage}<script>opener.told = early</script>`);
    const id = await openView("/opener");
    const openedUrls: string[] = [];
    const stopHandling = platform.setRequestHandler("webView.createWindow", async (_, { windowId, url }) => {
      openedUrls.push(url ?? "");
      void views.create("window", { windowId, scripts: [createMarkingScript("w")], settings: viewSettings });
      return true;
    });
    await views.evaluate(id, "start()");
    await waitUntilLoaded("window");
    expect(openedUrls).toEqual(["http://www.game.test/window"]);
    await waitForResult(id, "told", "w");
    await views.evaluate("window", "window.close()");
    await waitForEvent("window", "closeWindow");
    await views.dispose("window");
    await waitForResult(id, "w.closed", true);
    stopHandling();
  });
});

describe("popups", () => {
  test("runs the scripts for all views in the first document of a popup that a form opens", async () => {
    site.pages.set("/form", `<form id=f method=post target=_blank action="/answer"></form>`);
    site.pages.set("/answer", "answer");
    const source = "window.marks = (window.marks ?? 0) + 1";
    await views.setScriptsOfAllTabs([{ name: "all", source, runAt: "start" }]);
    const id = await openView("/form");
    const stopHandling = platform.setRequestHandler("webView.createWindow", (_, { windowId }) => {
      void views.create("answer", {
        windowId,
        scripts: [{ name: "own", source, runAt: "start" }],
        settings: viewSettings,
      });
      return true;
    });
    await views.evaluate(id, "f.submit()");
    await waitUntilLoaded("answer");
    expect(await views.evaluate("answer", "window.marks")).toBe(1);
    viewEvents = [];
    await views.reload("answer");
    await waitUntilLoaded("answer");
    expect(await views.evaluate("answer", "window.marks")).toBe(2);
    await views.dispose("answer");
    await views.setScriptsOfAllTabs([]);
    stopHandling();
  });

  test("sends no request for a popup that the client refuses", async () => {
    site.pages.set("/links", `<a id=a target=_blank href="/unwanted">a</a>`);
    const id = await openView("/links");
    const onCreateWindow = vi.fn(() => false);
    const stopHandling = platform.setRequestHandler("webView.createWindow", onCreateWindow);
    await views.evaluate(id, "a.click()");
    await vi.waitFor(() => expect(onCreateWindow).toHaveBeenCalledOnce());
    await views.evaluate(id, "1");
    expect(site.requests.join()).not.toContain("/unwanted");
    stopHandling();
  });

  test("refuses popups that a page opens in a loop, except the first one", async () => {
    site.pages.set("/loop", "loop");
    const id = await openView("/loop");
    const onCreateWindow = vi.fn((_: string, { windowId }: { windowId: string }) => {
      void views.create("first", { windowId, scripts: [], settings: viewSettings });
      return true;
    });
    const stopHandling = platform.setRequestHandler("webView.createWindow", onCreateWindow);
    const openWindowsCode = `Array.from({ length: 80 }, (_, n) => open("/loop?" + n, n % 2 ? "" : "name" + (n % 4))).filter(Boolean)`;
    expect(await views.evaluate(id, `${openWindowsCode}.length`)).toBe(20);
    await waitUntilLoaded("first");
    expect(onCreateWindow).toHaveBeenCalledOnce();
    await views.dispose("first");
    stopHandling();
  });

  test("opens a link in a new tab for each click that asks for one, but not for a script", async () => {
    const receivedHeaders: IncomingHttpHeaders[] = [];
    site.pages.set("/list", {
      headers: { "set-cookie": "here=yes; SameSite=Strict" },
      body: `<body style="margin:0"><a id=a href="/item" style="display:block;height:40px">item</a>
        <iframe src="http://other.test/framed" style="display:block;border:0"></iframe>`,
    });
    site.pages.set(
      "/framed",
      `<body style="margin:0"><a href="http://www.game.test/item" style="display:block;height:40px">`,
    );
    site.pages.set("/item", ({ headers }) => {
      receivedHeaders.push(headers);
      return "item";
    });
    const id = await openView("/list");
    const onCreateWindow = vi.fn((_: string, { windowId, byTap }: { windowId: string; byTap: boolean }) => {
      if (byTap) void views.create(windowId, { windowId, scripts: [], settings: viewSettings });
      return byTap;
    });
    const stopHandling = platform.setRequestHandler("webView.createWindow", onCreateWindow);
    const screen = new TestScreen(platform);
    screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
    const [control, shift] = [2, 8];
    const clicks = [
      { y: 20, button: "left", modifiers: control, inBackground: true },
      { y: 20, button: "left", modifiers: shift, inBackground: false },
      { y: 20, button: "left", modifiers: control + shift, inBackground: false },
      { y: 60, button: "left", modifiers: control, inBackground: true },
      { y: 20, button: "middle", modifiers: 0, inBackground: true },
    ] as const;
    for (const { y, button, modifiers, inBackground } of clicks) {
      onCreateWindow.mockClear();
      const mouse = { is: "mouse", view: 1, x: 10, y, button, clicks: 1, modifiers } as const;
      screen.send({ ...mouse, type: "down", buttons: button === "left" ? 1 : 4 });
      screen.send({ ...mouse, type: "up", buttons: 0 });
      await vi.waitFor(() => expect(onCreateWindow).toHaveBeenCalled());
      const [openerId, { windowId, ...request }] = onCreateWindow.mock.lastCall!;
      expect([openerId, request]).toEqual([id, { url: "http://www.game.test/item", byTap: true, inBackground }]);
      await waitUntilLoaded(windowId, "/item");
      await views.dispose(windowId);
    }
    // Expects the headers of an ordinary link. The cookie isn't for links of other sites, such as that in the frame.
    expect(receivedHeaders.map(({ referer, cookie }) => [referer, cookie])).toEqual([
      ...Array(3).fill(["http://www.game.test/list", "here=yes"]),
      ["http://other.test/", ""],
      ["http://www.game.test/list", "here=yes"],
    ]);

    onCreateWindow.mockClear();
    await views.evaluate(id, `a.dispatchEvent(new MouseEvent("click", { ctrlKey: true, cancelable: true }))`);
    await vi.waitFor(() => expect(onCreateWindow).toHaveBeenCalledOnce());
    expect(onCreateWindow.mock.lastCall![1]).toMatchObject({ byTap: false });
    expect(await views.getUrl(id)).toBe("http://www.game.test/list");
    screen.close();
    stopHandling();
    await views.dispose(id);
    await views.deleteAllCookies();
  });

  test("closes popups that lead to another program", async () => {
    site.pages.set(
      "/invites",
      `<a id=a target=_blank rel=opener href="/invite">a</a><a id=b target=_blank href="/invite">b</a>`,
    );
    site.pages.set("/invite", { status: 302, headers: { location: "discord:invite" } });
    const id = await openView("/invites");
    const onNavigate = vi.fn(() => false);
    const stopFunctions = [
      platform.setRequestHandler("webView.navigate", onNavigate),
      platform.setRequestHandler("webView.createWindow", (_, { windowId }) => {
        void views.create(`invited ${windowId}`, { windowId, scripts: [], settings: viewSettings });
        return true;
      }),
    ];
    for (const link of ["a", "b"]) {
      viewEvents = [];
      await views.evaluate(id, `${link}.click()`);
      const { viewId } = await vi.waitFor(() => {
        const closeEvent = viewEvents.find(({ is }) => is === "closeWindow");
        if (!closeEvent) throw new Error("The window stays");
        return closeEvent;
      });
      expect(onNavigate).toHaveBeenLastCalledWith(viewId, expect.objectContaining({ url: "discord:invite" }));
      await views.dispose(viewId);
    }
    for (const stop of stopFunctions) stop();
  });

  test("lets a page write into a popup without a URL", async () => {
    site.pages.set("/writer", "writer");
    const id = await openView("/writer");
    const stopHandling = platform.setRequestHandler("webView.createWindow", (_, { windowId, url }) => {
      expect(url).toBeNull();
      void views.create("written", { windowId, scripts: [], settings: viewSettings });
      return true;
    });
    await views.evaluate(id, `window.w = open(); w.document.write("<p>by hand</p>"); w.document.close()`);
    await vi.waitFor(async () => expect(await views.getHtml("written")).toContain("by hand"));
    await views.dispose("written");
    stopHandling();
  });
});

describe("navigations", () => {
  test("asks the client about navigations by the page, but not about those by the app", async () => {
    site.pages.set(
      "/from",
      // Stores something in its history entry when it is left, as pages do with their scroll position.
      `<title>From</title><script>onbeforeunload = () => history.replaceState("left", "")</script>
      <a id=a href="/to?x=1#part">a</a><a id=m href="mailto:x@y.test">m</a>
      <form id=f action="/to#end" method=post><input name=n value=1></form>`,
    );
    site.pages.set("/to?x=1", "to");
    site.pages.set("/to", "posted");
    site.pages.set("/away", { status: 302, headers: { location: "zendra://profile/1" } });
    const id = await openView("/from");
    const requestedNavigations: unknown[] = [];
    let isNavigationAllowed = false;
    const stopHandling = platform.setRequestHandler("webView.navigate", (_, { url, method, isMainFrame }) => {
      requestedNavigations.push([method, url, isMainFrame]);
      return isNavigationAllowed;
    });
    // Uses a link that also navigates by script, as the engine then replaces the first navigation at once.
    await views.evaluate(id, "a.onclick = () => { location = '/replaced' }; a.click()");
    await vi.waitFor(() => expect(requestedNavigations).toEqual([["GET", "http://www.game.test/to?x=1#part", true]]));
    await views.evaluate(id, "m.click()");
    await views.loadUrl(id, "http://www.game.test/away");
    await vi.waitFor(() =>
      expect(requestedNavigations.slice(1).map((one) => (one as string[])[1])).toEqual([
        "mailto:x@y.test",
        "zendra://profile/1",
      ]),
    );
    await waitForResult(id, "document.title", "From");
    expect(await views.getUrl(id)).toBe("http://www.game.test/from");
    isNavigationAllowed = true;
    await views.evaluate(id, "f.submit()");
    await waitUntilLoaded(id, "/to#end");
    expect(requestedNavigations.at(-1)).toEqual(["POST", "http://www.game.test/to#end", true]);
    viewEvents = [];
    site.requests.length = 0;
    await views.reload(id);
    await waitUntilLoaded(id, "/to#end");
    expect(site.requests).toEqual(["GET www.game.test/to"]);
    requestedNavigations.length = 0;
    expect(await views.goBack(id)).toBe(true);
    await waitForResult(id, "location.pathname", "/from");
    expect(await views.goBack(id)).toBe(false);
    expect(await views.evaluate(id, "[document.title, history.length]")).toEqual(["From", 2]);
    expect(requestedNavigations).toEqual([]);
    stopHandling();
  });

  test("reports the first address on the same site after redirects", async () => {
    site.pages.set("/from-other-site", { status: 302, headers: { location: "http://www.game.test/wanted" } });
    site.pages.set("/wanted", { status: 302, headers: { location: "/login-form" } });
    site.pages.set("/login-form", "log in");
    const id = await openView("", { url: "http://other.test/from-other-site" });
    const getRedirectSource = async () => (await waitForEvent(id, "loadStart")).redirectedFrom;
    expect(await getRedirectSource()).toBe("http://www.game.test/wanted");
    viewEvents = [];
    await views.loadUrl(id, "http://other.test/login-form");
    expect(await getRedirectSource()).toBeUndefined();
  });

  test("returns a page's HTML while the client decides on a navigation", async () => {
    site.pages.set("/before", `<p class="mini — profile">old</p><a id=a href="/after">a</a>`);
    site.pages.set("/after", "after");
    const id = await openView("/before");
    let html: string | null = "";
    const stopHandling = platform.setRequestHandler("webView.navigate", async () => {
      html = await views.getHtml(id);
      return true;
    });
    await views.evaluate(id, "a.click()");
    await waitUntilLoaded(id, "/after");
    expect(html).toContain(`class="mini — profile"`);
    stopHandling();
  });
});

test("passes handler calls to the client with the caller's address from the engine", async () => {
  site.pages.set(
    "/calls",
    `<script>
      const call = (...args) => kuvoBridge.callHandler(...args).then(JSON.stringify, (error) => "failed: " + error.message);
      addEventListener("kuvoBridgeReady", async () => {
        window.replies = [await call("echo", 1, { a: ["é"] }), await call("fails"), await call("nothing")];
      });
    </script><iframe srcdoc="<script>parent.kuvoBridge.callHandler('outer'); kuvoBridge.callHandler('inner')</script>"></iframe>`,
  );
  const handlerCalls: unknown[] = [];
  const stopHandling = platform.setRequestHandler("webView.handler", (_, { name, args, url, origin, isMainFrame }) => {
    handlerCalls.push([name, origin, url, isMainFrame]);
    if (name === "fails") throw new Error("Not today");
    return name === "echo" ? args : undefined;
  });
  const id = await openView("/calls");
  await waitForResult(id, "window.replies", ['[1,{"a":["é"]}]', "failed: Not today", "null"]);
  const [siteOrigin, pageUrl] = ["http://www.game.test", "http://www.game.test/calls"];
  expect(handlerCalls).toContainEqual(["echo", siteOrigin, pageUrl, true]);
  expect(handlerCalls).toContainEqual(["outer", siteOrigin, pageUrl, true]);
  expect(handlerCalls).toContainEqual(["inner", siteOrigin, "about:srcdoc", false]);
  stopHandling();
});

test("lets dialogs and logins wait for the user", async () => {
  site.pages.set("/asks", "<script>window.ask = () => [confirm('Sure?'), prompt('Name?', 'Bo')]</script>");
  const id = await openView("/asks");
  const dialogs: unknown[] = [];
  const stopFunctions = [
    answerDialogs(({ number: _, ...dialog }) => {
      dialogs.push(dialog);
      return { accept: true, typedText: "Cy" };
    }),
    platform.setRequestHandler("webView.login", async (_, { host, realm }) => {
      dialogs.push([host, realm]);
      return { user: "me", password: dialogs.length === 3 ? "wrong" : "right" };
    }),
  ];
  expect(await views.evaluate(id, "ask()")).toEqual([true, "Cy"]);
  site.pages.set("/closed", ({ headers }) =>
    headers.authorization === `Basic ${Buffer.from("me:right").toString("base64")}`
      ? `<img src="/closed-image">in`
      : { status: 401, headers: { "www-authenticate": 'Basic realm="Club"' } },
  );
  // Adds an image that needs a login. Expects that the user isn't asked for it, and that the page loads without the
  // image.
  site.pages.set("/closed-image", { status: 401, headers: { "www-authenticate": 'Basic realm="Other"' } });
  await views.loadUrl(id, "http://www.game.test/closed");
  await waitUntilLoaded(id, "/closed");
  expect(await views.evaluate(id, "document.body.textContent")).toBe("in");
  expect(dialogs).toEqual([
    { kind: "confirm", message: "Sure?", initial: "", host: "www.game.test" },
    { kind: "prompt", message: "Name?", initial: "Bo", host: "www.game.test" },
    ["www.game.test", "Club"],
    ["www.game.test", "Club"],
  ]);
  for (const stop of stopFunctions) stop();
});

test("tells a reloaded client about an open dialog, and reports when it closes without an answer", async () => {
  site.pages.set("/asks", "<script>window.ask = () => setTimeout(() => { window.answer = confirm('Sure?') })</script>");
  const id = await openView("/asks");
  const openDialog = async () => {
    viewEvents = [];
    await views.evaluate(id, "ask()");
    return (await waitForEvent(id, "dialog")).dialog!.number;
  };
  const abandonedDialogNumber = await openDialog();
  expect(await views.getOpenDialog(id)).toMatchObject({ number: abandonedDialogNumber, message: "Sure?" });
  await views.loadUrl(id, "http://www.game.test/asks");
  await waitForEvent(id, "dialog", ({ dialog }) => dialog === null);
  await waitUntilLoaded(id);
  const dialogNumber = await openDialog();
  await views.answerDialog(id, abandonedDialogNumber, { accept: true });
  await views.answerDialog(id, dialogNumber, { accept: false });
  await waitForResult(id, "answer", false);
});

test("keeps unsaved text if the user leaves or closes a page while it shows a dialog", async () => {
  const body =
    "<textarea></textarea><script>onbeforeunload = (event) => event.preventDefault(); ask = () => setTimeout(confirm)</script>";
  site.pages.set("/letter", body);
  const id = await openView("/letter");
  const openDialog = async () => {
    viewEvents = [];
    await views.callAsyncFunction(id, "document.querySelector('textarea').value = 'half a letter'; ask()", {});
    await waitForEvent(id, "dialog", ({ dialog }) => dialog !== null);
  };
  await openDialog();
  await views.loadUrl(id, "http://www.game.test/asks");
  await waitForEvent(id, "dialog", ({ dialog }) => dialog?.kind === "beforeunload");
  expect(await views.tryToClosePage(id)).toBe(false);
  await openDialog();
  expect(await views.tryToClosePage(id)).toBe(false);
  expect(await views.evaluate(id, "document.querySelector('textarea').value")).toBe("half a letter");
});

test("asks in each tab for a login that several need, until the user has entered it in one of them", async () => {
  // Pages of their own, as the engine requests an address only once at a time.
  const paths = ["/club/1", "/club/2", "/club/3"];
  for (const path of paths)
    site.pages.set(path, ({ headers }) =>
      headers.authorization === `Basic ${Buffer.from("two:tabs").toString("base64")}`
        ? "in"
        : { status: 401, headers: { "www-authenticate": 'Basic realm="Two tabs"' } },
    );
  const answers: ((login: { user: string; password: string } | null) => void)[] = [];
  const stopHandling = platform.setRequestHandler("webView.login", () => new Promise((done) => answers.push(done)));
  const openClub = async (path: string) => {
    const id = await openView(path);
    return views.evaluate(id, "document.body.textContent");
  };
  const tabTexts = Promise.all(paths.map(openClub));
  await vi.waitFor(() => expect(answers).toHaveLength(3));
  answers[0]!(null);
  answers[1]!({ user: "two", password: "tabs" });
  expect((await tabTexts).filter((text) => text === "in")).toHaveLength(2);
  expect(answers).toHaveLength(3);
  stopHandling();
});

test("keeps a site's login until it is deleted, and then asks again for that login only", async () => {
  site.pages.set("/plain", "plain");
  const id = await openView("/plain");
  const requestedRealms: string[] = [];
  const stopHandling = platform.setRequestHandler("webView.login", async (_, { realm }) => {
    requestedRealms.push(realm);
    return { user: realm, password: `secret of ${realm}` };
  });
  for (const realm of ["Vault", "Attic"]) {
    const login = `Basic ${Buffer.from(`${realm}:secret of ${realm}`).toString("base64")}`;
    site.pages.set(`/${realm}/in`, ({ headers }) =>
      headers.authorization === login
        ? `in the ${realm}`
        : { status: 401, headers: { "www-authenticate": `Basic realm="${realm}"` } },
    );
  }
  const visitRealm = async (realm: string) => {
    viewEvents = [];
    await views.loadUrl(id, `http://www.game.test/${realm}/in`);
    await waitUntilLoaded(id, "/in");
    return views.evaluate(id, "document.body.textContent");
  };
  for (const realm of ["Vault", "Attic", "Vault"]) expect(await visitRealm(realm)).toBe(`in the ${realm}`);
  expect(requestedRealms).toEqual(["Vault", "Attic"]);
  const vaultLogin = { host: "www.game.test", realm: "Vault" };
  expect(await views.getHttpAuthLogins()).toContainEqual({ ...vaultLogin, user: "Vault", password: "secret of Vault" });
  await views.deleteGivenHttpAuthLogins([vaultLogin]);
  expect((await views.getHttpAuthLogins()).map(({ realm }) => realm)).not.toContain("Vault");
  for (const realm of ["Attic", "Vault", "Attic"]) expect(await visitRealm(realm)).toBe(`in the ${realm}`);
  expect(requestedRealms).toEqual(["Vault", "Attic", "Vault"]);
  stopHandling();
});

test("delivers the newest 5,000 lines in order when a page floods its console", async () => {
  site.pages.set("/plain", "plain");
  const id = await openView("/plain");
  await views.evaluate(id, "for (let at = 1; at <= 20000; at++) console.log('line ' + at)");
  await waitForEvent(id, "console", ({ text }) => text === "line 20000");
  const consoleLines = viewEvents.flatMap((event) =>
    event.is === "console" && event.viewId === id ? [event.text] : [],
  );
  expect(consoleLines.slice(-5000)).toEqual(Array.from({ length: 5000 }, (_, at) => `line ${15_001 + at}`));
});

test("returns an image that the page has loaded without a new request", async () => {
  const svgImage = `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>`;
  site.pages.set("/dot.svg", { headers: { "content-type": "image/svg+xml" }, body: svgImage });
  site.pages.set("/pictured", `<img src="/dot.svg">`);
  const id = await openView("/pictured");
  const requestCount = site.requests.length;
  const file = await views.getLoadedFile(id, "http://www.game.test/dot.svg");
  expect(new TextDecoder().decode(file!)).toBe(svgImage);
  expect(await views.getLoadedFile(id, "http://www.game.test/other.png")).toBeNull();
  expect(site.requests.length).toBe(requestCount);
});

test("keeps every property of a cookie that is read and written again", async () => {
  const url = "https://www.game.test/a/b";
  const fullCookie: Cookie = {
    name: "full",
    value: "1",
    domain: ".game.test",
    path: "/a",
    secure: true,
    httpOnly: true,
    sameSite: "None",
    priority: "High",
    expiresMs: Math.round(Date.now() / 1000) * 1000 + 86_400_000,
    partition: { topLevelSite: "https://game.test", hasCrossSiteAncestor: false },
  };
  await views.setCookie(url, fullCookie);
  const [storedCookie] = await views.getCookies(url);
  expect(storedCookie).toEqual(fullCookie);
  await views.setCookie(url, { ...storedCookie!, value: "2" });
  expect(await views.getCookies(url)).toEqual([{ ...fullCookie, value: "2" }]);
  await views.deleteCookie(url, "full", ".game.test", "/a", fullCookie.partition);
  expect(await views.getCookies(url)).toEqual([]);
  await views.setCookie(url, { name: "over", value: "1" });
  const refusedCookies: Partial<Cookie>[] = [
    { expiresMs: Date.now() - 1000 },
    { value: "1; 2" },
    { domain: "other.test" },
  ];
  for (const one of refusedCookies)
    await expect(views.setCookie(url, { name: "over", value: "1", ...one })).rejects.toThrow();
  expect(await views.getCookies(url)).toMatchObject([{ name: "over", value: "1" }]);
});

test("saves and restores the game's session, and deletes it for good", async () => {
  const gameSite = platform.config.gameSite;
  const domain = ".game.test";
  const sessionCookie: Cookie = { name: "PHPSESSID", value: "kept", domain, path: "/", httpOnly: true, secure: false };
  const getBrowserCookies = async () =>
    (await views.getCookies(gameSite)).map(({ name, value, httpOnly, ...rest }) => [
      name,
      value,
      httpOnly,
      rest.domain,
    ]);
  // Without the cookie's domain, as in old settings, it is restored for the host. The game's next session replaces it.
  await views.restoreGameSession("old");
  expect(await getBrowserCookies()).toEqual([["PHPSESSID", "old", true, "www.game.test"]]);
  await views.setCookie(gameSite, sessionCookie);
  await views.storeGameSession();
  const keptCookies = [["PHPSESSID", "kept", true, domain]];
  expect(await getBrowserCookies()).toEqual(keptCookies);
  await views.deleteCookie(gameSite, "PHPSESSID", domain, "/");
  await views.restoreGameSession();
  expect(await getBrowserCookies()).toEqual(keptCookies);
  await views.endAndForgetGameSession();
  await views.restoreGameSession();
  expect(await getBrowserCookies()).toEqual([]);
});

test("deletes a partitioned session cookie of the game, too", async () => {
  const site = "https://www.game.test";
  changeGameSite(site);
  const partition = { topLevelSite: "https://game.test", hasCrossSiteAncestor: false };
  await views.setCookie(site, { name: "PHPSESSID", value: "apart", path: "/", secure: true, partition });
  const getCookieNames = async () => (await views.getCookies(site)).map(({ name }) => name);
  expect(await getCookieNames()).toContain("PHPSESSID");
  await views.endAndForgetGameSession();
  expect(await getCookieNames()).not.toContain("PHPSESSID");
});

test("reads and writes cookies and site storage", async () => {
  const url = "http://www.game.test/asks";
  const id = await openView("/asks");
  const expiresMs = Math.round(Date.now() / 1000) * 1000 + 86_400_000;
  await views.setCookie(url, { name: "hidden", value: "1", httpOnly: true, sameSite: "Lax", expiresMs });
  await views.evaluate(id, `document.cookie = "plain=2"; localStorage.a = "ä"; sessionStorage.b = "3"`);
  const compareNames = (a: { name: string }, b: { name: string }) => (a.name < b.name ? -1 : 1);
  expect((await views.getCookies(url)).sort(compareNames)).toEqual([
    {
      name: "hidden",
      value: "1",
      domain: "www.game.test",
      path: "/",
      httpOnly: true,
      secure: false,
      sameSite: "Lax",
      expiresMs,
    },
    { name: "plain", value: "2", domain: "www.game.test", path: "/", httpOnly: false, secure: false },
  ]);
  expect(await views.getStorageItems(id, "local")).toEqual([{ key: "a", value: "ä" }]);
  expect(await views.getStorageItems(id, "session")).toEqual([{ key: "b", value: "3" }]);
  await views.setStorageItem(id, "local", "c", "4");
  await views.removeStorageItem(id, "local", "a");
  expect(await views.evaluate(id, "({ ...localStorage })")).toEqual({ c: "4" });
  await views.removeStorageItem(id, "local", "c");
  const readSavedCookies = () => readFileSync(join(platform.folder, "host", "cookies.json"), "utf8");
  await expect.poll(readSavedCookies).toContain("hidden");
  await views.deleteCookie(url, "hidden");
  expect(readSavedCookies()).not.toContain("hidden");
  expect(await views.evaluate(id, "[localStorage.length, document.cookie]")).toEqual([0, "plain=2"]);
  // Expects that deleting a site's data keeps its cookies, which hold the user's login.
  await views.setStorageItem(id, "local", "d", "5");
  await views.deleteCurrentSiteNonCookieData(id);
  await waitForResult(id, "[localStorage.length, document.cookie]", [0, "plain=2"]);
  await views.deleteAllCookies();
  expect(await views.getCookies(url)).toEqual([]);
});

/** Returns the processes of the browser engine, with the processor time that each has used so far. */
function getEngineProcesses() {
  const processes: { id: string; command: string; busyMs: number }[] = [];
  for (const id of readdirSync("/proc").filter((name) => /^\d+$/.test(name))) {
    try {
      const command = readFileSync(`/proc/${id}/cmdline`, "utf8");
      if (!command.includes(`--user-data-dir=${platform.folder}/browser`)) continue;
      const [, , , , , , , , , , , own, system] = readFileSync(`/proc/${id}/stat`, "utf8").split(") ")[1]!.split(" ");
      processes.push({ id, command, busyMs: 10 * (Number(own) + Number(system)) });
    } catch {
      // Skips processes that have ended meanwhile.
    }
  }
  return processes;
}

test("finishes loading a page that is hidden meanwhile, and uses no processor time if it never loads", async () => {
  let sendLateResponse = (_: string) => {};
  const lateResponse = new Promise<string>((done) => {
    sendLateResponse = done;
  });
  site.pages.set("/late.gif", () => lateResponse);
  site.pages.set("/left", `<img src="/late.gif">`);
  site.pages.set("/never.gif", noResponse);
  site.pages.set("/stuck", `<img src="/never.gif">`);
  const ids = [`left${++lastViewNumber}`, `stuck${lastViewNumber}`] as const;
  const screen = new TestScreen(platform);
  for (const id of ids) {
    await views.create(id, {
      scripts: [],
      settings: viewSettings,
      url: `http://www.game.test/${id === ids[0] ? "left" : "stuck"}`,
    });
    screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
    await waitForResult(id, "document.images.length", 1);
  }
  screen.close();
  await views.pauseAllTabs();
  sendLateResponse("");
  await waitUntilLoaded(ids[0]);
  if (process.platform === "linux") {
    const getBusyMs = () => getEngineProcesses().reduce((sum, one) => sum + one.busyMs, 0);
    await vi.waitFor(async () => {
      const busyMsBefore = getBusyMs();
      await new Promise((done) => setTimeout(done, 1000));
      expect(getBusyMs() - busyMsBefore).toBeLessThan(40);
    });
  }
  await views.resumeAllTabs();
  for (const id of ids) await views.dispose(id);
});

test("freezes a paused view, which still answers", async () => {
  site.pages.set("/ticks", "<p id=p></p><script>window.n = 0; setInterval(() => { p.textContent = n++ }, 20)</script>");
  const id = await openView("/ticks");
  const getTickCount = async () => (await views.evaluate(id, "n")) as number;
  const expectFrozen = async () => {
    const tickCountBefore = await getTickCount();
    // Waits longer than a second, because the engine runs the timers of any hidden page only once a second.
    await new Promise((done) => setTimeout(done, 1200));
    expect(await getTickCount()).toBe(tickCountBefore);
  };
  await views.pause(id);
  await views.pauseAllTabs();
  await views.resume(id);
  await expectFrozen();
  const screen = new TestScreen(platform);
  screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
  await expectFrozen();
  await views.resumeAllTabs();
  await vi.waitFor(() => expect(screen.pictures.length).toBeGreaterThan(3));
  await views.pause(id);
  site.pages.set("/ticks?again", site.pages.get("/ticks")!);
  await views.loadUrl(id, "http://www.game.test/ticks?again");
  await waitUntilLoaded(id, "again");
  await expectFrozen();
  screen.close();
});

test("tells when the game has responded to a tap, also once the browser is closed, but not when the page polls", async () => {
  const response = Promise.withResolvers<string>();
  site.pages.set("/train", () => response.promise);
  site.pages.set("/header", "");
  site.pages.set(
    "/gym",
    `<button style="position: fixed; inset: 0">Train</button><i></i><script>
      document.querySelector("button").onclick = () => {
        for (const start = Date.now(); Date.now() < start + 200; );
        fetch("/train");
        setTimeout(() => fetch("/header").then(() => document.querySelector("i").click()), 300);
        setTimeout(() => { document.title = "polled"; }, 1000);
      };
      // A userscript may refresh a list by clicks of its own.
      document.querySelector("i").onclick = () => fetch("/header");</script>`,
  );
  // The app counts a tap as carried out after ten seconds at the latest. Taps of earlier tests were on another site.
  const gameSite = "http://www.localhost";
  changeGameSite(gameSite);
  const onUserAction = vi.fn();
  onTestFinished(platform.on("userActionInGame", onUserAction));
  const id = await openView("", { url: `${gameSite}/gym` });
  const screen = new TestScreen(platform);
  screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
  await waitForResult(id, "document.visibilityState", "visible");
  screen.tap(1, 100, 100);
  await waitForResult(id, "document.title", "polled");
  screen.close();
  await views.pauseAllTabs();
  expect(onUserAction).not.toHaveBeenCalled();
  response.resolve("");
  await vi.waitFor(() => expect(onUserAction).toHaveBeenCalledOnce());
  await views.resumeAllTabs();
});

test("handles input that comes while a page returns to the screen or changes its size", async () => {
  site.pages.set("/quick", `<input id=i style="width:300px;height:200px">`);
  const id = await openView("/quick");
  const screen = new TestScreen(platform);
  const showView = (height: number) => screen.send({ is: "show", view: 1, id, width: 400, height, ratio: 1 });
  await views.pauseAllTabs();
  showView(600);
  screen.tap(1, 200, 150);
  await new Promise((done) => setTimeout(done, 300));
  await views.resumeAllTabs();
  await waitForLiveViewEvent(screen, "focus", ({ field }) => field !== null);
  for (const height of [500, 400]) {
    showView(height);
    for (const text of ["a", "b"]) screen.send({ is: "insert", view: 1, text });
  }
  await waitForResult(id, "i.value", "abab");
  screen.close();
});

test("downloads and uploads files", async () => {
  const bytes = Buffer.from([0, 255, 10, 13]);
  // Too long for a file name on the disk.
  const name = "ж".repeat(140);
  site.pages.set("/file", {
    headers: {
      "content-type": "application/x-thing; x=y",
      "content-disposition": `attachment; filename*=UTF-8''..%2F..%2F${encodeURIComponent(name)}.bin`,
    },
    body: bytes,
  });
  site.pages.set("/files", `<a id=a href="/file">f</a><input id=i type=file accept=".txt" multiple>`);
  const id = await openView("/files");
  await views.evaluate(id, "a.click()");
  const download = await waitForEvent(id, "download");
  expect(download).toMatchObject({ url: "http://www.game.test/file", mime: "application/x-thing" });
  const { file } = await waitForEvent(id, "downloadProgress", ({ state }) => state === "done");
  expect(file).toMatch(/^downloads\/[^/]*\/[^/]*ж{100,}\.bin$/);
  expect(Buffer.from((await platform.files.read("temporary", file!))!)).toEqual(bytes);

  const screen = new TestScreen(platform);
  screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
  await waitForLiveViewEvent(screen, "fields");
  const { x, y } = (await views.evaluate(id, "i.getBoundingClientRect().toJSON()")) as DOMRect;
  screen.tap(1, x + 9, y + 9);
  const { chooser, accept, several } = await waitForEvent(id, "chooseFiles");
  expect([accept, several]).toEqual([".txt", true]);
  const uploadedFiles = [`../${name}.txt`, "x.txt"].map((name, index) => ({ id: `../${index}`, name }));
  for (const upload of uploadedFiles)
    for (const part of ["he", "y"]) await views.appendToUpload(upload, Buffer.from(part));
  await views.answerFileChooser(id, chooser, uploadedFiles);
  const readFilesCode = "return [i.files[0].name, i.files[1].name, await i.files[0].text()]";
  expect(await views.callAsyncFunction(id, readFilesCode, {})).toEqual([
    expect.stringMatching(/^ж{100,}\.txt$/),
    "x.txt",
    "hey",
  ]);
  // Expects no limit for downloads that the user starts by a tap.
  for (let i = 0; i < 13; i++) {
    viewEvents = [];
    screen.tap(1, 12, 16);
    expect(await waitForEvent(id, "download")).toMatchObject({ byTap: true });
  }
  screen.close();
  await views.setSettings(id, { allowDownloads: false });
  viewEvents = [];
  await views.evaluate(id, "a.click()");
  await waitForEvent(id, "loadPhase", ({ phase }) => phase === "ended");
  expect(viewEvents.some(({ is }) => is === "download")).toBe(false);
});

test("downloads a file once and keeps the page", async () => {
  // Makes the client count as open, so that files without a tap are accepted.
  onTestFinished(platform.setRequestHandler("webView.navigate", () => true));
  site.pages.set("/marked", "news");
  site.pages.set("/attached", {
    headers: { "content-type": "text/plain", "content-disposition": "attachment" },
    body: "news",
  });
  site.pages.set("/newspaper", `<a id=a href="/marked" download>Save</a>`);
  const id = await openView("/newspaper");
  await views.evaluate(id, "window.isSamePage = true");
  await views.loadUrl(id, "http://www.game.test/attached");
  await waitForEvent(id, "downloadProgress", ({ state }) => state === "done");
  viewEvents = [];
  await views.evaluate(id, "a.click()");
  await waitForEvent(id, "downloadProgress", ({ state }) => state === "done");
  // Waits longer than the time limit for a page that doesn't follow the server's response.
  await new Promise((done) => setTimeout(done, 5500));
  expect(await views.evaluate(id, "window.isSamePage")).toBe(true);
  expect(site.requests.filter((request) => /marked|attached/.test(request))).toHaveLength(2);
});

test("applies a view's settings to its page", async () => {
  site.pages.set("/looks", { headers: { "content-security-policy": "style-src 'self'" }, body: "<p id=p>text</p>" });
  const id = await openView("/looks", { settings: { ...viewSettings, textZoom: 150, prefersDark: true } });
  const prefersDarkCode = "matchMedia('(prefers-color-scheme: dark)').matches";
  expect(await views.evaluate(id, prefersDarkCode)).toBe(true);
  await views.setSettings(id, { prefersDark: false });
  expect(await views.evaluate(id, prefersDarkCode)).toBe(false);
  const appearanceCode =
    "[innerWidth < 500, navigator.userAgent.endsWith('Mobile Safari/537.36 Suffix/1'), navigator.webdriver]";
  const measureHeightCode = "Math.round(p.getBoundingClientRect().height)";
  const [zoomedHeight] = [await views.evaluate(id, measureHeightCode)];
  await views.setSettings(id, { textZoom: 100 });
  expect(await views.evaluate(id, measureHeightCode)).toBeLessThan(zoomedHeight as number);
  expect(await views.evaluate(id, appearanceCode)).toEqual([true, true, false]);
  for (const initialScale of [150, 0, 150]) {
    await views.setSettings(id, { initialScale });
    await waitForResult(id, "visualViewport.scale", initialScale / 100 || 1);
  }
  await views.loadHtml(id, "<title>Own</title><p>ö", "http://www.game.test/own");
  await waitUntilLoaded(id, "/own");
  expect(await views.evaluate(id, "[document.title, document.body.textContent, origin]")).toEqual([
    "Own",
    "ö",
    "http://www.game.test",
  ]);
  await waitForResult(id, "visualViewport.scale", 1.5);
});

describe("going back and forward", () => {
  const headers = { "cache-control": "no-store" };
  const fields = "<input><input type=checkbox><select><option>a<option>b</select>";
  const setFieldsAndScroll = (id: string, text: string, scrollTop: number) =>
    views.evaluate(
      id,
      `(([input, box, list]) => {
        [input.value, box.checked, list.value] = ["${text}", true, "b"];
        scrollTo(0, ${scrollTop});
      })(document.forms[0])`,
    );
  const readPage = `(([input, box, list] = document.forms[0] ?? []) =>
    input ? [input.value, box.checked, list.value, Math.round(scrollY)] : document.body.textContent)()`;
  const open = async (id: string, path: string, direction?: "back" | "forward") => {
    viewEvents = [];
    await views.loadUrl(id, `http://www.game.test${path}`, direction);
    await waitUntilLoaded(id, path);
  };
  beforeEach(() => {
    site.pages.set("/list", {
      headers,
      body: `<form method=post action=/answer>${fields}</form><p style="height: 9999px">`,
    });
    site.pages.set("/player", { headers, body: "player" });
  });

  test("returns to each page as the user left it", async () => {
    const id = await openView("/list");
    await setFieldsAndScroll(id, "first", 1000);
    await open(id, "/player");
    await open(id, "/list");
    expect(await views.evaluate(id, readPage)).toEqual(["", false, "a", 0]);
    await setFieldsAndScroll(id, "second", 2000);
    await open(id, "/player", "back");
    await open(id, "/list", "forward");
    await waitForResult(id, readPage, ["second", true, "b", 2000]);
    await open(id, "/player", "back");
    await open(id, "/list", "back");
    await waitForResult(id, readPage, ["first", true, "b", 1000]);

    // Takes two steps at once, the first of which never loads.
    await open(id, "/player", "forward");
    await open(id, "/list", "forward");
    viewEvents = [];
    await Promise.all(["/player", "/list"].map((path) => views.loadUrl(id, `http://www.game.test${path}`, "back")));
    await waitForResult(id, readPage, ["first", true, "b", 1000]);
  });

  test("returns to a list that is drawn after loading, unless the user or the page acts first", async () => {
    const body =
      "<p id=list>List</p><script>window.draw = (height) => { list.style.height = height + 'px' }; onwheel = () => { window.isUsed = true }</script>";
    site.pages.set("/late", { headers, body });
    const id = await openView("/late");
    const screen = new TestScreen(platform);
    screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
    const leaveAndReturn = async () => {
      await open(id, "/player");
      await open(id, "/late", "back");
      expect(await views.evaluate(id, "scrollY")).toBe(0);
    };
    const scrollBy = (deltaY: number) =>
      screen.send({ is: "wheel", view: 1, x: 9, y: 9, deltaX: 0, deltaY, modifiers: 0 });
    await views.evaluate(id, "draw(9000)");
    scrollBy(3000);
    await waitForResult(id, "scrollY", 3000);
    await leaveAndReturn();
    await views.evaluate(id, "draw(2000)");
    await waitForResult(id, "scrollY > 1000 && scrollY < 2000", true);
    await views.evaluate(id, "draw(9000)");
    await waitForResult(id, "scrollY", 3000);

    const drawAndExpectNoScrolling = async (pageScript = "") => {
      const scrollTop = await views.evaluate(id, `draw(9000); ${pageScript}; scrollY`);
      await new Promise((done) => setTimeout(done, 300));
      expect(await views.evaluate(id, "scrollY")).toBe(scrollTop);
    };
    await leaveAndReturn();
    await drawAndExpectNoScrolling("scrollTo(0, 1e6)");
    await leaveAndReturn();
    scrollBy(-1);
    await waitForResult(id, "window.isUsed", true);
    await drawAndExpectNoScrolling();
    screen.close();
  });

  test("returns to where the user has scrolled boxes in a page, unless the user or the page acts first", async () => {
    const body = `<style>.box { height: 100px; overflow: auto } i { display: block }</style>
      <script>
        onwheel = () => { window.isUsed = true };
        drawBoxes = () => {
          document.body.innerHTML =
            "<div id=log class=box><i></i></div><p><form class='box list'><i></i><input name=id></form><div class=box><i></i></div>";
        };
        resizeContent = (size) => {
          for (const { style } of document.querySelectorAll("i")) style.width = style.height = size + "px";
        };
        readOffsets = () => [...document.querySelectorAll(".box")].map((box) => [box.scrollLeft, box.scrollTop]).join(" ");
      </script>`;
    for (const path of ["/boxes", "/other"]) site.pages.set(path, { headers, body });
    const id = await openView("/boxes");
    const screen = new TestScreen(platform);
    screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
    onTestFinished(() => screen.close());
    const scrollBox = (y: number, deltaX: number, deltaY: number) =>
      screen.send({ is: "wheel", view: 1, x: 50, y, deltaX, deltaY, modifiers: 0 });
    await views.evaluate(id, "drawBoxes(); resizeContent(3000)");
    scrollBox(50, 0, 500);
    await waitForResult(id, "readOffsets()", "0,500 0,0 0,0");
    scrollBox(170, 700, 0);
    await waitForResult(id, "readOffsets()", "0,500 700,0 0,0");
    // Scrolls a box that the user hasn't used, whose position therefore isn't restored.
    await views.evaluate(id, "document.querySelectorAll('.box')[2].scrollTop = 900");
    await waitForResult(id, "readOffsets()", "0,500 700,0 0,900");

    const goBack = async (path = "/boxes") => {
      await open(id, "/player");
      await open(id, path, "back");
    };
    const goBackToOtherAddress = async () => {
      await views.evaluate(id, "history.pushState(0, '', '/other')");
      await goBack("/other");
    };
    const goBackAndScroll = async () => {
      await goBack();
      scrollBox(500, 0, 1);
      await waitForResult(id, "window.isUsed", true);
    };
    const reload = async () => {
      viewEvents = [];
      await views.reload(id);
      await waitUntilLoaded(id, "/boxes");
      await views.restoreScroll(id);
    };
    const [start, endOfSmallContent] = ["0,0 0,0 0,0", "0,300 16,0 0,0"];
    for (const [returnToPage, firstOffsets, pageScript, offsets] of [
      [goBackToOtherAddress, start, "", start],
      [goBack, endOfSmallContent, "", "0,500 700,0 0,0"],
      [reload, endOfSmallContent, "", "0,500 700,0 0,0"],
      [goBack, endOfSmallContent, "log.scrollTop = 50", "0,50 700,0 0,0"],
      [goBackAndScroll, start, "", start],
    ] as const) {
      await returnToPage();
      await views.evaluate(id, "drawBoxes(); resizeContent(400)");
      await waitForResult(id, "readOffsets()", firstOffsets);
      await views.evaluate(id, `resizeContent(3000); ${pageScript}`);
      await new Promise((done) => setTimeout(done, 300));
      expect(await views.evaluate(id, "readOffsets()")).toBe(offsets);
    }
  });

  test("doesn't keep endless ids of scrolled boxes, with which a page could fill the host's memory", async () => {
    const body = `<div style="height:300px;overflow:auto"><p style="height:3000px"></div>
      <script>box = document.querySelector("div"); box.id = "a".repeat(1_000_000)</script>`;
    site.pages.set("/endless-id", { headers, body });
    const id = await openView("/endless-id");
    const screen = new TestScreen(platform);
    screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
    onTestFinished(() => screen.close());
    screen.send({ is: "wheel", view: 1, x: 50, y: 50, deltaX: 0, deltaY: 500, modifiers: 0 });
    await waitForResult(id, "box.scrollTop", 500);
    await open(id, "/player");
    await open(id, "/endless-id", "back");
    await new Promise((done) => setTimeout(done, 300));
    expect(await views.evaluate(id, "box.scrollTop")).toBe(0);
  });

  test.each([
    ["at once", `<script>location.replace("/player")</script>`, ["/forwards"]],
    ["by a refresh", `<meta http-equiv=refresh content="0; url=/player">`, ["/forwards"]],
    [
      "by way of another one",
      `<script>history.replaceState(0, "", "/b"); location = "/player"</script>`,
      ["/forwards", "/b"],
    ],
    [
      "soon after loading",
      `<script>onload = () => setTimeout(() => { location = "/player" }, 50)</script>`,
      ["/forwards"],
    ],
    ["after a tap", `<body onclick="location.replace('/player')" style="height: 99vh">`, []],
  ])("reports which addresses a page replaces by itself: %s", async (_, body, paths) => {
    site.pages.set("/forwards", { headers, body });
    const id = await openView("/list");
    await views.loadUrl(id, "http://www.game.test/forwards");
    if (paths.length === 0) {
      // Shows the page only now, as the tap would otherwise be meant for the list.
      await waitUntilLoaded(id, "/forwards");
      const screen = new TestScreen(platform);
      screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
      screen.tap(1, 200, 300);
      onTestFinished(() => screen.close());
    }
    await waitUntilLoaded(id, "/player");
    expect(await views.getReplacedUrls(id)).toEqual(paths.map((path) => `http://www.game.test${path}`));
  });

  test("keeps addresses in the history that the app leaves for another part of the same page", async () => {
    site.pages.set("/letters", { headers, body: "<p id=a>A</p><p id=b>B</p>" });
    const id = await openView("/letters#a");
    const expectAddress = async (hash: string) => {
      await waitForEvent(id, "address", ({ url }) => url.endsWith(hash));
      expect(await views.getReplacedUrls(id)).toEqual([]);
    };
    await views.loadUrl(id, "http://www.game.test/letters#b");
    await expectAddress("#b");
    viewEvents = [];
    await views.goBack(id);
    await expectAddress("#a");
    viewEvents = [];
    await views.evaluate(id, "location.hash = 'c'");
    await waitForEvent(id, "address", ({ url }) => url.endsWith("#c"));
    expect(await views.getReplacedUrls(id)).toEqual(["http://www.game.test/letters#a"]);
  });

  test.each([true, false])("never sends a form again (cache: %s)", async (cache) => {
    site.pages.set("/answer", ({ method }) => ({ headers, body: `answer to ${method}` }));
    const id = await openView("/list", { settings: { ...viewSettings, cache } });
    await setFieldsAndScroll(id, "sent", 1000);
    site.requests.length = 0;
    await views.evaluate(id, "document.forms[0].submit()");
    await waitUntilLoaded(id, "/answer");
    await open(id, "/player");
    await open(id, "/answer", "back");
    expect(await views.evaluate(id, readPage)).toBe("answer to GET");
    await open(id, "/list", "back");
    await waitForResult(id, readPage, ["sent", true, "b", 1000]);
    await open(id, "/answer", "forward");
    expect(await views.evaluate(id, readPage)).toBe("answer to GET");
    expect(site.requests.filter((request) => request.startsWith("POST"))).toHaveLength(1);
  });
});

test("finds a text in a page and moves to the next match", async () => {
  site.pages.set(
    "/long",
    `<div style="height:5000px">top</div><p>needle</p><div style="height:3000px"></div><p>needle`,
  );
  const id = await openView("/long");
  const screen = new TestScreen(platform);
  screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
  await waitForLiveViewEvent(screen, "fields");
  const getScrollThousands = async () => Math.round(Number(await views.evaluate(id, "scrollY")) / 1000);
  expect(await views.highlightAllMatches(id, "Needle")).toBe(true);
  await vi.waitFor(async () => expect(await getScrollThousands()).toBe(5));
  await views.findNext(id, true);
  await vi.waitFor(async () => expect(await getScrollThousands()).toBe(8));
  await views.findNext(id, false);
  await vi.waitFor(async () => expect(await getScrollThousands()).toBe(5));
  // Expects that the search also finds text in fields and in collapsed parts, but not hidden text.
  const extraHtml = `<p hidden>pin</p><input value="a  nail"><details><summary>More</summary>Née Ünal</details>`;
  await views.evaluate(id, `document.body.insertAdjacentHTML("beforeend", ${JSON.stringify(extraHtml)})`);
  expect(await views.highlightAllMatches(id, "a nail")).toBe(true);
  const quickSearches = ["pin", "nee unal"].map((text) => views.highlightAllMatches(id, text));
  expect(await Promise.all(quickSearches)).toEqual([false, true]);
  // Waits until the engine has scrolled to the match.
  await waitForResult(id, "document.querySelector('details').open", true);
  await views.clearMatches(id);
  await vi.waitFor(async () => {
    await views.evaluate(id, "scrollTo(0, 2000)");
    expect(await views.evaluate(id, "scrollY")).toBe(2000);
  });
  screen.close();
});

test("leaves a page that hangs, and requests a page again at once if it doesn't come", async () => {
  site.pages.set("/stuck", "<script>for (;;);</script>");
  let requestCount = 0;
  site.pages.set("/late", () => (++requestCount === 1 ? noResponse : "there"));
  const lateUrl = "http://www.game.test/late";
  const id = await openView("/any");
  await views.loadUrl(id, "http://www.game.test/stuck");
  await waitForEvent(id, "loadStart", ({ url }) => url.endsWith("/stuck"));
  await views.loadUrl(id, lateUrl);
  await vi.waitFor(() => expect(requestCount).toBe(1));
  await views.loadUrl(id, lateUrl);
  await waitUntilLoaded(id, "/late");
});

test("leaves a hanging page that listens to being left, but waits for slow servers and for the user", async () => {
  site.pages.set("/before", "before");
  site.pages.set("/next", "next");
  site.pages.set("/listens", "listens<script>onbeforeunload = () => {}</script>");
  site.pages.set("/asks-first", "asks first<script>onbeforeunload = (event) => event.preventDefault()</script>");
  let slowRequestCount = 0;
  site.pages.set("/slow", async () => {
    slowRequestCount++;
    await new Promise((done) => setTimeout(done, 6000));
    return "slow";
  });
  const waitForText = (id: string, text: string) =>
    vi.waitFor(async () => expect(await views.evaluate(id, "document.body.textContent")).toBe(text), { interval: 100 });
  const leavePage = async (path: string, script: string, navigate: (id: string) => Promise<unknown>) => {
    const id = await openView("/before");
    await views.loadUrl(id, `http://www.game.test${path}`);
    await waitUntilLoaded(id, path);
    await views.callAsyncFunction(id, `setTimeout(() => { ${script} })`, {});
    await navigate(id);
    return id;
  };
  const openNext = (id: string) => views.loadUrl(id, "http://www.game.test/next");
  const openOwnHtml = (id: string) => views.loadHtml(id, "own", "http://www.game.test/next#top");
  const hang = "for (;;);";
  const busyForTwoSeconds = "const end = Date.now() + 2000; while (Date.now() < end);";

  // The user stays on both pages that ask: on one at once, on the other after longer than the time limit.
  const askingViews: string[] = [];
  const stopHandling = answerDialogs(async (_, id) => {
    if (askingViews.push(id) > 1) await new Promise((done) => setTimeout(done, 6000));
    return { accept: false };
  });
  const askAndStay = async () => {
    const id = await leavePage("/asks-first", "window.text = 'half a letter'", openOwnHtml);
    await new Promise((done) => setTimeout(done, 6000));
    expect(await views.evaluate(id, "window.text")).toBe("half a letter");
    // Expects the server's page for another URL, not the HTML for which the user didn't leave.
    await views.evaluate(id, "onbeforeunload = null; location = '/before'");
    await waitForText(id, "before");
  };
  await Promise.all([
    leavePage("/listens", hang, openNext).then((id) => waitForText(id, "next")),
    leavePage("/listens", hang, views.reload).then((id) => waitForText(id, "listensonbeforeunload = () => {}")),
    leavePage("/listens", hang, views.goBack).then((id) => waitForText(id, "before")),
    leavePage("/listens", hang, openOwnHtml).then((id) => waitForText(id, "own")),
    leavePage("/listens", busyForTwoSeconds, (id) => views.loadUrl(id, "http://www.game.test/slow")).then((id) =>
      waitForText(id, "slow"),
    ),
    askAndStay(),
    askAndStay(),
  ]);
  expect([slowRequestCount, askingViews.length]).toEqual([1, 2]);
  stopHandling();
});

test("closes a tab's page at once, unless it has unsaved text", async () => {
  site.pages.set("/plain", "plain");
  const unsavedPage = "<textarea></textarea><script>onbeforeunload = (event) => event.preventDefault()</script>";
  site.pages.set("/letter", unsavedPage);
  const questions: unknown[] = [];
  const stopHandling = answerDialogs((dialog) => {
    questions.push(dialog);
    return { accept: true };
  });
  const typeText = (id: string) =>
    views.callAsyncFunction(id, "document.querySelector('textarea').value = 'half a letter'", {});
  const [plain, untouched, letter, busy] = [
    await openView("/plain"),
    await openView("/letter"),
    await openView("/letter"),
    await openView("/letter"),
  ];
  await typeText(letter);
  await views.pause(letter);
  // A second try while the first one waits must not close the page either.
  const letterTries = [views.tryToClosePage(letter), views.tryToClosePage(letter)];
  expect(await Promise.all([views.tryToClosePage(plain), views.tryToClosePage(untouched), ...letterTries])).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect(await views.tryToClosePage(letter)).toBe(false);
  expect(await views.evaluate(letter, "document.querySelector('textarea').value")).toBe("half a letter");
  expect(questions).toEqual([]);
  // Blocks the page for longer than the host waits. The app then asks the user, so the page must not ask later, too.
  await typeText(busy);
  await views.callAsyncFunction(
    busy,
    "setTimeout(() => { for (const start = Date.now(); Date.now() < start + 5000; ); })",
    {},
  );
  expect([await views.tryToClosePage(busy), await views.tryToClosePage(busy)]).toEqual([false, false]);
  expect(await views.evaluate(busy, "document.querySelector('textarea').value")).toBe("half a letter");
  expect(questions).toEqual([]);
  stopHandling();
});

describe("live pictures and input", () => {
  const showMessage = { is: "show", view: 1, width: 400, height: 600, ratio: 1.5 } as const;

  test("shows the app's background before the first web page, and the engine's own behind web pages", async () => {
    site.pages.set("/plain", "<p>no colours");
    site.pages.set("/dark", "<meta name=color-scheme content=dark><p>no colours");
    const openerId = await openView("/plain");
    const id = "view on background";
    await views.create(id, { scripts: [], settings: { ...viewSettings, background: 0xff224466 } });
    const screen = new TestScreen(platform);
    /** Waits for a picture with this colour, such as "#fff", in the middle. */
    const waitForBackground = (color: string) =>
      vi.waitFor(async () => {
        const code = `const picture = await createImageBitmap(await (await fetch("data:image/jpeg;base64," + jpeg)).blob());
          const canvas = new OffscreenCanvas(1, 1).getContext("2d");
          canvas.drawImage(picture, -picture.width / 2, -picture.height / 2);
          const [r, g, b] = canvas.getImageData(0, 0, 1, 1).data;
          return "#" + [r, g, b].map((part) => Math.round(part / 17).toString(16)).join("")`;
        const jpeg = Buffer.from(screen.pictures.at(-1)?.jpeg ?? []).toString("base64");
        expect(await views.callAsyncFunction(openerId, code, { jpeg })).toBe(color);
      });
    screen.send({ ...showMessage, id });
    await waitForBackground("#246");
    await views.loadUrl(id, "http://www.game.test/plain");
    await waitForBackground("#fff");
    await views.loadUrl(id, "http://www.game.test/dark");
    await waitForBackground("#111");
    await views.setSettings(id, { background: 0xff446688 });
    await views.loadUrl(id, "http://www.game.test/plain");
    await waitForBackground("#fff");

    const stopHandling = platform.setRequestHandler("webView.createWindow", async (_, { windowId }) => {
      void views.create("written", { windowId, scripts: [], settings: { ...viewSettings, background: 0xff224466 } });
      return true;
    });
    await views.evaluate(id, "void open('').document.write('no colours')");
    await vi.waitFor(async () =>
      expect(await views.evaluate("written", "document.body.textContent")).toBe("no colours"),
    );
    screen.send({ ...showMessage, view: 2, id: "written" });
    await vi.waitFor(() => expect(screen.pictures.at(-1)?.view).toBe(2));
    await waitForBackground("#fff");
    stopHandling();
    screen.close();
  });

  test("reports when a page goes full screen, also in a frame, and restores its size afterwards", async () => {
    site.pages.set("/full", "<body onclick='document.documentElement.requestFullscreen()'>");
    site.pages.set(
      "/framed",
      '<iframe src="http://other.test/full" allow="fullscreen" style="width: 390px; height: 500px"></iframe>',
    );
    for (const path of ["/full", "/framed"]) {
      const id = await openView(path);
      const screen = new TestScreen(platform);
      screen.send({ ...showMessage, id });
      await waitForLiveViewEvent(screen, "fields");
      screen.tap(1, 200, 300);
      await waitForEvent(id, "fullScreen", ({ isFullScreen }) => isFullScreen);
      await views.evaluate(id, "void document.exitFullscreen()");
      await waitForEvent(id, "fullScreen", ({ isFullScreen }) => !isFullScreen);
      // Waits, because the engine shrinks the page for its own bars only some moments after full screen.
      await new Promise((done) => setTimeout(done, 2500));
      await views.evaluate(id, "document.body.style.background = 'teal'");
      await vi.waitFor(() => expect(screen.pictures.at(-1)).toMatchObject({ width: 400, height: 600 }));
      screen.close();
    }
  });

  test("takes the focus from a field when the user has left its tab, which may already be paused", async () => {
    site.pages.set("/field", `<input id=i style="position: fixed; inset: 0; height: 200px">`);
    const [id, otherId] = [await openView("/field"), await openView("/other")];
    const screen = new TestScreen(platform);
    for (const isPausedFirst of [false, true]) {
      screen.send({ ...showMessage, id });
      await waitForResult(id, "document.visibilityState", "visible");
      screen.tap(1, 100, 100);
      screen.send({ is: "insert", view: 1, text: "a" });
      await waitForLiveViewEvent(screen, "focus", ({ field }) => field?.value === (isPausedFirst ? "aa" : "a"));
      if (isPausedFirst) await views.pause(id);
      screen.send({ ...showMessage, view: 2, id: otherId });
      await waitForResult(otherId, "document.visibilityState", "visible");
      screen.send({ is: "blur", view: 1 });
      await waitForResult(id, "[document.activeElement.tagName, i.value]", ["BODY", isPausedFirst ? "aa" : "a"]);
      screen.send({ is: "hide", view: 2 });
    }
    screen.close();
  });

  test("scrolls, taps, chooses from lists and types in a page", async () => {
    site.pages.set(
      "/form",
      `<body style="margin:0;font:20px monospace"><p id=p style="margin:0;height:40px">some words <b>here</b></p>
       <select id=s style="display:block;height:40px"><optgroup label=G><option>one<option disabled>two</optgroup><option>three</select>
       <input id=i enterkeyhint=send autocorrect=off style="display:block;height:40px;width:300px">
       <input id=d type=date style="display:block;height:40px;width:300px"><div style="height:3000px"></div>
       <script>window.heard = []; for (const e of ["input", "change", "compositionend", "paste"])
         document.addEventListener(e, (event) => heard.push(e + ":" + event.target.id))</script>`,
    );
    const id = await openView("/form");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    const { fields } = await waitForLiveViewEvent(screen, "fields");
    expect(fields).toHaveLength(1);
    expect(fields[0]).toMatchObject({ type: "text", enterHint: "send", autocorrects: false, y: 80, fixed: false });

    screen.tap(1, 20, 60);
    const { list, options, several } = await waitForLiveViewEvent(screen, "list");
    expect([several, options.map(({ label, group, disabled }) => [label, group, disabled])]).toEqual([
      false,
      [
        ["one", "G", undefined],
        ["two", "G", true],
        ["three", undefined, undefined],
      ],
    ]);
    screen.send({ is: "listDone", view: 1, list, chosen: [2] });
    await waitForResult(id, "[s.value, heard]", ["three", ["input:s", "change:s"]]);

    screen.tap(1, 20, 140);
    const { picker } = await waitForLiveViewEvent(screen, "picker", ({ type }) => type === "date");
    screen.send({ is: "pickerDone", view: 1, picker, value: "2031-02-03" });
    await waitForResult(id, "d.value", "2031-02-03");

    screen.tap(1, 20, 100);
    await waitForLiveViewEvent(screen, "focus", ({ field }) => field?.enterHint === "send");
    screen.send({ is: "compose", view: 1, text: "e´", start: 2, end: 2 });
    screen.send({ is: "insert", view: 1, text: "é" });
    screen.send({ is: "insert", view: 1, text: " wold" });
    screen.send({ is: "caret", view: 1, startDelta: -4, endDelta: 0 });
    screen.send({ is: "insert", view: 1, text: "world" });
    screen.send({
      is: "key",
      view: 1,
      type: "down",
      key: "!",
      code: "Digit1",
      keyCode: 49,
      repeat: false,
      modifiers: 8,
    });
    screen.send({ is: "paste", view: 1, text: "?" });
    await waitForResult(id, "i.value", "é world!?");
    expect(await views.evaluate(id, "heard")).toEqual(expect.arrayContaining(["compositionend:i", "paste:i"]));
    screen.send({ is: "caret", view: 1, startDelta: -8, endDelta: 0 });
    screen.send({ is: "insert", view: 1, text: "" });
    await waitForResult(id, "i.value", "é");

    screen.send({ is: "hold", view: 1, x: 70, y: 12 });
    expect(await waitForLiveViewEvent(screen, "held")).toMatchObject({ hit: { type: 0 }, editable: false });
    const { selection } = await waitForLiveViewEvent(screen, "selection");
    expect(selection!.end.x).toBeGreaterThan(selection!.start.x);
    screen.send({ is: "copy", view: 1, cut: false });
    await waitForLiveViewEvent(screen, "copied", ({ text }) => text === "words");
    screen.send({ is: "select", view: 1, edge: "end", x: 399, y: 12 });
    screen.send({ is: "copy", view: 1, cut: false });
    await waitForLiveViewEvent(screen, "copied", ({ text }) => text === "words here");

    screen.receivedEvents.length = 0;
    screen.send({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 200, y: 500 }] });
    // Expects a report that the finger can pull the page down, as the page is at its top.
    screen.send({ is: "touch", view: 1, type: "move", points: [{ id: 0, x: 200, y: 520 }] });
    await waitForLiveViewEvent(screen, "pull");
    for (let y = 510; y >= 300; y -= 10) {
      screen.send({ is: "touch", view: 1, type: "move", points: [{ id: 0, x: 200, y }] });
      await new Promise((done) => setTimeout(done, 16));
    }
    screen.send({ is: "touch", view: 1, type: "end", points: [] });
    const scrolledPicture = await vi.waitFor(() => {
      const lastPicture = screen.pictures.at(-1)!;
      expect(lastPicture.scrollY).toBeGreaterThan(150);
      // Expects a sharp picture again when the page stands still.
      expect(readJpegSize(lastPicture.jpeg).width).toBe(600);
      return lastPicture;
    });
    const fieldTop = (await views.evaluate(id, "i.getBoundingClientRect().top")) as number;
    expect(getFieldRectAfterScroll(fields[0]!, { scrollX: 0, scrollY: 0 }, scrolledPicture).y).toBeCloseTo(fieldTop, 0);
    screen.close();
  });

  test("opens the suggestions that fit a field's text, by its arrow or the arrow key", async () => {
    site.pages.set(
      "/suggests",
      `<body style="margin:0"><input id=i list=names style="display:block;height:40px;width:300px">
       <datalist id=names><option>Mara<option value=Quill>Marshal<option>Soren</datalist>
       <script>window.heard = []; i.oninput = i.onchange = ({ type }) => heard.push(type + ":" + i.value)</script>`,
    );
    const id = await openView("/suggests");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    await waitForLiveViewEvent(screen, "fields");
    const sendKey = (key: string, keyCode: number) =>
      screen.send({ is: "key", view: 1, type: "down", key, code: "", keyCode, repeat: false, modifiers: 0 });
    const chooseFromList = async (expectedLabels: string[], chosenIndex: number) => {
      const { list, options } = await waitForLiveViewEvent(screen, "list");
      expect(options.map(({ label }) => label)).toEqual(expectedLabels);
      screen.receivedEvents.length = 0;
      screen.send({ is: "listDone", view: 1, list, chosen: [chosenIndex] });
    };
    screen.tap(1, 20, 20);
    await waitForLiveViewEvent(screen, "focus", ({ field }) => field !== null);
    sendKey("M", 77);
    await waitForResult(id, "heard", ["input:M"]);
    expect(screen.receivedEvents.filter(({ is }) => is === "list")).toEqual([]);
    screen.tap(1, 290, 20);
    await chooseFromList(["Mara", "Quill (Marshal)"], 1);
    await waitForResult(id, "heard.slice(1)", ["input:Quill", "change:Quill"]);
    // Offers all names again, as a chosen name is no search.
    sendKey("ArrowDown", 40);
    await chooseFromList(["Mara", "Quill (Marshal)", "Soren"], 2);
    await waitForResult(id, "heard.slice(3)", ["input:Soren", "change:Soren"]);

    // Opens a limited list. Typing still finds the names beyond it.
    const appendNames = "for (let n = 1; n <= 1000; n++) names.append(new Option('Player ' + n)); i.value = 'play'";
    await views.evaluate(id, appendNames);
    sendKey("ArrowDown", 40);
    const { options } = await waitForLiveViewEvent(screen, "list");
    expect([options.length, options.at(-1)]).toEqual([
      201,
      { label: "800 more. Type in the field to find them.", disabled: true },
    ]);
    screen.receivedEvents.length = 0;
    await views.evaluate(id, "i.value = 'player 999'");
    sendKey("ArrowDown", 40);
    await chooseFromList(["Player 999"], 0);
    await waitForResult(id, "i.value", "Player 999");
    screen.close();
  });

  test("leaves a resting finger to the page without a tap, unless it opens a menu or selects text", async () => {
    const style = "display:block;margin:0;width:300px;height:50px";
    site.pages.set(
      "/rests",
      `<body style="margin:0"><button style="${style}">hold</button><a href="#a" style="${style}">link</a>
       <p style="${style}">text</p><p style="${style}" oncontextmenu="return false">sorted</p>
       <script>window.heard = []; for (const e of ["touchstart", "touchend", "touchcancel", "mousedown", "mouseup", "click"])
         document.addEventListener(e, (event) => {
           // Skips cancelled events, as games do: such an event belongs to a menu above the game.
           if (!event.defaultPrevented) heard.push(e);
         })</script>`,
    );
    const id = await openView("/rests");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    await waitForLiveViewEvent(screen, "fields");
    const heldTouches: unknown[] = [];
    for (const y of [25, 75, 110, 160]) {
      screen.receivedEvents.length = 0;
      screen.send({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 10, y }], time: 1000 });
      screen.send({ is: "hold", view: 1, x: 10, y });
      const { takes } = await waitForLiveViewEvent(screen, "held");
      screen.send({ is: "touch", view: 1, type: "end", points: [], time: 1600 });
      await waitForResult(id, "heard.length", 2);
      heldTouches.push([takes, await views.evaluate(id, "heard.splice(0)[1]")]);
    }
    const [leftToPage, takenByApp] = [
      [false, "touchend"],
      [true, "touchcancel"],
    ];
    expect(heldTouches).toEqual([leftToPage, takenByApp, takenByApp, leftToPage]);
    expect(await views.evaluate(id, "String(getSelection())")).toBe("text");
    screen.tap(1, 10, 25);
    await waitForResult(id, "heard", ["touchstart", "touchend", "mousedown", "mouseup", "click"]);
    screen.close();
  });

  test("works in a page whose fields and images hide the properties of its forms and document", async () => {
    site.pages.set(
      "/hides",
      `<body style="margin:0;font:20px monospace">
       <form style="margin:0"><input style="display:block;height:40px;width:300px"></form>
       <form contenteditable>some words</form>
       <script>
         const namesOf = (node) => {
           const above = Object.getPrototypeOf(node);
           return above ? [...Object.getOwnPropertyNames(above), ...namesOf(above)] : [];
         };
         const html = (tag, node) => namesOf(node).map((name) => "<" + tag + " name=" + name + ">").join("");
         const images = html("img", document);
         for (const form of document.querySelectorAll("form"))
           form.insertAdjacentHTML("beforeend", html("input type=hidden", form));
         document.body.insertAdjacentHTML("beforeend", images);
       </script>`,
    );
    const id = await openView("/hides");
    expect(await views.evaluate(id, "document.elementFromPoint.localName")).toBe("img");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    const { fields } = await waitForLiveViewEvent(screen, "fields", (event) => event.fields.length > 0);
    expect(fields.map(({ type, y }) => [type, y])).toEqual([
      ["text", 0],
      ["content", 40],
    ]);
    screen.tap(1, 20, 20);
    await waitForLiveViewEvent(screen, "focus", ({ field }) => field?.type === "text");
    screen.tap(1, 20, 50);
    await waitForLiveViewEvent(screen, "focus", ({ field }) => field?.type === "content");
    screen.send({ is: "hold", view: 1, x: 80, y: 50 });
    await waitForLiveViewEvent(screen, "selection", ({ selection }) => selection?.editable === true);
    screen.send({ is: "copy", view: 1, cut: false });
    await waitForLiveViewEvent(screen, "copied", ({ text }) => text === "words");
    screen.close();
  });

  test("sends key events for text from a phone's keyboard, and none for pasted text", async () => {
    site.pages.set(
      "/reckons",
      `<input id=i autofocus style="position:fixed;left:0;top:0;width:300px;height:40px">
       <script>window.heard = []; for (const e of ["keydown", "input", "keyup"])
         i.addEventListener(e, ({ type, keyCode = "" }) => heard.push(type + keyCode + ":" + i.value))</script>`,
    );
    const id = await openView("/reckons");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    await waitForLiveViewEvent(screen, "fields");
    screen.tap(1, 20, 20);
    await waitForLiveViewEvent(screen, "focus", ({ field }) => field !== null);
    screen.send({ is: "compose", view: 1, text: "1", start: 1, end: 1 });
    screen.send({ is: "insert", view: 1, text: "12" });
    screen.send({ is: "caret", view: 1, startDelta: -2, endDelta: -1 });
    screen.send({ is: "insert", view: 1, text: "3" });
    screen.send({ is: "paste", view: 1, text: "4" });
    await waitForResult(id, "i.value", "342");
    const createKeyboardEvents = (before: string, after: string) => [
      `keydown229:${before}`,
      `input:${after}`,
      `keyup229:${after}`,
    ];
    expect(await views.evaluate(id, "heard")).toEqual([
      ...createKeyboardEvents("", "1"),
      ...createKeyboardEvents("1", "12"),
      ...createKeyboardEvents("12", "32"),
      "input:342",
    ]);
    screen.close();
  });

  test("types text once that the client sends again after a reconnect, but not into a field before a lost tap", async () => {
    const style = "position:fixed;left:0;width:300px;height:40px";
    site.pages.set(
      "/login",
      `<input id=user autofocus style="${style};top:0"><input id=password type=password style="${style};top:60px">`,
    );
    const id = await openView("/login");
    const connect = async () => {
      const screen = new TestScreen(platform);
      screen.send({ ...showMessage, id });
      await waitForLiveViewEvent(screen, "focus", ({ field }) => field !== null);
      return screen;
    };
    const typeText = (screen: TestScreen, textNumber: number, text: string, pressNumber = 0) =>
      screen.send({ is: "insert", view: 1, text, textNumber, pressNumber });
    const deadScreen = await connect();
    typeText(deadScreen, 1, "An");
    await waitForResult(id, "user.value", "An");
    deadScreen.close();

    const screen = await connect();
    typeText(screen, 1, "An");
    typeText(screen, 2, "na");
    typeText(screen, 3, "secret", 1);
    await waitForLiveViewEvent(screen, "missed", ({ reason }) => reason === "disconnected");
    screen.send({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 50, y: 80 }] });
    screen.send({ is: "touch", view: 1, type: "end", points: [], pressNumber: 2 });
    typeText(screen, 4, "geheim", 2);
    await waitForResult(id, "[user.value, password.value]", ["Anna", "geheim"]);
    screen.close();
  });

  test("keeps the format of text copied in a page, and removes scripts from other text", async () => {
    const style = "display:block;box-sizing:border-box;margin:0;width:300px;height:100px";
    const picture = "data:image/gif;base64,R0lGODlhAQABAIAAAP///wAAACH5BAAAAAAALAAAAAABAAEAAAICRAEAOw==";
    site.pages.set(
      "/editor",
      `<body style="margin:0"><div id=from contenteditable style="${style}">a <b>word</b></div>
       <div id=to contenteditable style="${style}"></div>
       <div id=album contenteditable style="${style}"><img src="${picture}" alt="rose"></div>`,
    );
    const id = await openView("/editor");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    await waitForLiveViewEvent(screen, "fields", ({ fields }) => fields.length === 3);
    const tapEditor = async (y: number) => {
      screen.tap(1, 250, y);
      await waitForLiveViewEvent(screen, "focus", ({ field }) => field !== null && field.y === y - 50);
    };
    for (const [y, text, html] of [
      [50, "a word", "a <b>word</b>"],
      [250, "rose", `<img src="${picture}" alt="rose">`],
    ] as const) {
      await tapEditor(y);
      screen.send({ is: "selectAll", view: 1 });
      screen.send({ is: "copy", view: 1, cut: false });
      await waitForLiveViewEvent(screen, "copied", (event) => event.text === text);
      await tapEditor(150);
      screen.send({ is: "selectAll", view: 1 });
      screen.send({ is: "paste", view: 1, text });
      await waitForResult(id, "to.innerHTML", html);
    }
    screen.send({ is: "selectAll", view: 1 });
    screen.send({ is: "paste", view: 1, text: "x", html: "<i onclick='alert()'>x</i>" });
    await waitForResult(id, "to.innerHTML", "<i>x</i>");
    // Expects plain text if the device's clipboard has changed, and if the user pastes without format.
    for (const plain of [{ text: "new" }, { text: "x", html: "" }]) {
      await views.evaluate(id, "to.textContent = ''");
      screen.send({ is: "paste", view: 1, ...plain });
      await waitForResult(id, "to.innerHTML", plain.text);
    }
    screen.close();
  });

  test("pastes several lines in one step, as an ordinary browser does", async () => {
    const style = "display:block;box-sizing:border-box;border:0;margin:0;width:300px;height:50px;overflow:hidden";
    // Reports each field's text and events, and prevents copying, as some pages do.
    const head = `<body style="margin:0"><script>
      addEventListener("copy", (event) => { event.preventDefault(); event.stopImmediatePropagation(); }, true);
      const report = ({ type, inputType = type, clipboardData, target }) =>
        top.postMessage([inputType, clipboardData?.getData("text/plain") ?? target.value ?? target.innerText], "*");
      for (const type of ["paste", "input"]) addEventListener(type, report);
    </script>`;
    const createTextArea = (attributes = "") => `<textarea ${attributes} style="${style}"></textarea>`;
    const text = "one\ntwo";
    const pasteEvent = ["paste", text];
    const pastedOnce = [pasteEvent, ["insertFromPaste", text]];
    const cases: [field: string, expectedEvents: string[][]][] = [
      [createTextArea(), pastedOnce],
      [`<iframe src="http://other.test/lines" style="${style}"></iframe>`, pastedOnce],
      [createTextArea("maxlength=5"), [pasteEvent, ["insertFromPaste", "one\nt"]]],
      [createTextArea("readonly"), [pasteEvent]],
      [createTextArea("onpaste='return false'"), [pasteEvent]],
      [`<input style="${style}">`, [pasteEvent, ["insertText", "one two"]]],
      [`<div contenteditable style="${style}"></div>`, pastedOnce],
    ];
    site.pages.set("/lines", head + createTextArea());
    site.pages.set(
      "/form-of-lines",
      `${head}${cases.map(([field]) => field).join("")}
       <script>window.heard = []; onmessage = ({ data }) => heard.push(data)</script>`,
    );
    const id = await openView("/form-of-lines");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    await waitForLiveViewEvent(screen, "fields");
    let lastFocusNumber = 0;
    const tapField = async (index: number) => {
      screen.tap(1, 250, 50 * index + 25);
      const hasNewFocus = ({ field }: { field: { focus: number } | null }) =>
        field !== null && field.focus > lastFocusNumber;
      lastFocusNumber = (await waitForLiveViewEvent(screen, "focus", hasNewFocus)).field!.focus;
    };
    const sendKey = (key: string, modifiers = 0) =>
      screen.send({
        ...{ is: "key", view: 1, type: "down", key, code: "", repeat: false, modifiers },
        keyCode: key.toUpperCase().charCodeAt(0),
      });
    for (const [index, [field, expectedEvents]] of cases.entries()) {
      await tapField(index);
      screen.send({ is: "paste", view: 1, text });
      await vi.waitFor(async () => expect([field, await views.evaluate(id, "heard")]).toEqual([field, expectedEvents]));
      await views.evaluate(id, "heard.length = 0");
    }
    // Text that was pasted without its format doesn't replace the format of the next one.
    sendKey("z", 2);
    await waitForResult(id, "heard", [["historyUndo", ""]]);
    screen.send({ is: "paste", view: 1, text, html: "<b>one</b><br>two" });
    await waitForResult(id, "document.querySelector('[contenteditable] b')?.innerText", "one");

    // A phone's keyboard can paste, too. Several lines that it has composed from speech replace the composed text.
    await tapField(0);
    await views.evaluate(id, "heard.length = 0");
    screen.send({ is: "selectAll", view: 1 });
    sendKey("0");
    screen.send({ is: "insert", view: 1, text });
    screen.send({ is: "compose", view: 1, text: "a\nb", start: 3, end: 3 });
    screen.send({ is: "insert", view: 1, text: "a\nb" });
    sendKey("9");
    await waitForResult(id, "document.querySelector('textarea').value", "0one\ntwoa\nb9");
    await waitForResult(id, "heard.slice(0, 3)", [["insertText", "0"], pasteEvent, ["insertFromPaste", "0one\ntwo"]]);
    screen.close();
  });

  test("types into an editor that draws its own text, and cuts from it", async () => {
    site.pages.set(
      "/drawn",
      `<body style="margin:0"><div id=drawn tabindex=0 style="width:300px;height:50px">old</div>
       <script>const text = drawn.editContext = new EditContext({ text: "old", selectionStart: 3, selectionEnd: 3 });
         drawn.onclick = () => getSelection().selectAllChildren(drawn);
         drawn.oncut = (event) => {
           event.preventDefault();
           event.clipboardData.setData("text/plain", text.text);
           text.updateText(0, text.text.length, "");
         }</script>`,
    );
    const id = await openView("/drawn");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    // Waits until the page has reported the field. A phone opens its keyboard only for reported fields.
    await waitForLiveViewEvent(screen, "fields", ({ fields }) => fields.length === 1);
    screen.tap(1, 20, 20);
    await waitForLiveViewEvent(screen, "focus", ({ field }) => field?.value === "old");
    screen.send({ is: "insert", view: 1, text: "er" });
    await waitForLiveViewEvent(screen, "focus", ({ field }) => field?.value === "older");
    screen.send({ is: "copy", view: 1, cut: true });
    await waitForLiveViewEvent(screen, "copied", ({ text }) => text === "older");
    await waitForResult(id, "text.text", "");
    screen.close();
  });

  test("types into fields of every document, in frames and closed shadow roots, too", async () => {
    const style = "display:block;box-sizing:border-box;border:0;margin:0;width:300px;height:50px";
    const field = `<body style="margin:0"><input style="${style}">`;
    site.pages.set("/field", field);
    site.pages.set("/around", `<body style="margin:0"><iframe src="http://www.localhost/field" style="${style}">`);
    const page = `<title>new</title>${field}
      <iframe id=editor style="${style}"></iframe>
      <iframe src="http://other.test/around" style="${style}"></iframe>
      <div id=part></div>`;
    site.pages.set(
      "/documents",
      `<title>old</title><script>
        onload = () => {
          document.open();
          document.write(${JSON.stringify(page)});
          document.close();
          const inside = editor.contentDocument;
          inside.open();
          inside.write("<body>");
          inside.close();
          inside.designMode = "on";
          const outer = part.attachShadow({ mode: "closed" });
          outer.innerHTML = "<div>";
          outer.firstChild.attachShadow({ mode: "closed" }).innerHTML = ${JSON.stringify(field)};
        };
      </script>`,
    );
    const id = await openView("/documents");
    await waitForEvent(id, "title", ({ title }) => title === "new");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    // Expects three of the four fields: the one in a closed shadow root is unknown until it has the focus.
    const { fields } = await waitForLiveViewEvent(screen, "fields", ({ fields: found }) => found.length === 3);
    expect(fields.map(({ y }) => Math.floor(y / 50)).sort()).toEqual([0, 1, 2]);
    // Taps until the field has the focus, as the engine ignores taps on a frame that has only just loaded.
    const tapUntilFocused = (y: number) =>
      vi.waitFor(
        () => {
          const { field: focused } = screen.receivedEvents.findLast(({ is }) => is === "focus") as {
            field: Rect | null;
          };
          if (focused && focused.y < y && focused.y + focused.height > y) return;
          screen.tap(1, 100, y);
          throw new Error(`No focus at ${y}`);
        },
        { interval: 400 },
      );
    for (const y of [125, 25, 75, 175]) {
      await tapUntilFocused(y);
      screen.send({ is: "insert", view: 1, text: `text ${y}` });
      await waitForLiveViewEvent(screen, "focus", ({ field: focused }) => focused?.value === `text ${y}`);
    }
    // Makes the view smaller, as when the phone's keyboard opens.
    await tapUntilFocused(125);
    screen.send({ ...showMessage, id, height: 100 });
    await vi.waitFor(() => expect(screen.pictures.at(-1)?.scrollY).toBeGreaterThanOrEqual(50));
    screen.close();
  });

  const createMouseSender =
    (screen: TestScreen) =>
    (type: "move" | "down" | "up", x: number, y: number, buttons = 0) =>
      screen.send({
        is: "mouse",
        view: 1,
        type,
        x,
        y,
        button: type === "move" ? "none" : "left",
        buttons,
        clicks: 1,
        modifiers: 0,
      });

  test("works with a mouse and keyboard shortcuts", async () => {
    site.pages.set(
      "/desk",
      `<body style="margin:0"><a id=a href="#here" style="display:block;height:40px">link</a>
       <select id=s style="display:block;height:40px"><option>one<option>two</select>
       <textarea id=t style="display:block;height:40px;width:300px">old</textarea><div style="height:3000px">`,
    );
    const id = await openView("/desk");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    const sendMouse = createMouseSender(screen);
    const clickAt = (x: number, y: number) => {
      sendMouse("move", x, y, 0);
      sendMouse("down", x, y, 1);
      sendMouse("up", x, y, 0);
    };
    const pressKey = (key: string, modifiers: number) => {
      const keyMessage = {
        is: "key",
        view: 1,
        key,
        code: "",
        keyCode: key.toUpperCase().charCodeAt(0),
        repeat: false,
      } as const;
      screen.send({ ...keyMessage, type: "down", modifiers });
      screen.send({ ...keyMessage, type: "up", modifiers });
    };
    await waitForLiveViewEvent(screen, "fields");
    clickAt(10, 20);
    await waitForLiveViewEvent(screen, "cursor", ({ cursor }) => cursor === "pointer");
    await waitForResult(id, "location.hash", "#here");
    clickAt(10, 60);
    await waitForLiveViewEvent(screen, "list");
    clickAt(10, 100);
    await waitForLiveViewEvent(screen, "focus", ({ field }) => field?.value === "old");
    pressKey("a", 2);
    pressKey("c", 2);
    await waitForLiveViewEvent(screen, "copied", ({ text }) => text === "old");
    pressKey("n", 0);
    await waitForResult(id, "t.value", "n");
    sendMouse("down", 1, 90, 1);
    sendMouse("move", 200, 90, 1);
    sendMouse("up", 200, 90, 0);
    pressKey("c", 2);
    await waitForLiveViewEvent(screen, "copied", ({ text }) => text === "n");
    // Presses Command and the left arrow, as on a Mac.
    pressKey("ArrowLeft", 4);
    pressKey("m", 0);
    await waitForResult(id, "t.value", "mn");
    pressKey("ArrowRight", 12);
    pressKey("o", 0);
    await waitForResult(id, "t.value", "mo");
    pressKey("Backspace", 4);
    await waitForResult(id, "t.value", "");
    screen.send({ is: "wheel", view: 1, x: 200, y: 400, deltaX: 0, deltaY: 500, modifiers: 0 });
    await waitForResult(id, "scrollY > 300", true);
    // Expects a report after a reload that no field has the focus any more.
    screen.receivedEvents.length = 0;
    await views.reload(id);
    await waitForLiveViewEvent(screen, "focus", ({ field }) => field === null);
    screen.close();
  });

  test("offers a menu after a right click on a field, selected text or a link, unless the page has its own", async () => {
    const createTextMenu = (editable: boolean, isEmpty: boolean) => ({ editable, isEmpty, isByMouse: true });
    const rows: [html: string, menu: unknown][] = [
      ["<p>selected</p>", createTextMenu(false, false)],
      ["<p>other text</p>", "none"],
      ["<input value=text>", createTextMenu(true, false)],
      ["<input type=password value=secret>", createTextMenu(true, true)],
      ["<input readonly value=text>", createTextMenu(false, false)],
      ["<a href='#a' oncontextmenu='return false'>link</a>", "none"],
      ["<a href='#b'>link</a>", "#b"],
    ];
    const rowStyle = "body { margin: 0 } body > * { display: block; height: 50px; margin: 0; box-sizing: border-box }";
    site.pages.set("/menus", `<style>${rowStyle}</style>${rows.map(([html]) => html).join("")}`);
    const id = await openView("/menus");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    await waitForLiveViewEvent(screen, "fields");
    await views.evaluate(id, "getSelection().selectAllChildren(document.querySelector('p'))");
    const openedMenus: unknown[] = [];
    for (const [index, [, menu]] of rows.entries()) {
      screen.receivedEvents.length = 0;
      await views.evaluate(id, `document.body.children[${index}].select?.()`);
      const click = {
        is: "mouse",
        view: 1,
        x: 15,
        y: index * 50 + 10,
        button: "right",
        clicks: 1,
        modifiers: 0,
      } as const;
      screen.send({ ...click, type: "down", buttons: 2 });
      screen.send({ ...click, type: "up", buttons: 0 });
      if (menu === "none") await new Promise((done) => setTimeout(done, 500));
      else
        await vi.waitFor(() =>
          expect(screen.receivedEvents.some(({ is }) => /selection|linkMenu/.test(is))).toBe(true),
        );
      const event = screen.receivedEvents.findLast(({ is }) => /selection|linkMenu/.test(is));
      if (event?.is === "linkMenu") openedMenus.push(new URL(event.hit.url!).hash);
      else if (event?.is !== "selection" || !event.selection) openedMenus.push("none");
      else {
        const { start, end, ...textMenu } = event.selection;
        expect([start, end]).toEqual([{ x: 15, y: click.y, width: 0, height: 0 }, start]);
        openedMenus.push(textMenu);
      }
    }
    expect(openedMenus).toEqual(rows.map(([, menu]) => menu));
    screen.close();
  });

  test("has scroll bars that a mouse can drag, and none on a phone", async () => {
    site.pages.set(
      "/bars",
      `<body style="margin:0"><div id=box style="width:200px;height:100px;overflow:auto"><p style="height:900px">box</div>
       <b id=text>text</b><button id=button style="position:fixed;left:0;top:300px" onclick="this.disabled=true">button</button>
       <p style="height:3000px">`,
    );
    const settings = { ...viewSettings, textZoom: 150 };
    const id = await openView("/bars", { settings });
    const otherId = await openView("/bars", { settings });
    const measureTextCode = "text.getBoundingClientRect().width";
    const zoomedTextWidth = await views.evaluate(id, measureTextCode);
    const screen = new TestScreen(platform);
    for (const hasMouse of [true, false, true]) {
      screen.send({ ...showMessage, id, hasMouse });
      await waitForResult(id, "document.documentElement.clientWidth < innerWidth", hasMouse);
      await waitForResult(otherId, "document.documentElement.clientWidth < innerWidth", hasMouse);
      expect(await views.evaluate(id, measureTextCode)).toBe(zoomedTextWidth);
    }

    const sendMouse = createMouseSender(screen);
    for (const [x, y, scrollOffsetCode] of [
      [193, 30, "box.scrollTop"],
      [393, 40, "scrollY"],
    ] as const) {
      sendMouse("move", x, y);
      sendMouse("down", x, y, 1);
      sendMouse("move", x, y + 20, 1);
      // Leaves the scroll bar, which still follows the mouse.
      sendMouse("move", x - 50, y + 30, 1);
      sendMouse("up", x - 50, y + 30);
      await waitForResult(id, `${scrollOffsetCode} > 50`, true);
    }
    sendMouse("down", 10, 310, 1);
    sendMouse("up", 10, 310);
    await waitForResult(id, "button.disabled", true);
    await views.reload(id);
    await waitForResult(id, "matchMedia('(hover: hover) and (pointer: fine)').matches", true);
    screen.close();
  });

  test("accepts the press after a middle click wherever the page has scrolled, as it may end the scrolling", async () => {
    site.pages.set("/middle", "<script>buttons = []; onmousedown = ({ button }) => buttons.push(button)</script>");
    const id = await openView("/middle");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id, hasMouse: true });
    const mouse = { is: "mouse", view: 1, x: 50, y: 50, clicks: 1, modifiers: 0 } as const;
    const { document } = await waitForLiveViewEvent(screen, "document");
    // An outdated picture of the same document, which makes other presses fail.
    const seen = { picture: 0, document };
    for (const [button, buttons, details] of [
      ["middle", 4, {}],
      ["left", 1, { seen }],
      ["left", 1, { seen }],
      ["right", 2, {}],
    ] as const) {
      screen.send({ ...mouse, ...details, type: "down", button, buttons });
      screen.send({ ...mouse, ...details, type: "up", button, buttons: 0 });
    }
    await waitForResult(id, "buttons", [1, 0, 2]);
    screen.close();
  });

  test("offers the wheel to a page's scripts while Ctrl is down, and doesn't scroll", async () => {
    site.pages.set(
      "/zoom",
      `<body style="margin:0"><p id=map style="margin:0;height:100px"><p style="height:3000px">
       <script>map.onwheel = (event) => event.preventDefault()</script>`,
    );
    const id = await openView("/zoom");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id, hasMouse: true });
    for (const [y, isHandledByPage] of [
      [50, true],
      [300, false],
    ] as const) {
      screen.send({ is: "wheel", view: 1, x: 50, y, deltaX: 0, deltaY: 100, modifiers: 2 });
      await waitForLiveViewEvent(screen, "ctrlWheel", ({ isHandled }) => isHandled === isHandledByPage);
    }
    expect(await views.evaluate(id, "scrollY")).toBe(0);
    screen.close();
  });

  test("reports the cursor and the tooltip for what is under the mouse", async () => {
    site.pages.set("/cursor.svg", {
      headers: { "content-type": "image/svg+xml" },
      body: `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>`,
    });
    site.pages.set(
      "/pointer",
      `<style>body { margin: 0 } body > * { height: 40px; margin: 0; display: block; box-sizing: border-box }</style>
       <p title="First">text</p><p contenteditable title="Second"></p><p style="user-select:none">text</p>
       <textarea style="width:100px"></textarea><p style="cursor:url(/cursor.svg),help"></p>
       <p title="Old" onmouseover="this.removeAttribute('title')">text</p><svg><title>Drawing</title></svg>`,
    );
    const id = await openView("/pointer");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id, hasMouse: true });
    await waitForLiveViewEvent(screen, "fields");
    const sendMouse = createMouseSender(screen);
    for (const [x, y, expectedCursor] of [
      [5, 10, "text"],
      [200, 10, "default"],
      [200, 60, "text"],
      [5, 90, "default"],
      [5, 140, "text"],
      [97, 157, "nwse-resize"],
      [5, 180, `url("data:image/svg+xml;base64,`],
    ] as const) {
      screen.receivedEvents.length = 0;
      sendMouse("move", x, y);
      await waitForLiveViewEvent(screen, "cursor", ({ cursor }) => cursor.startsWith(expectedCursor));
    }

    screen.receivedEvents.length = 0;
    const getTooltips = () => screen.receivedEvents.flatMap((event) => (event.is === "tooltip" ? event.text : []));
    sendMouse("move", 5, 10);
    await waitForLiveViewEvent(screen, "tooltip", ({ text }) => text === "First");
    sendMouse("move", 5, 60);
    await waitForLiveViewEvent(screen, "tooltip", ({ text }) => text === "Second");
    // Expects no tooltip here, as the page replaces it by one of its own.
    sendMouse("move", 5, 210);
    await new Promise((done) => setTimeout(done, 800));
    sendMouse("move", 5, 250);
    await waitForLiveViewEvent(screen, "tooltip", ({ text }) => text === "Drawing");
    sendMouse("move", -1, 250);
    await vi.waitFor(() => expect(getTooltips()).toEqual(["First", "", "Second", "", "Drawing", ""]));
    screen.close();
  });

  test("uses a spare page for a new tab, without any effect on the page in front", async () => {
    site.pages.set(
      "/front",
      `<script>window.heard = []; for (const e of ["blur", "focus", "visibilitychange", "resize"])
      addEventListener(e, () => heard.push(e), true)</script>`,
    );
    site.pages.set("/next", `<script>window.seen = [window.n, innerWidth, innerHeight]</script>`);
    const frontView = await openView("/front");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id: frontView });
    await vi.waitFor(() => expect(screen.pictures.length).toBeGreaterThan(0));
    await views.evaluate(frontView, "heard.length = 0");
    await new Promise((done) => setTimeout(done, 2500));
    expect(await views.evaluate(frontView, "heard")).toEqual([]);
    screen.send({ ...showMessage, id: frontView, height: 500 });
    await waitForResult(frontView, "innerHeight", 500);
    const nextView = await openView("/next", { scripts: [{ name: "n", source: "window.n = 7", runAt: "start" }] });
    expect(await views.evaluate(nextView, "seen")).toEqual([7, 400, 500]);
    screen.close();
  });

  describe("taps on changing pages", () => {
    /**
     * Opens a page that records which of its buttons are pressed. Returns functions that tap and press keys, and
     * `seen`: the document and the picture that the user sees at first.
     */
    const openWithButtons = async (path: string, html: string) => {
      site.pages.set(
        path,
        `<meta name=viewport content="width=device-width"><body style="margin:0">
         <style>button, a { display: block; height: 60px; width: 200px }</style>
         <script>window.pressed = []; onclick = (event) => pressed.push(event.composedPath()[0].textContent);
         onkeydown = ({ key }) => pressed.push(key)</script>${html}`,
      );
      const id = await openView(path);
      const screen = new TestScreen(platform);
      onTestFinished(async () => {
        screen.close();
        await views.dispose(id);
      });
      screen.send({ ...showMessage, id });
      const shownDocument = await waitForLiveViewEvent(screen, "document");
      // Waits, because the host ignores a tap that comes too soon after what it hits has appeared.
      await new Promise((done) => setTimeout(done, 300));
      const seen = { document: shownDocument.document, picture: screen.pictures.at(-1)!.picture };
      const tap = (y: number, at?: typeof seen) => {
        const more = at ? { seen: at } : {};
        screen.send({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 50, y }], ...more });
        screen.send({ is: "touch", view: 1, type: "end", points: [], ...more });
      };
      const key = (key: string, at: typeof seen) =>
        screen.send({
          is: "key",
          view: 1,
          type: "down",
          key,
          code: "",
          keyCode: 0,
          repeat: false,
          modifiers: 0,
          seen: at,
        });
      return { id, screen, seen, tap, key };
    };
    const waitUntilSettled = () => new Promise((done) => setTimeout(done, 400));
    /** Changes the page and waits for the change's picture, as the user still sees the old page until then. */
    const changeVisibly = async (id: string, { pictures }: TestScreen, script: string) => {
      const pictureCount = pictures.length;
      await views.callAsyncFunction(id, script, {});
      await vi.waitFor(() => expect(pictures.length).toBeGreaterThan(pictureCount));
      await waitUntilSettled();
    };

    test("taps the button that the user saw, wherever it has moved, and nothing if it is gone", async () => {
      const { id, screen, seen, tap, key } = await openWithButtons(
        "/jail",
        "<div id=list><button>Anna</button><button>Piet</button>",
      );
      await changeVisibly(id, screen, "list.append(list.firstChild)");
      tap(30, seen);
      await waitForResult(id, "pressed", ["Anna"]);
      tap(30);
      await waitForResult(id, "pressed", ["Anna", "Piet"]);
      await changeVisibly(id, screen, "document.querySelector('button').remove()");
      tap(30, { ...seen, picture: seen.picture + 1 });
      await waitForLiveViewEvent(screen, "missed");

      site.pages.set("/next", site.pages.get("/jail")!);
      await views.loadUrl(id, "http://www.game.test/next");
      await waitForLiveViewEvent(screen, "document", ({ document }) => document !== seen.document);
      tap(30, { ...seen, picture: screen.pictures.at(-1)!.picture });
      key("a", seen);
      tap(30);
      await waitForResult(id, "pressed", ["Anna"]);
    });

    test.each([
      { change: "has gone since the user's picture", isFingerDown: false },
      { change: "goes while the finger is down", isFingerDown: true },
    ])("types nothing into the former field after a tap on another one that $change", async ({ isFingerDown }) => {
      const { id, screen, seen, tap, key } = await openWithButtons(
        "/market",
        "<style>input { display: block; height: 60px }</style><input id=price><input id=amount>",
      );
      tap(30);
      await waitForResult(id, "document.activeElement.id", "price");
      await waitUntilSettled();
      const seenWithFocus = { ...seen, picture: screen.pictures.at(-1)!.picture };
      const replaceField = "amount.replaceWith(document.createElement('button'))";
      if (isFingerDown) {
        screen.send({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 50, y: 90 }] });
        await waitUntilSettled();
        await views.callAsyncFunction(id, replaceField, {});
        screen.send({ is: "touch", view: 1, type: "end", points: [] });
      } else {
        await changeVisibly(id, screen, replaceField);
        tap(90, seenWithFocus);
      }
      screen.send({ is: "insert", view: 1, text: "5" });
      key("7", seen);
      await waitForResult(id, "[pressed.at(-1), price.value]", ["7", ""]);
    });

    test.each([
      { when: "just before the second", secondPressAfterMs: 300, openMs: 0 },
      { when: "during the second", secondPressAfterMs: 100, openMs: 150 },
    ])(
      "keeps the focus in a field that the first of two presses opens $when",
      async ({ secondPressAfterMs, openMs }) => {
        const { id, screen, seen, tap, key } = await openWithButtons(
          "/notes",
          `<button onclick="setTimeout(() => { outerHTML = '<p>Note</p><input id=note>'; note.focus() }, ${openMs})">Edit</button>`,
        );
        tap(30, seen);
        await new Promise((done) => setTimeout(done, secondPressAfterMs));
        screen.send({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 50, y: 30 }], seen });
        await new Promise((done) => setTimeout(done, 100));
        screen.send({ is: "touch", view: 1, type: "end", points: [] });
        key("7", seen);
        await waitForResult(id, "[pressed.join(), note.value]", ["Edit,7", "7"]);
      },
    );

    test("taps what the user saw although the line held back the news that the picture had changed", async () => {
      const { id, screen } = await openWithButtons(
        "/stalled",
        "<div id=list><button>Anna</button><button>Piet</button>",
      );
      const { send } = screen;
      const heldBackRequests: LiveViewRequest[] = [];
      screen.send = (request) => void heldBackRequests.push({ ...request, sentAt: Date.now() });
      await views.evaluate(id, "void list.append(list.firstChild)");
      await vi.waitFor(() => expect(heldBackRequests.length).toBeGreaterThan(0));
      await waitUntilSettled();
      for (const request of heldBackRequests) send.call(screen, request);
      const touch = { is: "touch", view: 1, sentAt: Date.now() } as const;
      send.call(screen, { ...touch, type: "start", points: [{ id: 0, x: 50, y: 30 }] });
      send.call(screen, { ...touch, type: "end", points: [] });
      await waitForResult(id, "pressed", ["Piet"]);
    });

    test.each([
      [
        "a web component reorders its list",
        `<div><template shadowrootmode=open><style>button { display: block; height: 60px; width: 200px }</style>
         <button>Anna</button><button>Piet</button></template></div>`,
        "const { shadowRoot } = document.querySelector('div'); shadowRoot.append(shadowRoot.querySelector('button'))",
      ],
      [
        "a new style rule moves everything down",
        "<button>Anna</button><button>Piet</button>",
        "document.styleSheets[0].insertRule('body { padding-top: 60px }')",
      ],
    ])(
      "taps the button that the user sees after a change that isn't one of the document: %s",
      async (_, html, change) => {
        const { id, screen, tap } = await openWithButtons("/moved", html);
        await changeVisibly(id, screen, change);
        tap(90);
        await waitForResult(id, "pressed", ["Anna"]);
      },
    );

    test("taps a button while everything around it changes, and in a reloaded page that looks the same", async () => {
      const { id, screen, seen, tap } = await openWithButtons(
        "/clock",
        `<button>Train in 0</button><p id=time>0</p><ul id=chat></ul><script>let time = 0; setInterval(() => {
           document.querySelector("button").textContent = "Train in " + ++time;
           chat.insertAdjacentHTML("afterbegin", "<li><a href='#'>" + "x".repeat(time % 9) + "</a>") }, 60)</script>`,
      );
      for (let time = 0; time < 5; time++) tap(30);
      await waitForResult(id, "pressed.length", 5);
      // Lets the touch itself change the button's label. The tap must still count.
      await views.evaluate(
        id,
        `const [button] = document.querySelectorAll("button");
         for (const moment of ["touchstart", "mousedown"]) button.addEventListener(moment, () => button.append(" " + moment))`,
      );
      tap(30);
      await waitForResult(id, "pressed.length", 6);

      site.pages.set("/still", "<body style='margin:0' onclick='window.taps = 1'>the same");
      await views.loadUrl(id, "http://www.game.test/still");
      const { document } = await waitForLiveViewEvent(screen, "document", (event) => event.document !== seen.document);
      await views.reload(id);
      await waitForLiveViewEvent(screen, "document", (event) => event.document > document);
      tap(30);
      await waitForResult(id, "window.taps", 1);
    });

    test("taps both of two buttons when quick fingers touch them on a busy page", async () => {
      const { id, tap } = await openWithButtons("/busy", "<button>Eat</button><button>Drink</button>");
      await views.evaluate(
        id,
        "void setInterval(() => { for (const end = Date.now() + 150; Date.now() < end; ); }, 160)",
      );
      for (let times = 0; times < 4; times++) {
        tap(30);
        tap(90);
      }
      await waitForResult(id, "pressed.join('')", "EatDrink".repeat(4));
    });

    test("taps no other button if the buttons move before the busy page receives the tap", async () => {
      const { id, screen, tap } = await openWithButtons(
        "/blocked",
        `<div id=list><button>Anna</button><button>Piet</button></div><script>
           const workAndReorder = () => {
             for (const end = Date.now() + 1200; Date.now() < end; );
             list.append(list.firstChild);
           }</script>`,
      );
      // The host finds the button between the two tasks, and sends the tap during the second one.
      await views.evaluate(id, "void setTimeout(() => { workAndReorder(); setTimeout(workAndReorder) })");
      tap(30);
      await vi.waitFor(async () => {
        const isMissed = screen.receivedEvents.some(({ is }) => is === "missed");
        expect(await views.evaluate(id, "pressed")).toEqual(isMissed ? [] : ["Anna"]);
      });
    });

    test("says that a page is busy if a script hangs it, and accepts taps after a reload", async () => {
      const { id, screen, tap } = await openWithButtons("/hangs", "<button>Buy</button>");
      await views.evaluate(id, "void setTimeout(() => { for (;;); })");
      tap(30);
      await waitForLiveViewEvent(screen, "missed", ({ reason }) => reason === "busy");
      await views.reload(id);
      await waitForResult(id, "pressed", []);
      await waitUntilSettled();
      tap(30);
      await waitForResult(id, "pressed", ["Buy"]);
    });

    test("only scrolls a page that the app is replacing, and accepts taps again if the page stays", async () => {
      const { id, screen, tap } = await openWithButtons(
        "/fight",
        "<button style='position: fixed'>Start fight</button><p style='height: 2000px'>",
      );
      let sendResponse: (response: { status: number }) => void = () => undefined;
      site.pages.set("/slow", () => new Promise<{ status: number }>((done) => (sendResponse = done)));
      await views.loadUrl(id, "http://www.game.test/slow");
      await waitForLiveViewEvent(screen, "appNavigation", ({ isPending }) => isPending);
      tap(30);
      await waitForLiveViewEvent(screen, "missed");
      const sendTouch = (type: "start" | "move", y: number) =>
        screen.send({ is: "touch", view: 1, type, points: [{ id: 0, x: 50, y }] });
      sendTouch("start", 400);
      for (const y of [350, 300, 250]) sendTouch("move", y);
      screen.send({ is: "touch", view: 1, type: "end", points: [] });
      await vi.waitFor(() => expect(screen.pictures.at(-1)!.scrollY).toBeGreaterThan(0), { timeout: 5000 });
      await vi.waitFor(() => expect(site.requests.at(-1)).toMatch(/slow$/));
      screen.receivedEvents.length = 0;
      sendResponse({ status: 204 });
      await waitForLiveViewEvent(screen, "appNavigation", ({ isPending }) => !isPending);
      tap(30);
      await waitForResult(id, "pressed", ["Start fight"]);
    });

    test.each([
      [
        "a button that becomes another while the finger is down",
        "<button>Cancel</button>",
        "document.querySelector('button').firstChild.data = 'Buy'",
      ],
      [
        "the price beside a button",
        "<ul><li>Xanax <b>$1,000</b><button>Buy</button></ul>",
        "document.querySelector('b').firstChild.data = '$2,000'",
      ],
      [
        "a list whose elements get other players, with fields that hide the form's properties",
        `<style>.row { height: 60px } .hit { cursor: pointer; height: 60px }</style><form>
         <input type=hidden name=children><input type=hidden name=matches><input type=hidden name=getBoundingClientRect>
         <div class=row><div class=hit>Attack</div><i>Anna</i></div><div class=row><div class=hit>Attack</div><i>Piet</i></div>`,
        "for (const i of document.querySelectorAll('i')) i.textContent = i.textContent === 'Anna' ? 'Piet' : 'Anna'",
      ],
      [
        "the player in a list whose rows begin with a status",
        `<ul style="margin:0">${["Okay</i> Anna", "In jail</i> Piet", "Okay</i> Finn", "Okay</i> Cleo"]
          .map((player) => `<li><button>Attack</button><i>${player}`)
          .join("")}</ul>`,
        "document.querySelector('li').lastChild.data = 'Cleo'",
      ],
    ])("drops a tap when this changes under it: %s", async (_, html, change) => {
      const { id, screen, tap } = await openWithButtons("/changing", html);
      tap(30);
      await waitForResult(id, "pressed.length", 1);
      screen.send({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 50, y: 30 }] });
      await waitUntilSettled();
      await views.callAsyncFunction(id, change, {});
      screen.send({ is: "touch", view: 1, type: "end", points: [] });
      await waitForLiveViewEvent(screen, "missed");
      await waitUntilSettled();
      expect(await views.evaluate(id, "pressed.length")).toBe(1);
    });

    test("ignores taps meant for the old page when the next one appears under the finger", async () => {
      const { id, seen, screen, tap } = await openWithButtons("/before", "<button>Next</button>");
      site.pages.set("/after", site.pages.get("/before")!);
      await views.evaluate(id, "void setTimeout(() => { location.href = '/after' }, 200)");
      for (const end = Date.now() + 1000; Date.now() < end; ) {
        tap(30, seen);
        await new Promise((done) => setTimeout(done, 15));
      }
      await waitForLiveViewEvent(screen, "document", ({ document }) => document !== seen.document);
      expect(await views.evaluate(id, "pressed")).toEqual([]);
    });

    test("clicks with a mouse after a right click, in a menu that opens on hover, and at the end of a drag", async () => {
      const { id, screen } = await openWithButtons(
        "/mouse",
        `<style>nav, .row { height: 60px } nav button { visibility: hidden } nav:hover button { visibility: visible }
         .row:hover { cursor: pointer; background: gold }</style>
         <nav><button>Entry</button></nav><button>Anna</button><button>Piet</button><div class=row><p>Finn</p></div>
         <script>window.releases = []; onpointerup = ({ target }) => releases.push(target.textContent)</script>`,
      );
      const sendMouse = (type: "move" | "down" | "up", y: number, button: "none" | "left" | "right", buttons: number) =>
        screen.send({ is: "mouse", view: 1, type, x: 50, y, button, buttons, clicks: 1, modifiers: 0 });
      const press = (startY: number, endY: number, button: "left" | "right" = "left") => {
        sendMouse("move", startY, "none", 0);
        sendMouse("down", startY, button, button === "left" ? 1 : 2);
        sendMouse("move", endY, "none", button === "left" ? 1 : 2);
        sendMouse("up", endY, button, 0);
      };
      press(90, 90, "right");
      press(150, 150);
      await waitForResult(id, "pressed", ["Piet"]);
      press(90, 150);
      await waitForResult(id, "releases", ["Anna", "Piet", "Piet"]);
      sendMouse("move", 30, "none", 0);
      await waitUntilSettled();
      press(30, 30);
      await waitForResult(id, "pressed.at(-1)", "Entry");
      press(205, 205);
      await waitForResult(id, "pressed.at(-1)", "Finn");
      expect(screen.receivedEvents.filter(({ is }) => is === "missed")).toEqual([]);
    });

    test("counts taps on a button that reloads the page, also before the user sees the reloaded page", async () => {
      const form = "<form method=post><button>Go</button></form>";
      const { id, seen, screen, tap } = await openWithButtons("/crime", form);
      const countPosts = () => site.requests.filter((one) => one === "POST www.game.test/crime").length;
      const tapAndWaitUntilReloaded = async (at?: typeof seen) => {
        viewEvents = [];
        tap(30, at);
        await waitForEvent(id, "loadStop");
      };
      await tapAndWaitUntilReloaded();
      for (let tapCount = 2; tapCount < 5; tapCount++) {
        await tapAndWaitUntilReloaded(seen);
        expect(countPosts()).toBe(tapCount);
      }

      site.pages.set("/crime", site.pages.get("/crime")!.toString().replace("Go", "Buy"));
      await waitUntilSettled();
      await tapAndWaitUntilReloaded();
      screen.receivedEvents.length = 0;
      tap(30, seen);
      await waitForLiveViewEvent(screen, "missed");
      expect(countPosts()).toBe(5);
    });

    test("only stops a scrolling page with a tap", async () => {
      const rows = Array.from({ length: 200 }, (_, row) => `<a href="#">row ${"x".repeat(row)}</a>`).join("");
      const { id, seen, tap } = await openWithButtons("/long", rows);
      await views.evaluate(
        id,
        "onscrollend = () => (window.rests = true); void scrollTo({ top: 9000, behavior: 'smooth' })",
      );
      await waitForResult(id, "scrollY > 100", true);
      tap(30);
      await waitForResult(id, "window.rests", true);
      await waitUntilSettled();
      tap(30, seen);
      await waitUntilSettled();
      expect(await views.evaluate(id, "pressed")).toEqual([]);
      tap(30);
      await waitForResult(id, "pressed.length", 1);
    });
  });

  test("taps where the picture of a zoomed page shows it, also after the user has left the browser", async () => {
    site.pages.set("/zoomed", "<script>presses = []; onpointerdown = (event) => presses.push(event.clientX)</script>");
    const id = await openView("/zoomed", { settings: { ...viewSettings, initialScale: 150 } });
    const screen = new TestScreen(platform);
    for (const presses of [[100], [100, 100]]) {
      screen.send({ ...showMessage, id });
      screen.tap(1, 150, 150);
      await waitForResult(id, "presses.map(Math.round)", presses);
      screen.send({ is: "hide", view: 1 });
    }
    screen.close();
  });

  test("ends with a picture of the final page after quick changes", async () => {
    site.pages.set("/bursts", `<h1 id=h>at rest</h1>`);
    const id = await openView("/bursts");
    const screen = new TestScreen(platform);
    screen.send({ ...showMessage, id });
    const getLastPicture = () => Buffer.from(screen.pictures.at(-1)?.jpeg ?? []).toString("base64");
    await vi.waitFor(() => expect(screen.pictures.length).toBeGreaterThan(0));
    await new Promise((done) => setTimeout(done, 1000));
    const restingPicture = getLastPicture();
    const burstCode = `for (let n = 0; n < steps; n++) {
      h.textContent = n + 1 < steps ? n : "at rest";
      await new Promise((done) => setTimeout(done, 16));
    }`;
    for (const steps of [4, 7, 10, 13]) {
      await views.callAsyncFunction(id, burstCode, { steps });
      await vi.waitFor(() => expect(getLastPicture() === restingPicture).toBe(true));
    }
    screen.close();
  });

  test("shows a steady text cursor, which causes no further pictures", async () => {
    const style = "position:absolute;top:80px;left:20px;width:200px;height:40px;outline:0";
    site.pages.set("/field", `<input style="${style}">`);
    site.pages.set("/editor", `<div contenteditable style="${style}">text</div>`);
    for (const path of ["/field", "/editor"]) {
      const id = await openView(path);
      const screen = new TestScreen(platform);
      screen.send({ ...showMessage, id });
      await vi.waitFor(() => expect(screen.pictures.length).toBeGreaterThan(0));
      screen.tap(1, 100, 100);
      await waitForResult(id, "document.activeElement !== document.body", true);
      // A blinking cursor would change the page twice in a second.
      await vi.waitFor(async () => {
        screen.pictures = [];
        await new Promise((done) => setTimeout(done, 1500));
        expect(screen.pictures).toHaveLength(0);
      });
      // Expects a new picture when the cursor disappears, so it was visible.
      screen.send({ is: "blur", view: 1 });
      await vi.waitFor(() => expect(screen.pictures.length).toBeGreaterThan(0));
      screen.close();
    }
  });

  test("draws only the topmost view, and then the one below it", async () => {
    site.pages.set("/moves", `<p id=p></p><script>let n = 0; setInterval(() => { p.textContent = n++ }, 10)</script>`);
    const ids = [await openView("/moves"), await openView("/moves")];
    const screen = new TestScreen(platform);
    const takeShownViews = () => [...new Set(screen.pictures.splice(0).map(({ view }) => view))];
    screen.send({ ...showMessage, id: ids[0]! });
    screen.send({ ...showMessage, view: 2, id: ids[1]! });
    await vi.waitFor(() => expect(takeShownViews()).toEqual([2]));
    const start = performance.now();
    await new Promise((done) => setTimeout(done, 1000));
    // Expects fewer pictures than the engine could draw, as the page changes by itself and not after user input.
    const picturesPerSecond = (screen.pictures.length * 1000) / (performance.now() - start);
    expect(picturesPerSecond).toBeLessThan(25);
    await vi.waitFor(() => expect(takeShownViews()).toEqual([2]));
    screen.send({ is: "hide", view: 2 });
    await vi.waitFor(() => expect(takeShownViews()).toEqual([1]));
    screen.send({ is: "hide", view: 1 });
    await new Promise((done) => setTimeout(done, 300));
    takeShownViews();
    await new Promise((done) => setTimeout(done, 500));
    expect(takeShownViews()).toEqual([]);
    screen.close();
  });
});

/** Sends a signal to the browser engine's main process, or to all processes that run web pages. */
function killEngineProcesses(type: "browser" | "renderer", signal: NodeJS.Signals) {
  for (const { id, command } of getEngineProcesses()) {
    const hasProcessType = type === "browser" ? !command.includes("--type=") : command.includes(`--type=${type}`);
    if (hasProcessType) process.kill(Number(id), signal);
  }
}

test.skipIf(process.platform !== "linux")(
  "repairs views after their process or the whole engine was killed",
  async () => {
    site.pages.set("/home", {
      headers: { "set-cookie": "sid=secret; HttpOnly" },
      body: "<script>window.early = window.n</script>",
    });
    const id = await openView("/home", { scripts: [{ name: "n", source: "window.n = 7", runAt: "start" }] });
    const url = "http://www.game.test/home";
    const screen = new TestScreen(platform);
    screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
    const killMethods = [
      ["renderer", "SIGKILL"],
      ["browser", "SIGKILL"],
      ["browser", "SIGTERM"],
    ] as const;
    for (const [type, signal] of killMethods) {
      await new Promise((done) => setTimeout(done, 2500));
      viewEvents = [];
      const pendingCall = views.callAsyncFunction(id, "await new Promise(() => {})", {});
      killEngineProcesses(type, signal);
      await expect(pendingCall).rejects.toMatchObject({ kind: "disposed" });
      await waitForEvent(id, "rendererGone");
      // Expects no `closeWindow` event, so that the client keeps the tab.
      expect(viewEvents.filter(({ is }) => is === "closeWindow")).toEqual([]);
      expect(await views.getUrl(id)).toBeNull();
      await expect(views.evaluate(id, "1")).rejects.toMatchObject({ kind: "disposed" });
      // Kills the next page, too, before it has opened the URL.
      if (type === "renderer") {
        await views.reload(id).catch(() => undefined);
        killEngineProcesses(type, signal);
      }
      // Reloads again after another crash, as Chromium may notice late that the spare process was killed, too.
      await vi.waitFor(async () => {
        viewEvents = [];
        await views.reload(id);
        await Promise.race([
          waitUntilLoaded(id, "/home"),
          waitForEvent(id, "rendererGone").then(() => Promise.reject(new Error("The page crashed again"))),
        ]);
      });
      expect(await views.evaluate(id, "early")).toBe(7);
      screen.pictures = [];
      await views.evaluate(id, "document.body.append('seen')");
      await vi.waitFor(() => expect(screen.pictures.length).toBeGreaterThan(0));
      // Expects the site's cookies, which the host saves every few seconds and restores after a crash.
      expect(await views.getCookies(url)).toMatchObject([{ name: "sid", value: "secret" }]);
    }
  },
);

test("deletes a file whose download begins after its page was left", async () => {
  const pageLeft = Promise.withResolvers<void>();
  site.pages.set("/late", async () => {
    await pageLeft.promise;
    return { headers: { "content-disposition": "attachment" }, body: "late" };
  });
  site.pages.set("/sends", `<a id=a href="/late" download></a>`);
  site.pages.set("/next", "next");
  const id = await openView("/sends");
  site.requests.length = 0;
  await views.evaluate(id, "a.click()");
  await vi.waitFor(() => expect(site.requests).toContain("GET www.game.test/late"));
  await views.loadUrl(id, "http://other.test/next");
  await waitUntilLoaded(id, "/next");
  pageLeft.resolve();
  const folder = `${platform.folder}/host/temporary/downloads`;
  const listDownloads = () => readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isFile());
  await vi.waitFor(() => expect(listDownloads()).toHaveLength(1));
  await vi.waitFor(() => expect(listDownloads()).toEqual([]), { timeout: 10_000, interval: 200 });
  await views.dispose(id);
});

test("limits the downloads, calls, popups and URLs of a hostile page", async () => {
  site.pages.set("/flood", "<title>flood</title>");
  site.pages.set("/large", {
    headers: { "content-disposition": "attachment", "content-type": "application/x-thing" },
    body: Buffer.alloc(60_000_000),
  });
  const id = await openView("/flood");
  const windowRequests: boolean[] = [];
  const onHandlerCall = vi.fn(() => new Promise(() => undefined));
  const stopFunctions = [
    platform.setRequestHandler("webView.createWindow", (_, { byTap }) => windowRequests.push(byTap) < 0),
    platform.setRequestHandler("webView.handler", onHandlerCall),
  ];
  // Starts two downloads after one user action. Only the first one counts as started by a tap.
  for (const byTap of [true, false]) {
    viewEvents = [];
    await views.evaluate(id, `location.href = "/large"`);
    expect(await waitForEvent(id, "download")).toMatchObject({ byTap });
    await waitForEvent(id, "downloadProgress", ({ state }) => state !== "running");
  }
  await waitForEvent(id, "downloadProgress", ({ state, reason }) => state === "failed" && reason === "it is too large");
  const { object } = platform.context.config.client.bridge;
  await views.evaluate(
    id,
    `window.refused = 0;
    for (let i = 0; i < 300; i++) ${object}.callHandler("x", "x".repeat(100_000)).catch(() => refused++);
    for (let i = 0; i < 20; i++) Object.assign(document.createElement("a"), { href: "/flood?" + i, target: "_blank" }).click();
    document.title = "t".repeat(1_000_000);`,
  );
  await waitForResult(id, "refused", 221);
  // Expects only 50 calls to reach the client. The others wait until these are answered.
  await vi.waitFor(() => expect(onHandlerCall).toHaveBeenCalledTimes(50));
  await vi.waitFor(() => expect(windowRequests.length).toBeGreaterThanOrEqual(10));
  await waitForEvent(id, "title", ({ title }) => title.startsWith("ttt") && title.length < 1000);
  // Expects few more requests for popups, as a page may open another one only every few seconds.
  expect(windowRequests.length).toBeLessThan(20);
  expect(windowRequests).not.toContain(true);
  for (const stop of stopFunctions) stop();

  site.requests.length = 0;
  await views.evaluate(
    id,
    `const long = "a".repeat(1_000_000);
    history.pushState(0, "", "?" + long);
    location.hash = long;
    history.pushState(0, "", "?short");
    setTimeout(() => { location.href = "/flood?" + long; });`,
  );
  await waitForResult(id, "location.search", "?short");
  expect(await views.evaluate(id, "history.length")).toBe(2);
  await views.loadUrl(id, "http://www.game.test/flood");
  await vi.waitFor(() => expect(site.requests).toEqual(["GET www.game.test/flood"]));
  await views.dispose(id);
});

describe("dialogs and programs that the engine would open unseen", () => {
  site.pages.set("/to-app", { status: 302, headers: { location: "discord:app" } });
  const createFrameCode = (src: string) =>
    `document.body.append(Object.assign(document.createElement("iframe"), { src: "${src}" }))`;
  test.each([
    ["a link to an app", `location.href = "discord:app"`, "discord:app"],
    ["a window for an app", `open("discord:app")`, "discord:app"],
    ["a frame that a server sends to an app", createFrameCode("/to-app"), "discord:app"],
    [
      "a mail with a file of this machine",
      `location.href = "mailto:a@b.test?attach=/etc/passwd"`,
      "mailto:a@b.test?attach=/etc/passwd",
    ],
    ["the screen", "navigator.mediaDevices.getDisplayMedia({ video: true })", undefined],
    ["a passkey", "navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16) } })", undefined],
    ["a device", "navigator.usb.requestDevice({ filters: [] })", undefined],
    ["the pointer", "document.body.requestPointerLock?.()", undefined],
    ["a file of this machine", "window.showOpenFilePicker?.()", undefined],
  ])("keeps accepting taps after the page has asked for %s", async (_, source, outside) => {
    site.pages.set(
      "/asks",
      `<body style="height:700px;margin:0"><script>
      onclick = ({ clientY }) => { if (clientY > 300) window.taps = true; else if (!window.asked) { window.asked = true; ${source} } };
    </script>`,
    );
    const navigationUrls: string[] = [];
    const stopHandling = platform.setRequestHandler(
      "webView.navigate",
      (_, { url, byTap }) => navigationUrls.push(byTap ? url : "unasked") > 0,
    );
    const id = await openView("", { url: "http://www.localhost/asks" });
    const screen = new TestScreen(platform);
    screen.send({ is: "show", view: 1, id, width: 412, height: 780, ratio: 1 });
    const tapUntilTrue = (y: number, what: string) =>
      vi.waitFor(
        async () => {
          screen.tap(1, 200, y);
          expect(await views.evaluate(id, `window.${what}`)).toBe(true);
        },
        { interval: 100 },
      );
    await tapUntilTrue(100, "asked");
    if (outside) await vi.waitFor(() => expect(navigationUrls).toEqual([outside]));
    // Gives the engine time to open a dialog, which would then block all taps.
    else await new Promise((done) => setTimeout(done, 500));
    await tapUntilTrue(500, "taps");
    screen.close();
    await views.dispose(id);
    stopHandling();
  });
});

test("refuses location, notifications, camera and microphone at once, as nobody would see the engine's question", async () => {
  site.pages.set("/wishes", "<title>wishes</title>");
  const id = await openView("", { url: "http://www.localhost/wishes" });
  const queryPermissionsCode = `const names = ["geolocation", "notifications", "camera", "microphone"];
    return Promise.all(names.map(async (name) => (await navigator.permissions.query({ name })).state));`;
  await vi.waitFor(async () =>
    expect(await views.callAsyncFunction(id, queryPermissionsCode, {})).toEqual(Array(4).fill("denied")),
  );
  await views.dispose(id);
});

test("opens another program only after a tap on the same page", async () => {
  site.pages.set("/lures", `<body style="height:3000px" onclick="location = '/mails'">`);
  site.pages.set(
    "/mails",
    `<body style="height:3000px" onclick="location = 'mailto:tap@b.test'">
     <script>
       document.onscrollend = () => { window.rests = true; location = "mailto:scroll@b.test" };
       location = "mailto:load@b.test";
     </script>`,
  );
  const mailNavigations: unknown[] = [];
  const stopHandling = platform.setRequestHandler("webView.navigate", (_, { url, byTap }) => {
    if (url.startsWith("mailto:")) mailNavigations.push([url.slice(7, -7), byTap]);
    return true;
  });
  const id = await openView("/lures");
  const screen = new TestScreen(platform);
  screen.send({ is: "show", view: 1, id, width: 400, height: 600, ratio: 1 });
  await waitForLiveViewEvent(screen, "fields");
  const { document: first } = await waitForLiveViewEvent(screen, "document");
  screen.tap(1, 200, 300);
  await vi.waitFor(() => expect(mailNavigations).toEqual([["load", false]]));
  await waitForLiveViewEvent(screen, "document", ({ document }) => document !== first);
  screen.send({ is: "touch", view: 1, type: "start", points: [{ id: 0, x: 200, y: 500 }] });
  for (let y = 490; y >= 300; y -= 10) {
    screen.send({ is: "touch", view: 1, type: "move", points: [{ id: 0, x: 200, y }] });
  }
  screen.send({ is: "touch", view: 1, type: "end", points: [] });
  // Waits until the page stands still, as a tap would only stop the scrolling.
  await waitForResult(id, "window.rests", true);
  screen.tap(1, 200, 300);
  await vi.waitFor(() => expect(mailNavigations.at(-1)).toEqual(["tap", true]));
  expect(mailNavigations.filter((one) => (one as unknown[])[1])).toHaveLength(1);
  screen.close();
  await views.dispose(id);
  stopHandling();
});

test("lets a page copy text only after a tap, even if the page has replaced browser functions", async () => {
  site.pages.set(
    "/copies",
    `<script>
      const copy = () => navigator.clipboard.writeText("text").then(() => "copied", ({ name }) => name);
      Object.defineProperty(UserActivation.prototype, "isActive", { value: true });
      Object.defineProperty(navigator, "userActivation", { value: { isActive: true } });
      Reflect.apply = Function.prototype.call = () => true;
      copy().then((said) => { window.said = said });
    </script>`,
  );
  const id = await openView("", { url: "http://www.localhost/copies" });
  await waitForResult(id, "window.said", "NotAllowedError");
  expect(await views.callAsyncFunction(id, "return copy()", {})).toBe("copied");
  await views.dispose(id);
});

test("blocks all access of hostile pages to this machine", async () => {
  const receivedRequests: string[] = [];
  const localServer = createServer((socket) => {
    socket.on("data", (data) => {
      receivedRequests.push(data.toString("latin1").split("\r\n")[0]!);
      socket.end("HTTP/1.1 204 No Content\r\n\r\n");
    });
    socket.on("error", () => undefined);
    receivedRequests.push("connected");
  });
  await new Promise<void>((done) => localServer.listen(0, "::", done));
  const { port } = localServer.address() as AddressInfo;
  const ownAddresses = Object.values(networkInterfaces()).flatMap(
    (all) => all?.map(({ address, family }) => (family === "IPv6" ? `[${address}]` : address)) ?? [],
  );
  const localAddresses = [
    "127.0.0.1",
    "localhost",
    "127.1",
    "2130706433",
    "0x7f.1",
    "0.0.0.0",
    "[::1]",
    "[::ffff:7f00:1]",
    "[::]",
    "localhost.",
    "x.localhost",
    ...ownAddresses,
  ];
  const hosts = [...new Set(localAddresses)]
    .filter((name) => !name.startsWith("[fe80"))
    .map((name) => `${name}:${port}`);
  site.pages.set("/redirect", ({ headers }) => ({
    status: 302,
    headers: { location: `http://127.0.0.1:${port}/redirected?${headers.host}` },
  }));
  site.pages.set("/hostile", `<img src="/redirect"><iframe src="/redirect"></iframe>`);
  const id = await openView("/hostile");
  await views.callAsyncFunction(
    id,
    `const tries = [];
     for (const host of hosts) {
       tries.push(fetch("http://" + host + "/fetch", { mode: "no-cors" }), fetch("https://" + host + "/fetch", { mode: "no-cors" }));
       for (const scheme of ["ws", "wss"]) tries.push(new Promise((done) => {
         const socket = new WebSocket(scheme + "://" + host + "/socket");
         socket.onclose = socket.onerror = socket.onopen = done;
       }));
       navigator.sendBeacon("http://" + host + "/beacon", "x");
       for (const tag of ["img", "iframe", "script", "embed"]) {
         const element = document.createElement(tag);
         element.src = "http://" + host + "/" + tag;
         document.body.append(element);
       }
       const worker = new Worker(URL.createObjectURL(new Blob(["fetch('http://" + host + "/worker').catch(() => 0).then(postMessage)"])));
       tries.push(new Promise((done) => { worker.onmessage = worker.onerror = done; }));
     }
     const urls = hosts.flatMap((host) => ["turn:" + host + "?transport=tcp", "turn:" + host + "?transport=udp"]);
     const line = new RTCPeerConnection({ iceServers: urls.slice(0, 8).map((url) => ({ urls: url, username: "x", credential: "x" })) });
     line.createDataChannel("x");
     await line.setLocalDescription();
     await Promise.race([Promise.allSettled(tries), new Promise((done) => setTimeout(done, 5000))]);`,
    { hosts },
  );
  for (const host of hosts.slice(0, 4)) {
    viewEvents = [];
    await views.loadUrl(id, `http://${host}/page`);
    await waitForEvent(id, "loadError");
  }
  expect(receivedRequests).toEqual([]);
  localServer.close();
});
