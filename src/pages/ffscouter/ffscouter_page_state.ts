import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { TargetModel } from "../../models/chaining/target_model.ts";
import { FFScouterFilters, FFScouterTarget, ffScouterTargetListType } from "../../models/ffscouter/targets.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { startAttackSeries } from "../../providers/chain/attack_series.ts";
import { canUseFFScouter } from "../../providers/ffscouter/ffscouter_access.ts";
import { FFScouterComm, ffScouterErrorCodeByName } from "../../providers/ffscouter/ffscouter_comm.ts";
import { PlayerRefresher, type RefreshRun } from "../../providers/refresh/player_refresher.ts";
import { createSamePlayerCheck } from "../../providers/same_player_check.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { RealNumber, readJson, readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { parseTypedDecimal, parseTypedInteger } from "../../utils/typed_numbers.ts";
import { unawaited } from "../../utils/unawaited.ts";
import type { FFScouterInfoPageProps } from "./ffscouter_info_page_state.ts";
import { formatBattleScoreEstimate } from "./target_texts.ts";

const levelFieldRule = { parse: parseTypedInteger, min: 1, max: 100 };
const fairFightFieldRule = { parse: parseTypedDecimal, min: 1, max: Number.POSITIVE_INFINITY };

/** Parser and allowed range of each filter field. */
const filterFieldRules = {
  minLevel: levelFieldRule,
  maxLevel: levelFieldRule,
  minFf: fairFightFieldRule,
  maxFf: fairFightFieldRule,
  limit: { parse: parseTypedInteger, min: 1, max: 50 },
};
export type FilterField = keyof typeof filterFieldRules;

function parseFieldNumberIfValid(field: FilterField, text: string): number | undefined {
  const { parse, min, max } = filterFieldRules[field];
  const value = parse(text);
  return value !== null && value >= min && value <= max ? value : undefined;
}

const formatFiltersAsFieldTexts = ({
  minLevel,
  maxLevel,
  minFf,
  maxFf,
  limit,
}: FFScouterFilters): Record<FilterField, string> => ({
  minLevel: String(minLevel),
  maxLevel: String(maxLevel),
  minFf: writeJson(new RealNumber(minFf)),
  maxFf: writeJson(new RealNumber(maxFf)),
  limit: String(limit),
});

const noTargetsText = "No targets found matching your criteria. Try adjusting the filters.";

/** Parses saved JSON. Returns undefined for empty or unreadable text: the user can repeat the search. */
function parseSavedJsonIfReadable<T>(savedText: string, parse: (text: string) => T): T | undefined {
  try {
    return savedText === "" ? undefined : parse(savedText);
  } catch {
    return undefined;
  }
}

const copyTargetWithNewProfile = (
  target: FFScouterTarget,
  { status, lastAction, faction, job }: TargetModel,
): FFScouterTarget => ({
  ...target,
  statusState: status?.state ?? null,
  statusColor: status?.color ?? null,
  statusDescription: status?.description ?? null,
  statusUntil: status?.until ?? null,
  lastActionStatus: lastAction?.status ?? null,
  factionName: faction?.factionName ?? null,
  factionId: faction?.factionId ?? null,
  companyId: job?.companyId ?? null,
  companyName: job?.companyName ?? null,
  statusLastUpdated: clock.getEpochSeconds(),
});

/** Returns the target's entry for an attack series, with FFScouter's estimates. Null for a target without id. */
function createAttackSeriesEntry(target: FFScouterTarget) {
  const { playerId, name, fairFight } = target;
  if (playerId === null) return null;
  const estimate = formatBattleScoreEstimate(target);
  const estimates = [estimate && `BS: ${estimate}`, fairFight !== null && `FF: ${fairFight.toFixed(2)}`];
  return { playerId, name: name ?? "", text: estimates.filter(Boolean).join(" | ") };
}

