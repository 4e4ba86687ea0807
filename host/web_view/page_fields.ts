import { isDeepStrictEqual } from "node:util";
import type { FocusedTextField, Rect } from "../../src/platform/live_view_protocol.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { withTimeout } from "../../src/utils/with_timeout.ts";
import type { EventEmitter } from "../events.ts";
import {
  type Documents,
  type FramePlacement,
  getIntersectionOrEmptyRect,
  type JavaScriptWorld,
  type PageScriptCaller,
  toRectInOuterDocument,
} from "./documents.ts";
import type { PageEvents } from "./page_events.ts";
import type { LiveViewScriptMessage, PageScriptMessage, TextFieldPositionsMessage } from "./page_script_messages.ts";

type ScriptMessageForPageFields = Exclude<
  PageScriptMessage,
  { is: "title" | "outside" | "fetched" | "clickAnswered" | "painted" | "leaves" | "scrolled" }
>;

/** The parts of a page that `PageFields` needs. */
interface PageForFields extends PageScriptCaller {
  readonly targetId: string;
  readonly documents: Documents;
  readonly events: EventEmitter<PageEvents>;
}

/**
 * Delay before the client learns that no document of the page has the focus any more. A phone's keyboard would
 * otherwise close each time the focus moves to another document.
 */
const focusLossDelayMs = 100;
/** Timeout for the position of a frame, as a navigating page doesn't answer. */
const frameMeasurementTimeoutMs = 300;
/** Maximum number of reported fields, for all documents of a page together. */
const maxReportedFields = 200;

/**
 * Combines what the documents of a page report about fields, focus and selection. Takes the positions of frames from
 * the engine, so that a frame can't place its fields over the surrounding page.
 */
export class PageFields {
  private readonly _page: PageForFields;
  private readonly _fieldsMessageByWorld = new Map<JavaScriptWorld, TextFieldPositionsMessage>();
  private readonly _framePlacements = new Map<JavaScriptWorld, FramePlacement>();
  private _lastFieldsReportNumber = 0;
  /** The document with the focused field, and the number that this document has given the focus. */
  private _focusedDocument: { world: JavaScriptWorld; focusNumber: number } | undefined;
  /** Number of the last focus that was reported to the client, counted across all documents. */
  private _lastFocusNumberSentToClient = 0;
  private _focusLossTimer: NodeJS.Timeout | undefined;
  /** The document whose selected text has handles and a menu in the client. */
  private _worldWithTextSelection: JavaScriptWorld | undefined;

  constructor(page: PageForFields) {
    this._page = page;
  }

  handleMessage(message: ScriptMessageForPageFields, world: JavaScriptWorld) {
    if (message.is === "selection") this._onSelectionChange(world, message.selection !== null);
    // Hides the selection handles of another document, which doesn't notice this press.
    if (message.is === "pressed" && this._worldWithTextSelection && this._worldWithTextSelection !== world)
      this._page.callPageScript("hideSelectionHandles", [], this._worldWithTextSelection).catch(() => undefined);
    // Ignores errors, as the document or its frame may be gone by now.
    if (message.is === "closedPart") this._page.documents.exposeFocusedClosedShadowRoot(world).catch(() => undefined);
    else if (message.is === "resized")
      this._page.callPageScript("scrollToFocusedField", [], this._focusedDocument?.world).catch(() => undefined);
    else if (message.is === "focus") this._onFocusChange(world, message.field);
    else if (message.is === "fields") {
      this._fieldsMessageByWorld.set(world, message);
      unawaited(this._reportFields(), "fields");
    } else if (this._isMainFrame(world)) this._page.events.emit("liveViewMessage", { message, world });
    else unawaited(this._forwardFrameMessageToClient(message, world), "frame");
  }

  async blurFocusedField() {
    // Ignores errors, as the document may be gone by now.
    await this._page.callPageScript("blurFocusedElement", [], this._focusedDocument?.world).catch(() => undefined);
  }

  /** Forgets a document that no longer exists, and reports that its fields, focus and selection are gone. */
  removeDocument(world: JavaScriptWorld) {
    const hadFields = (this._fieldsMessageByWorld.get(world)?.fields.length ?? 0) > 0;
    this._fieldsMessageByWorld.delete(world);
    this._framePlacements.delete(world);
    if (hadFields) unawaited(this._reportFields(), "fields");
    if (this._focusedDocument?.world === world) this._onFocusChange(world, null);
    if (this._worldWithTextSelection !== world) return;
    this._worldWithTextSelection = undefined;
    this._page.events.emit("liveViewMessage", { message: { is: "selection", selection: null }, world });
  }

  private _onSelectionChange(world: JavaScriptWorld, hasSelection: boolean) {
    if (hasSelection) this._worldWithTextSelection = world;
    else if (this._worldWithTextSelection === world) this._worldWithTextSelection = undefined;
  }

  private _isMainFrame = (world: JavaScriptWorld) => world.frameId === this._page.targetId;

  private get _mainFrameFieldsMessage() {
    const [world, fieldsMessage] = [...this._fieldsMessageByWorld].findLast(([one]) => this._isMainFrame(one)) ?? [];
    return world && fieldsMessage && { world, ...fieldsMessage };
  }

