import { join } from "node:path";
import {
  type Channel,
  clientTimeoutMs,
  findReplyAction,
  maxShownNotifications,
  type Notification,
  type NotificationResponse,
  type Notifications,
  type ScheduledNotification,
  type ShownNotification,
} from "../../src/platform/notifications.ts";
import { addLatenessToBody } from "../../src/services/late_notifications.ts";
import { clock } from "../../src/utils/clock.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { createOncePerHost, type HostContext, type SignedInBrowser } from "../context.ts";
import type { DesktopNotification } from "../desktop/desktop.ts";
import { SmallStore } from "../files/small_store.ts";
import { getBackgroundWork, isPushNotification } from "./background_work.ts";
import { getSchedule, requireFutureTime } from "./schedule.ts";
import { getWebPushes } from "./web_push.ts";

/** Maximum time between a tap and the start of the app. A later start has another cause. */
const maxLaunchDelayMs = 120_000;
/** The host's own desktop, in the same form as the user's browsers. */
const hostDesktop: SignedInBrowser = { id: "", isOnHostComputer: true };

/** Returns a function that tells whether a browser is on the same device as `other`. */
const isOnSameDevice =
  (other: SignedInBrowser | undefined) =>
  ({ id, isOnHostComputer }: SignedInBrowser) =>
    other !== undefined && (id === other.id || (isOnHostComputer && other.isOnHostComputer));

const getKey = (purpose: string, id: number) => `${purpose} ${id}`;

/**
 * Stores scheduled notifications, shown notifications and their channels across restarts, like a phone's notification
 * tray.
 */
export class NotificationTray implements Notifications {
  private readonly _context: HostContext;
  private readonly _shown: SmallStore<ShownNotification>;
  private readonly _channels: SmallStore<Channel>;
  private readonly _desktopNotifications = new Map<string, DesktopNotification>();
  /** Ids of pushes that were already shown, the newest last. */
  private readonly _shownPushIds = new Set<string>();
  private _launchTap: { response: NotificationResponse; at: number } | undefined;

  constructor(context: HostContext) {
    this._context = context;
    this._shown = new SmallStore(join(context.folder, "host", "notifications.json"));
    this._channels = new SmallStore(join(context.folder, "host", "channels.json"));
    getSchedule(context).setHandler<ScheduledNotification>("notification", ({ at: _, ...notification }, lateMs) =>
      this.post(notification, lateMs),
    );
  }

  show(notification: Notification) {
    return this.post(notification, 0);
  }

  /** Changes a shown notification without alerting the user again. */
  async updateText(notification: Notification) {
    const { purpose, id } = notification;
    const before = (await this._shown.read()).get(getKey(purpose, id));
    if (!before) return;
    const shown = { ...before, ...notification, channel: before.channel };
    await this._shown.change((all) => void (all.has(getKey(purpose, id)) && all.set(getKey(purpose, id), shown)));
    this._context.emit("notification.shown", shown);
  }
  /** Changes the text only on the computer's desktop, which can't display a countdown of its own. */
  async updateDesktopText({ purpose, id }: Pick<Notification, "purpose" | "id">, title: string, body: string) {
    await this._desktopNotifications.get(getKey(purpose, id))?.updateText(title, body);
  }

  async post(notification: Notification, lateMs: number) {
    const { purpose, id, push } = notification;
    if (push !== undefined) {
      if (this._shownPushIds.has(push)) return;
      this._shownPushIds.add(push);
      for (const old of [...this._shownPushIds].slice(0, -maxShownNotifications)) this._shownPushIds.delete(old);
    }
    const channel = await this._getChannel(notification.channel);
    const shown: ShownNotification = { ...notification, channel, shownAt: clock.now(), lateMs };
    let removedKeys: string[] = [];
    const put = (all: Map<string, ShownNotification>) => {
      // Deletes an older version first, so that the new one is added at the end.
      all.delete(getKey(purpose, id));
      all.set(getKey(purpose, id), shown);
      const old = [...all].filter(([, { ongoing }]) => !ongoing).slice(0, -maxShownNotifications);
      removedKeys = old.map(([key]) => key);
      for (const key of removedKeys) all.delete(key);
    };
    // The notification is shown even if a full disk prevents storing it.
    await this._shown.change(put).catch((error) => log(`notifications: ${errorText(error)}`, "host"));
    this._context.emit("notification.shown", shown);
    // An open client removes these notifications itself, except one to which the user is replying.
    for (const key of removedKeys) this._closeOnDesktop(key);
    unawaited(this._showOnDevices(shown), "notification");
  }

  async schedule(notification: ScheduledNotification) {
    requireFutureTime(notification.at);
    const { purpose, id, at } = notification;
    await getSchedule(this._context).set("notification", getKey(purpose, id), at, notification);
  }

  async pending() {
    return (await getSchedule(this._context).all<ScheduledNotification>("notification")).map(({ what }) => what);
  }
  async shown() {
    return [...(await this._shown.read()).values()];
  }

  async cancel(purpose: string, id?: number) {
    const isSelected = (one: Notification) => one.purpose === purpose && (id === undefined || one.id === id);
    for (const one of (await this.pending()).filter(isSelected)) {
      await getSchedule(this._context).remove("notification", getKey(purpose, one.id));
    }
    await this._remove(isSelected);
  }
  async cancelShown(until = Number.POSITIVE_INFINITY) {
    await this._remove(({ ongoing, shownAt }) => !ongoing && shownAt <= until);
  }

