import type { WebViews } from "../../src/platform/web_views.ts";
import type { HostContext } from "../context.ts";
import { deleteCookie, getCookies, setCookie } from "./cookies.ts";
import { Engine } from "./engine.ts";
import { describeInstallation, findChromium } from "./executable.ts";
import { endSession, forgetSession, keepSession, restoreSession } from "./game_session.ts";
import { servePictures } from "./pictures.ts";

/** Creates the service that controls the in-app browser: one Chromium process, with a page for each view. */
export function createWebViews(context: HostContext): WebViews {
  const engine = new Engine(context);
  context.addSocketHandler("/pictures", (socket) => servePictures(engine, socket));
  const view = (id: string) => engine.getView(id);
  const page = (id: string) => engine.getView(id).livePage;
  const chromium = async () => (await engine.start()).chromium;

  return {
    missing: async () => (findChromium(context.config.chromium) ? null : describeInstallation(context.config.chromium)),
    version: async () => `Chromium ${(await chromium()).version}`,
    prewarm: async () => void (await engine.start()),

    create: (id, options) => engine.create(id, options),
    dispose: (id) => engine.dispose(id),
    list: async () => [...engine.views.keys()],

    load: async (id, url) => view(id).load(url),
    loadHtml: async (id, html, baseUrl) => view(id).loadHtml(html, baseUrl),
    reload: async (id) => view(id).reload(),
    goBack: async (id) => view(id).navigateHistory(-1),
    goForward: async (id) => view(id).navigateHistory(1),
    async url(id) {
      const { page: shown } = view(id);
      return shown && !shown.isLost && !shown.isClosed ? shown.url : null;
    },
    title: async (id) => page(id).title,
    html: async (id) => view(id).getHtml(),

    evaluate: async (id, source) => page(id).evaluate(source),
    callAsync: async (id, body, args) => page(id).callAsync(body, args),
    setScripts: (scripts) => engine.setScripts(scripts),

    settings: async (id) => view(id).settings,
    setSettings: async (id, settings) => view(id).setSettings(settings),
    scroll: async (id) => (await page(id).evaluate("({ x: scrollX, y: scrollY })")) as { x: number; y: number },
    scrollTo: async (id, x, y) => void (await page(id).evaluate(`scrollTo(${Number(x)}, ${Number(y)})`)),
    async findAll(id, text) {
      const shown = page(id);
      await shown.sendWithRetries("FindInPage.findFirst", { query: text });
      return (await shown.callPageScript("containsText", [text])) ?? true;
    },
    findNext: async (id, forward) =>
      void (await page(id).sendWithRetries(forward ? "FindInPage.findNext" : "FindInPage.findPrev")),
    clearMatches: async (id) => void (await page(id).session.send("FindInPage.stop")),

    pause: async (id) => engine.pause(view(id), true),
    resume: async (id) => engine.pause(view(id), false),
    pauseAll: () => engine.pauseAll(true),
    resumeAll: () => engine.pauseAll(false),

    clearCache: async () => void (await (await chromium()).helperSession.send("Network.clearBrowserCache")),
    cookies: async (url) => getCookies(await chromium(), url),
    setCookie: async (url, cookie) => setCookie(await chromium(), url, cookie),
    async deleteCookie(url, name, domain, path, partition) {
      const running = await engine.start();
      await deleteCookie(running.chromium, url, { name, domain, path, partition });
      await running.cookies.save();
    },
    async deleteAllCookies() {
      const running = await engine.start();
      await running.chromium.browser.send("Storage.clearCookies");
      // Saves the copy of the cookies at once, as a crash would otherwise restore the deleted ones.
      await running.cookies.save();
    },
    keepSession: () => keepSession(engine),
    restoreSession: (inClear) => restoreSession(engine, inClear),
    forgetSession: () => forgetSession(engine),
    endSession: () => endSession(engine),
    storageItems: async (id, kind) => view(id).getStorageItems(kind),
    setStorageItem: async (id, kind, key, value) => view(id).setStorageItem(kind, key, value),
    removeStorageItem: async (id, kind, key) => view(id).removeStorageItem(kind, key),
    quota: async (id) => view(id).getQuota(),
    deleteOrigin: async (id) => view(id).deleteSiteData(),
    logins: async () => (await engine.start()).requests.logins.all,
    forgetLogins: async (which) => (await engine.start()).requests.logins.delete(which),
    loadedFile: async (id, url) => page(id).loadedFile(url),

    cancelDownload: async (id) => (await engine.start()).downloads.cancel(id),
    addToUpload: async (upload, bytes) => (await engine.start()).downloads.addToUpload(upload, bytes),
    giveFiles: async (id, chooser, uploads) => (await engine.start()).downloads.giveFiles(page(id), chooser, uploads),
  };
}
