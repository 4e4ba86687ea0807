import { randomUUID } from "node:crypto";
import { appendFile, mkdir, readdir, rename, rm, statfs } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { Upload, WebViewEvent } from "../../src/platform/web_views.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { makePrivateFolder } from "../files/atomic.ts";
import type { Chromium } from "./chromium.ts";
import type { Page, PageNews } from "./page.ts";

/** A broken connection is never told: silence for that long means one. */
const silenceMs = 30_000;
const tellEveryMs = 200;
const lookEveryMs = 2000;
/** The app takes a file through its memory. Nobody may be there to stop one that they didn't tap for. */
const mostBytes = { byTap: 500_000_000, unasked: 50_000_000 };
const freeBytes = 500_000_000;
const tooLarge = "it is too large";

interface Running {
  /** Speaks for the view that the page had: the player may close the tab while the file comes. */
  tell(news: PageNews): void;
  name: string;
  most: number;
  reason?: string;
  silence?: NodeJS.Timeout;
  toldAt: number;
}

/** A file on its way has an ending of the engine's. */
const idOf = (file: string) => file.replace(/\..*$/, "");

/** What a disk takes. In most scripts a letter is more than one. */
const mostNameBytes = 255;

export function safeName(name: string): string {
  const safe = basename(name.replaceAll("\\", "/"))
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must go
    .replace(/[\u0000-\u001f<>:"|?*]/g, "_")
    .replace(/^\.+/, "");
  // The end of a long name goes, but not what says of what kind the file is.
  const ending = extname(safe);
  const kind = Buffer.byteLength(ending) > 20 ? "" : ending;
  const stem = safe.slice(0, safe.length - kind.length);
  const { read } = new TextEncoder().encodeInto(stem, new Uint8Array(mostNameBytes - Buffer.byteLength(kind)));
  return stem.slice(0, read) + kind || "file";
}

/** Files that pages send to the player, and those that the player gives to pages. */
export class Downloads {
  private readonly _context: HostContext;
  private readonly _folder: string;
  private readonly _chromium: Chromium;
  private readonly _running = new Map<string, Running>();
  /** Files that the engine hadn't told of at the last look. */
  private _strays = new Set<string>();
  /** What servers said of the last documents, which may turn out to be files. */
  private readonly _answers = new Map<string, { mime: string; length: number }>();

  constructor(context: HostContext, chromium: Chromium) {
    this._context = context;
    this._folder = join(context.folder, "temporary");
    this._chromium = chromium;
  }

  async start(reports: (page: Page) => boolean) {
    const { browser } = this._chromium;
    const downloadPath = join(this._folder, "downloads");
    for (const old of ["uploads", "downloads"]) await rm(join(this._folder, old), { recursive: true, force: true });
    makePrivateFolder(downloadPath);
    browser.on("Browser.downloadWillBegin", ({ guid, frameId, url, suggestedFilename }) => {
      const page = this._chromium.pageOf(frameId);
      const byTap = page?.takeTap() ?? false;
      // With the app closed nobody would ever take what a page sends by itself, and it may send without end.
      const isHeard = byTap || (this._context.pageIsOpen() && page?.downloads.take());
      if (!page || !reports(page) || !isHeard) {
        this.cancel(guid);
        return;
      }
      const { mime, length } = this._answers.get(url) ?? { mime: /^data:([\w/+.-]+)/.exec(url)?.[1] ?? "", length: 0 };
      const name = safeName(suggestedFilename);
      const { view } = page;
      const tell = (news: PageNews) => this._context.emit("webView", { view, ...news } as WebViewEvent);
      this._running.set(guid, { tell, name, toldAt: 0, most: byTap ? mostBytes.byTap : mostBytes.unasked });
      tell({ is: "download", id: guid, url, name, mime, length, byTap });
    });
    browser.on("Browser.downloadProgress", ({ guid, receivedBytes, totalBytes, state }) => {
      unawaited(this._progress(guid, receivedBytes, totalBytes, state), "download");
    });
    await browser.send("Browser.setDownloadBehavior", { behavior: "allowAndName", downloadPath, eventsEnabled: true });
    const looking = setInterval(() => unawaited(this._endStrays(downloadPath), "downloads"), lookEveryMs).unref();
    void this._chromium.ended.then(() => clearInterval(looking));
  }

  /** The engine tells of no file whose page was left before it came. One that never ends would fill the disk. */
  private async _endStrays(folder: string) {
    const files = (await readdir(folder, { withFileTypes: true })).filter((entry) => entry.isFile());
    const unknown = files.map(({ name }) => name).filter((name) => !this._running.has(idOf(name)));
    for (const name of unknown.filter((one) => this._strays.has(idOf(one)))) {
      this.cancel(idOf(name));
      await rm(join(folder, name), { force: true });
    }
    this._strays = new Set(unknown.map(idOf));
  }

  remember(url: string, answer: { mime: string; length: number }) {
    this._answers.delete(url);
    this._answers.set(url, answer);
    const oldest = this._answers.keys().next().value;
    if (this._answers.size > 50 && oldest !== undefined) this._answers.delete(oldest);
  }

  cancel(id: string) {
    this._chromium.browser.post("Browser.cancelDownload", { guid: id });
  }

  private async _progress(id: string, received: number, total: number, state: "inProgress" | "completed" | "canceled") {
    const running = this._running.get(id);
    if (!running) return;
    const { tell, name } = running;
    clearTimeout(running.silence);
    if (state === "inProgress") {
      running.silence = setTimeout(() => this.cancel(id), silenceMs);
      if (Math.max(received, total) > running.most) {
        running.reason = tooLarge;
        this.cancel(id);
        return;
      }
      if (Date.now() - running.toldAt < tellEveryMs) return;
      running.toldAt = Date.now();
      const { bavail, bsize } = await statfs(this._folder);
      // It may have ended meanwhile.
      if (!this._running.has(id)) return;
      if (bavail * bsize < freeBytes) {
        running.reason = "the disk is nearly full";
        this.cancel(id);
        return;
      }
      tell({ is: "downloadProgress", id, received, total, state: "running" });
      return;
    }
    this._running.delete(id);
    const saved = join(this._folder, "downloads", id);
    // A quick one is there before the engine has told of its size, or before it hears that nobody wants it.
    if (received > running.most) running.reason = tooLarge;
    if (state === "canceled" || running.reason) {
      await rm(saved, { force: true });
      tell({ is: "downloadProgress", id, received, total, state: "failed", reason: running.reason });
      return;
    }
    // Under its own name, and two of the same name side by side.
    const file = `downloads/${randomUUID()}/${name}`;
    makePrivateFolder(join(this._folder, file, ".."));
    await rename(saved, join(this._folder, file));
    tell({ is: "downloadProgress", id, received, total: received, state: "done", file });
  }

  /** Tells the app when a page wants files. No answer is needed when the player gives none. */
  watchChoosers(page: Page) {
    page.session.on("Page.fileChooserOpened", async ({ backendNodeId, mode }) => {
      if (backendNodeId === undefined) return;
      const { node } = await page.session.send("DOM.describeNode", { backendNodeId });
      const attributes = node.attributes ?? [];
      const accept = attributes[attributes.indexOf("accept") + 1];
      page.tell({
        is: "chooseFiles",
        chooser: String(backendNodeId),
        accept: attributes.includes("accept") ? (accept ?? "") : "",
        several: mode === "selectMultiple",
      });
    });
  }

  /** Read when the form is sent, so they stay until the next start. */
  private _pathOf({ id, name }: Upload) {
    return join(this._folder, "uploads", safeName(id), safeName(name));
  }

  async addToUpload(upload: Upload, bytes: Uint8Array) {
    const path = this._pathOf(upload);
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await appendFile(path, bytes, { mode: 0o600 });
  }

  async give(page: Page, chooser: string, uploads: Upload[]) {
    const backendNodeId = Number(chooser);
    if (!Number.isInteger(backendNodeId)) throw new PlatformError("missing", "There is no such chooser");
    const files = uploads.map((upload) => this._pathOf(upload));
    if (files.length > 0) await page.session.send("DOM.setFileInputFiles", { files, backendNodeId });
  }
}
