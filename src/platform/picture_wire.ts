import type { HitResult } from "./web_views.ts";

/**
 * What goes over the line "/pictures", where web views are shown and get their input. Pictures are binary messages
 * (`readPicture`), all else is one JSON text each: `PictureRequest` to the host, `PictureNews` to the page.
 *
 * - `view` in each message is the small number that the page gave the view with "show", not the view's id.
 * - All places and sizes are CSS pixels of the shown box, from its top left corner, whatever the page's own zoom is.
 * - The line keeps nothing: after a reconnect the page sends "show" again and hears all current states anew.
 * - What is typed carries a `turn`, counted up from 1. "focus" names the last one that the field's state holds: until it
 *   is the newest, the page's own field is ahead of it.
 * - What the player does names what they saw by then (`Seen`): a press counts only if the same thing still lies there.
 * - Several views can be shown. The one shown last is alive, those under it keep their last picture; when it is hidden,
 *   the one below goes on.
 */

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface TouchPoint {
  /** Stays the same from the finger's start to its end; 0 to 4. */
  id: number;
  x: number;
  y: number;
}

/** The picture on the player's screen and the document that it shows; 0: none yet. */
export interface Seen {
  picture: number;
  document: number;
}

/** Added up: 1 alt, 2 control, 4 meta, 8 shift. */
export type Modifiers = number;

export type PictureRequest = AnyRequest & { seen?: Seen };
type AnyRequest =
  /**
   * Shows the view with this id, which may also be created a little later. Sent again at each change of size or ratio
   * (the screen's `devicePixelRatio`); a phone's keyboard makes the box smaller, and the field in focus stays visible.
   */
  | { is: "show"; view: number; id: string; width: number; height: number; ratio: number }
  | { is: "hide"; view: number }
  /** This picture is on the screen. New ones come only as fast as this is said. */
  | { is: "drawn"; view: number; picture: number }
  /**
   * `points`: every finger that is down now; for "end" and "cancel" those that stay. `time`: when it happened, in
   * milliseconds of the page's own clock. How far a page rolls on depends on it, and a line that stutters would tell
   * another speed.
   */
  | { is: "touch"; view: number; type: "start" | "move" | "end" | "cancel"; points: TouchPoint[]; time?: number }
  | {
      is: "mouse";
      view: number;
      type: "move" | "down" | "up";
      x: number;
      y: number;
      /** The one that changed. */
      button: "none" | "left" | "middle" | "right" | "back" | "forward";
      /** Those held, as in a MouseEvent. */
      buttons: number;
      /** 2 for the second press of a double click. */
      clicks: number;
      modifiers: Modifiers;
    }
  | { is: "wheel"; view: number; x: number; y: number; deltaX: number; deltaY: number; modifiers: Modifiers }
  /**
   * A real key, with the KeyboardEvent's own `key`, `code` and `keyCode`. Not for what an input method writes: that
   * comes as "compose" and "insert".
   */
  | {
      is: "key";
      view: number;
      type: "down" | "up";
      key: string;
      code: string;
      keyCode: number;
      repeat: boolean;
      modifiers: Modifiers;
      turn?: number;
    }
  /**
   * The text that an input method is still changing, with the caret or selection inside it. `replace`: it takes the
   * place of this part of the field's value, as when a finished word is taken up again.
   */
  | {
      is: "compose";
      view: number;
      text: string;
      start: number;
      end: number;
      replace?: { start: number; end: number };
      turn?: number;
    }
  /**
   * Writes a text: it ends a composition, or takes the place of the selection or of `replace`. An empty one deletes.
   */
  | { is: "insert"; view: number; text: string; replace?: { start: number; end: number }; turn?: number }
  /** The caret or selection was moved in the field that has the focus. */
  | { is: "caret"; view: number; start: number; end: number; turn?: number }
  /** The field in the page loses the focus: the player went to a field of the app. */
  | { is: "blur"; view: number }
  /**
   * A finger rested here for 500 ms. "held" answers; plain text under the finger gets selected. If something came of it,
   * the page hears no more of this touch; else that goes on, and letting go is no tap.
   */
  | {
      is: "hold";
      view: number;
      x: number;
      y: number;
      /** A right click: only links and images answer it. */
      byMouse?: boolean;
    }
  /** One end of the selection was dragged here. */
  | { is: "select"; view: number; edge: "start" | "end"; x: number; y: number }
  | { is: "selectAll"; view: number }
  | { is: "unselect"; view: number }
  /** "copied" answers; when nothing is selected, with an empty text only. */
  | { is: "copy"; view: number; cut: boolean }
  /** `html`: the same with its formats, for a field that takes them; "": the player wants none. */
  | { is: "paste"; view: number; text: string; html?: string }
  /** Answers "list" with the indexes of all chosen options, null when the player closed it without a choice. */
  | { is: "listDone"; view: number; list: number; chosen: number[] | null }
  /** Answers "picker" with a value in the form that it came in, "" to clear it, null for no change. */
  | { is: "pickerDone"; view: number; picker: number; value: string | null };

/** How a field wants to be typed into. */
export interface FieldKind {
  /** The input's type, "textarea" or "content" for text that is edited in place. */
  type: string;
  /** The field's `inputmode`, or "". */
  inputMode: string;
  /** The field's `enterkeyhint`, or "". */
  enterHint: string;
  autocapitalize: string;
  /** Names and addresses, say, are taken as they are typed. */
  autocorrects: boolean;
}

