import { createElement } from "react";
import { the } from "../../../config/registry.ts";
import type { WebViewPage } from "../../../models/browser/web_view_page.ts";
import { platform } from "../../../platform/platform.ts";
import { sayIfUnanswered } from "../../../services/load_anew.ts";
import { secureAddress } from "../../../services/secure_address.ts";
import { clock } from "../../../utils/clock.ts";
import { errorText, log } from "../../../utils/log.ts";
import { showBrowserToast, toastColors } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { DownloadProgressToast } from "./download_progress_toast.tsx";
import type { PageModule, ToolPage } from "./page_module.ts";
import { Transfer } from "./transfer.ts";
import { askForPage } from "./unasked.ts";

/** The player asked for a picture that only its page can hand over. */
let wantedAt = Number.NEGATIVE_INFINITY;

/** Files that the page gives to the player. Images are shown, as they would be without the site's wish to save them. */
export function downloadsModule(page: ToolPage): PageModule {
  return {
    async onEvent(event) {
      if (event.is !== "download") return;
      const { id, name, mime } = event;
      const url = secureAddress(event.url);
      const transfer = new Transfer(name || "file");
      // It may be here before the player has answered.
      const file = fromEngine(id, transfer);
      file.catch(() => undefined);
      const isWanted = event.byTap || clock.since(wantedAt) < 5000;
      // It was one picture: whatever else the page sends asks first.
      wantedAt = Number.NEGATIVE_INFINITY;
      if (!isWanted && !(await askForPage(page, `This page wants to give you a file: ${transfer.name}`, "Take it"))) {
        transfer.cancel();
        await file.then((path) => platform().files.delete("temporary", path)).catch(() => undefined);
        return;
      }
      if (!mime.includes("image/") || !/^https?:/i.test(url))
        return receive(transfer, async () => ({ bytes: await take(await file, transfer), mime }));
      unawaited(platform().webViews.cancelDownload(id), "image");
      // A new tab that was opened for the image has no other page yet.
      const isHere = url === (page.currentUrl || secureAddress(page.widget.url));
      if (isHere || !the("SettingsProvider").useTabsFullBrowser) return loadImageWithBackground(page, url);
      the("WebViewProvider").addTab({ url, inFront: true });
    },
  };
}

/** Saves an image that the player pointed at. */
export async function downloadImage(page: WebViewPage, address: string) {
  if (!/^https?:/i.test(address)) {
    // Only the page itself can read these; it then comes as any of its files.
    wantedAt = clock.now();
    const url = JSON.stringify(address);
    await page.runScript(
      `{ const link = document.createElement("a"); link.href = ${url}; link.download = "image"; link.click(); } 123;`,
    );
    return;
  }
  const url = secureAddress(address);
  await receive(new Transfer(nameOf(url)), async () => {
    const { status, reason, headers, body } = await platform().http.request({ url, untrusted: true });
    if (status !== 200) throw new Error(`${status} ${reason}`);
    // Phones share only what they know: "image/*" is nothing to them.
    return { bytes: body, mime: headers["content-type"]?.split(";")[0]?.trim() ?? "" };
  });
}

function nameOf(url: string): string {
  const last = new URL(url).pathname.split("/").at(-1) ?? "";
  try {
    return decodeURIComponent(last).split(/[/\\]/).at(-1) || "file";
  } catch {
    return last;
  }
}

/** The engine goes on also when the tab is closed meanwhile. */
function fromEngine(id: string, transfer: Transfer): Promise<string> {
  transfer.signal.addEventListener("abort", () => unawaited(platform().webViews.cancelDownload(id), "cancel"));
  return new Promise((done, fail) => {
    const stop = platform().on("webView", (news) => {
      if (news.is !== "downloadProgress" || news.id !== id) return;
      transfer.follow(news.received, news.total);
      if (news.state === "running") return;
      stop();
      if (news.file === undefined) fail(new Error(news.reason ?? "the connection broke"));
      else done(news.file);
    });
  });
}

export const partBytes = 2_000_000;

/** In parts: a large one would keep the line from all else for so long that it counts as broken. */
async function take(file: string, transfer: Transfer): Promise<Uint8Array> {
  const { files } = platform();
  const parts: Uint8Array[] = [];
  let size = 0;
  do {
    const part = await files.readPart("temporary", file, size, partBytes);
    if (!part) throw new Error("the file is gone");
    parts.push(part);
    size += part.length;
    transfer.arrive(size);
  } while (parts.at(-1)?.length === partBytes && !transfer.signal.aborted);
  unawaited(files.delete("temporary", file), "download");
  return new Uint8Array(await new Blob(parts as BlobPart[]).arrayBuffer());
}

/** Shows how far it is, and hands over what came. */
async function receive(transfer: Transfer, fetch: () => Promise<{ bytes: Uint8Array; mime: string }>) {
  const { name } = transfer;
  log(`Downloading file ${name}`);
  const hide = showBrowserToast({
    text: name,
    content: createElement(DownloadProgressToast, { transfer, onHide: () => hide() }),
    seconds: null,
    closesOnTap: false,
    isOfWork: true,
  });
  const cancelled = new Promise<never>((_, fail) => {
    transfer.signal.addEventListener("abort", () => fail(new Error("cancelled")));
  });
  const lost = `Could not complete download: the app was loaded anew before ${name} was there`;
  const words = { text: lost, color: toastColors.orange, seconds: 6 };
  try {
    const { bytes, mime } = await sayIfUnanswered(Promise.race([fetch(), cancelled]), words).finally(hide);
    await handOver(name, bytes, mime);
  } catch (error) {
    showBrowserToast({ text: `Could not complete download: ${errorText(error)}`, color: toastColors.orange });
  } finally {
    transfer.end();
  }
}

async function handOver(name: string, bytes: Uint8Array, mime: string) {
  const { hand } = platform();
  const type = mime || "application/octet-stream";
  // Where the browser can't share, or no longer because the tap is too long ago, the file is still the player's.
  if (the("SettingsProvider").downloadActionShare && (await hand.shareFile(name, bytes, type, name)) !== "unavailable")
    return;
  await hand.saveFile(name, bytes, type);
  showBrowserToast({ text: `Downloaded as ${name}`, color: toastColors.blue, seconds: 5 });
}

const escaped = (text: string) =>
  text.replace(/&/g, "&amp;").replace(/"/g, "&quot;").replace(/</g, "&lt;").replace(/>/g, "&gt;");

/** An image alone, in the middle of the page. */
async function loadImageWithBackground(page: ToolPage, url: string) {
  const color = the("ThemeProvider").currentTheme === "light" ? "#FFFFFF" : "#000000";
  await page.controller?.view.loadHtml(
    `<!DOCTYPE html>
<meta name="viewport" content="width=device-width, initial-scale=1.0">
<title>${escaped(nameOf(url))}</title>
<style>
body { margin: 0; height: 100vh; display: flex; justify-content: center; align-items: center; background: ${color}; }
img { max-width: 100%; max-height: 100%; }
</style>
<img src="${escaped(url)}" alt="">`,
    url,
  );
}
