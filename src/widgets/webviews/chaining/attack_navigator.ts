import { makeAutoObservable, observableRef, runInAction, when } from "mobx";
import { find } from "../../../config/registry.ts";
import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import type { HealingPages } from "../../../models/browser/healing_pages.ts";
import type { OtherProfileKuvo } from "../../../models/profile/other_profile_kuvo.ts";
import { getGamePage } from "../../../services/game_page.ts";
import { getAttackUrl } from "../../../services/open_link.ts";
import { clock } from "../../../utils/clock.ts";
import { showToast, type ToastRequest } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import {
  fetchProfileWithinTimeLimit,
  findNextTarget,
  getTargetName,
  type NextTargetSearchResult,
} from "./next_target.ts";
import { createTargetInfoToast } from "./target_note.ts";

/** The parts of a browser's page that `AttackNavigator` uses. */
export interface NavigablePage {
  readonly currentUrl: string;
  /** Number of pages that the app or the user has opened here, including those that are still loading. */
  readonly openedPageCount: number;
  loadUrl(url: string): void;
  setBackButtonClosesBrowser(closesBrowser: boolean): void;
}

interface TargetSkipAndToastOptions {
  /** Returns whether targets that can't be attacked are skipped: at the start of a series, and later. */
  getTargetSkipSettings: () => { skipsAtStart: boolean; skipsLater: boolean };
  /** Text that explains how to end the series manually. */
  howToEndSeriesText?: string;
  /** Whether the toasts appear over the browser in split screen, not over the app. */
  areSplitScreenToastsOverBrowser: boolean;
}

/** Maximum number of targets that are skipped in one search. */
const maxSkippedBeforeFirstTarget = 10;
const maxSkippedBeforeNextTarget = 3;
/** Maximum time for loading a target's page. After that, "Next" works again. */
const maxPageLoadMs = 5000;

/** Returns the id of the player whose attack page this is. */
function getAttackedPlayerId(url: string): string | undefined {
  const page = getGamePage(url);
  return page?.kind === "attack" ? String(page.idInUrl) : undefined;
}

const skipReasonText = "either in jail, hospital or in a different country";

/** Leads the user through a series of attacks, from one target's page to the next. */
export class AttackNavigator {
  /** The current series of attacks; null while there is none, as in an ordinary tab. */
  series: ChainingPayload | null = null;
  /** Index of the current target in the series. */
  targetIndex = 0;
  /** Whether the next target is being searched for or its page is loading. */
  isLoadingTarget = false;
  /** Whether the panel with the chain's timer is shown above the web page. */
  isChainPanelShown = false;
  /** Ids of the targets that may have been attacked since their data was last refreshed. */
  private _attackedIdsToRefresh: readonly string[] = [];
  /** When the user last opened an attack of this series, in epoch milliseconds. */
  private _lastAttackTime = 0;
  #closeNoteToast: (() => void) | undefined;
  /**
   * Whether a healing page has been opened since the last search for a target. Reset when the user returns to the
   * attack.
   */
  private _hasOpenedHealingPage = false;
  /** Whether the user has closed the browser since the last search began. The search then ends without a message. */
  private _hasClosedBrowserDuringSearch = false;
  readonly #page: NavigablePage;
  readonly #targetSkipAndToastOptions: TargetSkipAndToastOptions;

  constructor(page: NavigablePage, options: TargetSkipAndToastOptions) {
    this.#page = page;
    this.#targetSkipAndToastOptions = options;
    makeAutoObservable<AttackNavigator, "_attackedIdsToRefresh">(
      this,
      {
        series: observableRef,
        _attackedIdsToRefresh: observableRef,
      },
      { autoBind: true },
    );
  }

  get isAtLastTarget(): boolean {
    return this.series !== null && this.targetIndex >= this.series.attackIdList.length - 1;
  }

