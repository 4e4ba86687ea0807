import type { FocusedField, Rect } from "../../src/platform/picture_wire.ts";
import { inTime } from "../../src/utils/in_time.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { type Box, cut, type Documents, type Place, within } from "./documents.ts";
import type { InPage, ShownNews, ToldByPage, ToldFields } from "./told_by_page.ts";

type Told = Exclude<ToldByPage, { is: "title" | "outside" | "fetched" | "painted" }>;

/** What the fields need of the page that they are in. */
interface FieldsPage {
  readonly target: string;
  readonly documents: Documents;
  readonly onInput: ((news: ShownNews, place: Place) => void) | undefined;
  /** Undefined: the place is gone. */
  inWorld<N extends keyof InPage>(
    name: N,
    args: Parameters<InPage[N]>,
    place?: Place,
  ): Promise<ReturnType<InPage[N]> | undefined>;
}

/** Between two documents the focus is nowhere. A phone's keyboard would close for that moment. */
const onTheWayMs = 100;
/** A page that is on its way elsewhere doesn't say where its frames are. */
const patienceMs = 300;
/** Of all documents together. */
const mostFields = 200;

/**
 * Makes one page of what its documents tell. Each speaks for itself alone: where a frame lies is the engine's to say,
 * and one of a stranger never covers what is around it.
 */
export class PageFields {
  private readonly _page: FieldsPage;
  private readonly _told = new Map<Place, ToldFields>();
  private readonly _boxes = new Map<Place, Box>();
  private _turn = 0;
  /** The document that has the focus, and its own number for it. */
  private _focused: { place: Place; focus: number } | undefined;
  private _focus = 0;
  private _leaving: NodeJS.Timeout | undefined;
  /** The document whose selection the player sees handles and a menu for. */
  private _selected: Place | undefined;

  constructor(page: FieldsPage) {
    this._page = page;
  }

  hear(news: Told, place: Place) {
    if (news.is === "selection") this._selectionMoved(place, news.selection !== null);
    // A document doesn't hear of fingers in others: its handles and menu would stay over the page.
    if (news.is === "pressed" && this._selected && this._selected !== place)
      this._page.inWorld("leaveSelection", [], this._selected).catch(() => undefined);
    // Either may be gone by then.
    if (news.is === "closedPart") this._page.documents.openPart(place).catch(() => undefined);
    else if (news.is === "resized") this._page.inWorld("showField", [], this._focused?.place).catch(() => undefined);
    else if (news.is === "focus") this._focusMoved(place, news.field);
    else if (news.is === "fields") {
      this._told.set(place, news);
      unawaited(this._gather(), "fields");
    } else if (this._isMain(place)) this._page.onInput?.(news, place);
    else unawaited(this._tellFromFrame(news, place), "frame");
  }

  /** This document is gone. */
  forget(place: Place) {
    const hadFields = (this._told.get(place)?.fields.length ?? 0) > 0;
    this._told.delete(place);
    this._boxes.delete(place);
    if (hadFields) unawaited(this._gather(), "fields");
    if (this._focused?.place === place) this._focusMoved(place, null);
    if (this._selected !== place) return;
    this._selected = undefined;
    this._page.onInput?.({ is: "selection", selection: null }, place);
  }

  private _selectionMoved(place: Place, isThere: boolean) {
    if (isThere) this._selected = place;
    else if (this._selected === place) this._selected = undefined;
  }

  private _isMain = (place: Place) => place.frame === this._page.target;

  private get _main() {
    const [place, news] = [...this._told].findLast(([one]) => this._isMain(one)) ?? [];
    return place && news && { place, ...news };
  }

  private async _measure(place: Place) {
    const box = this._page.documents.boxOf(place.frame, place.session);
    // What was true before is better than nothing.
    const known = await inTime(box, patienceMs, new Error("the page doesn't answer")).catch(() => undefined);
    if (known && this._told.has(place)) this._boxes.set(place, known);
  }

  /** From a frame's own coordinates to those of the box that shows the page. */
  private _inPage(place: Place, rect: Rect): Rect {
    const box = this._boxes.get(place);
    const main = this._main?.here;
    if (!box || !main) return { x: 0, y: 0, width: 0, height: 0 };
    return within(main, cut(within(box, rect), box.seen));
  }

  /** The other way: from the box that shows the page to a frame's own coordinates. */
  async pointIn(place: Place, x: number, y: number): Promise<[x: number, y: number] | undefined> {
    await this._measure(place);
    const box = this._boxes.get(place);
    const main = this._main?.here;
    if (!box || !main) return undefined;
    return [((x - main.x) / main.scale - box.x) / box.scale, ((y - main.y) / main.scale - box.y) / box.scale];
  }

  /** Whatever changes anywhere may have moved the frames. */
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
    this._page.onInput?.({ is, scrollX, scrollY, fields: fields.slice(0, mostFields) }, main.place);
  }

  private _focusMoved(place: Place, field: FocusedField | null) {
    const before = this._focused;
    // A document that lost it to another one may tell so later than that one.
    if (!field && before && before.place !== place) return;
    clearTimeout(this._leaving);
    if (!field) {
      const tell = () => {
        this._focused = undefined;
        this._page.onInput?.({ is: "focus", field }, place);
      };
      if (before) this._leaving = setTimeout(tell, onTheWayMs);
      else tell();
      return;
    }
    if (before?.place !== place || before.focus !== field.focus) this._focus++;
    this._focused = { place, focus: field.focus };
    const news = { is: "focus", field: { ...field, focus: this._focus } } as const;
    if (this._isMain(place)) this._page.onInput?.(news, place);
    else unawaited(this._tellFromFrame(news, place), "focus");
  }

  private async _tellFromFrame(news: ShownNews, place: Place) {
    const isList = news.is === "list" || news.is === "picker";
    // Each letter that is typed tells the focus: for that, what the last look at the fields has shown will do.
    if (isList || news.is === "selection" || (news.is === "focus" && !this._boxes.has(place)))
      await this._measure(place);
    const tell = (told: ShownNews) => this._page.onInput?.(told, place);
    const move = <R extends Rect>(rect: R): R => ({ ...rect, ...this._inPage(place, rect) });
    if (isList) tell({ ...news, rect: move(news.rect) });
    else if (news.is === "selection" && news.selection) {
      const { start, end } = news.selection;
      tell({ is: "selection", selection: { ...news.selection, start: move(start), end: move(end) } });
    } else if (news.is !== "focus") tell(news);
    // Else another document has got it meanwhile.
    else if (this._focused?.place === place) tell({ is: "focus", field: news.field && move(news.field) });
  }
}
