/**
 * When the user last tapped or pressed a key, and when the screen showed the result. Both times are by
 * `performance.now()`.
 */
export const lastAction = { at: Number.NEGATIVE_INFINITY, shownAt: 0 };

/** Events within this time after the call still belong to the same tap. */
const maxSameTapMs = 300;

/** Returns a function that says whether the user has done nothing else since this call. */
export function trackLaterActions(): () => boolean {
  const endOfCurrentTap = performance.now() + maxSameTapMs;
  return () => lastAction.at < endOfCurrentTap;
}

/** Whether a change on the screen at this moment is the result of the user's last action. */
export const isResultOfUserAction = () => performance.now() < lastAction.shownAt;

let frameRequests = 0;
/**
 * Sets `shownAt` after the next frame has been drawn. Until then, all changes on the screen count as results of the
 * user's last action.
 */
export function markShownAfterNextFrame() {
  lastAction.shownAt = Number.POSITIVE_INFINITY;
  const requestNumber = ++frameRequests;
  const setShownAt = () => {
    if (requestNumber === frameRequests) lastAction.shownAt = performance.now();
  };
  requestAnimationFrame(() => setTimeout(setShownAt));
}

/**
 * Keeps a change that first has to load linked to the user's current action. Call the returned function right before
 * showing the change.
 */
export function continueUserAction(): () => void {
  const isUserAction = isResultOfUserAction();
  const isStillLastAction = trackLaterActions();
  return () => {
    if (isUserAction && isStillLastAction()) markShownAfterNextFrame();
  };
}
