import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../host/testing.ts";
import { createWebViews } from "../host/web_view/web_views.ts";
import type { NewView, StartScript, ViewSettings, WebViewEvent, WebViews } from "../src/platform/web_views.ts";

const settings: ViewSettings = {
  textZoom: 100,
  initialScale: 0,
  background: 0xffffffff,
  cache: true,
  agentSuffix: "Suffix/1",
  allowDownloads: true,
};

type Answer = string | { status?: number; headers?: Record<string, string | string[]>; body?: string | Buffer };

/** A site whose pages the tests write as they need them. */
class Site {
  readonly pages = new Map<string, Answer | ((request: IncomingMessage) => Answer)>();
  readonly seen: string[] = [];
  private readonly _server: Server;

  constructor() {
    this._server = createServer((request, response) => {
      const path = request.url ?? "/";
      this.seen.push(`${request.method} ${request.headers.host}${path}`);
      const page = this.pages.get(path) ?? { status: 404 };
      const given = typeof page === "function" ? page(request) : page;
      const answer = typeof given === "string" ? { body: given } : given;
      response.writeHead(answer.status ?? 200, { "content-type": "text/html", ...answer.headers });
      response.end(answer.body);
    });
  }
  async listen(): Promise<number> {
    await new Promise<void>((done) => this._server.listen(0, "127.0.0.1", done));
    return (this._server.address() as AddressInfo).port;
  }
  close() {
    this._server.closeAllConnections();
    this._server.close();
  }
}

const site = new Site();
let platform: TestPlatform;
let views: WebViews;
let events: WebViewEvent[] = [];
let count = 0;

const start = (folder?: string) => {
  const local = { "www.game.test": sitePlace, "other.test": sitePlace };
  return testPlatform({
    folder,
    config: (config) => ({ ...config, localNames: local, page: { ...config.page, gameSite: "http://www.game.test" } }),
  });
};
let sitePlace = "";

async function open(path: string, options: Partial<NewView> = {}): Promise<string> {
  const id = `view${++count}`;
  await views.create(id, { scripts: [], settings, url: `http://www.game.test${path}`, ...options });
  if (!options.windowId) await loaded(id);
  return id;
}
const happened = <K extends WebViewEvent["is"]>(id: string, is: K, test = (_: WebViewEvent & { is: K }) => true) =>
  vi.waitFor(
    () => {
      const found = events.find((event) => event.view === id && event.is === is && test(event as never));
      if (!found) throw new Error(`No ${is} in ${id}: ${JSON.stringify(events.slice(-8))}`);
      return found as WebViewEvent & { is: K };
    },
    { timeout: 8000, interval: 10 },
  );
const loaded = (id: string, end = "") => happened(id, "loadStop", ({ url }) => url.endsWith(end));
const until = (id: string, source: string, value: unknown) =>
  vi.waitFor(async () => expect(await views.evaluate(id, source)).toEqual(value), { timeout: 5000, interval: 20 });

beforeAll(async () => {
  sitePlace = `127.0.0.1:${await site.listen()}`;
  platform = await start();
  platform.on("webView", (event) => void events.push(event));
  views = createWebViews(platform.context);
});
beforeEach(() => {
  events = [];
});
afterAll(async () => {
  await platform.end();
  site.close();
});

describe("start scripts", () => {
  const mark = (group: string): StartScript => ({
    group,
    source: `window.marks = [...(window.marks ?? []), "${group}"]`,
  });
  const early = `<script>window.early = String(window.marks)</script>`;

  test("run in order before the page's own, over other sites, until they are removed", async () => {
    site.pages.set("/scripts", `${early}<iframe src="/frame"></iframe>`);
    site.pages.set("/frame", `<script>parent.inFrame = String(window.marks)</script>`);
    const id = await open("/scripts", { scripts: [mark("a"), { group: "broken", source: "}" }, mark("b")] });
    expect(await views.evaluate(id, "[early, inFrame]")).toEqual(["a,b", "undefined"]);
    await views.removeScripts(id, "a");
    await views.addScripts(id, [mark("c")]);
    events = [];
    await views.load(id, "http://other.test/scripts");
    await loaded(id);
    expect(await views.evaluate(id, "early + location.host")).toBe("b,cother.test");
    await views.removeAllScripts(id);
    events = [];
    await views.reload(id);
    await loaded(id);
    expect(await views.evaluate(id, "early")).toBe("undefined");
  });

  test("run in a window of the same site, which keeps its opener", async () => {
    site.pages.set("/opener", `<script>window.start = () => { window.w = open("/window") }</script>`);
    site.pages.set("/window", `${early}<script>opener.told = early</script>`);
    const id = await open("/opener");
    const adopted: string[] = [];
    const stop = platform.answer("webView.createWindow", async (_, { windowId, url }) => {
      adopted.push(url ?? "");
      void views.create("window", { windowId, scripts: [mark("w")], settings });
      return true;
    });
    await views.evaluate(id, "start()");
    await loaded("window");
    expect(adopted).toEqual(["http://www.game.test/window"]);
    await until(id, "told", "w");
    await views.evaluate("window", "window.close()");
    await happened("window", "closeWindow");
    await views.dispose("window");
    await until(id, "w.closed", true);
    stop();
  });
});

