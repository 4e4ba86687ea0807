import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import {
  displayModeTimeoutMs,
  findReplyAction,
  type Notification,
  type NotificationChannel,
  type NotificationResponse,
  type Notifications,
  type ScheduledNotification,
  type ShownNotification,
} from "../../src/platform/notifications.ts";
import { prefixBodyWithLateness } from "../../src/services/late_notifications.ts";
import { clock } from "../../src/utils/clock.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { createPerHostSingletonGetter, type HostContext, type SignedInBrowser } from "../context.ts";
import type { DesktopNotificationHandle } from "../desktop/desktop.ts";
import { JsonFileStore } from "../files/json_file_store.ts";
import { getBackgroundWorkContext, isNotificationFromPush, updateIfChangeable } from "./background_work.ts";
import { getSchedule, requireFutureTime } from "./schedule.ts";
import { getWebPushSender } from "./web_push.ts";

/** Maximum number of notifications in each channel, not counting ongoing ones. Busy channels leave the others alone. */
const maxNotificationsInChannel = 100;
/** Number of pushes that are remembered, as several devices can receive the same one. */
const maxShownPushIds = 100;
/** Maximum time between a tap and the start of the app. A later start has another cause. */
const maxTapToAppStartMs = 120_000;
/** The host's own desktop, in the same form as the user's browsers. */
const hostDesktopAsBrowser: SignedInBrowser = { id: "", isOnHostComputer: true };

/** Returns a function that tells whether a browser is on the same device as `other`. */
const createCheckIfBrowsersShareDevice =
  (other: SignedInBrowser | undefined) =>
  ({ id, isOnHostComputer }: SignedInBrowser) =>
    other !== undefined && (id === other.id || (isOnHostComputer && other.isOnHostComputer));

const createKeyFromPurposeAndId = (purpose: string, id: number) => `${purpose} ${id}`;

/**
 * Returns the notification to remove if there are too many in this channel: the oldest of those that lead to the same
 * place most often. A chat can bring thousands in a night, and would otherwise push out the other chats.
 */
function findSurplusNotification(all: Iterable<ShownNotification>, channelId: string): ShownNotification | undefined {
  const notificationsInChannel = [...all].filter(({ ongoing, channel }) => !ongoing && channel.id === channelId);
  if (notificationsInChannel.length <= maxNotificationsInChannel) return undefined;
  const notificationsByPayload = Map.groupBy(notificationsInChannel, ({ payload }) => payload);
  const [mostNotifications] = [...notificationsByPayload.values()].sort((one, other) => other.length - one.length);
  return mostNotifications?.[0];
}

/**
 * Stores scheduled notifications, shown notifications and their channels across restarts, like a phone's notification
 * tray.
 */
export class NotificationService implements Notifications {
  private readonly _hostContext: HostContext;
  private readonly _shownNotifications: JsonFileStore<ShownNotification>;
  private readonly _storedChannels: JsonFileStore<NotificationChannel>;
  private readonly _shownDesktopNotificationsByKey = new Map<string, DesktopNotificationHandle>();
  /** Ids of pushes that were already shown, the newest last. */
  private readonly _shownPushIds = new Set<string>();
  private _launchTap: { response: NotificationResponse; at: number } | undefined;

  constructor(context: HostContext) {
    this._hostContext = context;
    this._shownNotifications = new JsonFileStore(join(context.folder, "host", "notifications.json"));
    this._storedChannels = new JsonFileStore(join(context.folder, "host", "channels.json"));
    getSchedule(context).setHandler<ScheduledNotification>(
      "notification",
      ({ at: _, ...notification }, lateMs) => this.showWithLateness(notification, lateMs),
      { updateBeforeDelivery: (notification) => updateIfChangeable(context, notification) },
    );
  }

  show(notification: Notification) {
    return this.showWithLateness(notification, 0);
  }

  /** Changes a shown notification without alerting the user again. */
  async updateSilently(notification: Notification) {
    const { purpose, id } = notification;
    const previousNotification = (await this._shownNotifications.readValues()).get(
      createKeyFromPurposeAndId(purpose, id),
    );
    if (!previousNotification) return;
    const updatedNotification = { ...previousNotification, ...notification, channel: previousNotification.channel };
    await this._shownNotifications.updateValues(
      (all) =>
        void (
          all.has(createKeyFromPurposeAndId(purpose, id)) &&
          all.set(createKeyFromPurposeAndId(purpose, id), updatedNotification)
        ),
    );
    this._hostContext.emitToHostAndClient("notification.shown", updatedNotification);
  }
  /** Changes the text only on the computer's desktop, which can't display a countdown of its own. */
  async updateDesktopText({ purpose, id }: Pick<Notification, "purpose" | "id">, title: string, body: string) {
    await this._shownDesktopNotificationsByKey.get(createKeyFromPurposeAndId(purpose, id))?.updateText(title, body);
  }

