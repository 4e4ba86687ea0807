/**
 * Runs the callback whenever the client may end: it is closed or reloaded, or a phone's browser moves to the background
 * and may stop it.
 */
export function onClientHiddenOrClosed(run: () => void) {
  globalThis.addEventListener?.("pagehide", run);
  globalThis.document?.addEventListener("visibilitychange", () => document.visibilityState === "hidden" && run());
}

const callbacksEndingWaits = new Set<() => void>();
let isSkippingNewHostWaits = false;

/**
 * Ends all running waits of `waitForResponseOrLeave`, and those that start within the same moment. If the client
 * continues to run, later calls wait normally.
 */
export function stopWaitingForHostResponses() {
  isSkippingNewHostWaits = true;
  setTimeout(() => {
    isSkippingNewHostWaits = false;
  });
  for (const endWait of callbacksEndingWaits) endWait();
}
onClientHiddenOrClosed(stopWaitingForHostResponses);

/**
 * Waits for a response, or returns undefined if the client may end now. The caller must then send its changes without
 * the response.
 */
export function waitForResponseOrLeave<T>(response: Promise<T>): Promise<T | undefined> {
  return new Promise((done, fail) => {
    const endWait = () => done(undefined);
    if (isSkippingNewHostWaits) endWait();
    else callbacksEndingWaits.add(endWait);
    response.then(done, fail).finally(() => callbacksEndingWaits.delete(endWait));
  });
}
