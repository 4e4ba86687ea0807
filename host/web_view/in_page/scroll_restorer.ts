import type { BoxScrollPosition, PageFunctionsCalledByHost } from "../page_script_messages.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/**
 * Reports how far the user has scrolled the document and the boxes in it, and scrolls there again after a reload or a
 * step through the history. The engine does that only for the document, and only once, when the page has loaded, but
 * many pages draw their lists later.
 */
export function createScrollRestorer({
  createReporter,
  listen,
  unclobber,
}: HostPageScriptHelpers): Pick<PageFunctionsCalledByHost, "restoreScroll" | "stopRestoringScroll"> {
  /** Maximum time that a loaded page may take to become tall enough. */
  const maxGrowthMs = 5000;
  const maxBoxes = 10;
  const maxSelectorLength = 1000;
  const page = unclobber(document);
  let restoredPosition: { x: number; y: number } | undefined;

  /** Selectors of the boxes that the user has scrolled, the latest last. */
  const selectorsByBox = new Map<Element, string>();
  /** The element where the user last pressed or turned the wheel. */
  let lastUsedNode: Node | null = null;
  let isReportPlanned = false;
  /** Boxes that aren't yet where the user left them. Undefined: the host hasn't asked to restore any. */
  let boxesToRestore: (BoxScrollPosition & { lastOffsets?: string })[] | undefined;
  let boxRestoringDeadline = 0;
  let boxRestoringFrame = 0;

  /** Returns a selector that describes the path to the box from the nearest element with an id. */
  const getSelector = (box: Element) => {
    let path = "";
    for (let element: Element | null = box; element; element = unclobber(element).parentElement) {
      const { id, localName } = unclobber(element);
      if (id && page.getElementById(id) === element) return `#${CSS.escape(id)}${path}`;
      let position = 0;
      for (let sibling: Element | null = element; sibling; sibling = unclobber(sibling).previousElementSibling)
        if (unclobber(sibling).localName === localName) position++;
      path = `>${CSS.escape(localName)}:nth-of-type(${position})${path}`;
    }
    return path.slice(1);
  };

  const { sendIfChanged } = createReporter();
  const reportPositions = () => {
    isReportPlanned = false;
    for (const box of selectorsByBox.keys())
      if (!unclobber(box).isConnected || selectorsByBox.size > maxBoxes) selectorsByBox.delete(box);
    const boxes = [...selectorsByBox].map(([box, selector]) => {
      const { scrollLeft, scrollTop } = unclobber(box);
      return { selector, x: scrollLeft, y: scrollTop };
    });
    sendIfChanged({ is: "scrolled", x: scrollX, y: scrollY, boxes });
  };
  for (const type of ["pointerdown", "wheel"] as const)
    listen(type, ({ target }) => {
      lastUsedNode = target instanceof Node ? target : null;
    });
  listen("scroll", ({ target }) => {
    if (target instanceof Element && !selectorsByBox.has(target) && unclobber(target).contains(lastUsedNode)) {
      const selector = getSelector(target);
      if (selector.length <= maxSelectorLength) selectorsByBox.set(target, selector);
    }
    // Sends at most one message per frame, however much the web page scrolls.
    if (!isReportPlanned) requestAnimationFrame(reportPositions);
    isReportPlanned = true;
  });

  /** Scrolls each box as far as its content allows, until it is where the user left it or the web page scrolls it. */
  const restoreBoxes = () => {
    boxesToRestore = boxesToRestore?.filter((position) => {
      const element = page.querySelector(position.selector);
      if (!element) return true;
      const box = unclobber(element);
      const getOffsets = () => `${box.scrollLeft} ${box.scrollTop}`;
      if (!["0 0", position.lastOffsets].includes(getOffsets())) return false;
      selectorsByBox.set(element, position.selector);
      box.scrollTo({ left: position.x, top: position.y, behavior: "instant" });
      position.lastOffsets = getOffsets();
      return Math.abs(box.scrollLeft - position.x) >= 1 || Math.abs(box.scrollTop - position.y) >= 1;
    });
    if (boxesToRestore?.length && performance.now() < boxRestoringDeadline)
      boxRestoringFrame = requestAnimationFrame(restoreBoxes);
  };

  return {
    restoreScroll(x, y, boxes) {
      boxesToRestore ??= boxes;
      boxRestoringDeadline = performance.now() + maxGrowthMs;
      cancelAnimationFrame(boxRestoringFrame);
      boxRestoringFrame = requestAnimationFrame(restoreBoxes);

      const position = { x, y };
      restoredPosition = position;
      const root = page.scrollingElement ?? page.documentElement;
      const getMaxScrollY = () => root.scrollHeight - root.clientHeight;
      const deadline = performance.now() + maxGrowthMs;
      // Leaves the page where it has scrolled itself to something. The engine has scrolled a page that is too short to
      // its end.
      const isAtEndOfShortPage = getMaxScrollY() < y && scrollY > getMaxScrollY() - 1;
      let hasPageScrolled = scrollY >= 1 && !isAtEndOfShortPage;
      let [lastHeight, lastScrollY] = [root.scrollHeight, scrollY];
      // Runs before each frame is drawn, so that a new list appears at the right place at once.
      const scrollIfPossible = () => {
        if (restoredPosition !== position) return;
        const [growth, scrolledBy] = [root.scrollHeight - lastHeight, scrollY - lastScrollY];
        // Except at the top, the engine scrolls along when something is inserted above the visible part of the page.
        const isMovedByInsertion = lastScrollY >= 1 && Math.abs(scrolledBy - growth) < 1;
        hasPageScrolled ||= Math.abs(scrolledBy) >= 1 && !isMovedByInsertion;
        if (!hasPageScrolled) scrollTo({ left: x, top: y, behavior: "instant" });
        if (hasPageScrolled || getMaxScrollY() > y - 1 || performance.now() > deadline) {
          restoredPosition = undefined;
          return;
        }
        [lastHeight, lastScrollY] = [root.scrollHeight, scrollY];
        requestAnimationFrame(scrollIfPossible);
      };
      requestAnimationFrame(scrollIfPossible);
    },
    stopRestoringScroll() {
      cancelAnimationFrame(boxRestoringFrame);
      restoredPosition = undefined;
    },
  };
}
