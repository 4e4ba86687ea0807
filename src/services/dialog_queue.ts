import { errorText, log } from "../utils/log.ts";

interface DialogRequest {
  builder: () => Promise<unknown>;
  name: string;
  isMounted: () => boolean;
  priority: number;
}

const collectMs = 500;
const gateMs = 15_000;
const pauseMs = 100;

class AuthGate {
  private _open!: () => void;
  isOpen = false;
  readonly opened = new Promise<void>((open) => {
    this._open = open;
  });

  open() {
    this.isOpen = true;
    this._open();
  }
}

/** Shows the dialogs that compete for the player's attention at start one at a time, the most important first. */
class DialogQueueClass {
  onQueueEmpty: (() => void) | undefined;
  private _pending: DialogRequest[] = [];
  private _gate: AuthGate | undefined;
  private _collecting = false;
  private _showing = false;
  private _waiting = false;

  /** While the gate is set and closed, showing waits for it, at most 15 s. */
  setAuthGate() {
    this._gate = new AuthGate();
  }

  completeAuthGate() {
    if (!this._gate || this._gate.isOpen) return;
    log("DialogQueue: Auth gate completed");
    this._gate.open();
  }

  /** `builder` shows the dialog and resolves when it is closed. */
  enqueue(builder: () => Promise<unknown>, name: string, priority: number, isMounted = () => true) {
    log(`DialogQueue: Enqueuing dialog '${name}' with priority ${priority}`);
    const place = this._pending.findIndex((other) => other.priority < priority);
    const request = { builder, name, priority, isMounted };
    if (place < 0) this._pending.push(request);
    else this._pending.splice(place, 0, request);
    if (!this._collecting) this._next();
  }

  startCollectingDialogs() {
    if (this._collecting) return;
    this._collecting = true;
    setTimeout(() => {
      this._collecting = false;
      this._next();
    }, collectMs);
  }

  private _next() {
    // One pass waits at the gate for all: a dialog enqueued meanwhile must not start a second one.
    if (this._collecting || this._showing || this._waiting) return;
    if (this._gate && !this._gate.isOpen) {
      this._waiting = true;
      log("DialogQueue: Waiting for auth gate...");
      let timer: ReturnType<typeof setTimeout>;
      const timeout = new Promise<void>((done) => {
        timer = setTimeout(() => {
          log("DialogQueue: Auth gate timeout (15s), proceeding anyway");
          done();
        }, gateMs);
      });
      void Promise.race([this._gate.opened, timeout]).then(() => {
        clearTimeout(timer);
        this._waiting = false;
        if (!this._collecting) this._show();
      });
      return;
    }
    this._show();
  }

  private _show() {
    let request = this._pending.shift();
    while (request && !request.isMounted()) {
      log(`DialogQueue: Context for '${request.name}' is no longer mounted, skipping`);
      request = this._pending.shift();
    }
    if (request) {
      void this._run(request);
      return;
    }
    const callback = this.onQueueEmpty;
    if (!callback) return;
    log("DialogQueue: Queue is empty, executing onQueueEmpty callback");
    this.onQueueEmpty = undefined;
    callback();
  }

  private async _run({ name, builder }: DialogRequest) {
    this._showing = true;
    log(`DialogQueue: Showing dialog '${name}'`);
    try {
      await builder();
      log(`DialogQueue: Dialog '${name}' processed successfully`);
    } catch (error) {
      log(`DialogQueue: Error in dialog '${name}': ${errorText(error)}`);
    }
    this._showing = false;
    setTimeout(() => this._next(), pauseMs);
  }
}

export const createDialogQueue = () => new DialogQueueClass();

export const DialogQueue = createDialogQueue();
