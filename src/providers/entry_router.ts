import { hasPage } from "../config/pages.ts";
import { the } from "../config/registry.ts";
import type { BrowserTapType } from "../models/browser/browser_tap_type.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import { platform } from "../platform/platform.ts";
import { gameUrl, openLink } from "../services/open_link.ts";
import { travelStage } from "../services/travel/flights.ts";
import { clock } from "../utils/clock.ts";
import { inTime } from "../utils/in_time.ts";
import { showToast } from "../utils/toasts.ts";
import { unawaited } from "../utils/unawaited.ts";
import { attackTogether } from "./chain/attack_series.ts";
import * as entry from "./entry_routes.ts";
import { staysHere } from "./stays_here.ts";

const longestReadingMs = 5_000;
/** What comes sooner needs no word before it. */
const unnoticedMs = 200;

interface Shell {
  settingsLoaded: Promise<void>;
  bringAppForward(): void;
  callSectionFromOutside(section: DrawerSection, given?: object): void;
}

/** The one road for everything that opens the app or reaches it from outside; it waits until the settings are known. */
export class EntryRouter {
  private readonly _shell: Shell;

  constructor(shell: Shell) {
    this._shell = shell;
  }

  /** Takes what comes from now on. Call it before anything loads, so that nothing is missed. */
  listen() {
    platform().on("notification.response", ({ payload, actionId }) => {
      // A button of the notification is answered by whoever put it there.
      if (payload && actionId === undefined) unawaited(this.openPayload(payload), "notification");
    });
    platform().on("push.opened", ({ data }) => unawaited(this.openPush(data), "push"));
    platform().on("opened", (what) => {
      unawaited("link" in what ? this.openLink(what.link) : this.openFile(what.bytes), "opened from outside");
    });
  }

  /** A tapped notification. */
  openPayload(payload: string) {
    return this._follow(() => entry.ofPayload(payload, the("SettingsProvider")));
  }
  openPush(data: Record<string, string>) {
    return this._follow(() => entry.ofPush(data, the("SettingsProvider")));
  }
  /** A widget's link, a quick action's name or a deep link. */
  openLink(link: string) {
    const deep = entry.ofDeepLink(link, platform().config.gameSite);
    if (deep) return this._follow(() => deep, "deeplink");
    const action = entry.ofQuickAction(link);
    if (action) return this._follow(() => action, "quickItem");
    return this._follow(() => entry.ofWidgetLink(link, the("SettingsProvider")));
  }

  /** Whatever it is: the dialog says what the app can do with it. */
  readonly openFile = async (bytes: Uint8Array) => {
    await this._shell.settingsLoaded;
    this._shell.bringAppForward();
    await the("Navigation").ask("PreferencesImportDialog", { bytes });
  };

  /** Where it leads may be the player's choice, so that is asked for last. */
  private async _follow(find: () => entry.Destination | null, tap: BrowserTapType = "notification") {
    await this._shell.settingsLoaded;
    const destination = find();
    if (destination) this._open(destination, tap);
    else this._shell.bringAppForward();
  }

  private _open(destination: entry.Destination, tap: BrowserTapType) {
    if ("game" in destination) openLink(gameUrl(destination.game), tap);
    else if ("url" in destination) openLink(destination.url, tap);
    else if ("chain" in destination) unawaited(attackTogether(destination.chain), "chain");
    else if ("retals" in destination) unawaited(this._openRetals(destination.otherwise, tap), "retaliation");
    else if ("stocks" in destination) unawaited(this._openStocks(destination.otherwise, tap), "foreign stocks");
    else if ("page" in destination) {
      const { page, given, otherwise } = destination;
      if (!hasPage(page)) {
        this._open(otherwise, tap);
        return;
      }
      if (page === "SettingsBrowserPage") this._shell.callSectionFromOutside("settings");
      else this._shell.bringAppForward();
      unawaited(page === "ForeignStockPage" ? this._showStocks(given) : the("Navigation").open(page, given), page);
    } else {
      const { section, given, otherwise } = destination;
      if (otherwise && !hasPage(`section:${section}`)) this._open(otherwise, tap);
      else this._shell.callSectionFromOutside(section, given);
    }
  }

  /** Their time runs out: while the game is slow nobody waits for the list. */
  private async _openRetals(otherwise: entry.Destination, tap: BrowserTapType) {
    const read = the("UserController").factionId === 0 ? Promise.resolve(false) : the("RetalsController").update();
    await this._openOnceRead(read, (canRead) => {
      if (canRead) this._shell.callSectionFromOutside("chaining", { asked: { tab: "retals" } });
      else this._open(otherwise, tap);
    });
  }

  /** At home there is nothing to choose from: the player has landed long ago. */
  private async _openStocks(otherwise: entry.Destination, tap: BrowserTapType) {
    const own = the("OwnStatusController");
    const asked = hasPage("ForeignStockPage") ? own.askNow() : Promise.resolve(null);
    await this._openOnceRead(asked, (answer) => {
      const { travel } = answer ?? own.statusModel ?? {};
      const isAway = travel && travelStage(travel, clock.now()) !== "home";
      const given = { destinationCountry: travel?.destination ?? undefined };
      this._open(isAway ? { page: "ForeignStockPage", given, otherwise } : otherwise, tap);
    });
  }

  /** `open` gets null where the game is slow. Whoever has gone on to something else meanwhile isn't called away from it. */
  private async _openOnceRead<T>(reading: Promise<T>, open: (answer: T | null) => void) {
    const isStillHere = staysHere();
    let hide: (() => void) | undefined;
    const word = setTimeout(() => {
      hide = showToast({ text: "Opening your alert...", seconds: null, isOfWork: true });
    }, unnoticedMs);
    const answer = await inTime(reading, longestReadingMs, new Error("The game is slow")).catch(() => null);
    clearTimeout(word);
    hide?.();
    if (isStillHere()) open(answer);
  }

  /** A country's flag there leads to the game's travel agency. */
  private async _showStocks(given: object) {
    const result = await the("Navigation").open("ForeignStockPage", given);
    if (result?.flagPressed) openLink(gameUrl("travelagency.php"), result.shortTap ? "short" : "long");
  }
}
