import type { TapTarget, tapTargets } from "./tap_targets.ts";
import type { PageTools } from "./tools.ts";

/** What lay where in the page for a while. */
export interface Snapshot {
  /** The layout came about between these two times, in epoch milliseconds. */
  changedAfter: number;
  changedBefore: number;
  /** The part of the page that was zoomed in on. */
  view: { x: number; y: number; scale: number };
  targets: TapTarget[];
}

/** Remembers for some seconds what lay where: players act on pictures that are a little old. */
export function layoutHistory(
  { listen, onDocumentReady, unclobber }: PageTools,
  { findTargets, forgetTexts }: ReturnType<typeof tapTargets>,
) {
  const keptMs = 5000;
  /** Snapshots take at most one part in so many of the page's time. */
  const maxShare = 30;
  const maxRestMs = 400;
  /** Time between two snapshots while nothing but endless animations runs, such as a spinner. */
  const spinnerMs = 100;

  let snapshots: Snapshot[] = [];
  /** When the page first changed after the last snapshot, and when it last did. */
  let firstChange: number | undefined;
  let lastChange = 0;
  let lookedAt = Date.now();
  let tookMs = 0;

  /** Returns the time until the next snapshot if something moves without a change in the document, else null. */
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
    one.row === other.row &&
    one.price === other.price &&
    one.isCovered === other.isCovered;
  const isSameLayout = (one: Snapshot, other: Snapshot) =>
    one.view.x === other.view.x &&
    one.view.y === other.view.y &&
    one.view.scale === other.view.scale &&
    one.targets.length === other.targets.length &&
    one.targets.every((target, i) => isSameTarget(target, other.targets[i]));

  /** Returns the present layout. */
  const look = (): Snapshot => {
    const startedAt = performance.now();
    const { offsetLeft: x, offsetTop: y, scale } = window.visualViewport!;
    const now = Date.now();
    const isKnown = firstChange !== undefined && !isAnimating();
    const [changedAfter, changedBefore] = isKnown ? [firstChange!, lastChange] : [lookedAt, now];
    const snapshot = { changedAfter, changedBefore, view: { x, y, scale }, targets: findTargets() };
    lookedAt = now;
    firstChange = undefined;
    tookMs = performance.now() - startedAt;
    const last = snapshots.at(-1);
    if (last && isSameLayout(last, snapshot)) return last;
    // The newest of the old snapshots still shows the layout at the beginning of the kept time.
    const oldest = snapshots.findLastIndex(({ changedBefore }) => changedBefore < now - keptMs);
    snapshots = [...snapshots.slice(Math.max(oldest, 0)), snapshot];
    return snapshot;
  };

  let isPlanned = false;
  const plan = () => {
    if (isPlanned) return;
    isPlanned = true;
    // Right after the page has drawn itself nothing needs to be measured anew.
    requestAnimationFrame(() =>
      setTimeout(() => {
        look();
        const restMs = Math.min(tookMs * maxShare, maxRestMs);
        setTimeout(
          () => {
            isPlanned = false;
            if (firstChange !== undefined || isAnimating()) plan();
          },
          Math.max(restMs, animationPause() ?? 0),
        );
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
    look,
    /** Returns the last layout if nothing has changed since, which costs less. */
    lookIfChanged(): Snapshot {
      const last = snapshots.at(-1);
      return last && firstChange === undefined && !isAnimating() ? last : look();
    },
    /** Returns all layouts that the page may have had in this time, the oldest first. */
    between(from: number, to: number): Snapshot[] {
      const found = snapshots.filter(({ changedAfter }, i) => {
        const replacedBefore = snapshots[i + 1]?.changedBefore ?? Number.POSITIVE_INFINITY;
        return changedAfter <= to && replacedBefore >= from;
      });
      return found.length > 0 ? found : snapshots.slice(0, 1);
    },
  };
}
