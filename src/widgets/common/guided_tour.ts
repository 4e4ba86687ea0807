import type { DriveStep } from "driver.js";
import { when } from "mobx";
import { find, the } from "../../config/registry.ts";
import { findTopDialogOrMenu } from "../../utils/back_gesture.ts";
import { importAppFile } from "../../utils/load_app_files.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { rememberFocus } from "./use_restore_focus.ts";

export interface TourStep {
  /** Stored when the step was shown, so that the user sees it only once. Several steps may share an id. */
  idStoredWhenSeen: string;
  /** CSS selector of the element that the step explains. */
  targetSelector: string;
  title: string;
  text: string;
}

/**
 * Taps outside end the tour only when its first step has been visible for this time. Earlier taps were meant for what
 * the tour has just covered.
 */
const ignoreOutsideTapsAtStartMs = 500;

/** Returns whether the element exists and isn't hidden. It may be outside the scrolled area. */
const isElementRendered = (target: string | Element) =>
  ((typeof target === "string" ? document.querySelector(target) : target)?.getClientRects().length ?? 0) > 0;

/**
 * Starts a guided tour of the steps that the user hasn't seen yet. Steps whose target is hidden are shown another time.
 * Does nothing while a dialog or menu is open.
 */
export function showUnseenTourSteps(tourSteps: readonly TourStep[]) {
  const settings = the("SettingsProvider");
  const navigation = the("Navigation");
  const getUnseenSteps = () => {
    if (navigation.dialogs.length > 0 || findTopDialogOrMenu()) return [];
    return tourSteps.filter(
      ({ idStoredWhenSeen, targetSelector }) =>
        !settings.showCases.includes(idStoredWhenSeen) && isElementRendered(targetSelector),
    );
  };
  if (getUnseenSteps().length === 0) return;
  unawaited(async () => {
    // Waits while the user's cloud account is being restored, because the recovery screen covers the tour's targets.
    await when(() => !find("AuthRecovery")?.recoveryScreen);
    const [{ driver }] = await importAppFile(() => Promise.all([import("driver.js"), import("./guided_tour.css")]));
    const unseenSteps = getUnseenSteps();
    if (unseenSteps.length === 0) return;
    for (const { idStoredWhenSeen } of unseenSteps) settings.addShowCase(idStoredWhenSeen);
    const steps: DriveStep[] = unseenSteps.map(({ targetSelector, title, text }) => ({
      element: targetSelector,
      popover: { title, description: convertTextToHtml(text) },
    }));
    const tourOptions = {
      animate: !window.matchMedia("(prefers-reduced-motion: reduce)").matches,
      showProgress: false,
      overlayOpacity: 1 / 3,
      stagePadding: 4,
      nextBtnText: "Next",
      doneBtnText: "Done",
      popoverClass: "k-tour",
    };
    // Moves the tour to the new element or ends the tour after the phone was turned, which may render the page again or
    // hide the target.
    const targetObserver = new ResizeObserver(([resizeEntry]) => {
      const stepIndex = tour.getActiveIndex() ?? 0;
      if (isElementRendered(resizeEntry!.target)) return;
      if (isElementRendered(unseenSteps[stepIndex]!.targetSelector)) tour.moveTo(stepIndex);
      else endTour();
    });
    let acceptTapsAfter = Number.POSITIVE_INFINITY;
    /**
     * Timer that updates the highlight, because a notice that appears or disappears can move the page under the tour.
     */
    let refreshTimer: ReturnType<typeof setInterval> | undefined;
    const tour = driver({
      ...tourOptions,
      steps,
      showButtons: ["next", "close"],
      overlayClickBehavior: () => {
        // Uses the time of the tap itself, since busy phones call this handler late.
        const tappedAt = window.event?.timeStamp ?? performance.now();
        if (tappedAt > acceptTapsAfter) endTour();
      },
      onHighlightStarted: (target) => {
        clearInterval(refreshTimer);
        targetObserver.disconnect();
        if (target) targetObserver.observe(target);
      },
      // Starts the time for ignored taps when the first step is visible, which takes a while on slow phones.
      onHighlighted: () => {
        acceptTapsAfter = Math.min(acceptTapsAfter, performance.now() + ignoreOutsideTapsAtStartMs);
        refreshTimer = setInterval(tour.refresh, 200);
      },
      // Called when the user ends the tour. Unlike `onDestroyed`, also before the first step is completely visible.
      onDestroyStarted: () => endTour(),
    });
    const restoreFocus = rememberFocus();
    const endTour = () => {
      clearInterval(refreshTimer);
      targetObserver.disconnect();
      stopWatchingDialogs();
      // Restores the focus first, because the tour itself would do so with a focus ring.
      restoreFocus();
      tour.destroy();
    };
    tour.drive();
    // Ends the tour when a dialog opens, because dialogs such as a ringing alarm need an answer at once.
    const stopWatchingDialogs = when(
      () => navigation.dialogs.length > 0,
      () => {
        // Marks the remaining steps as not shown, so that the user sees them another time.
        for (const { idStoredWhenSeen } of unseenSteps.slice(tour.getActiveIndex()))
          settings.markGuidedTourStepUnseen(idStoredWhenSeen);
        endTour();
      },
    );
  }, "tour");
}

/** Converts plain text to HTML for the tour's popover. Line breaks become `<br>`. */
const convertTextToHtml = (text: string) =>
  text.trim().replace(/&/g, "&amp;").replace(/</g, "&lt;").replaceAll("\n", "<br>");
