/** Runs it whenever the page may end at any moment: it is closed or loads anew, or a phone may let go of it unseen. */
export function whenLeaving(run: () => void) {
  globalThis.addEventListener?.("pagehide", run);
  globalThis.document?.addEventListener("visibilitychange", () => document.visibilityState === "hidden" && run());
}

const waiting = new Set<() => void>();
/** Nothing waits for an answer any longer. */
export function letGo() {
  for (const goOn of waiting) goOn();
}
whenLeaving(letGo);

/** For an answer that the player's next changes wait for. Undefined: the page may end now, and they must leave without it. */
export function untilLeaving<T>(answer: Promise<T>): Promise<T | undefined> {
  return new Promise((done, fail) => {
    const goOn = () => done(undefined);
    waiting.add(goOn);
    answer.then(done, fail).finally(() => waiting.delete(goOn));
  });
}
