import { observable, runInAction } from "mobx";
import { find } from "../config/registry.ts";
import { platform } from "../platform/platform.ts";
import { Broadcast } from "../utils/broadcast.ts";
import { asObject, asText } from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";
import { prefs } from "../utils/prefs.ts";
import { runFlags } from "../utils/run_flags.ts";
import { unawaited } from "../utils/unawaited.ts";
import { WebviewConfig } from "../utils/webview_config.ts";
import { type Row, remoteRows, rows } from "./settings_rows.ts";

type Rows = typeof rows;
type Field = keyof Rows;
type Held<F extends Field> = Rows[F] extends Row<infer T, string | null> ? T : never;
type Setter<F extends Field> = Rows[F]["setter"];
/** Fields whose setter bears their name are plain properties; the others are read-only beside a method. */
type Writable = { [F in Field as Setter<F> extends F ? F : never]: Held<F> };
type ReadOnly = { readonly [F in Field as Setter<F> extends F ? never : F]: Held<F> };
type Methods = {
  [F in Field as Setter<F> extends F ? never : NonNullable<Setter<F>>]: (value: Held<F>) => void;
};
type Remote = { [F in keyof typeof remoteRows]: (typeof remoteRows)[F][0] extends boolean ? boolean : string };

/** The values and their plain setters, made from the tables. Views are redrawn only for the fields that they read. */
class Holder {
  protected readonly _values: Record<string, unknown>;
  /** Fields set since the load began: what it read of them is older. */
  protected readonly _changed = new Set<string>();

  constructor() {
    const start = Object.entries(rows).map(([field, { start }]) => [field, start]);
    const remote = Object.entries(remoteRows).map(([field, [start]]) => [field, start]);
    this._values = observable(Object.fromEntries([...start, ...remote]), {}, { deep: false });
  }

  protected _hold(field: string, value: unknown) {
    this._changed.add(field);
    runInAction(() => {
      this._values[field] = value;
    });
  }

  /** Holds the value and starts its write; nobody waits for the store. */
  protected _keep<F extends Field>(field: F, value: Held<F>) {
    this._hold(field, value);
    const { write } = rows[field] as unknown as Row<Held<F>, string | null>;
    unawaited(write(value), field);
  }
}

for (const [field, { setter }] of Object.entries(rows)) {
  const keep = function (this: Holder, value: never) {
    this._keep(field as Field, value);
  };
  Object.defineProperty(Holder.prototype, field, {
    configurable: true,
    get(this: Holder) {
      return this._values[field];
    },
    set: setter === field ? keep : undefined,
  });
  if (setter && setter !== field) Object.defineProperty(Holder.prototype, setter, { configurable: true, value: keep });
}
for (const field of Object.keys(remoteRows)) {
  Object.defineProperty(Holder.prototype, field, {
    get(this: Holder) {
      return this._values[field];
    },
    set(this: Holder, value: unknown) {
      this._hold(field, value);
    },
  });
}

const Settings = Holder as unknown as new () => Holder & Writable & ReadOnly & Methods & Remote;

/** The app-wide settings as pages read them, and the switches that remote configuration delivers. */
export class SettingsProvider extends Settings {
  /** The back gesture on a drawer section. */
  readonly openDrawerRequests = new Broadcast<true>();
  /** The back gesture on a page over a section. */
  readonly goBackRequests = new Broadcast<true>();

  private _loading: Promise<void> | undefined;
  private _isLoaded = false;

  /** Resolves once the stored settings are here: whoever shows or uses them waits for it. */
  get loaded(): Promise<void> {
    this._loading ??= this.loadPreferences();
    return this._loading;
  }

