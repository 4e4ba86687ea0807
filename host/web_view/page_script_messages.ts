import type { LiveViewEvent, Rect } from "../../src/platform/live_view_protocol.ts";
import type { HitResult } from "../../src/platform/web_views.ts";
import type { TimeSpan } from "./sent_pictures.ts";

/**
 * Where a document's top left corner lies in the surrounding document, or in the box that shows the page, and how much
 * the document is magnified there.
 */
export interface DocumentPositionAndScale {
  x: number;
  y: number;
  scale: number;
}

/** How far an element has moved since the picture that the user saw, in CSS pixels. */
export interface ElementMovement {
  dx: number;
  dy: number;
  /** Name and kind of the element, to recognise an equal one in the next document. Missing: there is no element. */
  elementDescription?: string;
}

/** How far the user has scrolled a box in the document, in CSS pixels. */
export interface BoxScrollPosition {
  /** CSS selector that finds the box, also after a reload. */
  selector: string;
  x: number;
  y: number;
}

type WithoutViewField<T> = T extends unknown ? Omit<T, "view"> : never;

/** Messages from page scripts that concern the connection which shows the page. */
export type LiveViewScriptMessage =
  | WithoutViewField<
      Extract<
        LiveViewEvent,
        {
          is:
            | "fields"
            | "focus"
            | "list"
            | "picker"
            | "selection"
            | "linkMenu"
            | "copied"
            | "cursor"
            | "tooltip"
            | "missed";
        }
      >
    >
  /** The user has zoomed by pinching. `scale`: the new zoom factor. */
  | { is: "scale"; scale: number }
  /** Full screen that the page or a frame in it has requested has begun or ended. */
  | { is: "fullScreen"; isFullScreen: boolean }
  /** A finger or mouse button was pressed. */
  | { is: "pressed" }
  /**
   * A finger begins to move, and nothing under it can scroll up or follow it. Pulling down may then refresh the page.
   */
  | { is: "pulls" };

/**
 * Positions of a document's editable fields. `frameRects`: positions of the frames in the document, included so that
 * the message is sent again when a frame moves.
 */
export type TextFieldPositionsMessage = Extract<LiveViewScriptMessage, { is: "fields" }> & {
  documentPlacement: DocumentPositionAndScale;
  frameRects: Rect[];
};

/** All messages from our page scripts to the host. Positions in a frame's messages are relative to the frame. */
export type PageScriptMessage =
  | Exclude<LiveViewScriptMessage, { is: "fields" }>
  | TextFieldPositionsMessage
  /** The focus is in a closed shadow root, which scripts can only access after the host has opened it for them. */
  | { is: "closedPart" }
  /** The document was resized while a frame in it had the focus. The focused field may be hidden now. */
  | { is: "resized" }
  | { is: "title"; title: string }
  /** The document has drawn itself for the first time, at this time in epoch milliseconds. */
  | { is: "painted"; at: number }
  /**
   * The page is about to open another address. `isForwarding`: unless the user has caused that, the current address
   * doesn't belong in the history, because the page replaces it or has only just loaded.
   */
  | { is: "leaves"; isForwarding: boolean }
  /** The document or a box in it was scrolled. `x`, `y`: position of the document, in CSS pixels. */
  | { is: "scrolled"; x: number; y: number; boxes: BoxScrollPosition[] }
  /** The page tried to open a URL of another program, and stays where it is. */
  | { is: "outside"; url: string }
  | { is: "fetched" }
  /** The server has responded to a request that the page has sent because of a click. */
  | { is: "clickAnswered" };

/** Functions that the host calls in a document. All positions are relative to the box that shows the document. */
export interface PageFunctionsCalledByHost {
  /** Reports fields, focus and selection again, even if they haven't changed. */
  reportFieldsAndSelection(): void;
  /**
   * Finds the element that lay at this point in the pictures to which the user may be reacting. `timeSpans`: when the
   * page looked like each of them. Returns how far the element has moved since. "missed": it is gone, covered or
   * replaced. "scrolls": the page is still scrolling it.
   */
  findPressedElementMovement(x: number, y: number, timeSpans: TimeSpan[]): ElementMovement | "scrolls" | "missed";
  /**
   * Accepts presses that the host can't check because the page is navigating. Called once the user sees the document, so
   * that they can be meant for it.
   */
  acceptUncheckedPresses(): void;
  /**
   * Accepts the next press at this point, even in a document that the user hasn't seen yet, if an element with this
   * description lies there.
   */
  acceptPressOnEqualElement(x: number, y: number, elementDescription: string): ElementMovement | "missed";
  /**
   * Takes the focus from the field used before, as the dropped press itself would have done. That field would otherwise
   * get the text that the user types next.
   */
  leaveFieldAfterDroppedPress(): void;
  /**
   * Handles a long press. Selects the word under the finger, unless that is a link or an image. `editable`: whether the
   * finger is on a text field. `isHandledByApp`: a menu opens or text was selected, so the web page gets no more
   * events of this finger.
   */
  selectWordOrDescribeLink(x: number, y: number): { hit: HitResult; editable: boolean; isHandledByApp: boolean };
  moveSelectionEdge(edge: "start" | "end", x: number, y: number): void;
  selectAll(): void;
  clearSelection(): void;
  /**
   * Hides the selection handles when the user continues in another document. The text stays selected, as buttons of an
   * editor there may apply to it.
   */
  hideSelectionHandles(): void;
  /** Scrolls the focused field into view. */
  scrollToFocusedField(): void;
  /** Moves the two ends of the selection in the focused field by so many characters. */
  moveFieldSelection(startDelta: number, endDelta: number): void;
  blurFocusedElement(): void;
  /** Copies or cuts the selection. Returns false where only the engine's own command can do that. */
  tryCopyOrCut(cut: boolean): boolean;
  /**
   * Pastes into the focused field. Returns "done" if the web page handled it, "text" if the host has to insert the
   * text, and "whole" if the host has to run the engine's paste command. `html`: formatted content for the engine's
   * clipboard; "": the clipboard has it already; null: only plain text.
   */
  pasteOrReturnHostStep(text: string, html: string | null): "done" | "text" | "whole";
  chooseOptions(listNumber: number, optionIndexes: number[]): void;
  setPickerValue(pickerNumber: number, value: string): void;
  setTextZoom(percent: number): void;
  /**
   * Lets the web page's scripts handle the wheel while Ctrl is down, e.g. to zoom a map. Returns whether one of them has.
   */
  dispatchCtrlWheel(x: number, y: number, deltaX: number, deltaY: number): boolean;
  /**
   * Scrolls the document and boxes in it to these positions as soon as they are tall enough, unless the web page scrolls
   * them itself first. Gives up some seconds after the document has loaded.
   */
  restoreScroll(x: number, y: number, boxes: BoxScrollPosition[]): void;
  stopRestoringScroll(): void;
  /** Whether a search for this text could find anything. */
  containsText(text: string): boolean;
}
