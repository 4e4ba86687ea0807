import { isHostConnected } from "../../../services/is_host_connected.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";
import type { TabPage } from "./page_module.ts";

const slowScriptThresholdMs = 1500;
const toastSubject = "the tap's way to the game";

/** Start times of the scripts that may not have reached the host yet. */
const pendingScriptStartTimes = new Set<number>();

const showFailure = (text: string) =>
  showBrowserToast({ text, subject: toastSubject, color: toastPalette.orange, seconds: 4 });

/**
 * Runs a script for a tap that spends something in the game, but only while the connection works. On a lost or slow
 * connection, repeated taps would queue up and all be carried out later. Waits for the script's promise, i.e. for the
 * game's response. Shows a message if the tap wasn't carried out, for which the script returns false, or may not have
 * been.
 */
export async function runScriptUnlessConnectionSlow(
  page: Pick<TabPage, "runScript" | "runScriptForTap">,
  source: string,
): Promise<void> {
  const startedAt = performance.now();
  if (!isHostConnected()) {
    showFailure("Not done: your computer can't be reached. Tap again once it answers");
    return;
  }
  if ([...pendingScriptStartTimes].some((since) => startedAt - since > slowScriptThresholdMs)) {
    showFailure("Not done: your last tap is still on its way to the game");
    return;
  }
  let closeWaitingToast = () => {};
  // Shows that the tap is still waiting, because the connection is slow or the web page is loading.
  const showWaitingToast = () => {
    // Skips the message if an earlier tap has already shown it, as a newer message may have replaced it.
    if ([...pendingScriptStartTimes].some((since) => since < startedAt)) return;
    const text = "Your tap is still on its way to the game";
    closeWaitingToast = showBrowserToast({ text, subject: toastSubject, color: toastPalette.blue });
  };
  pendingScriptStartTimes.add(startedAt);
  const waitingToastTimer = setTimeout(showWaitingToast, slowScriptThresholdMs);
  // An empty script shows how long the connection needs. The game's response may take longer.
  const emptyScriptResult = page.runScript("0");
  const result = page.runScriptForTap(source);
  try {
    await Promise.race([result, emptyScriptResult]);
  } finally {
    clearTimeout(waitingToastTimer);
    closeWaitingToast();
    pendingScriptStartTimes.delete(startedAt);
  }
  const scriptResult = await result;
  if (scriptResult === false) showFailure("Not done: the page has changed. Tap again if you still want to");
  if (scriptResult === undefined) showFailure("The page gave no answer. Check whether your tap counted");
}
