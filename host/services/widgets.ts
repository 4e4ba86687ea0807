import { join } from "node:path";
import type { WebSocket } from "ws";
import {
  type HomeWidgets,
  heartbeatToWidgetsMs,
  type MessageFromWidget,
  type MessageToWidget,
  type WidgetName,
  type WidgetValue,
  type WidgetValues,
  widgetNames,
} from "../../src/platform/home_widgets.ts";
import { clock } from "../../src/utils/clock.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { createPerHostSingletonGetter, type HostContext } from "../context.ts";
import { JsonFileStore } from "../files/json_file_store.ts";
import {
  onWidgetInteractivityCallback,
  syncBackgroundRefreshWithWidgetInstallation,
} from "../home_screen/background_refresh.ts";

const dayMs = 86_400_000;
/** Keys of the values that stay when the player changes: settings of the widgets and the state of their schedule. */
const playerIndependentKeys = [
  "darkMode",
  "money_enabled",
  "removeShortcutsOneRowLayout",
  "cooldown_tap_opens_browser",
  "racing_tap_opens_browser",
  "background_active",
  "reloading",
];

/** Stores which home-screen widgets are placed, and the values that they show. */
export class HomeWidgetStore implements HomeWidgets {
  private readonly _publicHostConfig: HostContext["config"]["client"];
  private readonly _widgetValues: JsonFileStore<WidgetValue>;
  /**
   * When each widget was last open; 0: the user has removed it. Applies to all games, as the widget stays on the home
   * screen when the game changes.
   */
  private readonly _placedWidgetLastSeenTimes: JsonFileStore<number>;
  private readonly _openWidgets = new Map<WebSocket, WidgetName>();
  /** Whether a widget has reported since the host's start that it is on a home screen. */
  private _hasWidgetReportedInstallation = false;

  constructor({ folder, sharedFolder, config }: HostContext) {
    this._publicHostConfig = config.client;
    this._widgetValues = new JsonFileStore(join(folder, "host", "widgets.json"));
    this._placedWidgetLastSeenTimes = new JsonFileStore(join(sharedFolder, "host", "placed_widgets.json"));
  }

  async saveValues(values: WidgetValues) {
    await this._widgetValues.updateValues((all) => {
      for (const [key, value] of Object.entries(values)) all.set(key, value);
    });
    await this._sendValuesToOpenWidgets();
  }

  async readValue(key: string) {
    return (await this._widgetValues.readValues()).get(key);
  }

  async deletePlayerValues() {
    await this._widgetValues.updateValues((all) => {
      for (const key of [...all.keys()]) if (!playerIndependentKeys.includes(key)) all.delete(key);
    });
    await this._sendValuesToOpenWidgets();
  }

  /** Returns the widgets that the user has placed and that are open, or were open within the last day. */
  async getRecentlyOpenWidgets() {
    const lastOpenTimes = await this._placedWidgetLastSeenTimes.readValues();
    const openWidgetNames = [...this._openWidgets.values()];
    return widgetNames.filter((name) => {
      const lastOpenAt = lastOpenTimes.get(name) ?? 0;
      return lastOpenAt > 0 && (openWidgetNames.includes(name) || clock.now() - lastOpenAt < dayMs);
    });
  }

  async isAnyWidgetInstalledOrOpen() {
    return (
      (this._hasWidgetReportedInstallation || this._openWidgets.size > 0) &&
      (await this.getRecentlyOpenWidgets()).length > 0
    );
  }

  async markWidgetAsRemoved(name: WidgetName) {
    await this._placedWidgetLastSeenTimes.updateValues((all) => void all.set(name, 0));
    await this._sendValuesToOpenWidgets();
    await syncBackgroundRefreshWithWidgetInstallation();
  }

  async startOrStopUpdates() {
    // Doesn't await the refresh, as the caller doesn't need the game's response.
    unawaited(syncBackgroundRefreshWithWidgetInstallation(), "widgets");
  }

  /**
   * Handles the socket of an open widget, which gets every change of the values. Widgets can only send a
   * `MessageFromWidget`.
   */
  acceptSocket(socket: WebSocket) {
    const heartbeatTimer = setInterval(() => socket.send("null"), heartbeatToWidgetsMs).unref();
    socket.on("error", () => socket.terminate());
    socket.on("message", (data) => unawaited(this._handleMessageFromWidget(socket, String(data)), "widget"));
    socket.on("close", () => {
      clearInterval(heartbeatTimer);
      const name = this._openWidgets.get(socket);
      this._openWidgets.delete(socket);
      if (name) unawaited(this._recordWidgetSeenUnlessRemoved(name, false), "widget");
    });
  }

  private async _handleMessageFromWidget(socket: WebSocket, text: string) {
    const message = JSON.parse(text) as MessageFromWidget;
    if ("link" in message) {
      await onWidgetInteractivityCallback(message.link);
      return;
    }
    const name = widgetNames.find((one) => one === message.widget);
    if (!name) return;
    if (message.isInstalled) this._hasWidgetReportedInstallation = true;
    const wasPlaced = (await this.getRecentlyOpenWidgets()).includes(name);
    if (socket.readyState === socket.OPEN) this._openWidgets.set(socket, name);
    await this._recordWidgetSeenUnlessRemoved(name, message.opened);
    await this._sendValuesToOpenWidgets();
    // Starts the updates also if the widget was placed while the user played another game.
    if (!wasPlaced || (await this.readValue("background_active")) !== true)
      await syncBackgroundRefreshWithWidgetInstallation();
  }

  /**
   * Records that the widget was open. A widget that the user has removed only comes back when the user opens it again.
   */
  private _recordWidgetSeenUnlessRemoved(name: WidgetName, hasUserJustOpenedClient: boolean) {
    return this._placedWidgetLastSeenTimes.updateValues((all) => {
      if (hasUserJustOpenedClient || all.get(name) !== 0) all.set(name, clock.now());
    });
  }

  private async _sendValuesToOpenWidgets() {
    if (this._openWidgets.size === 0) return;
    const { gameSite, buildNumber } = this._publicHostConfig;
    const [lastOpenTimes, values] = [
      await this._placedWidgetLastSeenTimes.readValues(),
      Object.fromEntries(await this._widgetValues.readValues()),
    ];
    for (const [socket, name] of this._openWidgets) {
      const update: MessageToWidget = { isPlaced: lastOpenTimes.get(name) !== 0, values, gameSite, buildNumber };
      socket.send(JSON.stringify(update));
    }
  }
}

/** Returns the host's only instance. */
export const getHomeWidgetStore = createPerHostSingletonGetter((context) => new HomeWidgetStore(context));
