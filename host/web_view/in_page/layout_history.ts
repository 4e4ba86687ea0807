import type { createTapTargetFinder, TapTarget } from "./tap_targets.ts";
import type { PageTools } from "./tools.ts";

/** Positions of everything that can be tapped, as they were for a while. */
export interface LayoutSnapshot {
  /** The page got this layout between these two times, in epoch milliseconds. */
  changedAfter: number;
  changedBefore: number;
  /** Position and zoom factor of the part of the page that was visible. */
  visibleArea: { x: number; y: number; scale: number };
  targets: TapTarget[];
}

/** Remembers for some seconds where everything was that can be tapped, because users act on slightly old pictures. */
export function createLayoutHistory(
  { listen, onDocumentReady, unclobber }: PageTools,
  { findTargets, forgetTexts }: ReturnType<typeof createTapTargetFinder>,
) {
  const keptMs = 5000;
  /** Limits snapshots to this fraction (1/30) of the page's time. */
  const maxShare = 30;
  const maxRestMs = 400;
  /** Time between two snapshots while only endless animations run, such as a spinner. */
  const spinnerMs = 100;

  let snapshots: LayoutSnapshot[] = [];
  /** When the page first and last changed after the last snapshot, in epoch milliseconds. */
  let firstChange: number | undefined;
  let lastChange = 0;
  let lookedAt = Date.now();
  let tookMs = 0;

  /** Returns the time in ms until the next snapshot while an animation runs. Null: nothing is animated. */
  const animationPause = () => {
    const running = unclobber(document)
      .getAnimations()
      .filter(({ playState }) => playState === "running");
    if (running.length === 0) return null;
    const isEndless = running.every(({ effect }) => effect?.getComputedTiming().endTime === Number.POSITIVE_INFINITY);
    return isEndless ? spinnerMs : 0;
  };
  const isAnimating = () => animationPause() !== null;
  const isSameTarget = (one: TapTarget, other: TapTarget | undefined) =>
    one.element === other?.element &&
    one.left === other.left &&
    one.top === other.top &&
    one.right === other.right &&
    one.bottom === other.bottom &&
    one.label === other.label &&
    one.listEntryText === other.listEntryText &&
    one.price === other.price &&
    one.isCovered === other.isCovered;
  const isSameLayout = (one: LayoutSnapshot, other: LayoutSnapshot) =>
    one.visibleArea.x === other.visibleArea.x &&
    one.visibleArea.y === other.visibleArea.y &&
    one.visibleArea.scale === other.visibleArea.scale &&
    one.targets.length === other.targets.length &&
    one.targets.every((target, i) => isSameTarget(target, other.targets[i]));

  /** Measures the current layout and remembers it. */
  const takeSnapshot = (): LayoutSnapshot => {
    const startedAt = performance.now();
    const { offsetLeft: x, offsetTop: y, scale } = window.visualViewport!;
    const now = Date.now();
    const isKnown = firstChange !== undefined && !isAnimating();
    const [changedAfter, changedBefore] = isKnown ? [firstChange!, lastChange] : [lookedAt, now];
    const snapshot = { changedAfter, changedBefore, visibleArea: { x, y, scale }, targets: findTargets() };
    lookedAt = now;
    firstChange = undefined;
    tookMs = performance.now() - startedAt;
    const last = snapshots.at(-1);
    if (last && isSameLayout(last, snapshot)) return last;
    // Keeps the newest of the expired snapshots, as it shows the layout at the beginning of the remembered time.
    const oldest = snapshots.findLastIndex(({ changedBefore }) => changedBefore < now - keptMs);
    snapshots = [...snapshots.slice(Math.max(oldest, 0)), snapshot];
    return snapshot;
  };

  let isPlanned = false;
  const plan = () => {
    if (isPlanned) return;
    isPlanned = true;
    // Measures right after the page was drawn, when the browser has the layout ready.
    requestAnimationFrame(() =>
      setTimeout(() => {
        try {
          takeSnapshot();
        } finally {
          const restMs = Math.min(tookMs * maxShare, maxRestMs);
          setTimeout(
            () => {
              isPlanned = false;
              if (firstChange !== undefined || isAnimating()) plan();
            },
            Math.max(restMs, animationPause() ?? 0),
          );
        }
      }, 0),
    );
  };
  const onChange = () => {
    lastChange = Date.now();
    firstChange ??= lastChange;
    plan();
  };

  for (const event of ["load", "resize", "scroll", "transitionrun", "animationstart", "visibilitychange"] as const)
    listen(event, onChange);
  for (const event of ["resize", "scroll"]) window.visualViewport?.addEventListener(event, onChange);
  const observer = new MutationObserver((changes) => {
    forgetTexts(changes);
    onChange();
  });
  const attributeFilter = ["class", "style", "hidden", "open", "href", "src", "value", "alt", "title", "aria-label"];
  onDocumentReady(() => {
    const all = { subtree: true, childList: true, characterData: true, attributes: true, attributeFilter };
    observer.observe(document, all);
    onChange();
  });

  return {
    takeSnapshot,
    /** Returns the last snapshot if nothing has changed since, as measuring takes time. */
    getCurrentSnapshot(): LayoutSnapshot {
      const last = snapshots.at(-1);
      return last && firstChange === undefined && !isAnimating() ? last : takeSnapshot();
    },
    /** Returns all layouts that the page may have had between these times, the oldest first. */
    getSnapshotsBetween(from: number, to: number): LayoutSnapshot[] {
      const found = snapshots.filter(({ changedAfter }, i) => {
        const replacedBefore = snapshots[i + 1]?.changedBefore ?? Number.POSITIVE_INFINITY;
        return changedAfter <= to && replacedBefore >= from;
      });
      return found.length > 0 ? found : snapshots.slice(0, 1);
    },
  };
}
