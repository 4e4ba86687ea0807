import { makeAutoObservable, observableRef, runInAction } from "mobx";
import {
  ChainWatcherSettings,
  chainWatcherModelFromJson,
  chainWatcherModelToJson,
} from "../../models/chaining/chain_watcher_settings.ts";
import { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import { prefs } from "../../services/prefs.ts";
import { readEntriesSavingUnreadable, saveUnreadableTextToFile } from "../../services/stored_list.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { createChangeDeferrerUntilLoaded } from "../defer_changes_until_loaded.ts";
import { AlertBands, alertBandNames } from "./alert_bands.ts";

const defaultSecondsLeftForPanic = 40;
export const maxPanicTargets = 10;

type ChangeableSettingName =
  "sound" | "vibration" | "notifications" | "apiFailureAlert" | "apiFailurePanic" | "panicModeEnabled" | "panicValue";

/** The user's settings for the chain watcher. Every change is stored. */
export class WatcherSettings {
  /** Whether alarms use sound, vibration and notifications. */
  sound = true;
  vibration = true;
  notifications = true;
  /** Whether a game that doesn't respond raises an alarm, and whether it starts an attack in panic mode. */
  apiFailureAlert = true;
  apiFailurePanic = true;
  /** Whether the chain bar offers panic mode. */
  panicModeEnabled = false;
  /** Panic mode attacks when the chain has this many seconds left. */
  panicValue = defaultSecondsLeftForPanic;
  /** The players whom panic mode attacks, in this order. */
  panicTargets: readonly PanicTargetModel[] = [];
  readonly alertBands = new AlertBands();
  /** Resolves once the stored settings are loaded. Earlier changes are applied only then. */
  readonly whenLoaded: Promise<void>;
  readonly #runOnceLoaded: (change: () => void) => void;

  constructor() {
    makeAutoObservable(this, { panicTargets: observableRef, alertBands: false, whenLoaded: false }, { autoBind: true });
    this.whenLoaded = this.load();
    this.#runOnceLoaded = createChangeDeferrerUntilLoaded(this.whenLoaded, "chain watcher settings");
  }

  changeSettings(values: Partial<Pick<this, ChangeableSettingName>>) {
    this._changeAndSave(() => Object.assign(this, values));
  }

  changeBands(changeBandsNow: (bands: AlertBands) => void) {
    this._changeAndSave(() => changeBandsNow(this.alertBands));
  }

  resetBandsAndPanicValue() {
    this.changeBands((bands) => bands.resetBands());
    this.changeSettings({ panicValue: defaultSecondsLeftForPanic });
  }

  /** Adds a panic target at the end of the list. A player who is already in the list keeps their position. */
  addPanicTarget(target: PanicTargetModel) {
    this._changePanicTargets((targets) =>
      targets.some(({ id }) => id === target.id) ? targets : [...targets, target],
    );
  }

  removePanicTarget(id: number | null) {
    this._changePanicTargets((targets) => targets.filter((one) => one.id !== id));
  }

  /** Moves a panic target. `to` is its position in the list without the target itself. */
  reorderPanicTarget(from: number, to: number) {
    this._changePanicTargets((targets) => targets.toSpliced(from, 1).toSpliced(to, 0, targets[from]!));
  }

  private _changePanicTargets(change: (targets: readonly PanicTargetModel[]) => readonly PanicTargetModel[]) {
    this._changeAndSave(() => {
      this.panicTargets = change(this.panicTargets);
    });
  }

  private _changeAndSave(applyChange: () => void) {
    this.#runOnceLoaded(() => {
      applyChange();
      this._save();
    });
  }

  /** Loads the stored settings, also after another client has changed them. */
  async load() {
    const sound = await prefs.getChainWatcherSound();
    const vibration = await prefs.getChainWatcherVibration();
    const notifications = await prefs.getChainWatcherNotificationsEnabled();
    const settings = await parseStoredSettings(await prefs.getChainWatcherSettings());
    const targets = await readEntriesSavingUnreadable(
      "chain_panic_targets_unreadable",
      await prefs.getChainWatcherPanicTargets(),
      (text) => PanicTargetModel.fromJson(readJsonObject(text)),
    );
    runInAction(() => {
      Object.assign(this, { sound, vibration, notifications, panicTargets: targets });
      if (settings) this._applyStoredSettings(settings);
    });
  }

  private _applyStoredSettings(settings: ChainWatcherSettings) {
    const { panicEnabled: panicModeEnabled, panicValue, apiFailureAlert, apiFailurePanic } = settings;
    Object.assign(this, { panicModeEnabled, panicValue, apiFailureAlert, apiFailurePanic });
    for (const name of alertBandNames) {
      const {
        [`${name}Enabled` as const]: enabled,
        [`${name}Min` as const]: min,
        [`${name}Max` as const]: max,
      } = settings;
      this.alertBands.setBand(name, { enabled, min, max });
    }
  }

  private _createStoredSettings(): ChainWatcherSettings {
    const { panicModeEnabled: panicEnabled, panicValue, apiFailureAlert, apiFailurePanic } = this;
    const bands = alertBandNames.flatMap((name) => {
      const { enabled, min, max } = this.alertBands.getBand(name);
      return [
        [`${name}Enabled`, enabled],
        [`${name}Min`, min],
        [`${name}Max`, max],
      ];
    });
    const otherSettings = { panicEnabled, panicValue, apiFailureAlert, apiFailurePanic };
    return { ...ChainWatcherSettings.createEmptyRecord(), ...Object.fromEntries(bands), ...otherSettings };
  }

  private _save() {
    unawaited(async () => {
      await Promise.all([
        prefs.setChainWatcherSound(this.sound),
        prefs.setChainWatcherVibration(this.vibration),
        prefs.setChainWatcherNotificationsEnabled(this.notifications),
        prefs.setChainWatcherSettings(chainWatcherModelToJson(this._createStoredSettings())),
        prefs.setChainWatcherPanicTargets(
          this.panicTargets.map((target) => writeJson(PanicTargetModel.toJson(target))),
        ),
      ]);
    }, "chain watcher settings");
  }
}

async function parseStoredSettings(text: string): Promise<ChainWatcherSettings | null> {
  if (text === "") return null;
  try {
    return chainWatcherModelFromJson(text);
  } catch {
    await saveUnreadableTextToFile("chain_watcher_settings_unreadable", text);
    return null;
  }
}
