import { makeAutoObservable } from "mobx";
import { the } from "../../config/registry.ts";
import type { WarSortType } from "../../models/chaining/war_settings.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { hasActiveRangeFilters } from "../../providers/war/war_filters.ts";
import { keepGameDataUpdated } from "../../services/game_actions.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";

/** Minimum time between refreshes when the user returns to the page. */
const minReturnRefreshIntervalSeconds = 30;
/** How often a visible roster is refreshed automatically. */
const autoRefreshIntervalSeconds = 60;
/** How soon a visible roster is refreshed again if the last update was incomplete. */
const refreshIntervalAfterErrorSeconds = 15;
/** Minimum time between refreshes caused by filter changes, because the game limits the requests per minute. */
const minFilterChangeRefreshIntervalSeconds = 10;
/** Number of members above which a message says that a full update takes a while. */
const slowUpdateMemberCount = 60;
/** Groups the toasts about roster updates, so that a new toast replaces the previous one. */
const replaceableUpdateToastSubject = "war update";
/** Labels of the sort orders that need data from a full update. */
const labelsOfSortsNeedingFullUpdate: Partial<Record<WarSortType, string>> = {
  lifeDes: "Life Descending",
  lifeAsc: "Life Ascending",
  bounty: "Bounty Amount",
};

/** Returns "current SORT selection ... requires a FULL UPDATE", or "" if the current sort order needs none. */
function getFullUpdateHintIfNeeded(): string {
  const label = labelsOfSortsNeedingFullUpdate[the("WarController").currentSort];
  return label
    ? `current SORT selection (${label}) requires a FULL UPDATE (LONG-PRESS) to retrieve the necessary details!`
    : "";
}

/** Refreshes the war roster automatically or on request, and shows the result. */
export class WarPageState {
  #hasBeenShown = false;
  #closeFilterToast: () => void = () => undefined;
  #fullUpdatePromise: Promise<void> | null = null;

  constructor() {
    makeAutoObservable(this, {}, { autoBind: true });
  }

  /**
   * Refreshes the roster when the page becomes visible, unless the last update is recent and the user hasn't acted in the
   * game since.
   */
  async refreshOnShow() {
    const isFirstTime = !this.#hasBeenShown;
    this.#hasBeenShown = true;
    // Loads battle scores even without a full refresh: the user may have enabled them in the settings meanwhile.
    const { memberUpdater } = the("WarController");
    memberUpdater.fetchBattleScoresIfPreferred();
    await memberUpdater.updateSilentlyIfOlderThan(minReturnRefreshIntervalSeconds);
    const fullUpdateHint = getFullUpdateHintIfNeeded();
    if (isFirstTime && fullUpdateHint !== "" && the("WarController").members.length > 0)
      showToast({ text: `Your ${fullUpdateHint}`, color: toastPalette.orange, seconds: 5 });
  }

  /** Refreshes the roster regularly until the returned function is called. */
  startAutoRefresh(): () => void {
    unawaited(this.refreshOnShow, "war roster");
    return keepGameDataUpdated(this._refreshIfDue);
  }
  private async _refreshIfDue() {
    const { factions, memberUpdater } = the("WarController");
    const intervalSeconds = memberUpdater.lastQuickUpdateError
      ? refreshIntervalAfterErrorSeconds
      : autoRefreshIntervalSeconds;
    if (factions.length > 0) await memberUpdater.updateSilentlyIfOlderThan(intervalSeconds);
  }

  async runQuickUpdateAndShowResult() {
    showToast({
      text: "Fetching information, please wait...",
      subject: replaceableUpdateToastSubject,
    });
    const isSamePlayer = createSamePlayerCheck();
    const { updatedCount, error } = await the("WarController").memberUpdater.updateAllQuickly();
    if (!isSamePlayer()) return;
    if (updatedCount === 0) {
      const text = error
        ? "There was a problem getting information from the API, please try again later!"
        : "No targets to update!";
      showToast({ text, subject: replaceableUpdateToastSubject, color: toastPalette.orange, seconds: 5 });
      return;
    }
    const [resultText, color] = error
      ? [`Updated ${updatedCount} war targets, but some data couldn't be loaded!`, toastPalette.orange]
      : [`Successfully updated ${updatedCount} war targets!`, toastPalette.green];
    const fullUpdateHint = getFullUpdateHintIfNeeded();
    const text = `${resultText}\n\nA quick update was performed (only stats, state and online status).`;
    showToast({
      text: fullUpdateHint ? `${text}\n\nNOTE: your ${fullUpdateHint}` : text,
      subject: replaceableUpdateToastSubject,
      color,
      seconds: 5,
    });
  }

  /** Runs a full update. Calls during an update share its result, so that only one message appears. */
  updateFilteredMembersFully(): Promise<void> {
    this.#fullUpdatePromise ??= this._fullyUpdateFilteredMembers().finally(() => {
      this.#fullUpdatePromise = null;
    });
    return this.#fullUpdatePromise;
  }

  private async _fullyUpdateFilteredMembers() {
    const warController = the("WarController");
    const memberCount = warController.filteredMembers.length;
    if (memberCount === 0) {
      showToast({ text: "No targets to update!", subject: replaceableUpdateToastSubject, color: toastPalette.orange });
      return;
    }
    if (memberCount > slowUpdateMemberCount) {
      const text = `Updating ${memberCount} war targets, this might take a while.\n\nExtra time needed to avoid issues with API request limits!`;
      showToast({
        text,
        subject: replaceableUpdateToastSubject,
        color: toastPalette.green,
      });
    }
    const isSamePlayer = createSamePlayerCheck();
    const { updatedCount, failedCount, totalCount, processedCount, isStopped } =
      await warController.memberUpdater.updateFilteredMembersFully();
    if (!isSamePlayer()) return;
    const [text, color] = isStopped
      ? [`Stopped after ${processedCount} of ${totalCount} war targets`, toastPalette.grey]
      : failedCount > 0
        ? [`Updated ${updatedCount} war targets, but ${failedCount} failed!`, toastPalette.orange]
        : [`Successfully updated ${updatedCount} war targets!`, toastPalette.green];
    showToast({ text, subject: replaceableUpdateToastSubject, color });
  }

  /** Changes a filter immediately, then refreshes the roster in the background. */
  changeFilterAndRefresh(changeFilter: () => void) {
    changeFilter();
    const { activeFilters, settingsWithoutUnusableStatFilters } = the("WarController");
    // Names the sheet's range filters if no switch is active: they may still hide members.
    const filterNames =
      activeFilters.length === 0 && hasActiveRangeFilters(settingsWithoutUnusableStatFilters)
        ? ["ranges"]
        : activeFilters;
    const text = filterNames.length === 0 ? "Showing all targets" : `Filters: ${filterNames.join(", ")}`;
    this.#closeFilterToast();
    this.#closeFilterToast = showToast({ text });
    const { memberUpdater } = the("WarController");
    unawaited(memberUpdater.updateSilentlyIfOlderThan(minFilterChangeRefreshIntervalSeconds), "war roster");
  }
}
