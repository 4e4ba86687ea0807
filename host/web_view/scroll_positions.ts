import type { PageScriptCaller } from "./documents.ts";
import type { BoxScrollPosition } from "./page_script_messages.ts";
import type { CommandResult } from "./protocol.ts";

interface ScrollPosition {
  x: number;
  y: number;
  boxes: BoxScrollPosition[];
}

/**
 * Remembers where the user was in each entry of a page's history, and returns there even if the page draws its content
 * only after loading. Never scrolls once the user has begun to use the document.
 */
export class ScrollPositions {
  private readonly _page: PageScriptCaller;
  private readonly _positionsByEntryId = new Map<number, ScrollPosition>();
  /** Id of the current history entry. Undefined until the engine has told it after a navigation. */
  private _entryId: number | undefined;
  private _position: ScrollPosition = { x: 0, y: 0, boxes: [] };
  /** Where the user was when they left the current history entry. Undefined: the entry is new. */
  private _previousPosition: ScrollPosition | undefined;
  private _isReachedByHistoryStep = false;
  private _isDocumentUsed = false;
  private _isRestoring = false;

  constructor(page: PageScriptCaller) {
    this._page = page;
  }

  onNewDocument(isReachedByHistoryStep: boolean) {
    this._storePosition();
    this._entryId = this._previousPosition = undefined;
    this._position = { x: 0, y: 0, boxes: [] };
    this._isReachedByHistoryStep = isReachedByHistoryStep;
    this._isDocumentUsed = this._isRestoring = false;
  }

  onHistoryChanged({ entries, currentIndex }: CommandResult<"Page.getNavigationHistory">) {
    const id = entries[currentIndex]?.id;
    if (id === this._entryId) return;
    this._storePosition();
    for (const oldId of this._positionsByEntryId.keys())
      if (!entries.some((entry) => entry.id === oldId)) this._positionsByEntryId.delete(oldId);
    if (this._entryId === undefined) this._previousPosition = this._positionsByEntryId.get(id ?? 0);
    // Forgets the boxes when the web page shows another address itself, as their selectors may fit other boxes there.
    else this._position = { ...this._position, boxes: [] };
    this._entryId = id;
  }

  private _storePosition() {
    // Keeps the previous position while the user hasn't used the document, which may not be tall enough yet.
    if (this._entryId !== undefined && (this._isDocumentUsed || !this._previousPosition))
      this._positionsByEntryId.set(this._entryId, this._position);
  }

  onScrolled({ x, y, boxes }: ScrollPosition) {
    this._position = { x, y, boxes };
  }

  /** Called when the user touches, clicks, scrolls or types in the page. */
  onPageUsed() {
    if (this._isDocumentUsed) return;
    this._isDocumentUsed = true;
    if (this._isRestoring) this._page.callPageScript("stopRestoringScroll", []).catch(() => undefined);
  }

  /** Called when the document has loaded and its history entry is known. */
  onLoadStop() {
    if (this._isReachedByHistoryStep) this.restore();
  }

  /** Scrolls to the previous position as soon as the document is tall enough, unless the user has begun to use it. */
  restore() {
    if (!this._previousPosition || this._isDocumentUsed) return;
    this._isRestoring = true;
    const { x, y, boxes } = this._previousPosition;
    this._page.callPageScript("restoreScroll", [x, y, boxes]).catch(() => undefined);
  }
}