export interface Field extends FieldKind, Rect {
  /** Keeps its place while the page scrolls. */
  fixed: boolean;
}

export interface FocusedField extends FieldKind, Rect {
  /** New for each time that a field gets the focus. */
  focus: number;
  /** For a password only its length, in dots. For text edited in place: the piece of text that the caret is in. */
  value: string;
  start: number;
  end: number;
  maxLength: number | null;
  readOnly: boolean;
}

export interface ListOption {
  label: string;
  /** Label of the group that it stands in, or "". */
  group: string;
  disabled: boolean;
  selected: boolean;
}

export type PictureNews =
  /**
   * Where the visible fields lie that can be typed into. A phone opens its keyboard only for a field that gets the focus
   * within the tap itself: the app focuses its own hidden field when a tap falls into one of these. Measured at the given
   * scroll offset; `fieldPlace` says where they are in a later picture.
   */
  | { is: "fields"; view: number; scrollX: number; scrollY: number; fields: Field[] }
  /** The field that has the focus now, at each change of it, its value or its selection. Null: none. */
  | { is: "focus"; view: number; field: FocusedField | null; turn?: number }
  /** From this picture on the document with this number is shown. */
  | { is: "document"; view: number; document: number; from: number; isLed: boolean }
  /** The app leads the page elsewhere: until another document is shown, nothing counts but scrolling. False: it stays. */
  | { is: "led"; view: number; yes: boolean }
  /** A press didn't count: what the player saw there is gone, or the press only stopped a page that was scrolling. */
  | { is: "missed"; view: number; isScrolling?: boolean }
  /** A select list wants to open. */
  | { is: "list"; view: number; list: number; several: boolean; options: ListOption[]; rect: Rect }
  /** A date, time or colour field wants to open. Values in the form that HTML inputs have. */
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
  /** The list or picker is no longer wanted: the page went on. */
  | { is: "listGone"; view: number }
  /** Answers "hold". `editable`: in a field, where paste belongs into the menu. `takes`: something came of it. */
  | { is: "held"; view: number; x: number; y: number; hit: HitResult; editable: boolean; takes: boolean }
  /**
   * What is selected by touch, for handles and a menu: the caret-like lines at its two ends. Null: nothing. Also after
   * scrolling. `isEmpty`: a finger rested on a field where there is nothing to select, but something may be pasted.
   */
  | {
      is: "selection";
      view: number;
      selection: { start: Rect; end: Rect; editable: boolean; isEmpty?: boolean } | null;
    }
  /**
   * The page or the player copied a text: it belongs on the device's clipboard. An empty one says that "copy" is done.
   * `isFormatted`: the engine has kept more than the text, and writes that when this text is pasted.
   */
  | { is: "copied"; view: number; text: string; isFormatted?: boolean }
  /** Shape of the mouse pointer, a value of CSS `cursor`. */
  | { is: "cursor"; view: number; cursor: string }
  /**
   * Told when the only finger begins to move: everything under it is at its very top and the page doesn't follow it, so
   * pulling down may refresh. While the app draws the pull it sends the touch's "cancel".
   */
  | { is: "pull"; view: number };

export interface Picture {
  view: number;
  /** For "drawn". */
  picture: number;
  /** Size of the box that the picture fills; shortly after a resize still the old one. */
  width: number;
  height: number;
  /** How far the page is zoomed in by pinching. */
  pageScale: number;
  /** What the page has scrolled by, in its own pixels. */
  scrollX: number;
  scrollY: number;
}

const headerBytes = 28;

/** Little-endian: two uint32 (view, picture), five float32 (width, height, scale, offsets), then the JPEG. */
export function writePicture(picture: Picture, jpeg: Uint8Array): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(headerBytes + jpeg.length);
  const header = new DataView(bytes.buffer);
  header.setUint32(0, picture.view, true);
  header.setUint32(4, picture.picture, true);
  header.setFloat32(8, picture.width, true);
  header.setFloat32(12, picture.height, true);
  header.setFloat32(16, picture.pageScale, true);
  header.setFloat32(20, picture.scrollX, true);
  header.setFloat32(24, picture.scrollY, true);
  bytes.set(jpeg, headerBytes);
  return bytes;
}

export function readPicture(message: ArrayBuffer): Picture & { jpeg: Uint8Array<ArrayBuffer> } {
  const header = new DataView(message);
  return {
    view: header.getUint32(0, true),
    picture: header.getUint32(4, true),
    width: header.getFloat32(8, true),
    height: header.getFloat32(12, true),
    pageScale: header.getFloat32(16, true),
    scrollX: header.getFloat32(20, true),
    scrollY: header.getFloat32(24, true),
    jpeg: new Uint8Array(message, headerBytes),
  };
}

/** Where a field lies in a picture that was made after it was measured. */
export function fieldPlace(
  field: Field,
  measured: { scrollX: number; scrollY: number },
  now: Pick<Picture, "pageScale" | "scrollX" | "scrollY">,
): Rect {
  const { width, height } = field;
  if (field.fixed) return { x: field.x, y: field.y, width, height };
  return {
    x: field.x - (now.scrollX - measured.scrollX) * now.pageScale,
    y: field.y - (now.scrollY - measured.scrollY) * now.pageScale,
    width,
    height,
  };
}
