import { observable, runInAction } from "mobx";
import { find } from "../config/registry.ts";
import { platform } from "../platform/platform.ts";
import { prefs } from "../services/prefs.ts";
import { ofThePlayer } from "../services/prefs_table.ts";
import { WebviewConfig } from "../services/webview_config.ts";
import { Broadcast } from "../utils/broadcast.ts";
import { asObject, asText } from "../utils/exact_json.ts";
import { errorText, log } from "../utils/log.ts";
import { runFlags } from "../utils/run_flags.ts";
import { unawaited } from "../utils/unawaited.ts";
import { samePlayer } from "./same_player.ts";
import { holderOf, type SwitchOf } from "./settings_holder.ts";
import { remoteRows, rows } from "./settings_rows.ts";
import { forgetSession } from "./web_view/session_cookie.ts";

type Field = keyof typeof rows;
export type AppSwitchField = SwitchOf<typeof rows>;
type Held<F extends Field> = (typeof rows)[F]["start"];
type Remote = { [F in keyof typeof remoteRows]: (typeof remoteRows)[F][0] extends boolean ? boolean : string };

const Stored = holderOf(rows);

/** What remote configuration delivers, never stored. */
class WithRemote extends Stored {
  private readonly _remote = observable<Record<string, boolean | string>>(
    Object.fromEntries(Object.entries(remoteRows).map(([field, [start]]) => [field, start])),
  );

  static {
    for (const field of Object.keys(remoteRows)) {
      Object.defineProperty(WithRemote.prototype, field, {
        get(this: WithRemote) {
          return this._remote[field];
        },
        set(this: WithRemote, value: boolean | string) {
          runInAction(() => {
            this._remote[field] = value;
          });
        },
      });
    }
  }
}

const Settings = WithRemote as new () => WithRemote & Remote;

/** The app-wide settings as pages read them, and the switches that remote configuration delivers. */
export class SettingsProvider extends Settings {
  /** The menu button, or the back gesture on a drawer section. */
  readonly openDrawerRequests = new Broadcast<"menu" | "back">();
  /** The back gesture on a page over a section. */
  readonly goBackRequests = new Broadcast<true>();

  private _loading: Promise<void> | undefined;
  private _isLoaded = false;

  /** Resolves once the stored settings are here: whoever shows or uses them waits for it. */
  get loaded(): Promise<void> {
    this._loading ??= this.loadPreferences();
    return this._loading;
  }

  async loadPreferences() {
    // Asked while the rows are read.
    const agent = new WebviewConfig()
      .generateUserAgentForUser()
      .catch((error) => log(`The device can't be read: ${errorText(error)}`));
    await this._load();
    if (this.drawerSectionOrder.length + this.drawerSectionHidden.length === 0) this.drawerSectionHidden = ["divider2"];
    await agent;
    this._isLoaded = true;
    runFlags.debugMessagesEnabled = this.debugMessages;
    unawaited(platform().hand.allowRotation(this.allowScreenRotation), "screen rotation");
  }

  /** Another player has signed in. */
  forgetPlayer() {
    this._reset(ofThePlayer);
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
    if (!enabled) unawaited(forgetSession(), "session cookie");
  }

  override get debugMessages() {
    return super.debugMessages;
  }
  override set debugMessages(enabled: boolean) {
    runFlags.debugMessagesEnabled = enabled;
    this._keep("debugMessages", enabled);
  }

  /** A change of a list counts on top of the stored one, which may still be on its way. */
  private _edit<F extends Field>(field: F, change: (now: Held<F>) => Held<F>) {
    const edit = () => this._keep(field, change(this[field] as Held<F>));
    if (this._isLoaded) edit();
    else unawaited(this.loaded.then(edit), field);
  }

  addShowCase(id: string) {
    this._edit("showCases", (shown) => (shown.includes(id) ? shown : [...shown, id]));
  }
  /** The player hasn't seen it after all. */
  removeShowCase(id: string) {
    this._edit("showCases", (shown) => shown.filter((one) => one !== id));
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

  /** Finds out once whether the player's faction runs the newer organized crimes. False: the game didn't tell. */
  async checkIfUserIsOnOCv2(): Promise<boolean> {
    if (await prefs.getPlayerInOCv2()) {
      log("Player already in OC v2: no check needed");
      return true;
    }
    const isSame = samePlayer();
    const reply = await find("ApiCallsV2")?.getUserOC2Crime_v2();
    // The next one's faction may run the older ones, and nobody would look again.
    if (!reply || !isSame()) return false;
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
    // Who is in no crime now may join one at any time.
    return crime !== undefined;
  }
}
