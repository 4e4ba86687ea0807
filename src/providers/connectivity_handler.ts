/*
 * Keeps an observable flag for whether the internet can be reached, fed by one initial check and
 * then by the platform's events. Until `initialize` has run, the flag stays false, and waiting for
 * a connection ends only by the time limit.
 */
import { makeAutoObservable, runInAction, when } from "mobx";
import { platform } from "../platform/platform.ts";
import { errorText, log } from "../utils/log.ts";

const logName = "CONNECTIVITY";
const maxInternetWaitMs = 10_000;

/** Watches whether the internet can be reached. Only used if remote configuration enables it. */
export class ConnectivityHandler {
  static readonly instance = new ConnectivityHandler();

  isEnabled = false;
  hasInternet = false;
  /** Resolves once the first reachability check has succeeded or failed. */
  readonly initialized: Promise<void>;
  private _resolveInitialized!: () => void;
  private _initialization: Promise<void> | undefined;

  constructor() {
    this.initialized = new Promise((complete) => {
      this._resolveInitialized = complete;
    });
    makeAutoObservable(this, { initialized: false }, { autoBind: true });
  }

  initialize(): Promise<void> {
    this._initialization ??= this._startMonitoring();
    return this._initialization;
  }

  async waitForInternetConnection() {
    if (this.hasInternet) return;
    log("No internet. Waiting for it to be established...", logName);
    try {
      // Rejects after the time limit. The `catch` turns this into a normal return, so callers must
      // read `hasInternet` to learn how the wait ended.
      await when(() => this.hasInternet, { timeout: maxInternetWaitMs });
      log("Internet connection established!", logName);
    } catch {
      log("Timeout waiting for internet after 10 seconds.", logName);
    }
  }

  private async _startMonitoring() {
    try {
      // Subscribes before the first check, so that later changes still arrive if the check fails.
      platform().on("gameReachability", (online) => {
        if (online === this.hasInternet) return;
        log(`Internet status changed to: ${online}`, logName);
        runInAction(() => {
          this.hasInternet = online;
        });
      });
      const online = await platform().gameReachability.isGameReachable();
      runInAction(() => {
        this.hasInternet = online;
      });
      log(`Initial internet status: ${online ? "connected" : "disconnected"}`, logName);
    } catch (error) {
      log(`Error initializing connectivity: ${errorText(error)}`, logName);
    }
    // Also reached after a failure, as the `catch` doesn't rethrow. Otherwise code that awaits
    // `initialized` would hang.
    this._resolveInitialized();
  }
}
