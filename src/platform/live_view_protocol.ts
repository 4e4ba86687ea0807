import type { HitResult } from "./web_views.ts";

/**
 * Messages on the socket "/pictures", which shows web views and takes the user's input. Pictures are binary messages
 * (`decodePicture`). All others are JSON: `LiveViewRequest` to the host, `LiveViewEvent` to the client.
 *
 * - `view` is the number that the client has given the view with "show", not the view's id.
 * - Positions and sizes are CSS pixels, measured from the top left corner of the displayed box. The web page's zoom
 * doesn't affect them.
 * - The host keeps no state for a closed socket: after a reconnect, the client sends "show" again and gets all current
 * states.
 * - Typed input carries a `typedInputNumber`, counted from 1. "focus" has that of the last input that the field's value
 * includes. Until that is the newest one, the client's copy of the field is ahead.
 * - User input refers to the picture that was on the screen (`seen`). A press only counts if the same element is
 * still there.
 * - Several views can be shown. Only the last one is live; the others keep their last picture until the views above
 * them are hidden.
 */

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface TouchPoint {
  /** Stays the same while the finger is down. 0 to 4. */
  id: number;
  x: number;
  y: number;
}

/** Numbers of the picture on the user's screen and of the document that it shows. 0: none yet. */
export interface SeenPictureAndDocumentNumbers {
  picture: number;
  document: number;
}

/** Sum of the pressed modifier keys: 1 alt, 2 control, 4 meta, 8 shift. */
export type ModifierKeys = number;

export type LiveViewRequest = LiveViewRequestBody & {
  seen?: SeenPictureAndDocumentNumbers;
  /**
   * When the client sent the request, in milliseconds since any moment. The difference between two such times tells how
   * long the user had seen a picture before a press, even if both requests arrive together.
   */
  sentAt?: number;
  /**
   * Number of a typed or pasted text, counted from 1 for each load of the client. After a reconnect, the client sends
   * its last texts again, and the host ignores those that it has already received.
   */
  textNumber?: number;
  /**
   * Number of a finished press, counted like texts. Each text names the last press before it. If that press was lost,
   * the host ignores the text, as it was meant for another field.
   */
  pressNumber?: number;
};
type LiveViewRequestBody =
  /**
   * Shows the view with this id, which may also be created a little later. Sent again when one of the values changes. A
   * phone's keyboard makes the box smaller; the focused field stays visible.
   */
  | {
      is: "show";
      view: number;
      id: string;
      width: number;
      height: number;
      /** The screen's `devicePixelRatio`. */
      ratio: number;
      /**
       * Whether the device's main pointer is a mouse or trackpad. Web pages then have scroll bars and hover effects, as
       * in a desktop browser.
       */
      hasMouse?: boolean;
    }
  /** The client no longer shows the view. */
  | { is: "hide"; view: number }
  /** Confirms that this picture is on the screen. The host sends new pictures only as fast as they are confirmed. */
  | { is: "drawn"; view: number; picture: number }
  /**
   * `points`: all fingers that are down; for "end" and "cancel" those that remain. `time`: when it happened, in ms of
   * the client's clock. Momentum scrolling depends on it, as a slow connection would distort the speed. `isTap`: whether
   * this ends a tap or a long press. Scrolling and zooming can't move the focus to another field.
   */
  | {
      is: "touch";
      view: number;
      type: "start" | "move" | "end" | "cancel";
      points: TouchPoint[];
      time?: number;
      isTap?: boolean;
    }
  | {
      is: "mouse";
      view: number;
      type: "move" | "down" | "up";
      x: number;
      y: number;
      /** The button that changed. */
      button: "none" | "left" | "middle" | "right";
      /** All pressed buttons, as in a MouseEvent. */
      buttons: number;
      /** 2 for the second press of a double click. */
      clicks: number;
      modifiers: ModifierKeys;
    }
  /** With Ctrl, nothing scrolls, and the host answers with "ctrlWheel". */
  | { is: "wheel"; view: number; x: number; y: number; deltaX: number; deltaY: number; modifiers: ModifierKeys }
  /**
   * A key of a real keyboard, with `key`, `code` and `keyCode` of the KeyboardEvent. Text from an input method is sent
   * as "compose" and "insert" instead.
   */
  | {
      is: "key";
      view: number;
      type: "down" | "up";
      key: string;
      code: string;
      keyCode: number;
      repeat: boolean;
      modifiers: ModifierKeys;
      typedInputNumber?: number;
    }
  /** Text that an input method is still composing, with the caret or selection inside it. */
  | { is: "compose"; view: number; text: string; start: number; end: number; typedInputNumber?: number }
  /** Replaces the selection or the composed text, and ends a composition. An empty text deletes it. */
  | { is: "insert"; view: number; text: string; typedInputNumber?: number }
  /**
   * Moves the two ends of the selection in the focused field by so many characters; the same number moves a caret. The
   * client can't name positions, as the web page may have reformatted the text since, e.g. from "5000" to "5,000".
   */
  | { is: "caret"; view: number; startDelta: number; endDelta: number; typedInputNumber?: number }
  /** Removes the focus from the web page's field, as the user has left the page. The page may already be paused. */
  | { is: "blur"; view: number }
  /**
   * A finger has rested here for 500 ms. The host selects plain text under the finger and answers with "held". If the
   * hold had an effect, the web page gets no more events of this touch. Otherwise the touch continues, but lifting the
   * finger isn't a tap.
   */
  | { is: "hold"; view: number; x: number; y: number }
  /** Moves one end of the selection to this point. */
  | { is: "select"; view: number; edge: "start" | "end"; x: number; y: number }
  /** Selects everything in the focused field or in the web page. */
  | { is: "selectAll"; view: number }
  /** Removes the selection, but not the selected text. */
  | { is: "unselect"; view: number }
  /** Copies the selection. The host answers with "copied", with an empty text if nothing is selected. */
  | { is: "copy"; view: number; cut: boolean }
  /**
   * Pastes a text. `html`: the same text with formatting, for fields that support it. Empty: the user wants plain text.
   */
  | { is: "paste"; view: number; text: string; html?: string }
  /** Answers "list" with the indexes of all selected options. Null: the user closed the list without a choice. */
  | { is: "listDone"; view: number; list: number; chosen: number[] | null }
  /** Answers "picker" with a value in the same format. Empty: clears the field. Null: no change. */
  | { is: "pickerDone"; view: number; picker: number; value: string | null };

