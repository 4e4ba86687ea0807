import { join } from "node:path";
import type { WebSocket } from "ws";
import {
  type HomeWidgets,
  type WidgetName,
  type WidgetNews,
  type WidgetValue,
  type WidgetValues,
  type WidgetWord,
  widgetBeatMs,
  widgetNames,
} from "../../src/platform/home_widgets.ts";
import { clock } from "../../src/utils/clock.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { type HostContext, oncePerHost } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";
import {
  onWidgetInteractivityCallback,
  syncBackgroundRefreshWithWidgetInstallation,
} from "../home_screen/background_refresh.ts";

const dayMs = 86_400_000;
/** Values that don't concern the player: settings of the widgets and the state of their schedule. */
const ofWidgets = [
  "darkMode",
  "money_enabled",
  "removeShortcutsOneRowLayout",
  "cooldown_tap_opens_browser",
  "racing_tap_opens_browser",
  "background_active",
  "reloading",
];

/** Stores which home-screen widgets are placed, and the values that they show. */
export class HomeScreen implements HomeWidgets {
  private readonly _page: HostContext["config"]["client"];
  private readonly _values: SmallStore<WidgetValue>;
  /** When each widget was last open. */
  private readonly _seen: SmallStore<number>;
  private readonly _open = new Map<WebSocket, WidgetName>();
  private _isOnHomeScreen = false;

  constructor({ folder, config }: HostContext) {
    this._page = config.client;
    this._values = new SmallStore(join(folder, "host", "widgets.json"));
    this._seen = new SmallStore(join(folder, "host", "placed_widgets.json"));
  }

  async save(values: WidgetValues) {
    await this._values.change((all) => {
      for (const [key, value] of Object.entries(values)) all.set(key, value);
    });
    await this._tell();
  }

  async read(key: string) {
    return (await this._values.read()).get(key);
  }

  async forget() {
    await this._values.change((all) => {
      for (const key of [...all.keys()]) if (!ofWidgets.includes(key)) all.delete(key);
    });
    await this._tell();
  }

  async placed() {
    const seen = await this._seen.read();
    const shown = [...this._open.values()];
    return widgetNames.filter((name) => {
      const at = seen.get(name);
      return at !== undefined && (shown.includes(name) || clock.now() - at < dayMs);
    });
  }

  async isInstalled() {
    return (this._isOnHomeScreen || this._open.size > 0) && (await this.placed()).length > 0;
  }

  async remove(name: WidgetName) {
    await this._seen.change((all) => void all.delete(name));
    await this._tell();
    await syncBackgroundRefreshWithWidgetInstallation();
  }

  async sync() {
    // The caller doesn't need the game's response, so it isn't awaited.
    unawaited(syncBackgroundRefreshWithWidgetInstallation(), "widgets");
  }

  /**
   * Handles the socket of an open widget, which gets every change of the values. Widgets can only send a `WidgetWord`.
   */
  show(socket: WebSocket) {
    const beat = setInterval(() => socket.send("null"), widgetBeatMs).unref();
    socket.on("error", () => socket.terminate());
    socket.on("message", (data) => unawaited(this._hear(socket, String(data)), "widget"));
    socket.on("close", () => {
      clearInterval(beat);
      const name = this._open.get(socket);
      this._open.delete(socket);
      if (name) unawaited(this._notice(name, false), "widget");
    });
  }

  private async _hear(socket: WebSocket, text: string) {
    const word = JSON.parse(text) as WidgetWord;
    if ("link" in word) {
      await onWidgetInteractivityCallback(word.link);
      return;
    }
    const name = widgetNames.find((one) => one === word.widget);
    if (!name) return;
    if (word.isInstalled) this._isOnHomeScreen = true;
    const wasPlaced = (await this.placed()).includes(name);
    if (socket.readyState === socket.OPEN) this._open.set(socket, name);
    await this._notice(name, word.opened);
    await this._tell();
    if (!wasPlaced) await syncBackgroundRefreshWithWidgetInstallation();
  }

  /**
   * Records that the widget was open. A widget that the user has removed only comes back when the user opens it again.
   */
  private _notice(name: WidgetName, isNew: boolean) {
    return this._seen.change((all) => void ((isNew || all.has(name)) && all.set(name, clock.now())));
  }

  private async _tell() {
    if (this._open.size === 0) return;
    const { gameSite, buildNumber } = this._page;
    const [seen, values] = [await this._seen.read(), Object.fromEntries(await this._values.read())];
    for (const [socket, name] of this._open) {
      const news: WidgetNews = { isPlaced: seen.has(name), values, gameSite, buildNumber };
      socket.send(JSON.stringify(news));
    }
  }
}

/** Returns the host's only instance. */
export const homeScreenOf = oncePerHost((context) => new HomeScreen(context));