/** State of the FFScouter search page: filters, and the targets found for the user. */
export class FFScouterPageState {
  /** Whether the saved filters and targets are loaded. Until then, the page shows only a loading message. */
  isLoaded = false;
  filters: FFScouterFilters = FFScouterFilters.createEmptyRecord();
  /** Texts in the filter fields, including invalid input. */
  fieldTexts = formatFiltersAsFieldTexts(this.filters);
  areFiltersExpanded = true;
  isSearching = false;
  searchErrorMessageAndCode: { message: string; code: number | null } | null = null;
  /** Search results, in the order in which FFScouter returns them. */
  targets: readonly FFScouterTarget[] = [];
  /** The running refresh of all targets; null when none is running. */
  runningTargetsRefresh: RefreshRun | null = null;
  readonly targetRefresher = new PlayerRefresher();
  readonly whenLoaded: Promise<void>;
  readonly #isInitialUser = createSamePlayerCheck();
  #isDisposed = false;
  #filtersBeforeEdit: FFScouterFilters | undefined;

  constructor() {
    makeAutoObservable(
      this,
      {
        filters: observableRef,
        searchErrorMessageAndCode: observableRef,
        targets: observableRef,
        runningTargetsRefresh: observableRef,
        targetRefresher: false,
        whenLoaded: false,
      },
      { autoBind: true },
    );
    this.whenLoaded = this._load();
  }

  /** Stops the refresh of all targets. The responses to running requests are ignored. */
  dispose() {
    this.#isDisposed = true;
    this.stopTargetsRefresh();
  }
  stopTargetsRefresh() {
    this.runningTargetsRefresh?.stop();
  }

  isFieldValid(field: FilterField): boolean {
    return parseFieldNumberIfValid(field, this.fieldTexts[field]) !== undefined;
  }

  /** Called when the user starts to type in a filter field. */
  onFieldFocus() {
    this.#filtersBeforeEdit = this.filters;
  }
  /** Sets a valid number as the filter. While the text isn't valid, the filter from before the edit applies. */
  setFieldTextAndSearchFilter(field: FilterField, text: string) {
    this.fieldTexts = { ...this.fieldTexts, [field]: text };
    const value = parseFieldNumberIfValid(field, text) ?? this.#filtersBeforeEdit?.[field];
    if (value !== undefined) this.updateFilters({ [field]: value });
  }

  updateFilters(change: Partial<FFScouterFilters>) {
    this.filters = { ...this.filters, ...change };
    unawaited(prefs.setFFScouterFilters(writeJson(FFScouterFilters.toJson(this.filters))), "target filters");
  }

  toggleFilters() {
    this.areFiltersExpanded = !this.areFiltersExpanded;
  }

