import type { TimeSpan } from "../sent_pictures.ts";
import type { createVisibleTapTargetsScanner, VisibleTapTarget } from "./tap_targets.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/** Positions of all tappable elements of the page, as they were until the page changed again. */
export interface LayoutSnapshot {
  /** Earliest and latest possible time at which the page got this layout, in epoch milliseconds. */
  earliestPossibleStartAt: number;
  latestPossibleStartAt: number;
  /** Position and zoom factor of the part of the page that was visible. */
  visibleArea: { x: number; y: number; scale: number };
  targets: VisibleTapTarget[];
}

/** Remembers for some seconds where all tappable elements were, because users act on slightly old pictures. */
export function createLayoutHistory(
  { listen, onDocumentReady, unclobber }: HostPageScriptHelpers,
  { findTargets, removeCachedTexts }: ReturnType<typeof createVisibleTapTargetsScanner>,
) {
  const maxSnapshotAgeMs = 5000;
  /** The pause after each snapshot lasts this many times as long as taking it, to keep the page fast. */
  const pauseFactor = 30;
  const maxPauseMs = 400;
  /** Time between two snapshots while only endless animations run, such as a spinner. */
  const endlessAnimationPauseMs = 100;
  const frameMs = 16;

  let snapshots: LayoutSnapshot[] = [];
  /** Times of the first and the last change of the page since the last snapshot, in epoch milliseconds. */
  let firstChangeAt: number | undefined;
  let lastChangeAt = 0;
  let lastSnapshotAt = Date.now();
  let lastSnapshotDurationMs = 0;

  /** Returns the time in ms until the next snapshot while an animation runs. Null: nothing is animated. */
  const getAnimationPauseMs = () => {
    const runningAnimations = unclobber(document)
      .getAnimations()
      .filter(({ playState }) => playState === "running");
    if (runningAnimations.length === 0) return null;
    const isEndless = runningAnimations.every(
      ({ effect }) => effect?.getComputedTiming().endTime === Number.POSITIVE_INFINITY,
    );
    return isEndless ? endlessAnimationPauseMs : 0;
  };
  const isAnimating = () => getAnimationPauseMs() !== null;
  const isSameTarget = (one: VisibleTapTarget, other: VisibleTapTarget | undefined) =>
    one.element === other?.element &&
    one.left === other.left &&
    one.top === other.top &&
    one.right === other.right &&
    one.bottom === other.bottom &&
    one.label === other.label &&
    one.distinctiveListEntryText === other.distinctiveListEntryText &&
    one.price === other.price &&
    one.isCovered === other.isCovered;
  const isSameLayout = (one: LayoutSnapshot, other: LayoutSnapshot) =>
    one.visibleArea.x === other.visibleArea.x &&
    one.visibleArea.y === other.visibleArea.y &&
    one.visibleArea.scale === other.visibleArea.scale &&
    one.targets.length === other.targets.length &&
    one.targets.every((target, i) => isSameTarget(target, other.targets[i]));

  const mutationObserver = new MutationObserver((changes) => {
    removeCachedTexts(changes);
    onChange();
  });
  const observerOptions = { subtree: true, childList: true, characterData: true, attributes: true };
  const observedShadowRoots = new WeakSet<ShadowRoot>();
  const observeShadowRoot = (root: ShadowRoot) => {
    if (observedShadowRoots.has(root)) return;
    observedShadowRoots.add(root);
    mutationObserver.observe(root, observerOptions);
    root.addEventListener("scroll", onChange, { capture: true, passive: true });
  };

  /** Measures the current layout and remembers it. */
  const takeSnapshot = (): LayoutSnapshot => {
    const startedAt = performance.now();
    const { offsetLeft: x, offsetTop: y, scale } = window.visualViewport!;
    const now = Date.now();
    const isChangeTimeKnown = firstChangeAt !== undefined && !isAnimating();
    const [earliestPossibleStartAt, latestPossibleStartAt] = isChangeTimeKnown
      ? [firstChangeAt!, lastChangeAt]
      : [lastSnapshotAt, now];
    const snapshot = {
      earliestPossibleStartAt,
      latestPossibleStartAt,
      visibleArea: { x, y, scale },
      targets: findTargets(observeShadowRoot),
    };
    lastSnapshotAt = now;
    firstChangeAt = undefined;
    lastSnapshotDurationMs = performance.now() - startedAt;
    const last = snapshots.at(-1);
    if (last && isSameLayout(last, snapshot)) return last;
    // Also keeps the newest of the expired snapshots, as the page still had its layout at the beginning of the
    // remembered time.
    const oldestKeptIndex = snapshots.findLastIndex(
      ({ latestPossibleStartAt }) => latestPossibleStartAt < now - maxSnapshotAgeMs,
    );
    snapshots = [...snapshots.slice(Math.max(oldestKeptIndex, 0)), snapshot];
    return snapshot;
  };

  let isSnapshotScheduled = false;
  const scheduleSnapshot = () => {
    if (isSnapshotScheduled) return;
    isSnapshotScheduled = true;
    // Measures right after the page was drawn, when the browser has the layout ready.
    requestAnimationFrame(() =>
      setTimeout(() => {
        // Takes one more snapshot after an animation, as its end is no change of the document.
        const wasAnimating = isAnimating();
        try {
          takeSnapshot();
        } finally {
          const pauseMs = Math.min(lastSnapshotDurationMs * pauseFactor, maxPauseMs);
          setTimeout(
            () => {
              isSnapshotScheduled = false;
              if (firstChangeAt !== undefined || wasAnimating || isAnimating()) scheduleSnapshot();
            },
            Math.max(pauseMs, getAnimationPauseMs() ?? 0),
          );
        }
      }, 0),
    );
  };
  const onChange = () => {
    lastChangeAt = Date.now();
    firstChangeAt ??= lastChangeAt;
    scheduleSnapshot();
  };

  for (const event of ["load", "resize", "scroll", "transitionrun", "animationstart", "visibilitychange"] as const)
    listen(event, onChange);
  // These change the layout by style sheets alone (":hover", ":focus-within", ":checked", ":popover-open"), which no
  // observer reports.
  for (const event of ["mouseover", "focusin", "focusout", "change", "toggle", "click"] as const)
    listen(event, onChange);
  for (const event of ["resize", "scroll"]) window.visualViewport?.addEventListener(event, onChange);
  onDocumentReady(() => {
    mutationObserver.observe(document, observerOptions);
    onChange();
  });
  // Elements also move without a change of the document, e.g. when an image's size becomes known or a font is loaded.
  new PerformanceObserver((list) => {
    const shiftedAt = Date.now() - performance.now() + list.getEntries()[0]!.startTime;
    if (shiftedAt < lastSnapshotAt) return;
    onChange();
    firstChangeAt = Math.min(firstChangeAt!, shiftedAt - frameMs);
  }).observe({ type: "layout-shift" });

  return {
    takeSnapshot,
    /** Returns the last snapshot if nothing has changed since, as measuring takes time. */
    getCurrentSnapshot(): LayoutSnapshot {
      const last = snapshots.at(-1);
      return last && firstChangeAt === undefined && !isAnimating() ? last : takeSnapshot();
    },
    /** Returns the layouts that the page surely had at some moment of this time. */
    getSureSnapshots({ from, to }: TimeSpan): LayoutSnapshot[] {
      return snapshots.filter(({ latestPossibleStartAt }, i) => {
        const earliestReplacementAt = snapshots[i + 1]?.earliestPossibleStartAt ?? Number.POSITIVE_INFINITY;
        return Math.max(latestPossibleStartAt, from) <= Math.min(earliestReplacementAt, to);
      });
    },
    /** Returns all layouts that the page may have had in this time, the oldest first. */
    getPossibleSnapshots({ from, to }: TimeSpan): LayoutSnapshot[] {
      const matchingSnapshots = snapshots.filter(({ earliestPossibleStartAt }, i) => {
        const latestReplacementAt = snapshots[i + 1]?.latestPossibleStartAt ?? Number.POSITIVE_INFINITY;
        return earliestPossibleStartAt <= to && latestReplacementAt >= from;
      });
      return matchingSnapshots.length > 0 ? matchingSnapshots : snapshots.slice(0, 1);
    },
  };
}
