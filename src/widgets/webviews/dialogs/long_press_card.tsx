import Dialog from "@mui/material/Dialog";
import { useEffect, useRef } from "react";
import type { Pages } from "../../../config/pages.ts";
import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import { showDialog } from "../../../providers/navigation.ts";
import { copyText } from "../../../services/copy_text.ts";
import { toHttpsUnlessConfiguredAsHttp } from "../../../services/secure_address.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { usePageHandle } from "../../common/page_handle.ts";
import { downloadImage } from "../page/downloads.ts";

const autoCloseDelayMs = 5000;
const isWebAddress = (url: string) => /^https?:/i.test(url);

const copyLink = (link: string) =>
  copyText(link, { text: `Link copied to the clipboard: ${link}`, maxLines: 4, isAboutBrowser: true });

const openInNewTab = (url: string, inFront: boolean) =>
  void the("WebViewProvider").addTab({ url: toHttpsUnlessConfiguredAsHttp(url), shouldActivate: inFront });

function openShortcutDialog(link: string) {
  if (!isWebAddress(link)) showBrowserToast({ text: "URL error!", color: toastPalette.orange });
  else
    showDialog("CustomShortcutDialog", {
      initialName: "",
      url: toHttpsUnlessConfiguredAsHttp(link),
    });
}

/** The menu for a link or image after a long press. It closes by itself after some seconds. */
export default function LongPressCard({ page, link, image }: Pages["LongPressCard"]) {
  const { close } = usePageHandle();
  const latestClose = useRef(close);
  useEffect(() => {
    const timer = window.setTimeout(() => latestClose.current(), autoCloseDelayMs);
    return () => window.clearTimeout(timer);
  }, []);

  const targetUrl = link ?? image ?? "";
  const { useTabsFullBrowser } = the("SettingsProvider");
  const menuEntries: [text: string, run: () => void][] = [
    ["Copy link", () => unawaited(copyLink(targetUrl), "copy link")],
  ];
  if (image !== null) {
    if (useTabsFullBrowser && isWebAddress(image)) {
      menuEntries.push(["Open image in new tab", () => openInNewTab(image, true)]);
    }
    menuEntries.push(["Download image", () => unawaited(downloadImage(page, image), "download")]);
  }
  if (useTabsFullBrowser && isWebAddress(targetUrl)) {
    const inFront = the("WebViewProvider").automaticChangeToNewTabFromURL;
    menuEntries.push(["Open link in new tab", () => openInNewTab(targetUrl, inFront)]);
  }
  menuEntries.push(["Add as shortcut", () => openShortcutDialog(targetUrl)]);
  if (platform().clientDevice.isUrlSafeToOpen(targetUrl)) {
    menuEntries.push(["External browser", () => platform().clientDevice.openUrlExternally(targetUrl)]);
  }
  return (
    <Dialog
      open
      onClose={() => close()}
      slotProps={{
        backdrop: { invisible: true },
        paper: { "aria-label": link === null ? "Image" : "Link", className: "w-held", role: "menu" },
      }}
    >
      {menuEntries.map(([text, run]) => (
        <button
          key={text}
          type="button"
          role="menuitem"
          className="k-tap"
          onClick={() => {
            close();
            run();
          }}
        >
          {text}
        </button>
      ))}
    </Dialog>
  );
}
