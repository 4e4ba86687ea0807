import Dialog from "@mui/material/Dialog";
import { useEffect, useRef } from "react";
import type { Pages } from "../../../config/pages.ts";
import { the } from "../../../config/registry.ts";
import { platform } from "../../../platform/platform.ts";
import { copyText } from "../../../services/copy_text.ts";
import { secureAddress } from "../../../services/secure_address.ts";
import { showBrowserToast, toastColors } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { useOpenPage } from "../../common/open_page.ts";
import { downloadImage } from "../page/downloads.ts";

const closeDelayMs = 5000;
const isWebAddress = (url: string) => /^https?:/i.test(url);

const copyLink = (link: string) =>
  copyText(link, { text: `Link copied to the clipboard: ${link}`, maxLines: 4, isAboutBrowser: true });

const openInNewTab = (url: string, inFront: boolean) =>
  void the("WebViewProvider").addTab({ url: secureAddress(url), inFront });

function addShortcut(link: string) {
  if (!isWebAddress(link)) showBrowserToast({ text: "URL error!", color: toastColors.orange });
  else
    unawaited(the("Navigation").openDialog("CustomShortcutDialog", { name: "", url: secureAddress(link) }), "shortcut");
}

/** The menu for a link or image after a long press. It closes by itself after some seconds. */
export default function LongPressCard({ page, link, image }: Pages["LongPressCard"]) {
  const { close } = useOpenPage();
  const closing = useRef(close);
  useEffect(() => {
    const timer = window.setTimeout(() => closing.current(), closeDelayMs);
    return () => window.clearTimeout(timer);
  }, []);

  const target = link ?? image ?? "";
  const { useTabsFullBrowser } = the("SettingsProvider");
  const entries: [text: string, run: () => void][] = [["Copy link", () => unawaited(copyLink(target), "copy link")]];
  if (image !== null) {
    if (useTabsFullBrowser && isWebAddress(image)) {
      entries.push(["Open image in new tab", () => openInNewTab(image, true)]);
    }
    entries.push(["Download image", () => unawaited(downloadImage(page, image), "download")]);
  }
  if (useTabsFullBrowser && isWebAddress(target)) {
    const inFront = the("WebViewProvider").automaticChangeToNewTabFromURL;
    entries.push(["Open link in new tab", () => openInNewTab(target, inFront)]);
  }
  entries.push(["Add as shortcut", () => addShortcut(target)]);
  if (platform().clientDevice.canOpenUrl(target)) {
    entries.push(["External browser", () => platform().clientDevice.openExternally(target)]);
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
      {entries.map(([text, run]) => (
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
