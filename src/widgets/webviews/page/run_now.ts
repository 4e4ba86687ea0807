import { lineIsCut } from "../../../providers/notifications/held_reminders.ts";
import { showBrowserToast, toastColors } from "../../../utils/toasts.ts";
import type { ToolPage } from "./page_module.ts";

const patienceMs = 1500;
const about = "the tap's way to the game";

/** When those taps came that the host hasn't answered yet. */
const waiting = new Set<number>();

/**
 * For a tap that spends something in the game. On a line that is cut or stalls such taps would wait, and all come to the
 * game at once: whoever sees nothing happen taps again, and would use three. Undefined: it wasn't done, or nobody knows,
 * and the player was told.
 */
export async function runNow(page: Pick<ToolPage, "runScript">, source: string): Promise<unknown> {
  const start = performance.now();
  if (lineIsCut()) {
    const text = "Not done: your computer can't be reached. Tap again once it answers";
    showBrowserToast({ text, about, color: toastColors.orange, seconds: 4 });
    return undefined;
  }
  if ([...waiting].some((since) => start - since > patienceMs)) {
    const text = "Not done: your last tap is still on its way to the game";
    showBrowserToast({ text, about, color: toastColors.orange });
    return undefined;
  }
  let closeNotice = () => {};
  // The line may be slow, or the game's page may still be loading.
  const tellWaiting = () => {
    // The first one has told already; since then the player may have heard that a later tap isn't done.
    if ([...waiting].some((since) => since < start)) return;
    const text = "Your tap is still on its way to the game";
    closeNotice = showBrowserToast({ text, about, color: toastColors.blue, isOfWork: true });
  };
  waiting.add(start);
  const timer = setTimeout(tellWaiting, patienceMs);
  try {
    return await page.runScript(source);
  } finally {
    clearTimeout(timer);
    closeNotice();
    waiting.delete(start);
  }
}
