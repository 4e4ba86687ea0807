import { makeAutoObservable } from "mobx";
import { the } from "../../config/registry.ts";
import type { WarSortType } from "../../models/chaining/war_settings.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { hasActiveRangeFilters } from "../../providers/war/war_filters.ts";
import type { WarUpdates } from "../../providers/war/war_updates.ts";
import { clock, ticker } from "../../utils/clock.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Who comes back within this time sees what they left. So long it also rests after the game didn't tell all. */
const freshSeconds = 30;
/** Who watches the roster sees it change by itself. */
const watchedSeconds = 60;
/** Who tries one switch after the other doesn't use up the calls that the game allows in a minute. */
const stillTrueSeconds = 10;
/** From here on a full update takes more than half a minute. */
const manyMembers = 60;
/** What its toasts are about. */
const about = "war update";
/** They go by what only a full update brings. */
const sortsOfDetails: Partial<Record<WarSortType, string>> = {
  lifeDes: "Life Descending",
  lifeAsc: "Life Ascending",
  bounty: "Bounty Amount",
};

function hintForSort(): string {
  const label = sortsOfDetails[the("WarController").currentSort];
  return label
    ? `current SORT selection (${label}) requires a FULL UPDATE (LONG-PRESS) to retrieve the necessary details!`
    : "";
}

/** Brings the roster up to date as the player comes, taps and filters, and tells them how it went. */
export class WarPageState {
  private _updatedAt = 0;
  private _endToast: () => void = () => undefined;
  private _full: Promise<void> | null = null;

  constructor() {
    makeAutoObservable<WarPageState, "_updatedAt" | "_endToast" | "_full" | "_age">(
      this,
      { _updatedAt: false, _endToast: false, _full: false, _age: false },
      { autoBind: true },
    );
  }

  /** The page came in front of the player. */
  async show() {
    const isFirst = this._updatedAt === 0;
    // They may have begun to prefer them elsewhere.
    the("WarController").updates.fetchScores();
    if (this._age < freshSeconds) return;
    await this._updateBeside();
    const hint = hintForSort();
    if (isFirst && hint !== "" && the("WarController").members.length > 0)
      showToast({ text: `Your ${hint}`, color: toastColors.orange, seconds: 5 });
  }

  /** Keeps what the player watches up to date, until the returned function is called. */
  follow(): () => void {
    unawaited(this.show, "war roster");
    return ticker.every(1, this._look);
  }
  private _look() {
    const { factions, updates } = the("WarController");
    const isDue = this._age >= (updates.lastError ? freshSeconds : watchedSeconds) && factions.length > 0;
    if (isDue) unawaited(this._updateBeside(), "war roster");
  }

  async updateQuickly() {
    showToast({ text: "Fetching information, please wait...", subject: about, isAboutWorkInProgress: true });
    const isSame = createSamePlayerCheck();
    const { updatedCount: updated, error } = await this._update(the("WarController").updates.updateQuickly);
    if (!isSame()) return;
    if (updated === 0) {
      const text = error
        ? "There was a problem getting information from the API, please try again later!"
        : "No targets to update!";
      showToast({ text, subject: about, color: toastColors.orange, seconds: 5 });
      return;
    }
    const [result, color] = error
      ? [`Updated ${updated} war targets, but the game didn't tell all!`, toastColors.orange]
      : [`Successfully updated ${updated} war targets!`, toastColors.green];
    const hint = hintForSort();
    const text = `${result}\n\nA quick update was performed (only stats, state and online status).`;
    showToast({ text: hint ? `${text}\n\nNOTE: your ${hint}` : text, subject: about, color, seconds: 5 });
  }

  /** Who presses again before it shows how far it is hears of it once. */
  updateFully(): Promise<void> {
    this._full ??= this._updateFully().finally(() => {
      this._full = null;
    });
    return this._full;
  }

  private async _updateFully() {
    const war = the("WarController");
    const count = war.visibleMembers.length;
    if (count === 0) {
      showToast({ text: "No targets to update!", subject: about, color: toastColors.orange });
      return;
    }
    if (count > manyMembers) {
      const text = `Updating ${count} war targets, this might take a while.\n\nExtra time needed to avoid issues with API request limits!`;
      showToast({ text, subject: about, color: toastColors.green, isAboutWorkInProgress: true });
    }
    this._updatedAt = clock.seconds();
    const { updatedCount, failedCount, totalCount, doneCount, isStopped } = await war.updates.updateFully();
    const [text, color] = isStopped
      ? [`Stopped after ${doneCount} of ${totalCount} war targets`, toastColors.grey]
      : failedCount > 0
        ? [`Updated ${updatedCount} war targets, but ${failedCount} failed!`, toastColors.orange]
        : [`Successfully updated ${updatedCount} war targets!`, toastColors.green];
    showToast({ text, subject: about, color });
  }

  /** The roster answers at once; what the game says of it comes when it comes. */
  filter(change: () => void) {
    change();
    const { activeFilters, effectiveSettings: settingsInForce } = the("WarController");
    // With the last switch off the sheet's ranges may still hide somebody.
    const filters = activeFilters.length === 0 && hasActiveRangeFilters(settingsInForce) ? ["ranges"] : activeFilters;
    const text = filters.length === 0 ? "Showing all targets" : `Filters: ${filters.join(", ")}`;
    this._endToast();
    this._endToast = showToast({ text });
    if (this._age >= stillTrueSeconds) unawaited(this._updateBeside(), "war roster");
  }

  /** In seconds; long also when the clock was set back meanwhile. */
  private get _age(): number {
    return Math.abs(clock.seconds() - this._updatedAt);
  }

  /** Also beside a full update, which may take minutes, but not while that waits for the game to answer again. */
  private async _updateBeside() {
    const { currentRun: running, updateInBackground: follow } = the("WarController").updates;
    if (!running?.isBlocked) await this._update(follow);
  }

  private _update(ask: WarUpdates["updateQuickly"]) {
    this._updatedAt = clock.seconds();
    return ask();
  }
}
