import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { LootModel, LootRangersSchedule } from "../../models/loot/loot_model.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { FirebaseRtdbHelper } from "../../providers/cloud/firebase_rtdb_helper.ts";
import { getBossReleaseTime } from "../../services/loot_levels.ts";
import { fetchRangersSchedule } from "../../services/loot_rangers.ts";
import { hasServiceAddress } from "../../services/outside_service.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createLootReminders } from "./loot_reminders.ts";

/** Minimum age in milliseconds of the loaded bosses before a return to the page reloads them. */
const minBossAgeForReloadMs = 10_000;
/** Interval in milliseconds at which the schedule is reloaded while it lists no future attack. */
const scheduleRefreshIntervalMs = 60_000;

/**
 * Returns whether the Loot Rangers' attack has started. Its planned time counts, even if the service hasn't reported
 * the start yet.
 */
export const hasRangersAttackStarted = (
  { scheduledAttackAtMs, isUnscheduledAttackOngoing }: LootRangersSchedule,
  now: number,
) => isUnscheduledAttackOngoing || (scheduledAttackAtMs > 0 && scheduledAttackAtMs <= now);

/** State of the loot page: bosses with their loot levels, and the Loot Rangers' attack schedule. */
export class LootPageState {
  /** Schedule as last loaded; null before that, and after a response that couldn't be received or read. */
  rangersSchedule: LootRangersSchedule | null = null;
  /** Why the last load failed; null if it succeeded. */
  loadError: string | null = null;
  readonly reminders = createLootReminders(this);
  private _bosses: readonly LootModel[] | null = null;
  /** Whether the Loot Rangers' schedule is in use, according to the cloud's database. Otherwise the page hides it. */
  private _isRangersScheduleActive = false;
  #bossesLoadedAt = Number.NEGATIVE_INFINITY;
  #scheduleRequestedAt = Number.NEGATIVE_INFINITY;
  #bossesPromise: Promise<void> | null = null;
  #schedulePromise: Promise<void> | null = null;

  constructor() {
    makeAutoObservable<this, "_bosses">(
      this,
      {
        rangersSchedule: observableRef,
        reminders: false,
        _bosses: observableRef,
      },
      { autoBind: true },
    );
  }

  get isLoaded() {
    return this._bosses !== null;
  }
  /** The schedule if the Loot Rangers are active and it lists any bosses; otherwise null. */
  get shownRangersSchedule(): LootRangersSchedule | null {
    return this._isRangersScheduleActive && this.rangersSchedule?.npcsInAttackOrder.length
      ? this.rangersSchedule
      : null;
  }
  /** All bosses. Those in the schedule come first, in attack order. */
  get bosses(): readonly LootModel[] {
    const attackOrder = this.shownRangersSchedule?.npcsInAttackOrder.map(({ id }) => id) ?? [];
    const getOrderIndex = ({ id }: LootModel) =>
      attackOrder.includes(id) ? attackOrder.indexOf(id) : attackOrder.length;
    return (this._bosses ?? []).toSorted((one, other) => getOrderIndex(one) - getOrderIndex(other));
  }
  get shownBosses(): readonly LootModel[] {
    return this.bosses.filter(({ id }) => !the("SettingsProvider").lootFiltered.includes(id));
  }
  getBoss(id: string): LootModel | undefined {
    return this._bosses?.find((boss) => boss.id === id);
  }

  /** Loads the reminders, and the bosses unless they were loaded recently. Called when the user opens the page. */
  async loadRemindersAndStaleData() {
    unawaited(this.reminders.loadReminders(), "loot reminders");
    if (clock.getMsSince(this.#bossesLoadedAt) >= minBossAgeForReloadMs) await this.load();
  }

  /** Loads the bosses and the schedule, and moves the user's reminders to changed times. */
  async load() {
    await Promise.all([this._loadBosses(), this._loadRangersSchedule()]);
    await this.reminders.syncWithEvents();
  }

  /**
   * Reloads the schedule if no attack is ahead and the last request is old enough. Called every second while the page
   * is visible.
   */
  async refreshScheduleIfDue() {
    const previousSchedule = this.rangersSchedule;
    const isAttackAhead = previousSchedule !== null && previousSchedule.scheduledAttackAtMs > clock.now();
    if (
      !this._isRangersScheduleActive ||
      isAttackAhead ||
      clock.getMsSince(this.#scheduleRequestedAt) < scheduleRefreshIntervalMs
    )
      return;
    await this._loadRangersSchedule();
    const wasAttackOngoing = previousSchedule !== null && hasRangersAttackStarted(previousSchedule, clock.now());
    // Reloads the bosses after an attack: defeated ones are in hospital, so their times have changed.
    if (wasAttackOngoing && this.rangersSchedule && !hasRangersAttackStarted(this.rangersSchedule, clock.now()))
      await this._loadBosses();
    await this.reminders.syncWithEvents();
  }

  /** Loads the bosses. Calls during a load share its result. */
  private _loadBosses(): Promise<void> {
    this.#bossesPromise ??= this._fetchAndStoreBosses().finally(() => {
      this.#bossesPromise = null;
    });
    return this.#bossesPromise;
  }
  private _loadRangersSchedule(): Promise<void> {
    this.#schedulePromise ??= this._fetchAndStoreSchedule().finally(() => {
      this.#schedulePromise = null;
    });
    return this.#schedulePromise;
  }

  private async _fetchAndStoreBosses() {
    try {
      const { npcIds, releaseTimeById, isScheduleActive } =
        await FirebaseRtdbHelper.getNpcReleasesAndLootRangersState();
      runInAction(() => {
        this._isRangersScheduleActive = isScheduleActive;
      });
      const bosses: LootModel[] = [];
      let loadFailure: ApiError | null = null;
      for (const id of npcIds) {
        const releasedAt = releaseTimeById.get(id);
        if (releasedAt === undefined) continue;
        const bossResult = await this._fetchBoss(id, releasedAt);
        if (bossResult instanceof ApiError) loadFailure = bossResult;
        const boss = bossResult instanceof ApiError ? this.getBoss(id) : bossResult;
        if (boss) bosses.push(boss);
      }
      runInAction(() => {
        this.loadError = loadFailure?.zendraErrorDetails ?? (bosses.length > 0 ? null : "the database lists no NPCs");
        if (bosses.length > 0) this._bosses = bosses;
      });
      if (!this.loadError) this.#bossesLoadedAt = clock.now();
    } catch (error) {
      logToUser(`Error loading @fetchDatabase: ${errorText(error)}`);
      runInAction(() => {
        this.loadError = "the database can't be read";
      });
    }
  }

  private async _fetchBoss(id: string, releasedAt: number): Promise<LootModel | ApiError> {
    const bossProfile = await ApiCallsV1.getTarget(id);
    if (bossProfile instanceof ApiError) return bossProfile;
    return {
      id,
      name: bossProfile.name ?? "",
      hospout: getBossReleaseTime(releasedAt, bossProfile.status),
      status: bossProfile.status?.state === "Hospital" ? "hospitalized" : "loot",
    };
  }

  private async _fetchAndStoreSchedule() {
    this.#scheduleRequestedAt = clock.now();
    if (!hasServiceAddress("loot")) return;
    let schedule: LootRangersSchedule | null = null;
    try {
      const newSchedule = await fetchRangersSchedule();
      if (!newSchedule) return;
      schedule = newSchedule;
    } catch (error) {
      logToUser(`Error loading @lootRangers: ${errorText(error)}`);
      logErrorToCrashlytics("Kuvo Crash @lootRangers", error);
    }
    runInAction(() => {
      this.rangersSchedule = schedule;
    });
  }
}