  /**
   * Measures the position of a frame. Keeps the last known one if the page doesn't answer in time, and reports the
   * fields again if a late answer changes it.
   */
  private async _updateFramePlacement(world: JavaScriptWorld) {
    let hasTimedOut = false;
    const measurement = this._page.documents.measureFrame(world.frameId, world.session).then((placement) => {
      if (!this._fieldsMessageByWorld.has(world)) return;
      const hasChanged = !isDeepStrictEqual(placement, this._framePlacements.get(world));
      this._framePlacements.set(world, placement);
      if (hasTimedOut && hasChanged) unawaited(this._reportFields(), "fields");
    });
    await withTimeout(measurement, frameMeasurementTimeoutMs, new Error("the page doesn't answer")).catch(() => {
      hasTimedOut = true;
    });
  }

  /**
   * Converts a rectangle from a frame's coordinates to those of the box that shows the page, and cuts it to the visible
   * part of the frame. Its size is 0 while the frame's position is unknown.
   */
  private _toClippedPictureRect(world: JavaScriptWorld, rect: Rect): Rect {
    const box = this._framePlacements.get(world);
    const mainPlacement = this._mainFrameFieldsMessage?.documentPlacement;
    if (!box || !mainPlacement) return { x: 0, y: 0, width: 0, height: 0 };
    return toRectInOuterDocument(
      mainPlacement,
      getIntersectionOrEmptyRect(toRectInOuterDocument(box, rect), box.visibleRect),
    );
  }

  /**
   * Converts a point in the box that shows the page to a frame's own coordinates. Undefined: the frame's position is
   * unknown.
   */
  async pictureToFramePoint(world: JavaScriptWorld, x: number, y: number): Promise<[x: number, y: number] | undefined> {
    await this._updateFramePlacement(world);
    const box = this._framePlacements.get(world);
    const mainPlacement = this._mainFrameFieldsMessage?.documentPlacement;
    if (!box || !mainPlacement) return undefined;
    return [
      ((x - mainPlacement.x) / mainPlacement.scale - box.x) / box.scale,
      ((y - mainPlacement.y) / mainPlacement.scale - box.y) / box.scale,
    ];
  }

  /** Reports the fields of all documents. Measures the frames anew, as any change may have moved them. */
  private async _reportFields() {
    const reportNumber = ++this._lastFieldsReportNumber;
    const frameEntries = [...this._fieldsMessageByWorld].filter(
      ([world, { fields }]) => !this._isMainFrame(world) && fields.length > 0,
    );
    if (frameEntries.length > 0) await Promise.all(frameEntries.map(([world]) => this._updateFramePlacement(world)));
    const mainFields = this._mainFrameFieldsMessage;
    if (reportNumber !== this._lastFieldsReportNumber || !mainFields) return;
    const frameFields = frameEntries.flatMap(([world, { fields }]) =>
      fields.map((field) => ({ ...field, ...this._toClippedPictureRect(world, field) })),
    );
    const { is, scrollX, scrollY } = mainFields;
    const fields = [...mainFields.fields, ...frameFields.filter(({ width, height }) => width > 0 && height > 0)];
    this._page.events.emit("liveViewMessage", {
      message: { is, scrollX, scrollY, fields: fields.slice(0, maxReportedFields) },
      world: mainFields.world,
    });
  }

  private _onFocusChange(world: JavaScriptWorld, field: FocusedTextField | null) {
    const previousFocus = this._focusedDocument;
    // Ignores a document that reports its lost focus after another one has got the focus.
    if (!field && previousFocus && previousFocus.world !== world) return;
    clearTimeout(this._focusLossTimer);
    if (!field) {
      const reportFocusLoss = () => {
        this._focusedDocument = undefined;
        this._page.events.emit("liveViewMessage", { message: { is: "focus", field }, world });
      };
      if (previousFocus) this._focusLossTimer = setTimeout(reportFocusLoss, focusLossDelayMs);
      else reportFocusLoss();
      return;
    }
    if (previousFocus?.world !== world || previousFocus.focusNumber !== field.focus)
      this._lastFocusNumberSentToClient++;
    this._focusedDocument = { world, focusNumber: field.focus };
    const focusMessage = { is: "focus", field: { ...field, focus: this._lastFocusNumberSentToClient } } as const;
    if (this._isMainFrame(world)) this._page.events.emit("liveViewMessage", { message: focusMessage, world });
    else unawaited(this._forwardFrameMessageToClient(focusMessage, world), "focus");
  }

  /** Sends a frame's message to the client, with positions converted to those in the box that shows the page. */
  private async _forwardFrameMessageToClient(message: LiveViewScriptMessage, world: JavaScriptWorld) {
    const isList = message.is === "list" || message.is === "picker";
    // Measures the frame, but not at each typed letter, which also reports the focus.
    if (isList || message.is === "selection" || (message.is === "focus" && !this._framePlacements.has(world)))
      await this._updateFramePlacement(world);
    const sendToLiveView = (pageMessage: LiveViewScriptMessage) =>
      this._page.events.emit("liveViewMessage", { message: pageMessage, world });
    const moveToPage = <R extends Rect>(rect: R): R => ({ ...rect, ...this._toClippedPictureRect(world, rect) });
    if (isList) sendToLiveView({ ...message, rect: moveToPage(message.rect) });
    else if (message.is === "selection" && message.selection) {
      const { start, end } = message.selection;
      sendToLiveView({
        is: "selection",
        selection: { ...message.selection, start: moveToPage(start), end: moveToPage(end) },
      });
    } else if (message.is !== "focus") sendToLiveView(message);
    // Skips the focus if another document has got it meanwhile.
    else if (this._focusedDocument?.world === world)
      sendToLiveView({ is: "focus", field: message.field && moveToPage(message.field) });
  }
}
