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
  /** Limits what the host has to keep for a hostile page. */
  const maxSelectorLength = 1000;
  const page = unclobber(document);

  /** Selectors of the boxes that the user has scrolled, the latest last. */
  const selectorsByBox = new Map<Element, string>();
  /** The element where the user last pressed or turned the wheel. */
  let lastUsedNode: Node | null = null;
  let isReportPlanned = false;
  /** Undefined: the host hasn't asked to restore anything in this document. */
  let isRestoring: boolean | undefined;

  /** Returns a selector of the box's id or classes. Empty if it would find another element. */
  const getSelector = (box: Element) => {
    const { id, classList } = unclobber(box);
    const selector = id ? `#${CSS.escape(id)}` : [...classList].map((name) => `.${CSS.escape(name)}`).join("");
    return selector && selector.length <= maxSelectorLength && page.querySelector(selector) === box ? selector : "";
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
      if (selector) selectorsByBox.set(target, selector);
    }
    // Sends at most one message per frame, however much the web page scrolls.
    if (!isReportPlanned) requestAnimationFrame(reportPositions);
    isReportPlanned = true;
  });

  /**
   * Returns a function that scrolls a box as far as its content allows. It returns true once the box is where the user
   * left it, or if the web page has scrolled it.
   */
  const createBoxScroller = ({ selector, x, y }: BoxScrollPosition) => {
    let lastOffsets = "0 0";
    return () => {
      const element = page.querySelector(selector);
      if (!element) return false;
      const box = unclobber(element);
      const getOffsets = () => `${box.scrollLeft} ${box.scrollTop}`;
      if (!["0 0", lastOffsets].includes(getOffsets())) return true;
      selectorsByBox.set(element, selector);
      box.scrollTo({ left: x, top: y, behavior: "instant" });
      lastOffsets = getOffsets();
      return Math.abs(box.scrollLeft - x) < 1 && Math.abs(box.scrollTop - y) < 1;
    };
  };

  /** Like `createBoxScroller`, for the document. */
  const createDocumentScroller = (x: number, y: number) => {
    const root = page.scrollingElement ?? page.documentElement;
    const getMaxScrollY = () => root.scrollHeight - root.clientHeight;
    // Leaves the page where it has scrolled itself to something. The engine has scrolled a page that is too short to
    // its end.
    const isAtEndOfShortPage = getMaxScrollY() < y && scrollY > getMaxScrollY() - 1;
    let hasPageScrolled = scrollY >= 1 && !isAtEndOfShortPage;
    let [lastHeight, lastScrollY] = [root.scrollHeight, scrollY];
    return () => {
      const [growth, scrolledBy] = [root.scrollHeight - lastHeight, scrollY - lastScrollY];
      // Except at the top, the engine scrolls along when something is inserted above the visible part of the page.
      const isMovedByInsertion = lastScrollY >= 1 && Math.abs(scrolledBy - growth) < 1;
      hasPageScrolled ||= Math.abs(scrolledBy) >= 1 && !isMovedByInsertion;
      if (!hasPageScrolled) scrollTo({ left: x, top: y, behavior: "instant" });
      [lastHeight, lastScrollY] = [root.scrollHeight, scrollY];
      return hasPageScrolled || getMaxScrollY() > y - 1;
    };
  };

  return {
    restoreScroll(x, y, boxes) {
      if (isRestoring !== undefined) return;
      isRestoring = true;
      const deadline = performance.now() + maxGrowthMs;
      let scrollers = [createDocumentScroller(x, y), ...boxes.map(createBoxScroller)];
      // Runs before each frame is drawn, so that a new list appears at the right place at once.
      const scrollIfPossible = () => {
        if (!isRestoring) return;
        scrollers = scrollers.filter((scroll) => !scroll());
        if (scrollers.length > 0 && performance.now() < deadline) requestAnimationFrame(scrollIfPossible);
      };
      requestAnimationFrame(scrollIfPossible);
    },
    stopRestoringScroll() {
      isRestoring = false;
    },
  };
}
