import { randomUUID } from "node:crypto";
import { appendFile, mkdir, readdir, rename, rm, statfs } from "node:fs/promises";
import { basename, dirname, extname, join } from "node:path";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { UploadedFile, WebViewEvent } from "../../src/platform/web_views.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { makePrivateFolder } from "../files/atomic_files.ts";
import { getTemporaryFolder } from "../services/files.ts";
import type { Chromium } from "./chromium.ts";
import type { Page } from "./page.ts";
import type { PageEvent } from "./page_events.ts";
import { maxAllowedUrlLength, removeFragment } from "./requests.ts";

/** Time without data after which a download counts as broken, as the engine doesn't report lost connections. */
const downloadStallTimeoutMs = 30_000;
const progressIntervalMs = 200;
const orphanedDownloadsCheckIntervalMs = 2000;
/**
 * Maximum size of a download in bytes, as the client holds the file in memory. The limit is lower without a tap, when
 * the user may not be there to cancel.
 */
const maxDownloadBytesByTrigger = { byTap: 500_000_000, withoutTap: 50_000_000 };
const minFreeDiskBytes = 500_000_000;
const tooLargeReason = "it is too large";

interface RunningDownload {
  /** Emits an event for the view that started the download, even if its tab is closed by now. */
  emitEvent(event: PageEvent): void;
  fileName: string;
  maxBytes: number;
  failureReason?: string;
  stallTimer?: NodeJS.Timeout;
  lastProgressReportAt: number;
}

/** A download begins right after the server's response, so only a few other documents can come in between. */
const maxRememberedDocuments = 20;

/** Returns the id of a download from its file's name. Unfinished files also have an extension. */
const getDownloadIdOfFile = (file: string) => file.replace(/\..*$/, "");

/** Maximum length of a file name on most disks. Many characters take several bytes. */
const maxNameBytes = 255;

