import { platform } from "../platform/platform.ts";
import { showToast, type ToastRequest, toastColors } from "../utils/toasts.ts";

/** Copies it and says so, or that the browser refuses. Tells whether it worked. */
export async function copyText(text: string, said: ToastRequest): Promise<boolean> {
  try {
    await platform().hand.copy(text);
  } catch {
    const { ofBrowser = false } = said;
    showToast({ text: "Your browser doesn't let the app copy", color: toastColors.orange, ofBrowser });
    return false;
  }
  showToast(said);
  return true;
}

/** Gives it to whoever takes it. Most browsers at the desk can't share: there it is copied, and that is said. */
export async function shareText(text: string, said: ToastRequest) {
  if ((await platform().hand.shareText(text)) === "unavailable") await copyText(text, said);
}
