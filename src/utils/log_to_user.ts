import { log, withoutSecrets } from "./log.ts";
import { runFlags } from "./run_flags.ts";
import { showToast } from "./toasts.ts";

const red600 = 0xffe53935;
const red800 = 0xffc62828;
/** Its title and ten of the message, which may bring a whole stack. */
const mostLines = 11;

/** Always logs; players who switched debug messages on see it too. */
export function logToUser(message: string, color = red600, borderColor = red800, seconds = 3) {
  log(message);
  if (!runFlags.debugMessagesEnabled) return;
  showToast({ title: "Debug Message\n", text: withoutSecrets(message), color, borderColor, seconds, mostLines });
}
