/** Runs it whenever the page may end at any moment: it is closed or loads anew, or a phone may let go of it unseen. */
export function whenLeaving(run: () => void) {
  globalThis.addEventListener?.("pagehide", run);
  globalThis.document?.addEventListener("visibilitychange", () => document.visibilityState === "hidden" && run());
}

const waiting = new Set<() => void>();
let isLeaving = false;

/** Nothing waits for an answer any longer, nor does what comes right after it. A page that stays waits again. */
export function letGo() {
  isLeaving = true;
  setTimeout(() => {
    isLeaving = false;
  });
  for (const goOn of waiting) goOn();
}
whenLeaving(letGo);

/** For an answer that the player's next changes wait for. Undefined: the page may end now, and they must leave without it. */
export function untilLeaving<T>(answer: Promise<T>): Promise<T | undefined> {
  return new Promise((done, fail) => {
    const goOn = () => done(undefined);
    if (isLeaving) goOn();
    else waiting.add(goOn);
    answer.then(done, fail).finally(() => waiting.delete(goOn));
  });
}
