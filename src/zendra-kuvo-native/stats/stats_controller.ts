import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { log } from "../../utils/log.ts";

/** Measures how long the user has the app in front, starting with the first valid API key. */
export class StatsController {
  private _appUseStartedAt: number | undefined;

  /** Stores the time of the first valid API key and starts the timer. Later calls do nothing. */
  async logFirstLoginEver() {
    if ((await prefs.getStatsFirstLoginTimestamp()) !== 0) return;
    await prefs.setStatsFirstLoginTimestamp(clock.now());
    await this.startAppUseTimer();
    log("Stats: logged first login!");
  }

  /** Starts the timer when the app comes to the front, unless the user has never entered a valid API key. */
  async startAppUseTimer() {
    if (this._appUseStartedAt !== undefined || (await prefs.getStatsFirstLoginTimestamp()) === 0) return;
    this._appUseStartedAt = clock.now();
  }

  /** Stops the timer and adds its seconds to the stored total. */
  async stopAndSaveTimer() {
    const startedAt = this._appUseStartedAt;
    if (startedAt === undefined) return;
    this._appUseStartedAt = undefined;
    const seconds = Math.max(0, Math.round((clock.now() - startedAt) / 1000));
    await prefs.setStatsCumulatedAppUseSeconds((await prefs.getStatsCumulatedAppUseSeconds()) + seconds);
  }
}