export function makeSafeFileName(name: string): string {
  const safeName = basename(name.replaceAll("\\", "/"))
    // biome-ignore lint/suspicious/noControlCharactersInRegex: the name must not contain them
    .replace(/[\u0000-\u001f<>:"|?*]/g, "_")
    .replace(/^\.+/, "");
  // Shortens a long name, but keeps its extension.
  const extension = extname(safeName);
  const keptExtension = Buffer.byteLength(extension) > 20 ? "" : extension;
  const baseName = safeName.slice(0, safeName.length - keptExtension.length);
  const { read } = new TextEncoder().encodeInto(
    baseName,
    new Uint8Array(maxNameBytes - Buffer.byteLength(keptExtension)),
  );
  return baseName.slice(0, read) + keptExtension || "file";
}

/** Handles files that web pages send to the user, and files that the user gives to web pages. */
export class FileTransfers {
  private readonly _hostContext: HostContext;
  private readonly _folder: string;
  private readonly _chromium: Chromium;
  private readonly _runningDownloads = new Map<string, RunningDownload>();
  /** Ids of files that belonged to no known download at the last check. */
  private _previousOrphanedDownloadIds = new Set<string>();
  /**
   * The last documents that servers have sent, to look up the type of a download, which the engine doesn't report. URLs
   * have no fragment.
   */
  private _lastDocuments: { url: string; mime: string }[] = [];

  constructor(context: HostContext, chromium: Chromium) {
    this._hostContext = context;
    this._folder = getTemporaryFolder(context);
    this._chromium = chromium;
  }

  async start(allowsDownloads: (page: Page) => boolean) {
    const { browserSession } = this._chromium;
    const downloadPath = join(this._folder, "downloads");
    for (const old of ["uploads", "downloads"]) await rm(join(this._folder, old), { recursive: true, force: true });
    makePrivateFolder(downloadPath);
    browserSession.on("Fetch.requestPaused", (event) => {
      const { resourceType, request, responseHeaders } = event;
      if (resourceType !== "Document" || !responseHeaders || request.url.length > maxAllowedUrlLength) return;
      const contentType = responseHeaders.find(({ name }) => name.toLowerCase() === "content-type")?.value ?? "";
      const document = { url: request.url, mime: contentType.replace(/;.*/s, "").trim() };
      this._lastDocuments = [...this._lastDocuments, document].slice(-maxRememberedDocuments);
    });
    browserSession.on("Browser.downloadWillBegin", ({ guid, frameId, url, suggestedFilename }) => {
      const page = this._chromium.findPageOfFrame(frameId);
      page?.navigation.stopStalledNavigationTimer();
      const byTap = page?.userActions.consumeDownloadPermission() ?? false;
      // While the client is closed, refuses downloads without a tap: nobody would take them, and a page may start any
      // number.
      const isAccepted =
        byTap || (this._hostContext.isClientConnected() && page?.automaticDownloadRateLimiter.tryAcquire());
      if (!page || !allowsDownloads(page) || !isAccepted) {
        this.cancelDownload(guid);
        return;
      }
      const document = this._lastDocuments.findLast((one) => one.url === removeFragment(url));
      const mime = document?.mime ?? /^data:([\w/+.-]+)/.exec(url)?.[1] ?? "";
      const name = makeSafeFileName(suggestedFilename);
      const { viewId } = page;
      const emitEvent = (event: PageEvent) =>
        this._hostContext.emitToHostAndClient("webView", { viewId, ...event } as WebViewEvent);
      this._runningDownloads.set(guid, {
        emitEvent,
        fileName: name,
        lastProgressReportAt: 0,
        maxBytes: byTap ? maxDownloadBytesByTrigger.byTap : maxDownloadBytesByTrigger.withoutTap,
      });
      emitEvent({ is: "download", id: guid, url, name, mime, byTap });
    });
    browserSession.on("Browser.downloadProgress", ({ guid, receivedBytes, totalBytes, state }) => {
      unawaited(this._handleDownloadProgress(guid, receivedBytes, totalBytes, state), "download");
    });
    await browserSession.send("Browser.setDownloadBehavior", {
      behavior: "allowAndName",
      downloadPath,
      eventsEnabled: true,
    });
    const checkInterval = setInterval(
      () => unawaited(this._deleteOrphanedDownloads(downloadPath), "downloads"),
      orphanedDownloadsCheckIntervalMs,
    ).unref();
    void this._chromium.whenEnded.then(() => clearInterval(checkInterval));
  }

  /**
   * Deletes files of unknown downloads. The engine doesn't report a download whose page was left early, and an endless
   * one would fill the disk.
   */
  private async _deleteOrphanedDownloads(folder: string) {
    const files = (await readdir(folder, { withFileTypes: true })).filter((entry) => entry.isFile());
    const unknownFiles = files
      .map(({ name }) => name)
      .filter((name) => !this._runningDownloads.has(getDownloadIdOfFile(name)));
    for (const name of unknownFiles.filter((one) => this._previousOrphanedDownloadIds.has(getDownloadIdOfFile(one)))) {
      this.cancelDownload(getDownloadIdOfFile(name));
      await rm(join(folder, name), { force: true });
    }
    this._previousOrphanedDownloadIds = new Set(unknownFiles.map(getDownloadIdOfFile));
  }

  cancelDownload(id: string) {
    this._chromium.browserSession.post("Browser.cancelDownload", { guid: id });
  }

  private async _handleDownloadProgress(
    id: string,
    receivedBytes: number,
    totalBytes: number,
    state: "inProgress" | "completed" | "canceled",
  ) {
    const download = this._runningDownloads.get(id);
    if (!download) return;
    const { emitEvent, fileName } = download;
    clearTimeout(download.stallTimer);
    if (state === "inProgress") {
      download.stallTimer = setTimeout(() => this.cancelDownload(id), downloadStallTimeoutMs);
      if (Math.max(receivedBytes, totalBytes) > download.maxBytes) {
        download.failureReason = tooLargeReason;
        this.cancelDownload(id);
        return;
      }
      if (Date.now() - download.lastProgressReportAt < progressIntervalMs) return;
      download.lastProgressReportAt = Date.now();
      const { bavail, bsize } = await statfs(this._folder);
      // The download may have ended meanwhile.
      if (!this._runningDownloads.has(id)) return;
      if (bavail * bsize < minFreeDiskBytes) {
        download.failureReason = "the disk is nearly full";
        this.cancelDownload(id);
        return;
      }
      emitEvent({ is: "downloadProgress", id, received: receivedBytes, total: totalBytes, state: "running" });
      return;
    }
    this._runningDownloads.delete(id);
    const savedPath = join(this._folder, "downloads", id);
    // Checks the size again, as a fast download may be complete before its first progress event or before its
    // cancellation.
    if (receivedBytes > download.maxBytes) download.failureReason = tooLargeReason;
    if (state === "canceled" || download.failureReason) {
      await rm(savedPath, { force: true });
      emitEvent({
        is: "downloadProgress",
        id,
        received: receivedBytes,
        total: totalBytes,
        state: "failed",
        reason: download.failureReason,
      });
      return;
    }
    // Uses a new folder, so that two files can have the same name.
    const relativePath = `downloads/${randomUUID()}/${fileName}`;
    makePrivateFolder(join(this._folder, relativePath, ".."));
    await rename(savedPath, join(this._folder, relativePath));
    emitEvent({
      is: "downloadProgress",
      id,
      received: receivedBytes,
      total: receivedBytes,
      state: "done",
      file: relativePath,
    });
  }

  /** Reports to the client when a web page asks for files. If the user chooses none, the page needs no answer. */
  forwardFileChoosers(page: Page) {
    page.session.on("Page.fileChooserOpened", async ({ backendNodeId, mode }) => {
      if (backendNodeId === undefined) return;
      const { node } = await page.session.send("DOM.describeNode", { backendNodeId });
      const attributePairs = node.attributes ?? [];
      const acceptAttribute = attributePairs[attributePairs.indexOf("accept") + 1];
      page.emit({
        is: "chooseFiles",
        chooser: String(backendNodeId),
        accept: attributePairs.includes("accept") ? (acceptAttribute ?? "") : "",
        several: mode === "selectMultiple",
      });
    });
  }

  /**
   * Returns the path of an uploaded file. The engine reads the file when the form is submitted, so files stay until the
   * next start.
   */
  private _getUploadPath({ id, name }: UploadedFile) {
    return join(this._folder, "uploads", makeSafeFileName(id), makeSafeFileName(name));
  }

  async appendToUpload(upload: UploadedFile, bytes: Uint8Array) {
    const path = this._getUploadPath(upload);
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await appendFile(path, bytes, { mode: 0o600 });
  }

  /** Passes the files that the user has chosen to a web page's file field. */
  async setChosenFiles(page: Page, chooser: string, uploads: UploadedFile[]) {
    const backendNodeId = Number(chooser);
    if (!Number.isInteger(backendNodeId)) throw new PlatformError("missing", "This file chooser doesn't exist");
    const files = uploads.map((upload) => this._getUploadPath(upload));
    if (files.length > 0) await page.session.send("DOM.setFileInputFiles", { files, backendNodeId });
  }
}
