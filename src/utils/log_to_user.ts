import { log, redactSecrets } from "./log.ts";
import { runFlags } from "./run_flags.ts";
import { showToast } from "./toasts.ts";

const red600 = 0xffe53935;
const red800 = 0xffc62828;
/** The title and ten lines of the message, which may contain a whole stack trace. */
const maxLines = 11;

/** Writes a message to the log, and shows a toast to users who have enabled debug messages. */
export function logToUser(message: string, color = red600, borderColor = red800, seconds = 3) {
  log(message);
  if (!runFlags.debugMessagesEnabled) return;
  showToast({
    title: "Debug Message\n",
    text: redactSecrets(message),
    color,
    borderColor,
    seconds,
    maxLines,
  });
}