  async respond(given: NotificationResponse) {
    const response = await this._completeResponse(given);
    if (response) this._context.emit("notification.response", response);
  }
  async dismiss(purpose: string, id: number) {
    await this._remove((one) => one.purpose === purpose && one.id === id && (!one.ongoing || one.live !== undefined));
  }
  async launchResponse() {
    const launch = this._launchTap;
    this._launchTap = undefined;
    return launch && clock.now() - launch.at < maxLaunchDelayMs ? launch.response : null;
  }

  async channels() {
    return [...(await this._channels.read()).values()];
  }
  /** Existing channels keep their sound, vibration and importance. */
  async createChannels(channels: Channel[]) {
    await this._channels.change((all) => {
      for (const channel of channels) {
        const existing = all.get(channel.id);
        all.set(channel.id, existing ? { ...existing, name: channel.name, description: channel.description } : channel);
      }
    });
  }
  async deleteChannel(id: string) {
    await this._channels.change((all) => void all.delete(id));
  }
  async deleteChannels() {
    await this._channels.change((all) => all.clear());
  }

  async canScheduleExact() {
    return true;
  }
  async requestExactAlarms() {
    return true;
  }

  private async _getChannel(channel: Channel): Promise<Channel> {
    const existingChannel = (await this._channels.read()).get(channel.id);
    if (existingChannel) return existingChannel;
    unawaited(this.createChannels([channel]), "notification channel");
    return channel;
  }

  /**
   * Completes the response with the stored payload and removes the notification. Undefined: the notification is already
   * gone, e.g. after a second tap.
   */
  private async _completeResponse({
    purpose,
    id,
    actionId,
    input,
  }: NotificationResponse): Promise<NotificationResponse | undefined> {
    const shown = (await this._shown.read()).get(getKey(purpose, id));
    if (!shown) return undefined;
    if (!shown.ongoing) await this._remove((one) => one === shown);
    return { purpose, id, payload: shown.payload, actionId, input };
  }

  private async _remove(isMeant: (one: ShownNotification) => boolean) {
    const removed = [...(await this._shown.read())].filter(([, one]) => isMeant(one));
    if (removed.length === 0) return;
    await this._shown.change((all) => {
      for (const [key] of removed) all.delete(key);
    });
    for (const [key, { purpose, id }] of removed) {
      this._context.emit("notification.gone", { purpose, id });
      this._closeOnDesktop(key);
    }
  }

  /** Shows the notification on all the user's devices, but only once on the device where a client is open. */
  private async _showOnDevices(one: ShownNotification) {
    const clientBrowser = this._context.getClientBrowser();
    const browserShowingPush = isPushNotification(one)
      ? getBackgroundWork(this._context).browserShowingPush
      : undefined;
    const isOnClientDevice = isOnSameDevice(clientBrowser);
    const isShowingPush = isOnSameDevice(browserShowingPush);
    this._sendToBrowsers(one, (browser) => !isOnClientDevice(browser) && !isShowingPush(browser));
    if (!clientBrowser || (await this._context.requestFromClient("alertsShownIn", [], clientTimeoutMs, null))) return;
    if (await this._isStillShown(one))
      this._sendToBrowsers(one, (browser) => isOnClientDevice(browser) && !isShowingPush(browser));
  }

  private _sendToBrowsers(one: ShownNotification, isMeant: (browser: SignedInBrowser) => boolean) {
    const push = getWebPushes(this._context);
    unawaited(
      push.send(one, (browser) => !browser.isOnHostComputer && isMeant(browser)),
      "push",
    );
    if (isMeant(hostDesktop)) unawaited(this._showOnComputer(one), "desktop notification");
  }

  /** Shows the notification on the computer's desktop. Without a desktop, sends it to the computer's browser. */
  private async _showOnComputer(one: ShownNotification) {
    const { desktop, openApp } = getBackgroundWork(this._context);
    const desktopNotification = await desktop?.showNotification(
      one.title,
      addLatenessToBody(one),
      one.live !== undefined,
    );
    if (!desktopNotification) return getWebPushes(this._context).send(one, ({ isOnHostComputer }) => isOnHostComputer);
    if (!(await this._isStillShown(one))) return desktopNotification.close();
    const key = getKey(one.purpose, one.id);
    this._closeOnDesktop(key);
    this._desktopNotifications.set(key, desktopNotification);
    const isTapped = await desktopNotification.whenTapped;
    // After the user has closed a live update on the desktop, its next countdown must not show it again.
    if (one.live && this._desktopNotifications.get(key) === desktopNotification) this._desktopNotifications.delete(key);
    if (!isTapped) return;
    const { purpose, id } = one;
    const expectsReply = findReplyAction(one) !== undefined && (await this._isStillShown(one));
    const response = expectsReply ? { purpose, id, toAnswer: true } : await this._completeResponse(one);
    if (!response) return;
    const isClientVisible =
      this._context.getClientBrowser()?.isOnHostComputer &&
      (await this._context.requestFromClient("alertsShownIn", [], clientTimeoutMs, null)) === "page";
    if (isClientVisible) {
      this._context.emit("notification.response", response);
      return;
    }
    this._launchTap = { response, at: clock.now() };
    openApp?.();
  }

  /** Returns whether the notification was neither removed nor replaced. */
  private async _isStillShown(one: ShownNotification): Promise<boolean> {
    return (await this._shown.read()).get(getKey(one.purpose, one.id)) === one;
  }

  private _closeOnDesktop(key: string) {
    unawaited(async () => this._desktopNotifications.get(key)?.close(), "desktop notification");
    this._desktopNotifications.delete(key);
  }
}

/** Returns the host's only instance, which alarms and pushes use too. */
export const getNotificationTray = createOncePerHost((context) => new NotificationTray(context));
