import type { DriveStep } from "driver.js";
import { when } from "mobx";
import { find, the } from "../../config/registry.ts";
import { topLayer } from "../../utils/back_gesture.ts";
import { loadFile } from "../../utils/load_file.ts";
import { unawaited } from "../../utils/unawaited.ts";

export interface ShowCase {
  /** Stored once it was shown: a tour comes only once. Steps may share one. */
  id: string;
  /** A CSS selector. */
  target: string;
  title: string;
  text: string;
}

/** A tap that comes sooner after the tour is there was meant for what it covers. */
const noticedMs = 500;

const isShown = (target: string | Element) =>
  ((typeof target === "string" ? document.querySelector(target) : target)?.getClientRects().length ?? 0) > 0;

/** Shows the player around what is new to them. Steps whose target isn't on screen wait for another time. */
export function startShowCases(cases: readonly ShowCase[]) {
  const settings = the("SettingsProvider");
  const navigation = the("Navigation");
  const due = () => {
    if (navigation.dialogs.length > 0 || topLayer()) return [];
    return cases.filter(({ id, target }) => !settings.showCases.includes(id) && isShown(target));
  };
  if (due().length === 0) return;
  unawaited(async () => {
    // Until then the player's session lies over what the tour points at.
    await when(() => !find("AuthRecovery")?.view);
    const [{ driver }] = await loadFile(() => Promise.all([import("driver.js"), import("./show_cases.css")]));
    const fresh = due();
    if (fresh.length === 0) return;
    for (const { id } of fresh) settings.addShowCase(id);
    const steps: DriveStep[] = fresh.map(({ target, title, text }) => ({
      element: target,
      popover: { title, description: plainText(text) },
    }));
    const look = {
      animate: !window.matchMedia("(prefers-reduced-motion: reduce)").matches,
      showProgress: false,
      overlayOpacity: 1 / 3,
      stagePadding: 4,
      nextBtnText: "Next",
      doneBtnText: "Done",
      popoverClass: "k-tour",
    };
    // A phone that is turned may get its page drawn anew, or lose the browser that the tour tells of.
    const sight = new ResizeObserver(([change]) => {
      const at = tour.getActiveIndex() ?? 0;
      if (isShown(change!.target)) return;
      if (isShown(fresh[at]!.target)) tour.moveTo(at);
      else tour.destroy();
    });
    let noticedAt = Number.POSITIVE_INFINITY;
    /** A line that comes or goes moves the page under the tour. */
    let follows: ReturnType<typeof setInterval> | undefined;
    const tour = driver({
      ...look,
      steps,
      showButtons: ["next", "close"],
      overlayClickBehavior: () => {
        // A busy phone hears of it late.
        const tappedAt = window.event?.timeStamp ?? performance.now();
        if (tappedAt > noticedAt) tour.destroy();
      },
      onHighlightStarted: (target) => {
        clearInterval(follows);
        sight.disconnect();
        if (target) sight.observe(target);
      },
      // A slow phone takes its time to draw it.
      onHighlighted: () => {
        noticedAt = Math.min(noticedAt, performance.now() + noticedMs);
        follows = setInterval(tour.refresh, 200);
      },
      onDestroyed: () => {
        clearInterval(follows);
        sight.disconnect();
        stop();
      },
    });
    tour.drive();
    // The tour lies over everything, and a dialog such as a ringing alarm must be answered at once.
    const stop = when(
      () => navigation.dialogs.length > 0,
      () => {
        // What the player hasn't read yet comes another time.
        for (const { id } of fresh.slice(tour.getActiveIndex())) settings.removeShowCase(id);
        tour.destroy();
      },
    );
  }, "tour");
}

/** The tour's box takes HTML. */
const plainText = (text: string) => text.trim().replace(/&/g, "&amp;").replace(/</g, "&lt;").replaceAll("\n", "<br>");
