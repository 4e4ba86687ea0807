import { createElement } from "react";
import { the } from "../../../config/registry.ts";
import type { WebViewPage } from "../../../models/browser/web_view_page.ts";
import { platform } from "../../../platform/platform.ts";
import { showToastAfterReloadIfInterrupted, showToastSurvivingReload } from "../../../services/reload_client.ts";
import { toHttpsUnlessConfiguredAsHttp } from "../../../services/secure_address.ts";
import { clock } from "../../../utils/clock.ts";
import { errorText, log } from "../../../utils/log.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { confirmPageRequest, confirmPageRequestUnlessJustAsked } from "./confirm_page_request.ts";
import { DownloadProgressToast } from "./download_progress_toast.tsx";
import { FileDownload } from "./file_download.ts";
import type { PageModule, TabPage } from "./page_module.ts";

/**
 * Time at which the user requested an image that only its web page can read, in epoch milliseconds. The download then
 * starts without a question.
 */
let nonHttpImageRequestedAt = Number.NEGATIVE_INFINITY;

/** For each page: whether the user takes the last file that the page has offered without a tap. */
const lastFileAnswerByPage = new WeakMap<object, Promise<boolean>>();

/**
 * Asks whether the user takes a file that a page offers without a tap. Several files may belong to one tap, so each one
 * waits for the answer about the one before. Once the user refuses a file, the waiting ones are refused, too.
 */
function confirmFileWithoutTap(page: TabPage, fileName: string): Promise<boolean> {
  const question = [page, `This page wants to give you a file: ${fileName}`, "Take it"] as const;
  const previousAnswer = lastFileAnswerByPage.get(page);
  const answer = previousAnswer
    ? previousAnswer.then((isTaken) => isTaken && confirmPageRequest(...question))
    : confirmPageRequestUnlessJustAsked(...question);
  lastFileAnswerByPage.set(page, answer);
  return answer.then((isTaken) => {
    if (!isTaken && lastFileAnswerByPage.get(page) === answer) lastFileAnswerByPage.delete(page);
    return isTaken;
  });
}

/** Downloads files that a web page offers. Images with an http address are shown in a tab instead. */
export function downloadsModule(page: TabPage): PageModule {
  return {
    async onOtherEngineEvent(event) {
      if (event.is !== "download") return;
      const { id, name, mime } = event;
      const url = toHttpsUnlessConfiguredAsHttp(event.url);
      const download = new FileDownload(name || "file");
      // Starts the download at once, so the file may be complete before the user has agreed.
      const downloadedFileName = waitForDownloadAndGetFileName(id, download);
      downloadedFileName.catch(() => undefined);
      const isRequestedByUser = event.byTap || clock.getMsSince(nonHttpImageRequestedAt) < 5000;
      // Resets the time, as it allows only one download. The web page's next file needs a question again.
      nonHttpImageRequestedAt = Number.NEGATIVE_INFINITY;
      if (!isRequestedByUser && !(await confirmFileWithoutTap(page, download.name))) {
        download.cancel();
        await downloadedFileName.then((path) => platform().files.delete("temporary", path)).catch(() => undefined);
        return;
      }
      if (!mime.includes("image/") || !/^https?:/i.test(url))
        return downloadAndShareOrSaveFile(download, async () => ({
          bytes: await readAndDeleteDownload(await downloadedFileName, download),
          mime,
        }));
      unawaited(platform().webViews.cancelDownload(id), "image");
      // Compares the tab's first address if there is no current one yet, as in a new tab for an image.
      const isCurrentPage = url === (page.currentUrl || toHttpsUnlessConfiguredAsHttp(page.properties.url));
      if (isCurrentPage || !the("SettingsProvider").useTabsFullBrowser) return showImageInSameTab(page, url);
      the("WebViewProvider").addTab({ url, shouldActivate: true });
    },
  };
}

/** Downloads an image from the menu of a long press. */
export async function downloadImage(page: WebViewPage, address: string) {
  if (!/^https?:/i.test(address)) {
    // Lets a script in the web page start the download, as only the page can read addresses such as `blob:`.
    // `downloadsModule` receives the file.
    nonHttpImageRequestedAt = clock.now();
    const url = JSON.stringify(address);
    await page.runScript(
      `{ const link = document.createElement("a"); link.href = ${url}; link.download = "image"; link.click(); } 123;`,
    );
    return;
  }
  const url = toHttpsUnlessConfiguredAsHttp(address);
  await downloadAndShareOrSaveFile(new FileDownload(getFileNameFromUrl(url)), async () => {
    const { status, reason, headers, body } = await platform().http.request({ url, isFromWebPage: true });
    if (status !== 200) throw new Error(`${status} ${reason}`);
    // Passes the exact type, as phones refuse to share files of an unknown type such as "image/*".
    return { bytes: body, mime: headers["content-type"]?.split(";")[0]?.trim() ?? "" };
  });
}

