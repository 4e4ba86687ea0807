import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { log } from "../../utils/log.ts";

/** Measures how long the user has the app in front, starting with the first valid API key. */
export class StatsController {
  private _checkedInAt: number | undefined;

  async logFirstLoginEver() {
    if ((await prefs.getStatsFirstLoginTimestamp()) !== 0) return;
    await prefs.setStatsFirstLoginTimestamp(clock.now());
    await this.logCheckIn();
    log("Stats: logged first login!");
  }

  /** Starts the measurement, unless the user has never entered a valid API key. */
  async logCheckIn() {
    if (this._checkedInAt !== undefined || (await prefs.getStatsFirstLoginTimestamp()) === 0) return;
    this._checkedInAt = clock.now();
  }

  /** Adds the seconds since the check-in to the stored total. */
  async logCheckOut() {
    const since = this._checkedInAt;
    if (since === undefined) return;
    this._checkedInAt = undefined;
    const seconds = Math.max(0, Math.round((clock.now() - since) / 1000));
    await prefs.setStatsCumulatedAppUseSeconds((await prefs.getStatsCumulatedAppUseSeconds()) + seconds);
  }
}
