import { currentRunInfo } from "./current_run_info.ts";
import { log, redactSecrets } from "./log.ts";
import { showToast } from "./toasts.ts";

const defaultBackgroundColor = 0xffe53935;
const defaultBorderColor = 0xffc62828;
/** The title and ten lines of the message, which may contain a whole stack trace. */
const maxToastLines = 11;

/** Writes a message to the log, and shows a toast to users who have enabled debug messages. */
export function logToUser(
  message: string,
  color = defaultBackgroundColor,
  borderColor = defaultBorderColor,
  seconds = 3,
) {
  log(message);
  if (!currentRunInfo.debugMessagesEnabled) return;
  showToast({
    title: "Debug Message\n",
    text: redactSecrets(message),
    color,
    borderColor,
    seconds,
    maxLines: maxToastLines,
  });
}