  /**
   * Shows a notification on all devices. `lateMs`: how late a scheduled notification is, which its text then mentions.
   */
  async showWithLateness(notification: Notification, lateMs: number) {
    const { purpose, id, pushId } = notification;
    if (pushId !== undefined) {
      if (this._shownPushIds.has(pushId)) return;
      this._shownPushIds.add(pushId);
      for (const old of [...this._shownPushIds].slice(0, -maxShownPushIds)) this._shownPushIds.delete(old);
    }
    const channel = await this._getOrCreateChannel(notification.channel);
    const shownNotification: ShownNotification = { ...notification, channel, shownAt: clock.now(), lateMs };
    let surplusNotification: ShownNotification | undefined;
    const addNotification = (all: Map<string, ShownNotification>) => {
      // Deletes an older version first, so that the new one is added at the end.
      all.delete(createKeyFromPurposeAndId(purpose, id));
      all.set(createKeyFromPurposeAndId(purpose, id), shownNotification);
      surplusNotification = findSurplusNotification(all.values(), channel.id);
      if (surplusNotification)
        all.delete(createKeyFromPurposeAndId(surplusNotification.purpose, surplusNotification.id));
    };
    // Ignores a full disk, so that the notification is shown even if it can't be stored.
    await this._shownNotifications
      .updateValues(addNotification)
      .catch((error) => log(`notifications: ${errorText(error)}`, "host"));
    this._hostContext.emitToHostAndClient("notification.shown", shownNotification);
    if (surplusNotification) this._closeOnAllDevices(surplusNotification);
    unawaited(this._showOnDevices(shownNotification), "notification");
  }

  async schedule(notification: ScheduledNotification) {
    requireFutureTime(notification.at);
    const { purpose, id, at } = notification;
    await getSchedule(this._hostContext).setEntry(
      "notification",
      createKeyFromPurposeAndId(purpose, id),
      at,
      notification,
    );
  }

  async getScheduledNotifications() {
    return (await getSchedule(this._hostContext).getWaitingEntriesOfKind<ScheduledNotification>("notification")).map(
      ({ what }) => what,
    );
  }
  async getShownNotifications() {
    return [...(await this._shownNotifications.readValues()).values()];
  }

  async cancel(purpose: string, id?: number) {
    const isSelected = (one: Notification) => one.purpose === purpose && (id === undefined || one.id === id);
    for (const one of (await this.getScheduledNotifications()).filter(isSelected)) {
      await getSchedule(this._hostContext).removeEntry("notification", createKeyFromPurposeAndId(purpose, one.id));
    }
    await this._removeNotifications(isSelected);
  }
  async cancelShownExceptOngoing(until = Number.POSITIVE_INFINITY) {
    await this._removeNotifications(({ ongoing, shownAt }) => !ongoing && shownAt <= until);
  }

  async emitResponse(receivedResponse: NotificationResponse) {
    const response = await this._completeResponse(receivedResponse);
    if (response) this._hostContext.emitToHostAndClient("notification.response", response);
  }
  async removeOpened(purpose: string, id: number) {
    await this._removeNotifications((one) => one.purpose === purpose && one.id === id && !one.ongoing);
  }
  async dismissIfDismissible(purpose: string, id: number) {
    await this._removeNotifications(
      (one) => one.purpose === purpose && one.id === id && (!one.ongoing || one.live !== undefined),
    );
  }
  async takeLaunchResponse() {
    const launchTap = this._launchTap;
    this._launchTap = undefined;
    return launchTap && clock.now() - launchTap.at < maxTapToAppStartMs ? launchTap.response : null;
  }

  async getChannels() {
    return [...(await this._storedChannels.readValues()).values()];
  }
  /** Creates missing channels. Existing ones keep their sound, vibration and importance. */
  async createChannels(channels: NotificationChannel[]) {
    await this._storedChannels.updateValues((all) => {
      for (const channel of channels) {
        const existingEntry = all.get(channel.id);
        all.set(
          channel.id,
          existingEntry ? { ...existingEntry, name: channel.name, description: channel.description } : channel,
        );
      }
    });
  }
  async deleteChannel(id: string) {
    await this._storedChannels.updateValues((all) => void all.delete(id));
  }
  async deleteAllChannels() {
    await this._storedChannels.updateValues((all) => all.clear());
  }

  async canScheduleExact() {
    return true;
  }
  async requestExactAlarms() {
    return true;
  }

  private async _getOrCreateChannel(channel: NotificationChannel): Promise<NotificationChannel> {
    const existingChannel = (await this._storedChannels.readValues()).get(channel.id);
    if (existingChannel) return existingChannel;
    unawaited(this.createChannels([channel]), "notification channel");
    return channel;
  }

  /**
   * Completes the response with the stored payload. Removes the notification, unless the client has to open something
   * first. Undefined: the notification is already gone, e.g. after a second tap.
   */
  private async _completeResponse({
    purpose,
    id,
    actionId,
  }: NotificationResponse): Promise<NotificationResponse | undefined> {
    const shownNotification = (await this._shownNotifications.readValues()).get(createKeyFromPurposeAndId(purpose, id));
    if (!shownNotification) return undefined;
    const { payload } = shownNotification;
    if (!payload || actionId !== undefined) await this.removeOpened(purpose, id);
    return { purpose, id, payload, actionId };
  }

