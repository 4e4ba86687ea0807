/** Time after a tap or key press in which it counts as the reason for what the page does, as in ordinary browsers. */
const validityMs = 5000;
/**
 * Time after which the server has surely responded to the user's last input, in case the page doesn't report that. Until
 * then the page isn't frozen, so that it can finish what the user has started.
 */
const maxResponseWaitMs = 10_000;
const minOtherProgramUrlIntervalMs = 10_000;
const isRecent = (at: number) => Date.now() - at < validityMs;

/**
 * Remembers what the user has done in a page, and decides what the page may do for that reason: download a file, open a
 * tab, or start another program.
 */
export class UserActions {
  /** When the user last tapped, typed or navigated in this page, in epoch milliseconds. 0: never. */
  private _lastActionAt: number;
  /** When the user last tapped or typed in the current document, in epoch milliseconds. 0: never. */
  private _lastInputInDocumentAt: number;
  /** Whether the user has tapped, typed or navigated in this page since its last download. */
  private _isDownloadAllowed: boolean;
  /** The last click or key press that opens a link in a new tab. Undefined once a tab has used it up. */
  private _newTabPress: { at: number; isShiftPressed: boolean } | undefined;
  private _lastOtherProgramUrl = { lastActionAt: -1, at: 0 };
  private _responseTimer: NodeJS.Timeout | undefined;
  private readonly _onMaxResponseWaitOver: () => void;

  /** `openerActions`: those in the page that has opened this one. They count here, too. */
  constructor(openerActions: UserActions | undefined, onMaxResponseWaitOver: () => void) {
    this._onMaxResponseWaitOver = onMaxResponseWaitOver;
    this._lastActionAt = openerActions?._lastActionAt ?? 0;
    this._lastInputInDocumentAt = openerActions?._lastInputInDocumentAt ?? 0;
    this._isDownloadAllowed = openerActions?._isDownloadAllowed ?? false;
  }

  /** Records that the user has tapped, clicked or typed in the page. */
  recordInput() {
    this.recordAppNavigation();
    this._lastInputInDocumentAt = this._lastActionAt;
    clearTimeout(this._responseTimer);
    this._responseTimer = setTimeout(() => {
      this._responseTimer = undefined;
      this._onMaxResponseWaitOver();
    }, maxResponseWaitMs).unref();
  }

  /** Whether the server may still have to respond to the user's last input. */
  get mayAwaitResponse() {
    return this._responseTimer !== undefined;
  }

  recordAppNavigation() {
    this._lastActionAt = Date.now();
    this._isDownloadAllowed = true;
  }

  onNewDocument() {
    this._lastInputInDocumentAt = 0;
  }

  get hasInputInDocument() {
    return this._lastInputInDocumentAt !== 0;
  }
  /** Whether the user has tapped or typed in the current document within the last five seconds. */
  get hasRecentInputInDocument() {
    return isRecent(this._lastInputInDocumentAt);
  }

  /**
   * Returns whether the page may send the user a file without a question. The user's last action allows only one file, as
   * in ordinary browsers, but without a time limit, as the server may be slow.
   */
  consumeDownloadPermission(): boolean {
    const isAllowed = this._isDownloadAllowed;
    this._isDownloadAllowed = false;
    return isAllowed;
  }

  /** Records a click or key press that opens a link in a new tab, which Shift brings to the front. */
  recordNewTabPress(isShiftPressed: boolean) {
    this._newTabPress = { at: Date.now(), isShiftPressed };
  }
  /**
   * Returns how a link opens in a new tab. Each press allows only one such tab, as scripts can open them, too.
   */
  consumeNewTabPress(): { isByTap: boolean; isInBackground: boolean } {
    const press = this._newTabPress;
    this._newTabPress = undefined;
    return { isByTap: press !== undefined && isRecent(press.at), isInBackground: !press?.isShiftPressed };
  }

  /**
   * Returns whether the page may start another program now. Repetitions aren't allowed until the next user action or for
   * ten seconds, as several events announce the same link and a page may retry in a loop.
   */
  tryUseForOtherProgram(): boolean {
    const now = Date.now();
    const isRepetition =
      this._lastActionAt === this._lastOtherProgramUrl.lastActionAt &&
      now - this._lastOtherProgramUrl.at < minOtherProgramUrlIntervalMs;
    if (!isRepetition) this._lastOtherProgramUrl = { lastActionAt: this._lastActionAt, at: now };
    return !isRepetition;
  }
}
