import type { LiveViewRequest, SeenPictureAndDocumentNumbers } from "../../src/platform/live_view_protocol.ts";
import type { ElementMovement } from "./page_script_messages.ts";

type TouchOrMouseRequest = Extract<LiveViewRequest, { is: "touch" | "mouse" }>;
/**
 * How far the pressed element has moved since the picture that the user saw, or why the press taps nothing. "scrolls":
 * it only stops a scrolling page. "missed": the element that the user saw is gone. "busy": the page didn't respond.
 */
export type PressCheckResult = ElementMovement | PressWithoutEffect;
export type PressWithoutEffect = "scrolls" | "missed" | "busy";

interface QueuedPress {
  /** User input since the press began, including later typed input, which must not reach the page before the press. */
  delayedInput: (TouchOrMouseRequest | (() => void))[];
  /** Undefined while the press is being checked. */
  checkResult: PressCheckResult | undefined;
  startPoint: { x: number; y: number };
  /** Maximum distance of the finger from its start point so far, in pixels. */
  maxFingerDistanceSoFar: number;
  hasEnded: boolean;
}

/** Maximum movement of a tap in pixels. A finger that moves further scrolls. */
const maxTapDistance = 10;
/**
 * Maximum movement in pixels that the engine may treat as a tap. A touch that mustn't tap is cancelled instead of ended
 * if it moved less.
 */
const maxFingerMoveOfEngineTap = 25;
export const noElementMovement: ElementMovement = { dx: 0, dy: 0 };

const isSingleButton = (buttons: number) => (buttons & (buttons - 1)) === 0;
const isFirstTouchStart = ({ type, points }: Extract<TouchOrMouseRequest, { is: "touch" }>) =>
  type === "start" && points.length === 1;

function moveRequestPoints(request: TouchOrMouseRequest, { dx, dy }: ElementMovement): TouchOrMouseRequest {
  if (request.is === "mouse") return { ...request, x: request.x + dx, y: request.y + dy };
  return { ...request, points: request.points.map((point) => ({ ...point, x: point.x + dx, y: point.y + dy })) };
}

/**
 * Sends touches and mouse input to the web page. Each press waits until the host has found the element that the user
 * saw. The press then follows that element if it has moved, or is dropped if it is gone. Scrolling fingers don't wait.
 */
export class PressQueue {
  private readonly _sendToPage: (request: TouchOrMouseRequest) => void;
  private readonly _findPressedElementMovement: (
    x: number,
    y: number,
    seen: SeenPictureAndDocumentNumbers | undefined,
    sentAt: number | undefined,
  ) => Promise<PressCheckResult>;
  /** Called for each press that tapped nothing, before the text that was typed after the press is sent. */
  private readonly _onPressWithoutEffect: (reason: PressWithoutEffect) => void;
  /** Presses in the order of their start. All but the last have ended. */
  private _presses: QueuedPress[] = [];
  /** The result of the check for the newest press. */
  lastCheckResultPromise: Promise<PressCheckResult> = Promise.resolve(noElementMovement);

  constructor(
    sendToPage: PressQueue["_sendToPage"],
    findPressedElementMovement: PressQueue["_findPressedElementMovement"],
    onPressWithoutEffect: PressQueue["_onPressWithoutEffect"],
  ) {
    this._sendToPage = sendToPage;
    this._findPressedElementMovement = findPressedElementMovement;
    this._onPressWithoutEffect = onPressWithoutEffect;
  }

  /** Sends a request to the page, or queues it behind a press that is still being checked. */
  sendOrQueueRequest(request: TouchOrMouseRequest) {
    const isMouse = request.is === "mouse";
    const lastPress = this._presses.at(-1);
    const point = isMouse ? request : request.points[0];
    const isPressStart = isMouse
      ? request.type === "down" && isSingleButton(request.buttons)
      : isFirstTouchStart(request);
    // Ends the last press, whose end may be missing if the page was hidden under the finger.
    if (isPressStart && lastPress) lastPress.hasEnded = true;
    if (lastPress && !lastPress.hasEnded) {
      lastPress.delayedInput.push(request);
      if (!isMouse && request.points.length > 1) lastPress.maxFingerDistanceSoFar = Number.POSITIVE_INFINITY;
      else if (!isMouse && point)
        lastPress.maxFingerDistanceSoFar = Math.max(
          lastPress.maxFingerDistanceSoFar,
          Math.hypot(point.x - lastPress.startPoint.x, point.y - lastPress.startPoint.y),
        );
      lastPress.hasEnded = isMouse ? request.buttons === 0 : request.points.length === 0;
    } else if (isPressStart && point) {
      const press: QueuedPress = {
        delayedInput: [request],
        checkResult: undefined,
        startPoint: point,
        maxFingerDistanceSoFar: 0,
        hasEnded: false,
      };
      this._presses.push(press);
      this.lastCheckResultPromise = this._findPressedElementMovement(point.x, point.y, request.seen, request.sentAt);
      const onChecked = (checkResult: PressCheckResult) => {
        press.checkResult = checkResult;
        this._processQueue();
      };
      this.lastCheckResultPromise.then(onChecked, () => onChecked("missed"));
    } else if (this._presses.length === 0) this._sendToPage(request);
    this._processQueue();
  }

  /** Runs the function once all earlier presses have been checked, and sent to the page or dropped. */
  runAfterPresses(action: () => void) {
    const lastPress = this._presses.at(-1);
    if (lastPress?.delayedInput.length) lastPress.delayedInput.push(action);
    else action();
    this._processQueue();
  }

  private _processQueue() {
    for (let press = this._presses[0]; press; press = this._presses[0]) {
      const { checkResult, delayedInput, maxFingerDistanceSoFar, hasEnded } = press;
      const isDropped = checkResult === "missed" || checkResult === "busy";
      if (maxFingerDistanceSoFar > maxTapDistance || (checkResult !== undefined && !isDropped)) {
        for (const one of delayedInput.splice(0))
          typeof one === "function" ? one() : this._sendToPage(this._getMovedOrCancelledRequest(one, press));
        if (hasEnded && checkResult === "scrolls" && maxFingerDistanceSoFar < maxFingerMoveOfEngineTap)
          this._onPressWithoutEffect(checkResult);
      } else if (isDropped) {
        if (hasEnded) this._onPressWithoutEffect(checkResult);
        // Keeps the touch events, as the finger may still begin to scroll.
        press.delayedInput = delayedInput.filter((one) => typeof one !== "function");
        for (const one of delayedInput) if (typeof one === "function") one();
      } else return;
      if (!hasEnded) return;
      this._presses.shift();
    }
  }

  /**
   * Moves a request along with the pressed element. A touch that mustn't tap anything is cancelled instead of ended.
   */
  private _getMovedOrCancelledRequest(
    request: TouchOrMouseRequest,
    { checkResult, maxFingerDistanceSoFar }: QueuedPress,
  ): TouchOrMouseRequest {
    if (typeof checkResult === "object") return moveRequestPoints(request, checkResult);
    // Cancels a touch that only stops a scrolling page, so that it doesn't tap anything.
    const isEnd = request.is === "touch" && request.type === "end" && request.points.length === 0;
    return isEnd && maxFingerDistanceSoFar < maxFingerMoveOfEngineTap ? { ...request, type: "cancel" } : request;
  }
}
