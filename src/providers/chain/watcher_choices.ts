import { makeAutoObservable, observableRef, runInAction } from "mobx";
import {
  ChainWatcherSettings,
  chainWatcherModelFromJson,
  chainWatcherModelToJson,
} from "../../models/chaining/chain_watcher_settings.ts";
import { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import { prefs } from "../../services/prefs.ts";
import { keepUnreadable, readableOf } from "../../services/stored_list.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { onceLoaded } from "../once_loaded.ts";
import { AlertBands, bandNames } from "./alert_bands.ts";

const standardPanicValue = 40;
export const mostPanicTargets = 10;

type Switch =
  "sound" | "vibration" | "notifications" | "apiFailureAlert" | "apiFailurePanic" | "panicModeEnabled" | "panicValue";

/** What the player has set about the chain watcher. Every change is stored. */
export class WatcherChoices {
  /** How its alarms make themselves known. */
  sound = true;
  vibration = true;
  notifications = true;
  /** The game not answering is an alarm too, and in panic mode a reason to attack. */
  apiFailureAlert = true;
  apiFailurePanic = true;
  /** The chain bar has a switch for panic mode. */
  panicModeEnabled = false;
  /** With so many seconds left panic mode strikes. */
  panicValue = standardPanicValue;
  /** Whom it attacks, in this order. */
  panicTargets: readonly PanicTargetModel[] = [];
  readonly bands = new AlertBands();
  /** Changes wait for it. */
  readonly loaded: Promise<void>;
  private readonly _onceLoaded: (change: () => void) => void;

  constructor() {
    makeAutoObservable<this, "_onceLoaded">(
      this,
      { panicTargets: observableRef, bands: false, loaded: false, _onceLoaded: false },
      { autoBind: true },
    );
    this.loaded = this._load();
    this._onceLoaded = onceLoaded(this.loaded, "chain watcher settings");
  }

  change(values: Partial<Pick<this, Switch>>) {
    this._change(() => Object.assign(this, values));
  }

  changeBands(work: (bands: AlertBands) => void) {
    this._change(() => work(this.bands));
  }

  resetLevels() {
    this.changeBands((bands) => bands.reset());
    this.change({ panicValue: standardPanicValue });
  }

  /** Whoever is in the list stays where they are. */
  addPanicTarget(target: PanicTargetModel) {
    this._changeTargets((targets) => (targets.some(({ id }) => id === target.id) ? targets : [...targets, target]));
  }

  removePanicTarget(id: number | null) {
    this._changeTargets((targets) => targets.filter((one) => one.id !== id));
  }

  /** `to` counts in the list without the moved one. */
  reorderPanicTarget(from: number, to: number) {
    this._changeTargets((targets) => targets.toSpliced(from, 1).toSpliced(to, 0, targets[from]!));
  }

  private _changeTargets(change: (targets: readonly PanicTargetModel[]) => readonly PanicTargetModel[]) {
    this._change(() => {
      this.panicTargets = change(this.panicTargets);
    });
  }

  private _change(work: () => void) {
    this._onceLoaded(() => {
      work();
      this._save();
    });
  }

  private async _load() {
    const sound = await prefs.getChainWatcherSound();
    const vibration = await prefs.getChainWatcherVibration();
    const notifications = await prefs.getChainWatcherNotificationsEnabled();
    const settings = await readSettings(await prefs.getChainWatcherSettings());
    const targets = await readableOf(
      "chain_panic_targets_unreadable",
      await prefs.getChainWatcherPanicTargets(),
      (text) => PanicTargetModel.fromJson(readJsonObject(text)),
    );
    runInAction(() => {
      Object.assign(this, { sound, vibration, notifications, panicTargets: targets });
      if (!settings) return;
      const { panicEnabled: panicModeEnabled, panicValue, apiFailureAlert, apiFailurePanic } = settings;
      Object.assign(this, { panicModeEnabled, panicValue, apiFailureAlert, apiFailurePanic });
      for (const name of bandNames) {
        const {
          [`${name}Enabled` as const]: enabled,
          [`${name}Min` as const]: min,
          [`${name}Max` as const]: max,
        } = settings;
        this.bands.set(name, { enabled, min, max });
      }
    });
  }

  private _save() {
    unawaited(async () => {
      const { panicModeEnabled: panicEnabled, panicValue, apiFailureAlert, apiFailurePanic } = this;
      const bands = bandNames.flatMap((name) => {
        const { enabled, min, max } = this.bands.of(name);
        return [
          [`${name}Enabled`, enabled],
          [`${name}Min`, min],
          [`${name}Max`, max],
        ];
      });
      const rest = { panicEnabled, panicValue, apiFailureAlert, apiFailurePanic };
      const settings: ChainWatcherSettings = { ...ChainWatcherSettings.empty(), ...Object.fromEntries(bands), ...rest };
      await Promise.all([
        prefs.setChainWatcherSound(this.sound),
        prefs.setChainWatcherVibration(this.vibration),
        prefs.setChainWatcherNotificationsEnabled(this.notifications),
        prefs.setChainWatcherSettings(chainWatcherModelToJson(settings)),
        prefs.setChainWatcherPanicTargets(
          this.panicTargets.map((target) => writeJson(PanicTargetModel.toJson(target))),
        ),
      ]);
    }, "chain watcher settings");
  }
}

async function readSettings(text: string): Promise<ChainWatcherSettings | null> {
  if (text === "") return null;
  try {
    return chainWatcherModelFromJson(text);
  } catch {
    await keepUnreadable("chain_watcher_settings_unreadable", text);
    return null;
  }
}
