import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import {
  findReplyAction,
  maxShownNotifications,
  type NotificationAction,
  type NotificationResponse,
  type ShownNotification,
} from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { getNotificationTag } from "../../platform/web_notification.ts";
import { chatPurpose, getChatUrl } from "../../services/chat_notifications.ts";
import { unawaited } from "../../utils/unawaited.ts";

const seenStorageKey = "kuvo_seenNotifications";

type NotificationRef = Pick<ShownNotification, "purpose" | "id">;
const isOtherNotificationThan = (one: NotificationRef) => (other: NotificationRef) =>
  other.purpose !== one.purpose || other.id !== one.id;
const getSeenMark = ({ purpose, id, shownAt }: ShownNotification) => `${purpose} ${id} ${shownAt}`;

/** The app's list of received notifications, copied from the host, with a note of which the user has seen. */
export class NotificationTray {
  /** Notifications in the tray, newest first. */
  notifications: readonly ShownNotification[] = [];
  isOpen = false;
  /** The notification to which the user is typing a reply. `notificationTag` is its tag. */
  replyField: { notificationTag: string; action: NotificationAction } | null = null;
  private _seenMarks: readonly string[] = [];
  private _whenStarted: Promise<void> = Promise.resolve();

  constructor() {
    makeAutoObservable<this, "_seenMarks" | "_whenStarted">(
      this,
      { notifications: observableRef, replyField: observableRef, _seenMarks: observableRef, _whenStarted: false },
      { autoBind: true },
    );
  }

  /** Number of notifications that the user hasn't seen yet. */
  get unseenCount(): number {
    return this.notifications.filter(
      (notification) => !notification.live && !this._seenMarks.includes(getSeenMark(notification)),
    ).length;
  }

  start(): Promise<void> {
    this._whenStarted = this._start();
    return this._whenStarted;
  }
  private async _start() {
    platform().on("notification.response", (response) => {
      if (response.toAnswer) unawaited(this.openReplyField(response), "notification");
    });
    platform().on("notification.shown", (newNotification) =>
      this._setNotifications([newNotification, ...this.notifications.filter(isOtherNotificationThan(newNotification))]),
    );
    platform().on("notification.gone", (removed) => {
      if (!this.notifications.every(isOtherNotificationThan(removed)))
        this._setNotifications(this.notifications.filter(isOtherNotificationThan(removed)));
    });
    const { notifications, keyValue } = platform();
    const [hostNotifications, seenMarks] = await Promise.all([notifications.shown(), keyValue.get(seenStorageKey)]);
    const early = this.notifications;
    runInAction(() => {
      if (Array.isArray(seenMarks)) this._seenMarks = seenMarks;
      this.notifications = [
        ...early,
        ...hostNotifications.reverse().filter((notification) => early.every(isOtherNotificationThan(notification))),
      ];
    });
    // Closes device notifications that were cancelled while no client was open.
    unawaited(
      () =>
        find("DeviceNotifications")?.closeUnless(
          (notification) => !this.notifications.every(isOtherNotificationThan(notification)),
        ),
      "device notifications",
    );
  }

  open() {
    this.isOpen = true;
    this._markAllSeen();
  }
  close() {
    this.isOpen = false;
    this.replyField = null;
  }

  /** Opens the reply field of a notification, or closes it if it is open. */
  toggleReplyField(notification: ShownNotification, action: NotificationAction) {
    const tag = getNotificationTag(notification);
    this.replyField = this.replyField?.notificationTag === tag ? null : { notificationTag: tag, action };
  }
  /**
   * Opens the tray with the reply field of a notification. Resolves to false if the notification is gone or takes no
   * reply.
   */
  async openReplyField(notification: NotificationRef): Promise<boolean> {
    await this._whenStarted;
    const fullNotification = this.notifications.find((other) => !isOtherNotificationThan(notification)(other));
    const action = fullNotification && findReplyAction(fullNotification);
    if (!action) return false;
    runInAction(() => {
      this.replyField = { notificationTag: getNotificationTag(notification), action };
    });
    this.open();
    return true;
  }

  /**
   * Handles a tap on one of the device's notifications: opens the reply field if there is one, else the notification's
   * page.
   */
  async handleDeviceTap(response: NotificationResponse) {
    const isReplyFieldOpen = response.actionId === undefined && (await this.openReplyField(response));
    if (!isReplyFieldOpen) await platform().notifications.respond(response);
  }

  /** Opens the page that belongs to a notification. */
  async openNotification({ purpose, id }: NotificationRef) {
    this.close();
    await platform().notifications.respond({ purpose, id });
  }
  async runAction(notification: ShownNotification, actionId: string, input?: string) {
    const { purpose, id, payload } = notification;
    const { notifications } = platform();
    if (purpose !== chatPurpose || !input) {
      await notifications.respond({ purpose, id, actionId, input });
      return;
    }
    // Ignores a second tap on "Send" before the host has removed the notification.
    if (this.notifications.every(isOtherNotificationThan(notification))) return;
    this._setNotifications(this.notifications.filter(isOtherNotificationThan(notification)));
    // Sends the message and the dismissal at once, because the client may close at any moment.
    const sent = the("SendbirdController").sendMessage(getChatUrl(payload), input);
    await Promise.all([sent, notifications.dismiss(purpose, id)]);
  }
  async dismiss({ purpose, id }: NotificationRef) {
    await platform().notifications.dismiss(purpose, id);
  }
  async dismissAll() {
    const newest = Math.max(...this.notifications.map(({ shownAt }) => shownAt));
    // Empties the tray at once, because the host reports each removed notification separately, which is slow.
    this._setNotifications(this.notifications.filter(({ ongoing }) => ongoing));
    // Keeps notifications that arrive before the host handles the request.
    await platform().notifications.cancelShown(newest);
  }

  /**
   * Removes notifications that the user has already seen, and all of the device's own. Called on return to the app if
   * the user has chosen that setting.
   */
  async dismissSeen() {
    unawaited(() => find("DeviceNotifications")?.closeAll(), "device notifications");
    // The user came back by tapping a notification. It must stay until its page is open.
    if (await find("DeviceNotifications")?.hasPendingTap()) return;
    // Changes nothing while the user reads the tray or types a reply.
    if (this.isOpen) return;
    const old = this.notifications.filter(
      (notification) => !notification.ongoing && this._seenMarks.includes(getSeenMark(notification)),
    );
    await Promise.all(old.map(this.dismiss));
  }

  private _setNotifications(shown: readonly ShownNotification[]) {
    let count = 0;
    // Drops the oldest notifications, which the host has deleted too. A notification stays while the user is replying
    // to it.
    const shouldKeep = (notification: ShownNotification) =>
      notification.ongoing ||
      count++ < maxShownNotifications ||
      getNotificationTag(notification) === this.replyField?.notificationTag;
    this.notifications = shown.filter(shouldKeep);
    if (this.isOpen) this._markAllSeen();
  }

  private _markAllSeen() {
    const seenMarks = this.notifications.map(getSeenMark);
    if (seenMarks.every((mark) => this._seenMarks.includes(mark)) && seenMarks.length === this._seenMarks.length)
      return;
    this._seenMarks = seenMarks;
    unawaited(platform().keyValue.set(seenStorageKey, seenMarks), "seen notifications");
  }
}
