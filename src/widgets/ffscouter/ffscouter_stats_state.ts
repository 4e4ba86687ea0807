import { makeAutoObservable, observableRef } from "mobx";
import type { Pages } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import type { FFScouterPlayerStats } from "../../models/ffscouter/player_stats.ts";
import { canUseFFScouter } from "../../providers/ffscouter/ffscouter_access.ts";
import { FFScouterComm } from "../../providers/ffscouter/ffscouter_comm.ts";
import { unawaited } from "../../utils/unawaited.ts";

type StatsOrLoadState =
  | { is: "loading" }
  /** The user has to agree to the use of FFScouter first. */
  | { is: "consent" }
  /** FFScouter is disabled for all users, or the configuration has no address for it. */
  | { is: "closed" }
  | { is: "stats"; stats: FFScouterPlayerStats }
  | { is: "error"; message: string; code: number | null };

/** Loads FFScouter's estimate of a player's strength each time the user opens the stats dialog. */
export class FFScouterStatsState {
  statsOrLoadState: StatsOrLoadState = { is: "loading" };
  private readonly _playerId: number;
  private _latestRequestNumber = 0;

  constructor(playerId: number) {
    this._playerId = playerId;
    makeAutoObservable(this, { statsOrLoadState: observableRef }, { autoBind: true });
    unawaited(this.fetchStats(), "battle score");
  }

  async fetchStats() {
    const requestNumber = ++this._latestRequestNumber;
    if (!canUseFFScouter()) {
      const hasUserAgreed = the("SettingsProvider").ffScouterEnabledStatus === 1;
      this._setStatsOrLoadState({ is: hasUserAgreed ? "closed" : "consent" });
      return;
    }
    this._setStatsOrLoadState({ is: "loading" });
    const result = await FFScouterComm.getStats(the("UserController").alternativeFFScouterKey, [this._playerId]);
    if (requestNumber !== this._latestRequestNumber) return;
    if (!result.success)
      this._setStatsOrLoadState({ is: "error", message: result.errorMessage, code: result.errorCode });
    else if (result.data[0]) this._setStatsOrLoadState({ is: "stats", stats: result.data[0] });
    else this._setStatsOrLoadState({ is: "error", message: "Error fetching data from FFScouter", code: null });
  }

  /**
   * Opens the dialog about FFScouter. When the user has closed it, loads the estimate again, because they may have
   * changed the key or their consent there.
   */
  async openInfoAndReloadStats(dialogProps: Pages["FFScouterInfoPageDialog"]) {
    await the("Navigation").openDialog("FFScouterInfoPageDialog", dialogProps);
    await this.fetchStats();
  }

  disableFFScouter() {
    the("SettingsProvider").ffScouterEnabledStatus = 0;
  }

  private _setStatsOrLoadState(statsOrLoadState: StatsOrLoadState) {
    this.statsOrLoadState = statsOrLoadState;
  }
}
