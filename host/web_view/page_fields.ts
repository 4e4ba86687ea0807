import type { FocusedField, Rect } from "../../src/platform/picture_wire.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import { type Documents, type FrameBox, intersect, type ScriptWorld, toOuterRect } from "./documents.ts";
import type { InPage, ShownNews, ToldByPage, ToldFields } from "./told_by_page.ts";

type Told = Exclude<ToldByPage, { is: "title" | "outside" | "fetched" | "painted" }>;

/** The parts of a page that `PageFields` needs. */
interface FieldsPage {
  readonly targetId: string;
  readonly documents: Documents;
  readonly onViewerMessage: ((news: ShownNews, place: ScriptWorld) => void) | undefined;
  /** Calls a page script's function in a document. Returns undefined if the document is gone. */
  callPageScript<N extends keyof InPage>(
    name: N,
    args: Parameters<InPage[N]>,
    place?: ScriptWorld,
  ): Promise<ReturnType<InPage[N]> | undefined>;
}

/**
 * Time that no document may have the focus before this is reported. A phone's keyboard would otherwise close each time
 * the focus moves to another document.
 */
const onTheWayMs = 100;
/** Timeout for the position of a frame, as a navigating page doesn't answer. */
const patienceMs = 300;
/** Maximum number of reported fields, for all documents of a page together. */
const mostFields = 200;

/**
 * Combines what the documents of a page report about fields, focus and selection. Takes the positions of frames from
 * the engine, so that a frame can't place its fields over the surrounding page.
 */
export class PageFields {
  private readonly _page: FieldsPage;
  private readonly _told = new Map<ScriptWorld, ToldFields>();
  private readonly _boxes = new Map<ScriptWorld, FrameBox>();
  private _turn = 0;
  /** The document that has the focus. `focus`: its own number for this focus. */
  private _focused: { place: ScriptWorld; focus: number } | undefined;
  private _focus = 0;
  private _leaving: NodeJS.Timeout | undefined;
  /** The document whose selected text has handles and a menu in the client. */
  private _selected: ScriptWorld | undefined;

  constructor(page: FieldsPage) {
    this._page = page;
  }

  hear(news: Told, place: ScriptWorld) {
    if (news.is === "selection") this._selectionMoved(place, news.selection !== null);
    // Hides the selection handles of another document, which doesn't notice this press.
    if (news.is === "pressed" && this._selected && this._selected !== place)
      this._page.callPageScript("leaveSelection", [], this._selected).catch(() => undefined);
    // Ignores errors, as the document or its frame may be gone by now.
    if (news.is === "closedPart") this._page.documents.openClosedShadowRoot(place).catch(() => undefined);
    else if (news.is === "resized")
      this._page.callPageScript("showField", [], this._focused?.place).catch(() => undefined);
    else if (news.is === "focus") this._focusMoved(place, news.field);
    else if (news.is === "fields") {
      this._told.set(place, news);
      unawaited(this._gather(), "fields");
    } else if (this._isMain(place)) this._page.onViewerMessage?.(news, place);
    else unawaited(this._tellFromFrame(news, place), "frame");
  }

  /** Removes a document that no longer exists. */
  forget(place: ScriptWorld) {
    const hadFields = (this._told.get(place)?.fields.length ?? 0) > 0;
    this._told.delete(place);
    this._boxes.delete(place);
    if (hadFields) unawaited(this._gather(), "fields");
    if (this._focused?.place === place) this._focusMoved(place, null);
    if (this._selected !== place) return;
    this._selected = undefined;
    this._page.onViewerMessage?.({ is: "selection", selection: null }, place);
  }

  private _selectionMoved(place: ScriptWorld, isThere: boolean) {
    if (isThere) this._selected = place;
    else if (this._selected === place) this._selected = undefined;
  }

  private _isMain = (place: ScriptWorld) => place.frameId === this._page.targetId;

  private get _main() {
    const [place, news] = [...this._told].findLast(([one]) => this._isMain(one)) ?? [];
    return place && news && { place, ...news };
  }

