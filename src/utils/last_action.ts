/**
 * When the user last tapped or pressed a key, and when the screen showed the result. Both times are by
 * `performance.now()`.
 */
export const timesOfLastActionAndResult = { at: Number.NEGATIVE_INFINITY, shownAt: 0 };

/** Events within this time after a call of `createStillLastActionCheck` belong to the tap that caused the call. */
const sameTapWindowMs = 300;

/** Returns a function that returns true until the user taps or presses a key again. */
export function createStillLastActionCheck(): () => boolean {
  const endOfCurrentTap = performance.now() + sameTapWindowMs;
  return () => timesOfLastActionAndResult.at < endOfCurrentTap;
}

/** Whether a change on the screen at this moment is the result of the user's last action. */
export const isResultOfUserAction = () => performance.now() < timesOfLastActionAndResult.shownAt;

let latestAttributionCallNumber = 0;
/**
 * Sets `shownAt` after the next frame has been drawn. Until then, all changes on the screen count as results of the
 * user's last action.
 */
export function attributeNextFrameToUserAction() {
  timesOfLastActionAndResult.shownAt = Number.POSITIVE_INFINITY;
  const requestId = ++latestAttributionCallNumber;
  const setShownAt = () => {
    if (requestId === latestAttributionCallNumber) timesOfLastActionAndResult.shownAt = performance.now();
  };
  requestAnimationFrame(() => setTimeout(setShownAt));
}

/**
 * For a change that has to load before it can be shown: returns a function to call right before showing the change, so
 * that the change still counts as the result of the user's current action.
 */
export function createDelayedAttributionToUserAction(): () => void {
  const isUserAction = isResultOfUserAction();
  const isStillLastAction = createStillLastActionCheck();
  return () => {
    if (isUserAction && isStillLastAction()) attributeNextFrameToUserAction();
  };
}