  /** The current target and all later ones. The tab's next page continues with them if this page is replaced. */
  get seriesFromCurrentTarget(): ChainingPayload | null {
    if (!this.series) return null;
    const { attackIdList, attackNameList, attackNotesList, attackNotesColorList } = this.series;
    const visibleIndex = this._visibleTargetIndex;
    // Keeps the previous target in the returned series while the next one's page is loading, so that none is skipped.
    const startIndex = visibleIndex < 0 ? this.targetIndex : Math.min(visibleIndex, this.targetIndex);
    return {
      ...this.series,
      attackIdList: attackIdList.slice(startIndex),
      attackNameList: attackNameList.slice(startIndex),
      attackNotesList: attackNotesList.slice(startIndex),
      attackNotesColorList: attackNotesColorList.slice(startIndex),
      lastAttackTime: this._lastAttackTime,
    };
  }

  /**
   * The remaining series, with the ids of attacked targets that still have to be refreshed after a reload of the app.
   */
  get seriesToContinueAfterReload(): ChainingPayload | null {
    return (
      this.seriesFromCurrentTarget && {
        ...this.seriesFromCurrentTarget,
        previouslyAttackedIds: this._attackedIdsToRefresh,
      }
    );
  }

  /** The target's name while their page is shown or the first page is loading; null on other pages. */
  get visibleTargetName(): string | null {
    if (!this.series) return null;
    const index = this.#page.currentUrl === "" ? this.targetIndex : this._visibleTargetIndex;
    return index < 0 ? null : getTargetName(this.series, index);
  }

  /** Returns the name of the target whose attack page has this address; null for other addresses. */
  getAttackTargetNameByUrl(url: string): string | null {
    const { series } = this;
    const index = series?.attackIdList.indexOf(getAttackedPlayerId(url) ?? "") ?? -1;
    return series && index >= 0 ? getTargetName(series, index) : null;
  }

