import { makeAutoObservable, runInAction, when } from "mobx";
import { platform } from "../platform/platform.ts";
import { errorText, log } from "../utils/log.ts";

const logName = "CONNECTIVITY";
const waitMs = 10_000;

/** Whether the internet can be reached. Remote configuration decides whether it watches at all. */
export class ConnectivityHandler {
  static readonly instance = new ConnectivityHandler();

  isEnabled = false;
  hasInternet = false;
  /** Resolves when the first answer is known, or its query failed. */
  readonly initialized: Promise<void>;
  private _complete!: () => void;
  private _started: Promise<void> | undefined;

  constructor() {
    this.initialized = new Promise((complete) => {
      this._complete = complete;
    });
    makeAutoObservable(this, { initialized: false }, { autoBind: true });
  }

  initialize(): Promise<void> {
    this._started ??= this._start();
    return this._started;
  }

  async waitForInternetConnection() {
    if (this.hasInternet) return;
    log("No internet. Waiting for it to be established...", logName);
    try {
      await when(() => this.hasInternet, { timeout: waitMs });
      log("Internet connection established!", logName);
    } catch {
      log("Timeout waiting for internet after 10 seconds.", logName);
    }
  }

  private async _start() {
    try {
      platform().on("reachability", (online) => {
        if (online === this.hasInternet) return;
        log(`Internet status changed to: ${online}`, logName);
        runInAction(() => {
          this.hasInternet = online;
        });
      });
      const online = await platform().reachability.isOnline();
      runInAction(() => {
        this.hasInternet = online;
      });
      log(`Initial internet status: ${online ? "connected" : "disconnected"}`, logName);
    } catch (error) {
      log(`Error initializing connectivity: ${errorText(error)}`, logName);
    }
    this._complete();
  }
}
