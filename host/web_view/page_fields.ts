import type { FocusedTextField, Rect } from "../../src/platform/live_view_protocol.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import { type Documents, type FrameBox, intersect, type ScriptWorld, toOuterRect } from "./documents.ts";
import type { FieldsMessage, InPage, PageScriptMessage, ViewerMessage } from "./told_by_page.ts";

type FieldMessage = Exclude<PageScriptMessage, { is: "title" | "outside" | "fetched" | "painted" }>;

/** The parts of a page that `PageFields` needs. */
interface FieldsPage {
  readonly targetId: string;
  readonly documents: Documents;
  readonly onViewerMessage: ((news: ViewerMessage, place: ScriptWorld) => void) | undefined;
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
const focusLossDelayMs = 100;
/** Timeout for the position of a frame, as a navigating page doesn't answer. */
const measureTimeoutMs = 300;
/** Maximum number of reported fields, for all documents of a page together. */
const maxFields = 200;

/**
 * Combines what the documents of a page report about fields, focus and selection. Takes the positions of frames from
 * the engine, so that a frame can't place its fields over the surrounding page.
 */
export class PageFields {
  private readonly _page: FieldsPage;
  private readonly _fieldsByWorld = new Map<ScriptWorld, FieldsMessage>();
  private readonly _frameBoxes = new Map<ScriptWorld, FrameBox>();
  private _reportCount = 0;
  /** The document that has the focus. `focus`: its own number for this focus. */
  private _focused: { place: ScriptWorld; focus: number } | undefined;
  private _focusNumber = 0;
  private _focusLossTimer: NodeJS.Timeout | undefined;
  /** The document whose selected text has handles and a menu in the client. */
  private _selectedWorld: ScriptWorld | undefined;

  constructor(page: FieldsPage) {
    this._page = page;
  }

  handleMessage(news: FieldMessage, place: ScriptWorld) {
    if (news.is === "selection") this._onSelectionChange(place, news.selection !== null);
    // Hides the selection handles of another document, which doesn't notice this press.
    if (news.is === "pressed" && this._selectedWorld && this._selectedWorld !== place)
      this._page.callPageScript("hideSelectionHandles", [], this._selectedWorld).catch(() => undefined);
    // Ignores errors, as the document or its frame may be gone by now.
    if (news.is === "closedPart") this._page.documents.openClosedShadowRoot(place).catch(() => undefined);
    else if (news.is === "resized")
      this._page.callPageScript("scrollToFocusedField", [], this._focused?.place).catch(() => undefined);
    else if (news.is === "focus") this._onFocusChange(place, news.field);
    else if (news.is === "fields") {
      this._fieldsByWorld.set(place, news);
      unawaited(this._reportFields(), "fields");
    } else if (this._isMainFrame(place)) this._page.onViewerMessage?.(news, place);
    else unawaited(this._reportFromFrame(news, place), "frame");
  }

  /** Removes a document that no longer exists. */
  removeDocument(place: ScriptWorld) {
    const hadFields = (this._fieldsByWorld.get(place)?.fields.length ?? 0) > 0;
    this._fieldsByWorld.delete(place);
    this._frameBoxes.delete(place);
    if (hadFields) unawaited(this._reportFields(), "fields");
    if (this._focused?.place === place) this._onFocusChange(place, null);
    if (this._selectedWorld !== place) return;
    this._selectedWorld = undefined;
    this._page.onViewerMessage?.({ is: "selection", selection: null }, place);
  }

  private _onSelectionChange(place: ScriptWorld, isThere: boolean) {
    if (isThere) this._selectedWorld = place;
    else if (this._selectedWorld === place) this._selectedWorld = undefined;
  }

  private _isMainFrame = (place: ScriptWorld) => place.frameId === this._page.targetId;

  private get _mainFields() {
    const [place, news] = [...this._fieldsByWorld].findLast(([one]) => this._isMainFrame(one)) ?? [];
    return place && news && { place, ...news };
  }