function getFileNameFromUrl(url: string): string {
  const lastPathSegment = new URL(url).pathname.split("/").at(-1) ?? "";
  try {
    return decodeURIComponent(lastPathSegment).split(/[/\\]/).at(-1) || "file";
  } catch {
    return lastPathSegment;
  }
}

/**
 * Waits until the engine has downloaded the file to the host, and returns its name among the host's temporary files.
 * Closing the tab doesn't stop the download.
 */
function waitForDownloadAndGetFileName(id: string, download: FileDownload): Promise<string> {
  download.signal.addEventListener("abort", () => unawaited(platform().webViews.cancelDownload(id), "cancel"));
  return new Promise((done, fail) => {
    const stopListening = platform().on("webView", (event) => {
      if (event.is !== "downloadProgress" || event.id !== id) return;
      download.onEngineProgress(event.received, event.total);
      if (event.state === "running") return;
      stopListening();
      if (event.file === undefined) fail(new Error(event.reason ?? "the connection broke"));
      else done(event.file);
    });
  });
}

export const maxFilePartBytes = 2_000_000;

/** Reads the file from the host in parts. One large message would block the connection until it counts as lost. */
async function readAndDeleteDownload(fileName: string, download: FileDownload): Promise<Uint8Array> {
  const { files } = platform();
  const fileParts: Uint8Array[] = [];
  let receivedBytes = 0;
  do {
    const filePart = await files.readPart("temporary", fileName, receivedBytes, maxFilePartBytes);
    if (!filePart) throw new Error("the file is gone");
    fileParts.push(filePart);
    receivedBytes += filePart.length;
    download.onHostTransferProgress(receivedBytes);
  } while (fileParts.at(-1)?.length === maxFilePartBytes && !download.signal.aborted);
  unawaited(files.delete("temporary", fileName), "download");
  return new Uint8Array(await new Blob(fileParts as BlobPart[]).arrayBuffer());
}

/** Shows the progress of a download, then shares or saves the file. */
async function downloadAndShareOrSaveFile(
  download: FileDownload,
  fetchFile: () => Promise<{ bytes: Uint8Array; mime: string }>,
) {
  const { name } = download;
  log(`Downloading file ${name}`);
  const closeProgressToast = showBrowserToast({
    text: name,
    elementInsteadOfText: createElement(DownloadProgressToast, { download, onHide: () => closeProgressToast() }),
    seconds: null,
    closesOnTap: false,
  });
  const cancellation = new Promise<never>((_, fail) => {
    download.signal.addEventListener("abort", () => fail(new Error("cancelled")));
  });
  const interruptedMessage = `Could not complete download: the app was reloaded before ${name} had arrived`;
  const interruptedToast = { text: interruptedMessage, color: toastPalette.orange, seconds: 6 };
  try {
    const { bytes, mime } = await showToastAfterReloadIfInterrupted(
      Promise.race([fetchFile(), cancellation]),
      interruptedToast,
    ).finally(closeProgressToast);
    await shareOrSaveFile(name, bytes, mime);
  } catch (error) {
    showToastSurvivingReload({
      text: `Could not complete download: ${errorText(error)}`,
      color: toastPalette.orange,
      isAboutBrowser: true,
    });
  } finally {
    download.markAsEnded();
  }
}

async function shareOrSaveFile(name: string, bytes: Uint8Array, mime: string) {
  const { clientDevice } = platform();
  const mimeType = mime || "application/octet-stream";
  // Saves the file instead if the browser can't share, or refuses because the tap was too long ago.
  if (
    the("SettingsProvider").downloadActionShare &&
    (await clientDevice.shareFile(name, bytes, mimeType, name)) !== "unavailable"
  )
    return;
  await clientDevice.saveFile(name, bytes, mimeType);
  showBrowserToast({ text: `Downloaded as ${name}`, color: toastPalette.blue, seconds: 5 });
}

const escapeHtml = (text: string) =>
  text.replace(/&/g, "&amp;").replace(/"/g, "&quot;").replace(/</g, "&lt;").replace(/>/g, "&gt;");

/** Replaces the tab's web page by an image, centred on a background in the app's theme. */
async function showImageInSameTab(page: TabPage, url: string) {
  const backgroundColor = the("ThemeProvider").currentTheme === "light" ? "#FFFFFF" : "#000000";
  await page.controller?.view.loadHtml(
    `<!DOCTYPE html>
<meta name="viewport" content="width=device-width, initial-scale=1.0">
<title>${escapeHtml(getFileNameFromUrl(url))}</title>
<style>
body { margin: 0; height: 100vh; display: flex; justify-content: center; align-items: center; background: ${backgroundColor}; }
img { max-width: 100%; max-height: 100%; }
</style>
<img src="${escapeHtml(url)}" alt="">`,
    url,
  );
}
