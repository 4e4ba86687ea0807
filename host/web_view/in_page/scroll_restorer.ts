import type { PageFunctionsCalledByHost } from "../page_script_messages.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/**
 * Reports how far the user has scrolled, and scrolls there again after a reload or a step through the history. The
 * engine does that only once, when the page has loaded, but many pages draw their lists later.
 */
export function createScrollRestorer({
  createReporter,
  listen,
  unclobber,
}: HostPageScriptHelpers): Pick<PageFunctionsCalledByHost, "restoreScroll" | "stopRestoringScroll"> {
  /** Maximum time that a loaded page may take to become tall enough. */
  const maxGrowthMs = 5000;
  const page = unclobber(document);
  let restoredPosition: { x: number; y: number } | undefined;

  const { sendIfChanged } = createReporter();
  listen("scroll", () => sendIfChanged({ is: "scrolled", x: scrollX, y: scrollY }));

  return {
    restoreScroll(x, y) {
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
      restoredPosition = undefined;
    },
  };
}