/** Keyboard settings of a text field. */
export interface TextFieldKeyboardAttributes {
  /** The input's `type`, "textarea", or "content" for an editable element. */
  type: string;
  /** The field's `inputmode` attribute. Empty: not set. */
  inputMode: string;
  /** The field's `enterkeyhint` attribute. Empty: not set. */
  enterHint: string;
  autocapitalize: string;
  /** Whether the keyboard may correct the text. False e.g. for names and addresses. */
  autocorrects: boolean;
}

export interface VisibleTextField extends TextFieldKeyboardAttributes, Rect {
  /** Whether the field stays in place while the web page scrolls. */
  fixed: boolean;
}

export interface FocusedTextField extends TextFieldKeyboardAttributes, Rect {
  /** Changes each time that a field gets the focus. */
  focus: number;
  /**
   * The field's text; for a password, as many dots as it has characters. For an editable element: the piece of text
   * that contains the caret.
   */
  value: string;
  /** Selected part of `value`. Both numbers are equal if there is only a caret. */
  start: number;
  end: number;
  /** Null: no limit. */
  maxLength: number | null;
  readOnly: boolean;
}

/** An option of a list. Properties are missing where they can be, as a list may have 100,000 options. */
export interface ListOption {
  label: string;
  /** Label of the option's group. */
  group?: string;
  disabled?: boolean;
  selected?: boolean;
}

