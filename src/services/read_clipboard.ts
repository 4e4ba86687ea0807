import { platform } from "../platform/platform.ts";
import { showToast } from "../utils/toasts.ts";

/** Returns the clipboard's text. If the browser refuses access, shows a toast and returns "". */
export async function readClipboardOrShowToast(): Promise<string> {
  const text = await platform().clientDevice.readClipboard();
  if (text === null) showToast({ text: "Your browser doesn't let the app read the clipboard. Use its own paste key." });
  return text ?? "";
}
