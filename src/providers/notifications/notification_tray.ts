import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { findReplyAction, type NotificationResponse, type ShownNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { getReplyChannelUrl } from "../../services/chat_notifications.ts";
import { unawaited } from "../../utils/unawaited.ts";

const seenNotificationsStorageKey = "kuvo_seenNotifications";

type NotificationPurposeAndId = Pick<ShownNotification, "purpose" | "id">;
const isSameNotification = (one: NotificationPurposeAndId) => (other: NotificationPurposeAndId) =>
  other.purpose === one.purpose && other.id === one.id;
const getNotificationKey = ({ purpose, id, shownAt }: ShownNotification) => `${purpose} ${id} ${shownAt}`;

/** The app's list of received notifications, copied from the host, with a note of which the user has seen. */
export class NotificationTray {
  /** Newest first. */
  notifications: readonly ShownNotification[] = [];
  isTrayOpen = false;
  private _seenNotificationKeys: readonly string[] = [];
  #whenLoaded: Promise<void> = Promise.resolve();

  constructor() {
    makeAutoObservable<this, "_seenNotificationKeys">(
      this,
      { notifications: observableRef, _seenNotificationKeys: observableRef },
      { autoBind: true },
    );
  }

  /** Number of notifications that the user hasn't seen yet, without live countdowns. */
  get unseenCount(): number {
    return this.notifications.filter((notification) => !notification.live && !this.isSeen(notification)).length;
  }
  isSeen(notification: ShownNotification): boolean {
    return this._seenNotificationKeys.includes(getNotificationKey(notification));
  }
  async markAsSeen(notification: ShownNotification) {
    await this.#whenLoaded;
    if (this.isSeen(notification)) return;
    const seenNotifications = [...this.notifications.filter(this.isSeen), notification];
    runInAction(() => {
      this._seenNotificationKeys = seenNotifications.map(getNotificationKey);
    });
    await platform().keyValue.set(seenNotificationsStorageKey, [...this._seenNotificationKeys]);
  }

  start(): Promise<void> {
    this.#whenLoaded = this._subscribeAndLoad();
    return this.#whenLoaded;
  }
  private async _subscribeAndLoad() {
    platform().on("notification.response", (response) => {
      if (response.wantsToReply) unawaited(this.openReply(response), "notification");
    });
    platform().on("notification.shown", this._addNotification);
    platform().on("notification.gone", this._removeNotification);
    const { notifications, keyValue } = platform();
    const [hostNotifications, seenKeys] = await Promise.all([
      notifications.getShownNotifications(),
      keyValue.get(seenNotificationsStorageKey),
    ]);
    const earlyNotifications = this.notifications;
    runInAction(() => {
      if (Array.isArray(seenKeys)) this._seenNotificationKeys = seenKeys;
      this.notifications = [
        ...earlyNotifications,
        ...hostNotifications
          .reverse()
          .filter((notification) => !earlyNotifications.some(isSameNotification(notification))),
      ];
    });
    // Closes device notifications that were cancelled while no client was open.
    unawaited(
      () =>
        find("DeviceNotifications")?.closeAllNotMatching((notification) =>
          this.notifications.some(isSameNotification(notification)),
        ),
      "device notifications",
    );
  }

  openTray() {
    find("DrawerPageState")?.closeMenus();
    this.isTrayOpen = true;
  }
  closeTray() {
    this.isTrayOpen = false;
  }

  /** Lets the user reply to a notification. Resolves to false if it is gone or takes no reply. */
  async openReply(notification: NotificationPurposeAndId): Promise<boolean> {
    await this.#whenLoaded;
    const fullNotification = this.notifications.find(isSameNotification(notification));
    if (!fullNotification || !findReplyAction(fullNotification)) return false;
    const { id, title, body, payload } = fullNotification;
    unawaited(the("ChatReplies").openReply(getReplyChannelUrl(payload), { notificationId: id, title, body }), "reply");
    return true;
  }

  /** Handles a tap on a notification that the device or a toast shows: lets the user reply, or opens its page. */
  async handleNotificationTap(response: NotificationResponse) {
    const isReplyOpen = response.actionId === undefined && (await this.openReply(response));
    if (!isReplyOpen) await platform().notifications.emitResponse(response);
  }

  /** Opens the page that belongs to a notification, which also closes the tray. */
  async openNotification({ purpose, id, payload }: ShownNotification) {
    if (!payload) this.closeTray();
    await platform().notifications.emitResponse({ purpose, id });
  }
  async dismissNotification(notification: NotificationPurposeAndId) {
    // Removes the notification before the host has answered, because the list then moves as a result of the user's tap,
    // and the next one can be dismissed at once.
    this._removeNotification(notification);
    await platform().notifications.dismissIfDismissible(notification.purpose, notification.id);
  }
  /** Removes all notifications except ongoing ones. */
  async dismissAll() {
    const newestShownAt = Math.max(...this.notifications.map(({ shownAt }) => shownAt));
    // Empties the tray at once, because the host reports each removed notification separately, which is slow.
    this.notifications = this.notifications.filter(({ ongoing }) => ongoing);
    // Keeps notifications that arrive before the host handles the request.
    await platform().notifications.cancelShownExceptOngoing(newestShownAt);
  }

  /**
   * Removes the notifications that the user has already seen from the tray, and closes all that the device shows,
   * except ongoing ones. Called on return to the app if the user has chosen that setting.
   */
  async dismissSeenAndDeviceNotifications() {
    unawaited(() => find("DeviceNotifications")?.closeAllExceptOngoing(), "device notifications");
    // Keeps all notifications if the user came back by tapping one, which must stay until its page is open.
    if (await find("DeviceNotifications")?.hasPendingTap()) return;
    // Changes nothing while the user reads the tray.
    if (this.isTrayOpen) return;
    const seenNotifications = this.notifications.filter(
      (notification) => !notification.ongoing && this.isSeen(notification),
    );
    await Promise.all(seenNotifications.map(this.dismissNotification));
  }

  private _addNotification(newNotification: ShownNotification) {
    this._removeNotification(newNotification);
    this.notifications = [newNotification, ...this.notifications];
  }
  private _removeNotification(notification: NotificationPurposeAndId) {
    const isRemoved = isSameNotification(notification);
    if (this.notifications.some(isRemoved)) this.notifications = this.notifications.filter((one) => !isRemoved(one));
  }
}