  /** Index of the target whose attack page is open; −1 on other pages. */
  private get _visibleTargetIndex(): number {
    return this.series?.attackIdList.indexOf(getAttackedPlayerId(this.#page.currentUrl) ?? "") ?? -1;
  }

  /** Starts a series and ends the previous one. The caller opens the first target's page. */
  startSeriesWithoutOpeningPage(series: ChainingPayload) {
    this.endSeriesAndRefreshTargets();
    this.series = structuredClone(series);
    this.targetIndex = 0;
    this._lastAttackTime = series.lastAttackTime ?? clock.now();
    this._attackedIdsToRefresh = [...new Set([...(series.previouslyAttackedIds ?? []), series.attackIdList[0]!])];
    // Creates the provider now, so that it has loaded the target list when `refreshAttackedTargets` needs it.
    find("TargetsProvider");
    this.isChainPanelShown = find("ChainStatusController")?.watcherActive ?? false;
  }

  endSeriesAndRefreshTargets() {
    this.refreshAttackedTargets();
    this.#closeNoteToast?.();
    this.series = null;
    this.isLoadingTarget = false;
  }

  /** Stops a running search. The series itself remains in its tab. */
  stopSearchAndRefreshTargets() {
    this._hasClosedBrowserDuringSearch = true;
    this.#closeNoteToast?.();
    this.refreshAttackedTargets();
  }

  /** Marks the visible target as attacked again, as the user may fight them only after returning to the browser. */
  markVisibleTargetAsAttacked() {
    const id = this.series?.attackIdList[this.targetIndex];
    if (id === undefined || this._visibleTargetIndex !== this.targetIndex) return;
    this._lastAttackTime = clock.now();
    if (!this._attackedIdsToRefresh.includes(id)) this._attackedIdsToRefresh = [...this._attackedIdsToRefresh, id];
  }

  /**
   * Checks the first target while their page is loading. Opens the next one if they can't be attacked, then shows the
   * user's note about the target.
   */
  skipUnavailableTargetsAtSeriesStart() {
    const { skipsAtStart } = this.#targetSkipAndToastOptions.getTargetSkipSettings();
    unawaited(this._findAndOpenTarget(0, skipsAtStart ? maxSkippedBeforeFirstTarget : 0), "first attack");
  }

  openNextTarget() {
    if (this.isLoadingTarget || !this.series) return;
    if (this.isAtLastTarget) {
      this._showToast({ text: "This is the last target" });
      return;
    }
    // Refreshes the last target at once in split screen, where the target list is visible.
    if (find("WebViewProvider")?.webViewSplitActive) this.refreshAttackedTargets(true);
    const { skipsLater } = this.#targetSkipAndToastOptions.getTargetSkipSettings();
    unawaited(
      this._findAndOpenTarget(this.targetIndex + 1, skipsLater ? maxSkippedBeforeNextTarget : 0),
      "next attack",
    );
  }

  toggleChainPanel() {
    this.isChainPanelShown = !this.isChainPanelShown;
  }

  /** Opens a healing page. The browser's back button then returns to the attack. */
  openHealingPage({ url }: HealingPages) {
    this._hasOpenedHealingPage = true;
    this.#page.loadUrl(url);
    this.#page.setBackButtonClosesBrowser(false);
  }

  /**
   * Returns from a healing page to the current target. Going back in the history could lead to the previous target.
   * Returns false if no healing page was opened.
   */
  returnToAttackIfHealing(): boolean {
    const { series, _hasOpenedHealingPage } = this;
    this._hasOpenedHealingPage = false;
    if (!series || !_hasOpenedHealingPage) return false;
    this.#page.loadUrl(getAttackUrl(series.attackIdList[this.targetIndex]!));
    return true;
  }

  /** Refreshes the data of the attacked targets in the user's target list or in the war's member list. */
  refreshAttackedTargets(usesBriefToast = false) {
    const { series, _attackedIdsToRefresh } = this;
    if (!series || series.skipUpdateAfterAttacks) return;
    this._attackedIdsToRefresh = [];
    const targetsProvider = find("TargetsProvider");
    const war = find("WarController");
    const isListedTarget = (id: string) =>
      series.warMembers ? war?.getMember(Number(id)) : targetsProvider?.findTarget(Number(id));
    const ids = _attackedIdsToRefresh.filter(isListedTarget);
    const refreshTargets = series.warMembers
      ? war?.updateSomeMembersAfterAttack
      : targetsProvider?.updateTargetsAfterAttacks;
    if (!refreshTargets || ids.length === 0) return;
    unawaited(refreshTargets(ids), "attacked targets");
    const scheduledText = `${ids.length} attacked target${ids.length === 1 ? "" : "s"} will auto update in a few seconds!`;
    const updatingText = series.warMembers ? "Updating member" : "Updating target";
    this._showToast({ text: usesBriefToast ? updatingText : scheduledText, seconds: usesBriefToast ? 1 : 4 });
  }

  /**
   * Opens the first target from index `startIndex` on that can be attacked. After `maxSkipped` skipped targets, the
   * next one is opened unchecked. With `maxSkipped` 0, that is the target at `startIndex`.
   */
  private async _findAndOpenTarget(startIndex: number, maxSkipped: number) {
    const { series } = this;
    if (!series) return;
    const hasUserOpenedOtherPage = this._watchForOpenedPages();
    this._hasOpenedHealingPage = false;
    this._hasClosedBrowserDuringSearch = false;
    let nextTarget: NextTargetSearchResult | undefined;
    if (maxSkipped > 0) {
      this._setIsLoadingTarget(true);
      const isCancelled = () => this._hasClosedBrowserDuringSearch || hasUserOpenedOtherPage();
      nextTarget = await findNextTarget(series, startIndex, maxSkipped, isCancelled);
      // Stops if the series has ended or been replaced during the search.
      if (this.series !== series) return;
      // Leaves the user on a page that they opened during the search, e.g. an attack that their faction needs help with.
      if (isCancelled()) {
        this._setIsLoadingTarget(false);
        return;
      }
      this._showSkippedToast(nextTarget);
    }
    const nextIndex = nextTarget ? nextTarget.targetIndex : startIndex;
    if (nextIndex !== null) {
      const pageLoad =
        nextIndex === this.targetIndex ? undefined : this._openTargetAndAwaitLoad(series, startIndex, nextIndex);
      unawaited(this._showTargetNote(series, nextIndex, nextTarget?.profile), "note");
      await pageLoad;
    }
    if (this.series === series) this._setIsLoadingTarget(false);
  }

  /** Returns a function that returns whether a page has been opened since this call. */
  private _watchForOpenedPages(): () => boolean {
    const { openedPageCount } = this.#page;
    return () => this.#page.openedPageCount !== openedPageCount;
  }

  private _setIsLoadingTarget(isBusy: boolean) {
    this.isLoadingTarget = isBusy;
  }

  /**
   * Opens a target's attack page and waits until it has loaded. Otherwise a second tap on "Next" would skip a target.
   */
  private async _openTargetAndAwaitLoad(series: ChainingPayload, startIndex: number, targetIndex: number) {
    const id = series.attackIdList[targetIndex]!;
    const previousState = { targetIndex: this.targetIndex, _attackedIdsToRefresh: this._attackedIdsToRefresh };
    this.isLoadingTarget = true;
    this.targetIndex = targetIndex;
    this._lastAttackTime = clock.now();
    // Removes a first target that was skipped, as it wasn't attacked.
    this._attackedIdsToRefresh = [
      ...(startIndex === 0 ? this._attackedIdsToRefresh.slice(0, -1) : this._attackedIdsToRefresh),
      id,
    ];
    this.#page.setBackButtonClosesBrowser(true);
    this.#page.loadUrl(getAttackUrl(id));
    const hasUserOpenedOtherPage = this._watchForOpenedPages();
    const hasTargetLoaded = () => getAttackedPlayerId(this.#page.currentUrl) === id;
    await when(() => hasTargetLoaded() || hasUserOpenedOtherPage(), { timeout: maxPageLoadMs }).catch(() => undefined);
    // Restores the previous target if the user opened another page before this target's page had loaded.
    if (this.series === series && hasUserOpenedOtherPage() && !hasTargetLoaded())
      runInAction(() => Object.assign(this, previousState));
  }

  private _showSkippedToast({ targetIndex, skippedNames }: NextTargetSearchResult) {
    if (skippedNames.length === 0) return;
    const skippedNamesText = skippedNames.join(", ");
    const { howToEndSeriesText } = this.#targetSkipAndToastOptions;
    const noTargetsText = `No more targets, all remaining are ${skipReasonText} (${skippedNamesText})${howToEndSeriesText ? `\n\n${howToEndSeriesText}` : ""}`;
    this._showToast({
      text: targetIndex === null ? noTargetsText : `Skipped ${skippedNamesText}, ${skipReasonText}`,
      seconds: 5,
    });
  }

  /** Shows the note about a target. `profile`: undefined if it hasn't been fetched yet. */
  private async _showTargetNote(
    series: ChainingPayload,
    targetIndex: number,
    profile: OtherProfileKuvo | null | undefined,
  ) {
    this.#closeNoteToast?.();
    if (!series.showNotes) return;
    const needsProfile = series.showOnlineFactionWarning && !series.warMembers;
    const targetProfile =
      profile === undefined && needsProfile
        ? await fetchProfileWithinTimeLimit(series.attackIdList[targetIndex]!)
        : profile;
    await find("PlayerNotesController")?.whenLoaded;
    if (this.series !== series || this.targetIndex !== targetIndex || this._hasClosedBrowserDuringSearch) return;
    const note = createTargetInfoToast(series, targetIndex, (needsProfile && targetProfile) || null);
    this.#closeNoteToast = note ? this._showToast(note) : undefined;
  }

  private _showToast(request: ToastRequest) {
    return showToast({ ...request, isAboutBrowser: this.#targetSkipAndToastOptions.areSplitScreenToastsOverBrowser });
  }
}