  private async _removeNotifications(shouldRemove: (one: ShownNotification) => boolean) {
    const removedNotifications = [...(await this._shownNotifications.readValues())].filter(([, one]) =>
      shouldRemove(one),
    );
    if (removedNotifications.length === 0) return;
    await this._shownNotifications.updateValues((all) => {
      for (const [key] of removedNotifications) all.delete(key);
    });
    for (const [, one] of removedNotifications) this._closeOnAllDevices(one);
  }
  private _closeOnAllDevices({ purpose, id }: ShownNotification) {
    this._hostContext.emitToHostAndClient("notification.gone", { purpose, id });
    this._closeOnDesktop(createKeyFromPurposeAndId(purpose, id));
  }

  /** Shows the notification on all the user's devices, but only once on the device where a client is open. */
  private async _showOnDevices(one: ShownNotification) {
    const clientBrowser = this._hostContext.getBrowserOfConnectedClient();
    const browserThatReceivedPush = isNotificationFromPush(one)
      ? getBackgroundWorkContext(this._hostContext).browserThatReceivedPush
      : undefined;
    const isOnClientDevice = createCheckIfBrowsersShareDevice(clientBrowser);
    const isShowingPush = createCheckIfBrowsersShareDevice(browserThatReceivedPush);
    this._showOnMatchingDevices(one, (browser) => !isOnClientDevice(browser) && !isShowingPush(browser));
    // Asks the client only when it shows the notification, as the user may close it before.
    if (one.delayInVisibleAppMs) await pause(one.delayInVisibleAppMs, undefined, { ref: false });
    if (
      !clientBrowser ||
      (await this._hostContext.requestFromClient("getNotificationDisplayMode", [], displayModeTimeoutMs, null))
    )
      return;
    if (await this._isStillShown(one))
      this._showOnMatchingDevices(one, (browser) => isOnClientDevice(browser) && !isShowingPush(browser));
  }

  /** Shows the notification on the selected devices. The host's desktop counts as a browser. */
  private _showOnMatchingDevices(one: ShownNotification, shouldReceive: (browser: SignedInBrowser) => boolean) {
    const webPushes = getWebPushSender(this._hostContext);
    unawaited(
      webPushes.pushToMatchingBrowsers(one, (browser) => !browser.isOnHostComputer && shouldReceive(browser)),
      "push",
    );
    if (shouldReceive(hostDesktopAsBrowser)) unawaited(this._showOnComputerAndHandleTap(one), "desktop notification");
  }

  /**
   * Shows the notification on the computer's desktop, waits for a tap and handles it. Without a desktop, sends the
   * notification to the computer's browser.
   */
  private async _showOnComputerAndHandleTap(one: ShownNotification) {
    const { desktop, openAppInBrowser } = getBackgroundWorkContext(this._hostContext);
    const desktopNotification = await desktop?.showNotification(
      one.title,
      prefixBodyWithLateness(one),
      one.live !== undefined,
    );
    if (!desktopNotification)
      return getWebPushSender(this._hostContext).pushToMatchingBrowsers(
        one,
        ({ isOnHostComputer }) => isOnHostComputer,
      );
    if (!(await this._isStillShown(one))) return desktopNotification.close();
    const key = createKeyFromPurposeAndId(one.purpose, one.id);
    this._closeOnDesktop(key);
    this._shownDesktopNotificationsByKey.set(key, desktopNotification);
    const isTapped = await desktopNotification.wasTappedPromise;
    // Forgets a live update that the user has closed on the desktop, so that its next countdown doesn't show it again.
    if (one.live && this._shownDesktopNotificationsByKey.get(key) === desktopNotification)
      this._shownDesktopNotificationsByKey.delete(key);
    if (!isTapped) return;
    const { purpose, id } = one;
    const expectsReply = findReplyAction(one) !== undefined && (await this._isStillShown(one));
    const response = expectsReply ? { purpose, id, wantsToReply: true } : await this._completeResponse(one);
    if (!response) return;
    const isClientVisible =
      this._hostContext.getBrowserOfConnectedClient()?.isOnHostComputer &&
      (await this._hostContext.requestFromClient("getNotificationDisplayMode", [], displayModeTimeoutMs, null)) ===
        "page";
    if (isClientVisible) {
      this._hostContext.emitToHostAndClient("notification.response", response);
      return;
    }
    this._launchTap = { response, at: clock.now() };
    openAppInBrowser?.();
  }

  /** Returns whether the notification was neither removed nor replaced. */
  private async _isStillShown(one: ShownNotification): Promise<boolean> {
    return (await this._shownNotifications.readValues()).get(createKeyFromPurposeAndId(one.purpose, one.id)) === one;
  }

  private _closeOnDesktop(key: string) {
    unawaited(async () => this._shownDesktopNotificationsByKey.get(key)?.close(), "desktop notification");
    this._shownDesktopNotificationsByKey.delete(key);
  }
}

/** Returns the host's only instance, which alarms and pushes use too. */
export const getNotificationService = createPerHostSingletonGetter((context) => new NotificationService(context));
