import type { PictureNews, Rect } from "../../src/platform/picture_wire.ts";
import type { HitResult } from "../../src/platform/web_views.ts";

/** Where a document begins in what is around it, and how much larger it is drawn there. */
export interface Origin {
  x: number;
  y: number;
  scale: number;
}

/** How far something has moved in the picture. */
export interface Shift {
  dx: number;
  dy: number;
}

type WithoutView<T> = T extends unknown ? Omit<T, "view"> : never;

/** What goes on to whoever shows the page. */
export type ShownNews =
  | WithoutView<
      Extract<
        PictureNews,
        { is: "fields" | "focus" | "list" | "picker" | "selection" | "copied" | "cursor" | "missed" }
      >
    >
  /** The player zooms in or out. */
  | { is: "scale"; scale: number }
  /** It filled the screen and no longer does. */
  | { is: "leftFullScreen" }
  /** A finger or the mouse went down. */
  | { is: "pressed"; hit: HitResult }
  /** The finger begins to move, and nothing under it in this document could scroll further up, or follows it. */
  | { is: "pulls" };

/** `here`: how the document lies in the box that shows it. `frames`: those inside it; what moves them is told by that. */
export type ToldFields = Extract<ShownNews, { is: "fields" }> & { here: Origin; frames: Rect[] };

/** What the engine's own scripts tell of their document, a frame's in its own coordinates. */
export type ToldByPage =
  | Exclude<ShownNews, { is: "fields" }>
  | ToldFields
  /** The focus is in a part of the document that no script can see into. */
  | { is: "closedPart" }
  /** A frame inside has the focus, and its field may be out of sight now. */
  | { is: "resized" }
  | { is: "title"; title: string }
  /** It has drawn itself for the first time, in milliseconds since 1970. */
  | { is: "painted"; at: number }
  /** It was on its way to another program, and stays. */
  | { is: "outside"; url: string }
  | { is: "fetched" };

/** What the host can call in a document, all places being those of the box that shows it. */
export interface InPage {
  hitAt(x: number, y: number): HitResult;
  /** Somebody new looks at the page: everything counts as unsaid. */
  tellAll(): void;
  /**
   * Finds what lay at this place between two times, in epoch milliseconds. Answers how far that has moved since;
   * "missed": it is gone, covered or another; "scrolls": the page is still scrolling it.
   */
  findTapped(x: number, y: number, from: number, to: number): Shift | "scrolls" | "missed";
  /**
   * A long press; selects what it hit, unless that is a link or an image. Tells whether it hit a field. `takes`: a menu
   * opens or a text was selected, and the finger is the page's no more.
   */
  hold(x: number, y: number): { hit: HitResult; editable: boolean; takes: boolean };
  selectTo(edge: "start" | "end", x: number, y: number): void;
  selectAll(): void;
  unselect(): void;
  /** The player goes on in another document. What is selected stays so, as an editor's buttons there may be for it. */
  leaveSelection(): void;
  /** Scrolls the field that has the focus into sight. */
  showField(): void;
  /** The caret or selection inside the field that has the focus. */
  setCaret(start: number, end: number): void;
  blur(): void;
  /** False: only the engine itself can do it here. */
  copy(cut: boolean): boolean;
  /**
   * "text": the page did nothing with it, the text still has to be written. "whole": the field takes formats, and the
   * engine's clipboard has them. `html`: what to put there first; "": nothing, null: there are no formats.
   */
  pastes(text: string, html: string | null): "done" | "text" | "whole";
  choose(list: number, chosen: number[]): void;
  pick(picker: number, value: string): void;
  zoomText(percent: number): void;
  /** Whether a search for this could find it. */
  holds(text: string): boolean;
}