  /** Reads every field and tells its observers once. A value that can't be read leaves the start value. */
  async loadPreferences() {
    this._changed.clear();
    // Asked while the rows are read.
    const agent = new WebviewConfig()
      .generateUserAgentForUser()
      .catch((error) => log(`The device can't be read: ${errorText(error)}`));
    const loaded = new Map<string, unknown>();
    for (const [field, { read }] of Object.entries(rows)) {
      try {
        loaded.set(field, await read());
      } catch (error) {
        log(`The setting ${field} can't be read: ${errorText(error)}`);
      }
    }
    const isFirstDrawer = [loaded.get("drawerSectionOrder"), loaded.get("drawerSectionHidden")].every(
      (list) => Array.isArray(list) && list.length === 0,
    );
    if (isFirstDrawer) {
      loaded.set("drawerSectionHidden", ["divider2"]);
      unawaited(prefs.setDrawerSectionHidden(["divider2"]), "drawerSectionHidden");
    }
    await agent;
    runInAction(() => {
      for (const [field, value] of loaded) if (!this._changed.has(field)) this._values[field] = value;
    });
    this._isLoaded = true;
    runFlags.debugMessagesEnabled = this.debugMessages;
    unawaited(platform().hand.allowRotation(this.allowScreenRotation), "screen rotation");
  }

  changeOCrimesEnabled(enabled: boolean) {
    if (!enabled) this._keep("oCrimeDisregarded", 0);
    this._keep("oCrimesEnabled", enabled);
  }

  override get restoreSessionCookie() {
    return super.restoreSessionCookie;
  }
  override set restoreSessionCookie(enabled: boolean) {
    this._keep("restoreSessionCookie", enabled);
    if (!enabled) unawaited(prefs.setWebViewSessionCookie(""), "session cookie");
  }

  override get debugMessages() {
    return super.debugMessages;
  }
  override set debugMessages(enabled: boolean) {
    runFlags.debugMessagesEnabled = enabled;
    this._keep("debugMessages", enabled);
  }

  setTargetFinderSectionEnabled(enabled: boolean) {
    unawaited(prefs.setTargetFinderSectionEnabled(enabled), "target finder section");
  }

  /** A change of a list counts on top of the stored one, which may still be on its way. */
  private _edit<F extends Field>(field: F, change: (now: Held<F>) => Held<F>) {
    const edit = () => this._keep(field, change(this._values[field] as Held<F>));
    if (this._isLoaded) edit();
    else unawaited(this.loaded.then(edit), field);
  }

  addShowCase(id: string) {
    this._edit("showCases", (shown) => [...shown, id]);
  }
  clearShowCases() {
    this._keep("showCases", []);
  }

  addLockedTabNavigationException(first: string, second: string) {
    this._edit("lockedTabsNavigationExceptions", (pairs) => [...pairs, [first, second]]);
  }
  removeLockedTabNavigationException(index: number) {
    this._edit("lockedTabsNavigationExceptions", (pairs) => pairs.toSpliced(index, 1));
  }

  changeAllowScreenRotation(allowed: boolean) {
    unawaited(platform().hand.allowRotation(allowed), "screen rotation");
    this._keep("allowScreenRotation", allowed);
  }

  changeHighRefreshRateEnabled(enabled: boolean) {
    this._keep("highRefreshRateEnabled", enabled);
    unawaited(this.configureRefreshRate(), "refresh rate");
  }

  async configureRefreshRate() {
    const on = this.highRefreshRateEnabled;
    try {
      const done = await platform().hand.requestHighRefreshRate(on);
      const what = on ? "enable" : "disable";
      log(done ? `High refresh rate ${what}d successfully` : `Failed to ${what} high refresh rate`);
    } catch (error) {
      log(`Error configuring refresh rate: ${errorText(error)}`);
    }
  }

  /** Empty: the device tells nothing. */
  async getRefreshRateInfo(): Promise<Record<string, number>> {
    try {
      return await platform().hand.refreshRateInfo();
    } catch (error) {
      log(`Error getting refresh rate info: ${errorText(error)}`);
      return {};
    }
  }

  /** Finds out once whether the player's faction runs the newer organized crimes. */
  async checkIfUserIsOnOCv2() {
    if (await prefs.getPlayerInOCv2()) {
      log("Player already in OC v2: no check needed");
      return;
    }
    const reply = await find("ApiCallsV2")?.getUserOC2Crime_v2();
    if (!reply) return;
    const crime = asObject(reply.organizedCrime);
    if (asText(crime?.get("error")) === "Must be migrated to organized crimes 2.0") {
      this.playerInOCv2 = false;
      log("Switching player to OC v1");
    } else if (crime && !crime.has("error") && crime.has("id")) {
      this.playerInOCv2 = true;
      log("Switching player to OC v2");
    } else {
      log("Can't verify if player is in OC v2, keeping OC v1");
    }
  }
}
