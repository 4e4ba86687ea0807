import type { WebPageDialog, WebPageDialogAnswer } from "../../src/platform/web_views.ts";
import { RateLimiter } from "../../src/utils/rate_limiter.ts";
import type { EventParams, ProtocolSession } from "./protocol.ts";

const maxTextLength = 10_000;
/** Delays the answers to a page that opens dialogs in a loop, which would otherwise keep the host busy, too. */
const unseenDialogDurationMs = 1000;

interface PageOfDialogs {
  readonly session: ProtocolSession;
  readonly viewId: string;
  readonly onCloseDecided: ((hasClosed: boolean) => void) | undefined;
  emit(event: { is: "dialog"; dialog: WebPageDialog | null }): void;
}

/** Reports a page's dialogs to the client. The page is blocked until the user answers, however late. */
export class PageDialogs {
  private readonly _page: PageOfDialogs;
  private readonly _rateLimiter = new RateLimiter(10, 20_000);
  private _lastDialogNumber = 0;
  /** The open dialog that the client shows. Null: none. */
  shownDialog: WebPageDialog | null = null;

  constructor(page: PageOfDialogs) {
    this._page = page;
    page.session.on("Page.javascriptDialogOpening", (dialog) => this._onOpening(dialog));
    page.session.on("Page.javascriptDialogClosed", () => {
      this._lastDialogNumber++;
      if (!this.shownDialog) return;
      this.shownDialog = null;
      page.emit({ is: "dialog", dialog: null });
    });
  }

  private _onOpening({ type, message, defaultPrompt, url }: EventParams<"Page.javascriptDialogOpening">) {
    const page = this._page;
    const number = ++this._lastDialogNumber;
    if (type === "beforeunload" && page.onCloseDecided) {
      // Keeps the page open and running. The client shows the tab, and only then asks the user.
      this._closeDialog({ accept: false });
      page.onCloseDecided(false);
    } else if (page.viewId && this._rateLimiter.tryAcquire()) {
      this.shownDialog = {
        number,
        kind: type,
        message: message.slice(0, maxTextLength),
        initial: (defaultPrompt ?? "").slice(0, maxTextLength),
        host: URL.canParse(url) ? new URL(url).host : "",
      };
      page.emit({ is: "dialog", dialog: this.shownDialog });
    } else {
      // Answers for the user, as no tab shows the page or the page opens dialogs in a loop. Only allows leaving the page.
      const answerUnlessClosed = () => {
        if (number === this._lastDialogNumber) this._closeDialog({ accept: type === "beforeunload" });
      };
      setTimeout(answerUnlessClosed, page.viewId ? unseenDialogDurationMs : 0);
    }
  }

  /** Answers the dialog with this number. Ignores the answer if that dialog has closed, as the next one may be open. */
  answer(dialogNumber: number, answer: WebPageDialogAnswer) {
    if (dialogNumber === this.shownDialog?.number) this._closeDialog(answer);
  }

  get isAskingWhetherToLeave() {
    return this.shownDialog?.kind === "beforeunload";
  }
  /**
   * Cancels the open dialog before the page is left. Otherwise, the engine would leave the page without asking about
   * unsaved text.
   */
  cancelShownDialog() {
    if (this.shownDialog) this._closeDialog({ accept: false });
  }

  private _closeDialog({ accept, typedText }: WebPageDialogAnswer) {
    this._page.session.post("Page.handleJavaScriptDialog", { accept, promptText: typedText });
  }
}
