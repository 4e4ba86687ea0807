import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { the } from "../../config/registry.ts";
import type { LootModel, LootSchedule } from "../../models/loot/loot_model.ts";
import { LootRangers } from "../../models/loot/loot_rangers_model.ts";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { FirebaseRtdbHelper } from "../../providers/cloud/firebase_rtdb_helper.ts";
import { isServiceConfigured, requestService } from "../../services/outside_service.ts";
import { clock } from "../../utils/clock.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { errorText } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { lootReminders } from "./loot_reminders.ts";

/** Whoever comes back within that time sees what was there. */
const freshMs = 10_000;
const scheduleLimitMs = 15_000;
/** How often the schedule is asked for news while it has no attack ahead. */
const newsMs = 60_000;
/** The game's word on a release counts where the database is behind by more. */
const lateSeconds = 60;

/** An attack begins at its time, whether the schedule says so yet or not. */
export const isUnderWay = ({ next, isOngoing }: LootSchedule, now: number) => isOngoing || (next > 0 && next <= now);

function scheduleFrom(reply: string): LootSchedule {
  const { time, npcs, order } = LootRangers.fromJson(readJsonObject(reply));
  const next = (time.clear ?? 0) * 1000;
  return {
    next,
    isOngoing: next === 0 && time.attack,
    reason: time.reason ?? "",
    npcs: order.flatMap((number) => {
      const npc = npcs.get(String(number));
      return npc?.clear ? [{ id: String(number), name: npc.name ?? "" }] : [];
    }),
  };
}

/** Who can be attacked for loot, how much each carries by now, and when others will attack them together. */
export class LootPageState {
  /** Null: not known yet. */
  schedule: LootSchedule | null = null;
  /** Why the times are missing or may be old. "off": there is no cloud to tell them. */
  fault: string | null = null;
  readonly reminders = lootReminders(this);
  private _bosses: readonly LootModel[] | null = null;
  /** The database says whether anybody attacks by the schedule these days. */
  private _isScheduleActive = false;
  private _loadedAt = Number.NEGATIVE_INFINITY;
  private _askedAt = Number.NEGATIVE_INFINITY;
  private _loading: Promise<void> | null = null;
  private _asking: Promise<void> | null = null;

  constructor() {
    makeAutoObservable<this, "_bosses" | "_loadedAt" | "_askedAt" | "_loading" | "_asking">(
      this,
      {
        schedule: observableRef,
        reminders: false,
        _bosses: observableRef,
        _loadedAt: false,
        _askedAt: false,
        _loading: false,
        _asking: false,
      },
      { autoBind: true },
    );
  }

  get isLoaded() {
    return this._bosses !== null;
  }
  /** The schedule, where it has something to tell. */
  get plan(): LootSchedule | null {
    return this._isScheduleActive && this.schedule?.npcs.length ? this.schedule : null;
  }
  /** Those whom the schedule names come first, in its order. */
  get bosses(): readonly LootModel[] {
    const order = this.plan?.npcs.map(({ id }) => id) ?? [];
    const placeOf = ({ id }: LootModel) => (order.includes(id) ? order.indexOf(id) : order.length);
    return (this._bosses ?? []).toSorted((one, other) => placeOf(one) - placeOf(other));
  }
  get shown(): readonly LootModel[] {
    return this.bosses.filter(({ id }) => !the("SettingsProvider").lootFiltered.includes(id));
  }
  boss(id: string): LootModel | undefined {
    return this._bosses?.find((boss) => boss.id === id);
  }

  /** The player comes to the page. */
  async open() {
    unawaited(this.reminders.load(), "loot reminders");
    if (clock.since(this._loadedAt) >= freshMs) await this.load();
  }

  async load() {
    await Promise.all([this._readBosses(), this._readSchedule()]);
    await this.reminders.syncWithEvents();
  }

  /** Each second while the player looks: with no attack ahead, the schedule may have news. */
  async follow() {
    const before = this.schedule;
    const isAhead = before !== null && before.next > clock.now();
    if (!this._isScheduleActive || isAhead || clock.since(this._askedAt) < newsMs) return;
    await this._readSchedule();
    const wasUnderWay = before !== null && isUnderWay(before, clock.now());
    // Whom the attack has hit is in hospital now.
    if (wasUnderWay && this.schedule && !isUnderWay(this.schedule, clock.now())) await this._readBosses();
    await this.reminders.syncWithEvents();
  }

  /** Whoever asks meanwhile waits for the same answer. */
  private _readBosses(): Promise<void> {
    this._loading ??= this._askForBosses().finally(() => {
      this._loading = null;
    });
    return this._loading;
  }
  private _readSchedule(): Promise<void> {
    this._asking ??= this._askForSchedule().finally(() => {
      this._asking = null;
    });
    return this._asking;
  }

  private async _askForBosses() {
    try {
      const { npcs, releases, isScheduleActive } = await FirebaseRtdbHelper.getLoot();
      runInAction(() => {
        this._isScheduleActive = isScheduleActive;
      });
      const bosses: LootModel[] = [];
      let failure: ApiError | null = null;
      for (const id of npcs) {
        const released = releases.get(id);
        if (released === undefined) continue;
        const answer = await this._ask(id, released);
        if (answer instanceof ApiError) failure = answer;
        const boss = answer instanceof ApiError ? this.boss(id) : answer;
        if (boss) bosses.push(boss);
      }
      runInAction(() => {
        this.fault = failure?.zendraErrorDetails ?? (bosses.length > 0 ? null : "it knows of nobody");
        if (bosses.length > 0) this._bosses = bosses;
      });
      if (!this.fault) this._loadedAt = clock.now();
    } catch (error) {
      logToUser(`Error loading @fetchDatabase: ${errorText(error)}`);
      runInAction(() => {
        this.fault = isFailure(error, "notConfigured") ? "off" : "the database can't be read";
      });
    }
  }

  private async _ask(id: string, released: number): Promise<LootModel | ApiError> {
    const target = await ApiCallsV1.getTarget(id);
    if (target instanceof ApiError) return target;
    const { state, until } = target.status ?? {};
    return {
      id,
      name: target.name ?? "",
      hospout: released < (until ?? 0) - lateSeconds ? until! : released,
      status: state === "Hospital" ? "hospitalized" : "loot",
    };
  }

  private async _askForSchedule() {
    this._askedAt = clock.now();
    if (!isServiceConfigured("loot")) return;
    let schedule: LootSchedule | null = null;
    try {
      const { status, text } = await requestService("loot", "/loot", { totalMs: scheduleLimitMs });
      if (status !== 200) return;
      schedule = scheduleFrom(text);
    } catch (error) {
      logToUser(`Error loading @lootRangers: ${errorText(error)}`);
      logErrorToCrashlytics("Kuvo Crash @lootRangers", error);
    }
    runInAction(() => {
      this.schedule = schedule;
    });
  }
}
