/**
 * When the user last tapped or pressed a key, and when the screen showed the result. Both times are by
 * `performance.now()`.
 */
export const lastUserActionTimes = { at: Number.NEGATIVE_INFINITY, shownAt: 0 };

/** Events within this time after a call of `createNoLaterActionCheck` belong to the tap that caused the call. */
const maxSameTapMs = 300;

/** Returns a function that returns true until the user taps or presses a key again. */
export function createNoLaterActionCheck(): () => boolean {
  const endOfCurrentTap = performance.now() + maxSameTapMs;
  return () => lastUserActionTimes.at < endOfCurrentTap;
}

/** Whether a change on the screen at this moment is the result of the user's last action. */
export const isResultOfUserAction = () => performance.now() < lastUserActionTimes.shownAt;

let latestMarkCallNumber = 0;
/**
 * Sets `shownAt` after the next frame has been drawn. Until then, all changes on the screen count as results of the
 * user's last action.
 */
export function markActionShownAfterNextFrame() {
  lastUserActionTimes.shownAt = Number.POSITIVE_INFINITY;
  const requestId = ++latestMarkCallNumber;
  const setShownAt = () => {
    if (requestId === latestMarkCallNumber) lastUserActionTimes.shownAt = performance.now();
  };
  requestAnimationFrame(() => setTimeout(setShownAt));
}

/**
 * For a change that has to load before it can be shown: returns a function to call right before showing the change, so
 * that the change still counts as the result of the user's current action.
 */
export function createDelayedResultMarker(): () => void {
  const isUserAction = isResultOfUserAction();
  const isStillLastAction = createNoLaterActionCheck();
  return () => {
    if (isUserAction && isStillLastAction()) markActionShownAfterNextFrame();
  };
}
