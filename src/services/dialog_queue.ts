import { errorText, log } from "../utils/log.ts";

interface DialogRequest {
  showDialog: () => Promise<unknown>;
  name: string;
  isMounted: () => boolean;
  priority: number;
}

const collectionPeriodMs = 500;
const maxAuthGateWaitMs = 15_000;
const pauseBetweenDialogsMs = 100;

/** Keeps dialogs waiting at start-up while the app restores the user's sign-in to the cloud. */
class AuthGate {
  private _resolveOpened!: () => void;
  isOpen = false;
  readonly whenOpened = new Promise<void>((open) => {
    this._resolveOpened = open;
  });

  open() {
    this.isOpen = true;
    this._resolveOpened();
  }
}

/** Shows the dialogs that are requested at start-up one after the other, the highest priority first. */
class DialogQueueClass {
  /** Called once, when no dialog is left. */
  onQueueEmpty: (() => void) | undefined;
  private _pendingDialogs: DialogRequest[] = [];
  private _authGate: AuthGate | undefined;
  private _isCollecting = false;
  private _isShowing = false;
  private _isWaitingForGate = false;

  /**
   * Makes the next dialog wait until `completeAuthGate` is called, for at most 15 seconds. Without that call, each
   * later dialog waits as well.
   */
  holdDialogsUntilAuth() {
    this._authGate = new AuthGate();
  }

  completeAuthGate() {
    if (!this._authGate || this._authGate.isOpen) return;
    log("DialogQueue: Auth gate completed");
    this._authGate.open();
  }

  /**
   * Adds a dialog. `showDialog` opens the dialog and resolves when it is closed. The dialog is skipped if `isMounted`
   * returns false at its turn.
   */
  enqueue(showDialog: () => Promise<unknown>, name: string, priority: number, isMounted = () => true) {
    log(`DialogQueue: Enqueuing dialog '${name}' with priority ${priority}`);
    const insertionIndex = this._pendingDialogs.findIndex((queued) => queued.priority < priority);
    const dialogRequest = { showDialog, name, priority, isMounted };
    if (insertionIndex < 0) this._pendingDialogs.push(dialogRequest);
    else this._pendingDialogs.splice(insertionIndex, 0, dialogRequest);
    if (!this._isCollecting) this._showNextWhenReady();
  }

  /** Shows no dialog for half a second, so that the one with the highest priority comes first. */
  startCollectingDialogs() {
    if (this._isCollecting) return;
    this._isCollecting = true;
    setTimeout(() => {
      this._isCollecting = false;
      this._showNextWhenReady();
    }, collectionPeriodMs);
  }

  private _showNextWhenReady() {
    // Returns if another call already shows dialogs or waits for the gate, so that a dialog added meanwhile doesn't
    // start a second wait.
    if (this._isCollecting || this._isShowing || this._isWaitingForGate) return;
    if (this._authGate && !this._authGate.isOpen) {
      this._isWaitingForGate = true;
      log("DialogQueue: Waiting for auth gate...");
      let timer: ReturnType<typeof setTimeout>;
      const gateTimeout = new Promise<void>((done) => {
        timer = setTimeout(() => {
          log("DialogQueue: Auth gate timeout (15s), proceeding anyway");
          done();
        }, maxAuthGateWaitMs);
      });
      void Promise.race([this._authGate.whenOpened, gateTimeout]).then(() => {
        clearTimeout(timer);
        this._isWaitingForGate = false;
        if (!this._isCollecting) this._showNextOrNotifyEmpty();
      });
      return;
    }
    this._showNextOrNotifyEmpty();
  }

  private _showNextOrNotifyEmpty() {
    let dialogRequest = this._pendingDialogs.shift();
    while (dialogRequest && !dialogRequest.isMounted()) {
      log(`DialogQueue: Context for '${dialogRequest.name}' is no longer mounted, skipping`);
      dialogRequest = this._pendingDialogs.shift();
    }
    if (dialogRequest) {
      void this._runDialog(dialogRequest);
      return;
    }
    const callback = this.onQueueEmpty;
    if (!callback) return;
    log("DialogQueue: Queue is empty, executing onQueueEmpty callback");
    this.onQueueEmpty = undefined;
    callback();
  }

  private async _runDialog({ name, showDialog }: DialogRequest) {
    this._isShowing = true;
    log(`DialogQueue: Showing dialog '${name}'`);
    try {
      await showDialog();
      log(`DialogQueue: Dialog '${name}' processed successfully`);
    } catch (error) {
      log(`DialogQueue: Error in dialog '${name}': ${errorText(error)}`);
    }
    this._isShowing = false;
    setTimeout(() => this._showNextWhenReady(), pauseBetweenDialogsMs);
  }
}

export const createDialogQueue = () => new DialogQueueClass();

export const DialogQueue = createDialogQueue();
