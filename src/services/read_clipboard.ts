import { platform } from "../platform/platform.ts";
import { showToast } from "../utils/toasts.ts";

/** The clipboard's text, or "" after telling the player that the browser keeps it to itself. */
export async function readClipboard(): Promise<string> {
  const text = await platform().hand.paste();
  if (text === null) showToast({ text: "Your browser doesn't let the app read the clipboard. Use its own paste key." });
  return text ?? "";
}
