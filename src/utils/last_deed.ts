/** When the player last tapped or pressed a key, by `performance.now()`, and when the screen showed what that did. */
export const lastDeed = { at: Number.NEGATIVE_INFINITY, shownAt: 0 };

/** So soon after it, a tap belongs to the one before. */
const sameTapMs = 300;

/** Tells whether the player has done nothing else since. */
export function isStillLast(): () => boolean {
  const since = performance.now() + sameTapMs;
  return () => lastDeed.at < since;
}

/** What changes now answers the player's last deed. */
export const isOwnDoing = () => performance.now() < lastDeed.shownAt;

let awaited = 0;
/** The next picture shows what they did; on a slow phone that takes its time. */
export function awaitPicture() {
  lastDeed.shownAt = Number.POSITIVE_INFINITY;
  const latest = ++awaited;
  const tell = () => {
    if (latest === awaited) lastDeed.shownAt = performance.now();
  };
  requestAnimationFrame(() => setTimeout(tell));
}

/** For what has to load before it shows: what it was given is to be called right before that. */
export function ownDoingGoesOn(): () => void {
  const isOwn = isOwnDoing();
  const isLast = isStillLast();
  return () => {
    if (isOwn && isLast()) awaitPicture();
  };
}