  async searchTargets() {
    if (this.isSearching || !canUseFFScouter()) return;
    this.isSearching = true;
    this.searchErrorMessageAndCode = null;
    const { filters, fieldTexts } = this;
    const result = await FFScouterComm.getTargets(the("UserController").alternativeFFScouterKey, filters);
    if (this.#isDisposed) return;
    runInAction(() => {
      this.isSearching = false;
      // Keeps the earlier results when a search fails.
      if (!result.success) this.searchErrorMessageAndCode = { message: result.errorMessage, code: result.errorCode };
      else if (!result.data) this.searchErrorMessageAndCode = { message: "Failed to fetch targets", code: null };
      else {
        this.runningTargetsRefresh?.stop();
        this.targets = result.data;
        if (result.data.length === 0) this.searchErrorMessageAndCode = { message: noTargetsText, code: null };
        // Keeps the filters open if the user has changed them during the search.
        if (filters === this.filters && fieldTexts === this.fieldTexts) this.areFiltersExpanded = false;
        unawaited(this._saveTargets(), "found targets");
      }
    });
  }

  /** Opens the info page at the registration of the API key, after FFScouter has refused the key as unregistered. */
  async openKeySetup() {
    await this.openInfoPage({ openKeySetup: true, isKeyUnregistered: true });
  }
  /** Opens the info page. When the user comes back, the error about an unregistered key is removed. */
  async openInfoPage(props: FFScouterInfoPageProps = {}) {
    await the("Navigation").openPage("FFScouterInfoPage", props);
    if (this.searchErrorMessageAndCode?.code !== ffScouterErrorCodeByName.keyNotRegistered) return;
    runInAction(() => {
      this.searchErrorMessageAndCode = null;
    });
  }

  async refreshOneTargetStatus({ playerId, name }: FFScouterTarget) {
    if (playerId === null) return;
    const hasRefreshed = await this.targetRefresher.refreshOne(playerId, this._refreshTarget);
    if (hasRefreshed || this.#isDisposed) return;
    showToast({ text: `Could not fetch status for ${name ?? playerId}`, color: toastPalette.red, seconds: 2 });
  }

  async refreshAllTargetStatuses() {
    if (this.runningTargetsRefresh) return;
    const refreshRun = this.targetRefresher.refreshAll(
      this.targets.flatMap(({ playerId }) => playerId ?? []),
      this._refreshTarget,
    );
    this.runningTargetsRefresh = refreshRun;
    await refreshRun.whenFinished;
    runInAction(() => {
      this.runningTargetsRefresh = null;
    });
    if (refreshRun.isStopped) return;
    const failedCountText = refreshRun.failedCount > 0 ? ` (${refreshRun.failedCount} failed)` : "";
    showToast({ text: `Updated ${refreshRun.updatedCount} targets${failedCountText}` });
  }

  /** Attacks this target and then the targets below in the list. */
  async startAttackSeriesAt({ playerId }: FFScouterTarget, tapKind: "chainShort" | "chainLong") {
    if (playerId === null) return;
    const startIndex = this.targets.findIndex((target) => target.playerId === playerId);
    const attackSeries = this.targets.slice(startIndex).flatMap((target) => createAttackSeriesEntry(target) ?? []);
    // Doesn't refresh the attacked players afterwards, because that works only for the lists of targets and war
    // members.
    await startAttackSeries(attackSeries, {
      tapKind,
      skipUpdateAfterAttacks: true,
      showNotes: true,
      showBlankNotes: false,
      showOnlineFactionWarning: false,
    });
  }

  /** Fetches a player's profile and updates their target, wherever it is in the list by then. */
  private async _refreshTarget(playerId: number): Promise<ApiError | null> {
    const profile = await ApiCallsV1.getTarget(String(playerId));
    if (profile instanceof ApiError) return profile;
    // Skips the update if a new search has removed the player from the list during the request.
    if (!this.targets.some((one) => one.playerId === playerId)) return null;
    runInAction(() => {
      this.targets = this.targets.map((one) =>
        one.playerId === playerId ? copyTargetWithNewProfile(one, profile) : one,
      );
    });
    unawaited(this._saveTargets(), "found targets");
    return null;
  }

  /** Saves the targets, unless another player has signed in: fair-fight values apply to one player only. */
  private async _saveTargets() {
    if (this.#isDisposed || !this.#isInitialUser()) return;
    const { targets } = this;
    await prefs.setFFScouterTargetsCache(targets.length > 0 ? writeJson(targets.map(FFScouterTarget.toJson)) : "");
  }

  private async _load() {
    const filters = parseSavedJsonIfReadable(await prefs.getFFScouterFilters(), (text) =>
      FFScouterFilters.fromJson(readJsonObject(text)),
    );
    const targets = parseSavedJsonIfReadable(await prefs.getFFScouterTargetsCache(), (text) =>
      ffScouterTargetListType.readValueOrUndefined(readJson(text)),
    );
    runInAction(() => {
      if (filters) this.filters = filters;
      this.fieldTexts = formatFiltersAsFieldTexts(this.filters);
      this.targets = targets ?? [];
      this.areFiltersExpanded = this.targets.length === 0;
      this.isLoaded = true;
    });
  }
}
