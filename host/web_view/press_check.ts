import type { SeenPictureAndDocumentNumbers } from "../../src/platform/live_view_protocol.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import type { Page } from "./page.ts";
import { noElementMovement, type PressCheckResult } from "./press_queue.ts";
import type { SentPictureHistory, TimeSpan } from "./sent_pictures.ts";

/**
 * Maximum distance in pixels between two presses at the same place. The second one may be meant for a document that the
 * user hasn't seen yet.
 */
const maxRepeatedPressDistance = 10;
/** Maximum time to wait until a reloaded page has drawn itself, and time between two checks. */
const reloadedPagePaintTimeoutMs = 500;
const reloadedPageCheckIntervalMs = 30;
/** Time to wait for the page script that checks a press. After that, the host checks whether the page is navigating. */
const pressCheckTimeoutMs = 500;
/** Further time to wait for the page script that checks a press, if the page is busy but not navigating. */
const busyPagePressCheckTimeoutMs = 5000;

/** Finds out for each press whether the page still shows what the user saw there, and where. */
export class PressCheck {
  private readonly _history: SentPictureHistory;
  /** The last press on an element of the web page. */
  private _lastPress: { page: Page; url: string; x: number; y: number; elementDescription: string } | undefined;

  constructor(history: SentPictureHistory) {
    this._history = history;
  }

  /** Returns how far the element that the user saw at this point has moved since, or why the press doesn't count. */
  async findPressedElementMovement(
    page: Page,
    x: number,
    y: number,
    seen: SeenPictureAndDocumentNumbers | undefined,
    pressSentAt: number | undefined,
  ): Promise<PressCheckResult> {
    if (!seen?.picture || page.navigation.isAppOpeningOtherAddress) return "missed";
    const timeSpans = this._history.getTimeSpansOfSeenPictures(seen.picture, pressSentAt);
    const isSeenDocument = () => seen.document === page.navigation.documentNumber;
    let checkResult: PressCheckResult | undefined;
    if (timeSpans.length > 0 && isSeenDocument())
      checkResult = await this._findMovementInSeenDocument(page, x, y, timeSpans).catch(() => undefined);
    if (!checkResult || !isSeenDocument()) checkResult = await this._findMovementOfRepeatedPress(page, x, y);
    if (page.navigation.isAppOpeningOtherAddress) return "missed";
    if (typeof checkResult === "object" && checkResult.elementDescription) {
      const { elementDescription } = checkResult;
      this._lastPress = { page, url: page.navigation.url, x, y, elementDescription };
    }
    return checkResult;
  }

  private async _findMovementInSeenDocument(
    page: Page,
    x: number,
    y: number,
    timeSpans: TimeSpan[],
  ): Promise<PressCheckResult | undefined> {
    // A navigating page answers only from its next document, which itself refuses presses meant for the old one.
    if (page.navigation.state === "waiting" || !page.hasPageScripts) return noElementMovement;
    const checkResultPromise = page.callPageScript("findPressedElementMovement", [x, y, timeSpans]);
    const timeoutError = new Error("The page is busy");
    return withTimeout(checkResultPromise, pressCheckTimeoutMs, timeoutError).catch((error) => {
      if (error !== timeoutError) throw error;
      // A page that has begun to navigate answers only from the next document. Any other page is busy, and gets more
      // time.
      if (page.navigation.state === "waiting") return noElementMovement;
      return withTimeout(checkResultPromise, busyPagePressCheckTimeoutMs, timeoutError).catch((laterError) => {
        if (laterError !== timeoutError) throw laterError;
        return "busy";
      });
    });
  }

  /**
   * Accepts a press on a document that the user hasn't seen yet if it repeats their last press: the same page has
   * reloaded, and an equal element lies at the same place. Players click many times in a row on buttons that reload the
   * page.
   */
  private async _findMovementOfRepeatedPress(page: Page, x: number, y: number): Promise<PressCheckResult> {
    const lastPress = this._lastPress;
    if (lastPress?.page !== page || Math.hypot(x - lastPress.x, y - lastPress.y) > maxRepeatedPressDistance)
      return "missed";
    const deadline = performance.now() + reloadedPagePaintTimeoutMs;
    while (page.navigation.url === lastPress.url && performance.now() < deadline) {
      const isPainted = page.navigation.documentFirstPaintedAt !== undefined;
      // A navigating page answers only from its next document.
      if (page.navigation.state !== "waiting") {
        const checkResult = await withTimeout(
          page.callPageScript("acceptPressOnEqualElement", [x, y, lastPress.elementDescription]),
          pressCheckTimeoutMs,
          new Error("The page is busy"),
        ).catch(() => undefined);
        if (typeof checkResult === "object") return checkResult;
        if (isPainted && checkResult === "missed") break;
      }
      await new Promise((done) => setTimeout(done, reloadedPageCheckIntervalMs));
    }
    return "missed";
  }
}
