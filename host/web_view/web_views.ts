/*
 * Maps each call of the client to a view, to its page or to the browser as a whole, all through
 * one shared engine. Calls about a view look it up by id. Loads go to the view itself, which can
 * replace a crashed page, while calls that need a live page fail if there is none. Calls about
 * cookies, cache, HTTP logins and file transfers ask the engine for its current run first, which
 * starts one if needed. Pictures of the pages travel over a separate socket.
 */
import type { WebViews } from "../../src/platform/web_views.ts";
import { computeChecksum } from "../../src/utils/checksum.ts";
import type { HostContext } from "../context.ts";
import { deleteCookie, getCookies, setCookie } from "./cookies.ts";
import { Engine } from "./engine.ts";
import { findChromium, getInstallationAdvice } from "./executable.ts";
import {
  deleteStoredGameSessionCopy,
  endAndForgetGameSession,
  restoreGameSession,
  storeGameSession,
} from "./game_session.ts";
import { serveLiveView } from "./pictures.ts";

/** Creates the service that controls the in-app browser: one Chromium process, with a page for each view. */
export function createWebViewService(context: HostContext): WebViews {
  const engine = new Engine(context);
  context.addSocketHandler("/pictures", (socket, clientId) => serveLiveView(engine, socket, clientId));
  const getView = (id: string) => engine.getView(id);
  // For calls that make sense only on a live page: throws if the page is missing, closed or
  // crashed. Methods that can answer without a page read `getView(id).page` instead.
  const getRunningPage = (id: string) => engine.getView(id).runningPageOrThrow;
  const getChromium = async () => (await engine.getOrStartRun()).chromium;

  // Methods that look up a view are `async` even where they await nothing. An error from the
  // lookup then rejects the returned promise instead of being thrown at the caller directly.
  return {
    getInstallationAdvice: async () =>
      findChromium(context.config.chromiumExecutable) ? null : getInstallationAdvice(context.config.chromiumExecutable),
    prewarm: async () => void (await engine.getOrStartRun()),

    create: (id, options) => engine.createView(id, options),
    dispose: (id) => engine.disposeView(id),
    // A view without a page has nothing left to close, so this counts as success.
    tryToClosePage: async (id) => getView(id).page?.tryToClose() ?? true,
    getViewIds: async () => [...engine.views.keys()],

    loadUrl: async (id, url, historyDirection) => getView(id).load(url, historyDirection),
    loadHtml: async (id, html, baseUrl) => getView(id).loadHtml(html, baseUrl),
    reload: async (id) => getView(id).reload(),
    // Returns false at the start of the history: with `currentIndex` 0, the entry at -1 doesn't
    // exist. Unlike a load, this throws after a crash, as a new page has no history to step
    // through.
    goBack: async (id) => getView(id).navigateHistory(-1),
    goForward: async (id) => getView(id).navigateHistory(1),
    // Returns null after a crash although the old page still holds its URL, which `reload` uses to
    // open it again.
    async getUrl(id) {
      const { page } = getView(id);
      return page && !page.hasCrashedOrHung && !page.isClosed ? page.navigation.url : null;
    },
    getReplacedUrls: async (id) => getView(id).page?.navigation.replacedUrls ?? [],
    getHtml: async (id) => getView(id).getHtml(),

    evaluate: async (id, source) => getRunningPage(id).evaluate(source),
    async callAsyncFunction(id, body, args, isForTap) {
      const page = getRunningPage(id);
      // Comes before the call, so that the input is already recorded when the script runs.
      if (isForTap) page.userActions.recordInput();
      return page.callAsyncFunction(body, args);
    },
    setScriptsOfAllTabs: (scripts) => engine.setScriptsOfAllTabs(scripts),
    getChecksumOfScriptsOfAllTabs: async () => computeChecksum(JSON.stringify(engine.tabScripts)),

    getOpenDialog: async (id) => getView(id).page?.dialogs.shownDialog ?? null,
    answerDialog: async (id, dialogNumber, answer) => getRunningPage(id).dialogs.answer(dialogNumber, answer),

    setSettings: async (id, settings) => getView(id).setSettings(settings),
    restoreScroll: async (id) => getRunningPage(id).navigation.restoreScroll(),
    async highlightAllMatches(id, text) {
      // Keeps the page for both steps, so that the search and the question go to the same one even
      // if the view gets a new page in between.
      const searchedPage = getRunningPage(id);
      await searchedPage.sendWithRetries("FindInPage.findFirst", { query: text });
      // If the page script gives no answer, the text counts as found.
      return (await searchedPage.callPageScript("containsText", [text])) ?? true;
    },
    // Sends no text, so it depends on the search that `highlightAllMatches` has begun.
    findNext: async (id, forward) =>
      void (await getRunningPage(id).sendWithRetries(forward ? "FindInPage.findNext" : "FindInPage.findPrev")),
    clearMatches: async (id) => void (await getRunningPage(id).session.send("FindInPage.stop")),

    pause: async (id) => engine.setViewPaused(getView(id), true),
    resume: async (id) => engine.setViewPaused(getView(id), false),
    pauseAllTabs: () => engine.setAllTabsPaused(true),
    resumeAllTabs: () => engine.setAllTabsPaused(false),

    clearCache: async () => void (await (await getChromium()).helperSession.send("Network.clearBrowserCache")),
    getCookies: async (url) => getCookies(await getChromium(), url),
    setCookie: async (url, cookie) => setCookie(await getChromium(), url, cookie),
    async deleteCookie(url, name, domain, path, partition) {
      // Uses one run for both steps, so that the saved backup belongs to the browser whose cookie
      // was deleted. Saving first would keep the cookie in the backup.
      const engineRun = await engine.getOrStartRun();
      await deleteCookie(engineRun.chromium, url, { name, domain, path, partition });
      await engineRun.cookieBackup.save();
    },
    async deleteAllCookies() {
      const engineRun = await engine.getOrStartRun();
      await engineRun.chromium.browserSession.send("Storage.clearCookies");
      // Saves the cookie backup at once. After a crash, an older backup would restore the deleted cookies.
      await engineRun.cookieBackup.save();
    },
    storeGameSession: () => storeGameSession(engine),
    restoreGameSession: (plainTextSession) => restoreGameSession(engine, plainTextSession),
    deleteStoredGameSessionCopy: () => deleteStoredGameSessionCopy(engine),
    endAndForgetGameSession: () => endAndForgetGameSession(engine),
    getStorageItems: async (id, kind) => getView(id).getStorageItems(kind),
    setStorageItem: async (id, kind, key, value) => getView(id).setStorageItem(kind, key, value),
    removeStorageItem: async (id, kind, key) => getView(id).removeStorageItem(kind, key),
    getStorageUsageAndQuota: async (id) => getView(id).getStorageUsageAndQuota(),
    // Applies to the origin of the URL that the page shows now, so it clears the data of all pages
    // of that origin, not just of this one.
    deleteCurrentSiteNonCookieData: async (id) => getView(id).deleteNonCookieData(),
    getHttpAuthLogins: async () => (await engine.getOrStartRun()).requestInterceptor.httpLogins.allLogins,
    deleteGivenHttpAuthLogins: async (logins) =>
      (await engine.getOrStartRun()).requestInterceptor.httpLogins.deleteGivenLogins(logins),
    getLoadedFile: async (id, url) => getRunningPage(id).getLoadedFile(url),

    cancelDownload: async (id) => (await engine.getOrStartRun()).fileTransfers.cancelDownload(id),
    appendToUpload: async (upload, bytes) => (await engine.getOrStartRun()).fileTransfers.appendToUpload(upload, bytes),
    // The page is looked up only after the engine has answered, so a page that crashed during the
    // wait is noticed here.
    answerFileChooser: async (id, chooser, uploads) =>
      (await engine.getOrStartRun()).fileTransfers.setChosenFiles(getRunningPage(id), chooser, uploads),
  };
}