describe("windows", () => {
  test("that the app doesn't want make no request", async () => {
    site.pages.set("/links", `<a id=a target=_blank href="/unwanted">a</a>`);
    const id = await open("/links");
    const asked = vi.fn(() => false);
    const stop = platform.answer("webView.createWindow", asked);
    await views.evaluate(id, "a.click()");
    await vi.waitFor(() => expect(asked).toHaveBeenCalledOnce());
    await views.evaluate(id, "1");
    expect(site.seen.join()).not.toContain("/unwanted");
    stop();
  });

  test("without an address can be written into", async () => {
    site.pages.set("/writer", "writer");
    const id = await open("/writer");
    const stop = platform.answer("webView.createWindow", (_, { windowId, url }) => {
      expect(url).toBeNull();
      void views.create("written", { windowId, scripts: [], settings });
      return true;
    });
    await views.evaluate(id, `window.w = open(); w.document.write("<p>by hand</p>"); w.document.close()`);
    await vi.waitFor(async () => expect(await views.html("written")).toContain("by hand"));
    await views.dispose("written");
    stop();
  });
});

describe("moves", () => {
  test("of the page are the app's to decide, the app's own are not", async () => {
    site.pages.set(
      "/from",
      `<title>From</title><a id=a href="/to?x=1#part">a</a><a id=m href="mailto:x@y.test">m</a>
      <form id=f action="/to" method=post><input name=n value=1></form>`,
    );
    site.pages.set("/to?x=1", "to");
    site.pages.set("/to", "posted");
    site.pages.set("/away", { status: 302, headers: { location: "zendra://profile/1" } });
    const id = await open("/from");
    const asked: unknown[] = [];
    let allows = false;
    const stop = platform.answer("webView.navigate", (_, { url, method, isMainFrame }) => {
      asked.push([method, url, isMainFrame]);
      return allows;
    });
    await views.evaluate(id, "a.click()");
    await vi.waitFor(() => expect(asked).toEqual([["GET", "http://www.game.test/to?x=1#part", true]]));
    await views.evaluate(id, "m.click()");
    await views.load(id, "http://www.game.test/away");
    await vi.waitFor(() =>
      expect(asked.slice(1).map((one) => (one as string[])[1])).toEqual(["mailto:x@y.test", "zendra://profile/1"]),
    );
    await until(id, "document.title", "From");
    expect(await views.url(id)).toBe("http://www.game.test/from");
    allows = true;
    await views.evaluate(id, "f.submit()");
    await loaded(id, "/to");
    expect(asked.at(-1)).toEqual(["POST", "http://www.game.test/to", true]);
    asked.length = 0;
    expect(await views.goBack(id)).toBe(true);
    await until(id, "location.pathname", "/from");
    expect(await views.goBack(id)).toBe(false);
    expect(await views.history(id)).toMatchObject({ index: 0, entries: [{ title: "From" }, {}] });
    expect(asked).toEqual([]);
    stop();
  });

  test("wait for scripts that the app changes while it decides, and can be looked at meanwhile", async () => {
    site.pages.set(
      "/before",
      `<p class="mini — profile">old</p><a id=a href="/after"><img src="/i.png" width=50 height=50></a>`,
    );
    site.pages.set("/after", `<script>window.early = window.n</script>`);
    const id = await open("/before", { scripts: [{ group: "n", source: "window.n = (window.n ?? 0) + 1" }] });
    let html: string | null = "";
    const stop = platform.answer("webView.navigate", async () => {
      html = await views.html(id);
      await views.removeScripts(id, "n");
      await views.addScripts(id, [{ group: "n", source: "window.n = (window.n ?? 0) + 10" }]);
      await views.removeScripts(id, "n");
      await views.addScripts(id, [{ group: "n", source: "window.n = (window.n ?? 0) + 100" }]);
      return true;
    });
    await views.evaluate(id, "a.click()");
    await loaded(id, "/after");
    expect(await views.evaluate(id, "early")).toBe(100);
    expect(html).toContain(`class="mini — profile"`);
    stop();
  });

  test.each(["file:///etc/hostname", "javascript:1", "chrome://version", "data:text/html,x", "ftp://x.test/", "x"])(
    "never lead to %s",
    async (url) => {
      const id = await open("/from");
      await expect(views.load(id, url)).rejects.toMatchObject({ kind: "refused" });
      await views.dispose(id);
    },
  );
});
