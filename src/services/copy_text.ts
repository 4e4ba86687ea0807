import { platform } from "../platform/platform.ts";
import { showToast, type ToastRequest, toastPalette } from "../utils/toasts.ts";

/** Copies the text and shows a toast with the result. Returns whether the browser allowed the copying. */
export async function copyText(text: string, successToast: ToastRequest): Promise<boolean> {
  try {
    await platform().clientDevice.copyText(text);
  } catch {
    const { isAboutBrowser = false } = successToast;
    showToast({ text: "Your browser doesn't let the app copy", color: toastPalette.orange, isAboutBrowser });
    return false;
  }
  showToast(successToast);
  return true;
}

/** Opens the system's share dialog. Most desktop browsers have none; there the text is copied instead. */
export async function shareText(text: string, copiedToast: ToastRequest) {
  if ((await platform().clientDevice.shareText(text)) === "unavailable") await copyText(text, copiedToast);
}