  private async _measureFrame(place: ScriptWorld) {
    const box = this._page.documents.measureFrame(place.frameId, place.session);
    // Keeps the last known position if the page doesn't answer.
    const known = await withTimeout(box, measureTimeoutMs, new Error("the page doesn't answer")).catch(() => undefined);
    if (known && this._fieldsByWorld.has(place)) this._frameBoxes.set(place, known);
  }

  /** Converts a rectangle in a frame to the box that shows the page, and cuts it to the visible part of the frame. */
  private _toPageRect(place: ScriptWorld, rect: Rect): Rect {
    const box = this._frameBoxes.get(place);
    const main = this._mainFields?.here;
    if (!box || !main) return { x: 0, y: 0, width: 0, height: 0 };
    return toOuterRect(main, intersect(toOuterRect(box, rect), box.visibleRect));
  }

  /**
   * Converts a point in the box that shows the page to a frame's own coordinates. Undefined: the frame's position is
   * unknown.
   */
  async toFramePoint(place: ScriptWorld, x: number, y: number): Promise<[x: number, y: number] | undefined> {
    await this._measureFrame(place);
    const box = this._frameBoxes.get(place);
    const main = this._mainFields?.here;
    if (!box || !main) return undefined;
    return [((x - main.x) / main.scale - box.x) / box.scale, ((y - main.y) / main.scale - box.y) / box.scale];
  }

  /** Reports the fields of all documents. Measures the frames anew, as any change may have moved them. */
  private async _reportFields() {
    const turn = ++this._reportCount;
    const frames = [...this._fieldsByWorld].filter(
      ([place, { fields }]) => !this._isMainFrame(place) && fields.length > 0,
    );
    if (frames.length > 0) await Promise.all(frames.map(([place]) => this._measureFrame(place)));
    const main = this._mainFields;
    if (turn !== this._reportCount || !main) return;
    const inside = frames.flatMap(([place, { fields }]) =>
      fields.map((field) => ({ ...field, ...this._toPageRect(place, field) })),
    );
    const { is, scrollX, scrollY } = main;
    const fields = [...main.fields, ...inside.filter(({ width, height }) => width > 0 && height > 0)];
    this._page.onViewerMessage?.({ is, scrollX, scrollY, fields: fields.slice(0, maxFields) }, main.place);
  }

  private _onFocusChange(place: ScriptWorld, field: FocusedTextField | null) {
    const before = this._focused;
    // Ignores a document that reports its lost focus after another one has got the focus.
    if (!field && before && before.place !== place) return;
    clearTimeout(this._focusLossTimer);
    if (!field) {
      const tell = () => {
        this._focused = undefined;
        this._page.onViewerMessage?.({ is: "focus", field }, place);
      };
      if (before) this._focusLossTimer = setTimeout(tell, focusLossDelayMs);
      else tell();
      return;
    }
    if (before?.place !== place || before.focus !== field.focus) this._focusNumber++;
    this._focused = { place, focus: field.focus };
    const news = { is: "focus", field: { ...field, focus: this._focusNumber } } as const;
    if (this._isMainFrame(place)) this._page.onViewerMessage?.(news, place);
    else unawaited(this._reportFromFrame(news, place), "focus");
  }

  private async _reportFromFrame(news: ViewerMessage, place: ScriptWorld) {
    const isList = news.is === "list" || news.is === "picker";
    // Measures the frame, but not at each typed letter, which also reports the focus.
    if (isList || news.is === "selection" || (news.is === "focus" && !this._frameBoxes.has(place)))
      await this._measureFrame(place);
    const tell = (told: ViewerMessage) => this._page.onViewerMessage?.(told, place);
    const move = <R extends Rect>(rect: R): R => ({ ...rect, ...this._toPageRect(place, rect) });
    if (isList) tell({ ...news, rect: move(news.rect) });
    else if (news.is === "selection" && news.selection) {
      const { start, end } = news.selection;
      tell({ is: "selection", selection: { ...news.selection, start: move(start), end: move(end) } });
    } else if (news.is !== "focus") tell(news);
    // Skips the focus if another document has got it meanwhile.
    else if (this._focused?.place === place) tell({ is: "focus", field: news.field && move(news.field) });
  }
}