  private async _measure(place: ScriptWorld) {
    const box = this._page.documents.measureFrame(place.frameId, place.session);
    // Keeps the last known position if the page doesn't answer.
    const known = await withTimeout(box, patienceMs, new Error("the page doesn't answer")).catch(() => undefined);
    if (known && this._told.has(place)) this._boxes.set(place, known);
  }

  /** Converts a rectangle in a frame to the box that shows the page, and cuts it to the visible part of the frame. */
  private _inPage(place: ScriptWorld, rect: Rect): Rect {
    const box = this._boxes.get(place);
    const main = this._main?.here;
    if (!box || !main) return { x: 0, y: 0, width: 0, height: 0 };
    return toOuterRect(main, intersect(toOuterRect(box, rect), box.visibleRect));
  }

  /**
   * Converts a point in the box that shows the page to a frame's own coordinates. Undefined: the frame's position is
   * unknown.
   */
  async pointIn(place: ScriptWorld, x: number, y: number): Promise<[x: number, y: number] | undefined> {
    await this._measure(place);
    const box = this._boxes.get(place);
    const main = this._main?.here;
    if (!box || !main) return undefined;
    return [((x - main.x) / main.scale - box.x) / box.scale, ((y - main.y) / main.scale - box.y) / box.scale];
  }

  /** Reports the fields of all documents. Measures the frames anew, as any change may have moved them. */
  private async _gather() {
    const turn = ++this._turn;
    const frames = [...this._told].filter(([place, { fields }]) => !this._isMain(place) && fields.length > 0);
    if (frames.length > 0) await Promise.all(frames.map(([place]) => this._measure(place)));
    const main = this._main;
    if (turn !== this._turn || !main) return;
    const inside = frames.flatMap(([place, { fields }]) =>
      fields.map((field) => ({ ...field, ...this._inPage(place, field) })),
    );
    const { is, scrollX, scrollY } = main;
    const fields = [...main.fields, ...inside.filter(({ width, height }) => width > 0 && height > 0)];
    this._page.onViewerMessage?.({ is, scrollX, scrollY, fields: fields.slice(0, mostFields) }, main.place);
  }

  private _focusMoved(place: ScriptWorld, field: FocusedField | null) {
    const before = this._focused;
    // Ignores a document that reports its lost focus after another one has got the focus.
    if (!field && before && before.place !== place) return;
    clearTimeout(this._leaving);
    if (!field) {
      const tell = () => {
        this._focused = undefined;
        this._page.onViewerMessage?.({ is: "focus", field }, place);
      };
      if (before) this._leaving = setTimeout(tell, onTheWayMs);
      else tell();
      return;
    }
    if (before?.place !== place || before.focus !== field.focus) this._focus++;
    this._focused = { place, focus: field.focus };
    const news = { is: "focus", field: { ...field, focus: this._focus } } as const;
    if (this._isMain(place)) this._page.onViewerMessage?.(news, place);
    else unawaited(this._tellFromFrame(news, place), "focus");
  }

  private async _tellFromFrame(news: ShownNews, place: ScriptWorld) {
    const isList = news.is === "list" || news.is === "picker";
    // Measures the frame, but not at each typed letter, which also reports the focus.
    if (isList || news.is === "selection" || (news.is === "focus" && !this._boxes.has(place)))
      await this._measure(place);
    const tell = (told: ShownNews) => this._page.onViewerMessage?.(told, place);
    const move = <R extends Rect>(rect: R): R => ({ ...rect, ...this._inPage(place, rect) });
    if (isList) tell({ ...news, rect: move(news.rect) });
    else if (news.is === "selection" && news.selection) {
      const { start, end } = news.selection;
      tell({ is: "selection", selection: { ...news.selection, start: move(start), end: move(end) } });
    } else if (news.is !== "focus") tell(news);
    // Skips the focus if another document has got it meanwhile.
    else if (this._focused?.place === place) tell({ is: "focus", field: news.field && move(news.field) });
  }
}
