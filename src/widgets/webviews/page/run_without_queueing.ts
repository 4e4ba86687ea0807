import { isHostConnected } from "../../../services/is_host_connected.ts";
import { showBrowserToast, toastPalette } from "../../../utils/toasts.ts";
import type { TabPage } from "./page_module.ts";

const slowScriptThresholdMs = 1500;
const slowConnectionToastSubject = "the tap's way to the game";

/** Start times of the scripts that may not have reached the host yet. */
const pendingScriptStartTimes = new Set<number>();

/**
 * Runs a script for a tap that spends something in the game, but only while the connection works. On a lost or slow
 * connection, repeated taps would queue up and all be carried out later. Waits for the script's promise, i.e. for the
 * game's response. Returns `undefined` if the script wasn't run, after a message to the user, or if its result is
 * unknown.
 */
export async function runScriptUnlessConnectionSlow(
  page: Pick<TabPage, "runScript" | "runScriptForTap">,
  source: string,
): Promise<unknown> {
  const startedAt = performance.now();
  if (!isHostConnected()) {
    const text = "Not done: your computer can't be reached. Tap again once it answers";
    showBrowserToast({ text, subject: slowConnectionToastSubject, color: toastPalette.orange, seconds: 4 });
    return undefined;
  }
  if ([...pendingScriptStartTimes].some((since) => startedAt - since > slowScriptThresholdMs)) {
    const text = "Not done: your last tap is still on its way to the game";
    showBrowserToast({ text, subject: slowConnectionToastSubject, color: toastPalette.orange });
    return undefined;
  }
  let closeWaitingToast = () => {};
  // Shows that the tap is still waiting, because the connection is slow or the web page is loading.
  const showWaitingToast = () => {
    // Skips the message if an earlier tap has already shown it, as a newer message may have replaced it.
    if ([...pendingScriptStartTimes].some((since) => since < startedAt)) return;
    const text = "Your tap is still on its way to the game";
    closeWaitingToast = showBrowserToast({
      text,
      subject: slowConnectionToastSubject,
      color: toastPalette.blue,
    });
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
  return result;
}
