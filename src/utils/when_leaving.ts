/** Runs it whenever the page may end at any moment: it is closed or loads anew, or a phone may let go of it unseen. */
export function whenLeaving(run: () => void) {
  globalThis.addEventListener?.("pagehide", run);
  globalThis.document?.addEventListener("visibilitychange", () => document.visibilityState === "hidden" && run());
}