export type LiveViewEvent =
  /**
   * Positions of the visible text fields, measured at this scroll offset. `getFieldRectAfterScroll` returns their
   * position in a later picture. A phone only opens its keyboard if a field gets the focus during the tap, so the app
   * focuses a hidden field of its own when the user taps one of these.
   */
  | { is: "fields"; view: number; scrollX: number; scrollY: number; fields: VisibleTextField[] }
  /** The focused field, sent when the focus, its value or its selection changes. Null: no field has the focus. */
  | { is: "focus"; view: number; field: FocusedTextField | null; typedInputNumber?: number }
  /**
   * Beginning with picture `from`, the document with this number is shown. `isAppOpeningOtherAddress`: see
   * "appNavigation".
   */
  | { is: "document"; view: number; document: number; from: number; isAppOpeningOtherAddress: boolean }
  /**
   * Whether the app is about to open another address in this view. Until a new document is shown, the web page only
   * accepts scrolling. False: the web page stays.
   */
  | { is: "appNavigation"; view: number; isPending: boolean }
  /**
   * A press had no effect. `reason`: "scrolls" if it only stopped a scrolling page; "busy" if the page didn't respond;
   * "disconnected" if it was lost with a former connection, so that text typed after it is ignored, too. Without a reason,
   * the element that the user saw is gone.
   */
  | { is: "missed"; view: number; reason?: "scrolls" | "busy" | "disconnected" }
  /** The user has opened a select list, or the suggestions of a text field. */
  | { is: "list"; view: number; list: number; several: boolean; options: ListOption[]; rect: Rect }
  /** The user has opened a date, time or colour field. Values have the format of HTML inputs. */
  | {
      is: "picker";
      view: number;
      picker: number;
      type: "date" | "time" | "datetime-local" | "month" | "week" | "color";
      value: string;
      min: string;
      max: string;
      step: string;
      rect: Rect;
    }
  /** The list or picker has to close, because the web page has moved on. */
  | { is: "listGone"; view: number }
  /**
   * Answers "hold". `editable`: the finger is on a text field, so the menu offers "Paste". `takes`: the hold had an
   * effect.
   */
  | { is: "held"; view: number; hit: HitResult; editable: boolean; takes: boolean }
  /**
   * The selection made by touch, with the caret positions of its two ends. Also sent after scrolling. Null: nothing is
   * selected. `isEmpty`: there is no text to copy, but text may be pasted. `isByMouse`: the user has right-clicked a
   * field or selected text, at `start`.
   */
  | {
      is: "selection";
      view: number;
      selection: { start: Rect; end: Rect; editable: boolean; isEmpty?: boolean; isByMouse?: boolean } | null;
    }
  /** The user has right-clicked a link or an image. */
  | { is: "linkMenu"; view: number; hit: HitResult }
  /**
   * A text that the web page or the user has copied, for the device's clipboard. An empty text only confirms "copy".
   * `isFormatted`: the engine keeps the formatted version and uses it when this text is pasted.
   */
  | { is: "copied"; view: number; text: string; isFormatted?: boolean }
  /** Shape of the mouse pointer, as a value of the CSS property `cursor`. */
  | { is: "cursor"; view: number; cursor: string }
  /**
   * Whether a script of the web page has handled the wheel while Ctrl was down, e.g. to zoom a map. Otherwise, the user's
   * browser may zoom the app.
   */
  | { is: "ctrlWheel"; view: number; isHandled: boolean }
  /** Tooltip of the element on which the mouse rests. Empty: the tooltip disappears. */
  | { is: "tooltip"; view: number; text: string }
  /**
   * A single finger starts to move where nothing can scroll up any further, so pulling down may refresh the web page.
   * While the app displays the pull, it sends "cancel" for the touch.
   */
  | { is: "pull"; view: number };

/** One frame of a web page's live view. */
export interface PictureMetadata {
  /** Number that the client has given the view. */
  view: number;
  /** Number of the picture, for "drawn". */
  picture: number;
  /** Size of the displayed box that the picture fills. Shortly after a resize this is still the old size. */
  width: number;
  height: number;
  /** Zoom factor set by pinching. */
  pageScale: number;
  /** The web page's scroll offset in its own pixels. */
  scrollX: number;
  scrollY: number;
}

const pictureHeaderBytes = 28;

/**
 * Encodes a picture, in little-endian order: two uint32 (view, picture), five float32 (width, height, scale, scroll
 * offsets), then the JPEG.
 */
export function encodePicture(picture: PictureMetadata, jpeg: Uint8Array): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(pictureHeaderBytes + jpeg.length);
  const headerView = new DataView(bytes.buffer);
  headerView.setUint32(0, picture.view, true);
  headerView.setUint32(4, picture.picture, true);
  headerView.setFloat32(8, picture.width, true);
  headerView.setFloat32(12, picture.height, true);
  headerView.setFloat32(16, picture.pageScale, true);
  headerView.setFloat32(20, picture.scrollX, true);
  headerView.setFloat32(24, picture.scrollY, true);
  bytes.set(jpeg, pictureHeaderBytes);
  return bytes;
}

export function decodePicture(message: ArrayBuffer): PictureMetadata & { jpeg: Uint8Array<ArrayBuffer> } {
  const headerView = new DataView(message);
  return {
    view: headerView.getUint32(0, true),
    picture: headerView.getUint32(4, true),
    width: headerView.getFloat32(8, true),
    height: headerView.getFloat32(12, true),
    pageScale: headerView.getFloat32(16, true),
    scrollX: headerView.getFloat32(20, true),
    scrollY: headerView.getFloat32(24, true),
    jpeg: new Uint8Array(message, pictureHeaderBytes),
  };
}

/** Returns a field's position in a picture that is newer than the field's measurement. */
export function getFieldRectAfterScroll(
  field: VisibleTextField,
  measuredOffset: { scrollX: number; scrollY: number },
  picture: Pick<PictureMetadata, "pageScale" | "scrollX" | "scrollY">,
): Rect {
  const { width, height } = field;
  if (field.fixed) return { x: field.x, y: field.y, width, height };
  return {
    x: field.x - (picture.scrollX - measuredOffset.scrollX) * picture.pageScale,
    y: field.y - (picture.scrollY - measuredOffset.scrollY) * picture.pageScale,
    width,
    height,
  };
}
