import { makeAutoObservable, observableRef, runInAction, when } from "mobx";
import { find, the } from "../../config/registry.ts";
import {
  findReplyAction,
  maxNonOngoingNotifications,
  type NotificationResponse,
  type ShownNotification,
} from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { getNotificationTag } from "../../platform/web_notification.ts";
import { chatNotificationPurpose, getReplyChannelUrl } from "../../services/chat_notifications.ts";
import { createLocalStorageValue } from "../../utils/session_storage_value.ts";
import { showToast } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { showUnconfirmedMessageToast } from "../chat/sendbird_controller.ts";
import { createSamePlayerCheck } from "../same_player_check.ts";

const seenNotificationsStorageKey = "kuvo_seenNotifications";
const replyTextsStorage = createLocalStorageValue<Readonly<Record<string, string>>>("kuvo_replyTexts");
/** Replies that were sent since the client started, by the tag of their notification. */
const sentRepliesStorage = createLocalStorageValue<Readonly<Record<string, string>>>("kuvo_sentReplies");

type NotificationPurposeAndId = Pick<ShownNotification, "purpose" | "id">;
const createFilterExcludingNotification = (one: NotificationPurposeAndId) => (other: NotificationPurposeAndId) =>
  other.purpose !== one.purpose || other.id !== one.id;
const compareNewestFirst = (one: ShownNotification, other: ShownNotification) => other.shownAt - one.shownAt;
const getNotificationKey = ({ purpose, id, shownAt }: ShownNotification) => `${purpose} ${id} ${shownAt}`;

/** The app's list of received notifications, copied from the host, with a note of which the user has seen. */
export class NotificationTray {
  /** Notifications in the tray, newest first. Those that arrive while the user types a reply are below its field. */
  notifications: readonly ShownNotification[] = [];
  /** Dismissed notifications with a typed reply. The tray hides them while a toast offers to go on writing. */
  private _dismissedWithReply: readonly ShownNotification[] = [];
  /** Notifications whose reply is being sent. The tray hides them until the chat has confirmed or refused the reply. */
  private _notificationsBeingAnswered: readonly ShownNotification[] = [];
  isTrayOpen = false;
  /**
   * Texts of the open reply fields, by the tag of their notification. What the user has typed stays until it is sent or
   * the notification is gone, also while the tray or the app is closed.
   */
  replyTexts: Readonly<Record<string, string>> = {};
  /** The reply field that the user has just opened, which takes the focus. */
  replyFieldToFocus: { notificationTag: string } | null = null;
  private _seenNotificationKeys: readonly string[] = [];
  #whenLoaded: Promise<void> = Promise.resolve();

  constructor() {
    makeAutoObservable<this, "_seenNotificationKeys" | "_dismissedWithReply" | "_notificationsBeingAnswered">(
      this,
      {
        notifications: observableRef,
        replyTexts: observableRef,
        replyFieldToFocus: observableRef,
        _seenNotificationKeys: observableRef,
        _dismissedWithReply: observableRef,
        _notificationsBeingAnswered: observableRef,
      },
      { autoBind: true },
    );
  }

  /** Number of notifications that the user hasn't seen yet, without live countdowns. */
  get unseenCount(): number {
    return this.notifications.filter(
      (notification) => !notification.live && !this._seenNotificationKeys.includes(getNotificationKey(notification)),
    ).length;
  }

  get visibleNotifications(): readonly ShownNotification[] {
    const hiddenNotifications = [...this._dismissedWithReply, ...this._notificationsBeingAnswered];
    return this.notifications.filter((notification) => !hiddenNotifications.includes(notification));
  }
  get isReplyFieldOpen(): boolean {
    return this.visibleNotifications.some(this._hasReplyField);
  }
  private _hasReplyField(notification: NotificationPurposeAndId): boolean {
    return this.getReplyText(notification) !== undefined;
  }

  start(): Promise<void> {
    this.#whenLoaded = this._subscribeAndLoad();
    return this.#whenLoaded;
  }
  private async _subscribeAndLoad() {
    platform().on("notification.response", (response) => {
      if (response.wantsToReply) unawaited(this.openReplyField(response), "notification");
    });
    platform().on("notification.shown", this._addNotification);
    platform().on("notification.gone", (removed) => {
      const removedNotifications = this.notifications.filter((one) => !createFilterExcludingNotification(removed)(one));
      if (removedNotifications.length === 0) return;
      // Keeps the notification while the user types a reply, as the reply's field could otherwise move up.
      void when(
        () => !this.isTrayOpen || !this.isReplyFieldOpen,
        () =>
          this._setNotificationsDroppingOldest(this.notifications.filter((one) => !removedNotifications.includes(one))),
      );
    });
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
          .filter((notification) => earlyNotifications.every(createFilterExcludingNotification(notification))),
      ];
      this.replyTexts = replyTextsStorage.get() ?? {};
      this._removeReplyTextsOfGoneNotifications();
    });
    // Closes device notifications that were cancelled while no client was open.
    unawaited(
      () =>
        find("DeviceNotifications")?.closeAllNotMatching(
          (notification) => !this.notifications.every(createFilterExcludingNotification(notification)),
        ),
      "device notifications",
    );
  }

  openTray() {
    find("DrawerPageState")?.closeMenus();
    if (!this.isTrayOpen) {
      this.notifications = this.notifications.toSorted(compareNewestFirst);
      // Shows the typed replies again, as opening the tray closes the toasts that offer them.
      this._dismissedWithReply = [];
    }
    this.isTrayOpen = true;
    this._markAllSeen();
  }
  closeTray() {
    this.isTrayOpen = false;
    this.replyFieldToFocus = null;
    this._closeEmptyReplyFields();
  }

  /** Returns the text in the reply field of a notification, or undefined if the field is closed. */
  getReplyText(notification: NotificationPurposeAndId): string | undefined {
    return this.replyTexts[getNotificationTag(notification)];
  }
  /** Whether the user has typed a reply to a notification and not sent it. */
  hasUnsentReply(notification: NotificationPurposeAndId): boolean {
    return (this.getReplyText(notification) ?? "").trim() !== "";
  }
  setReplyText(notification: NotificationPurposeAndId, text: string) {
    this.replyTexts = { ...this.replyTexts, [getNotificationTag(notification)]: text };
    replyTextsStorage.set(this.replyTexts);
  }

  /**
   * Opens the tray with the reply field of a notification. Resolves to false if the notification is gone or takes no
   * reply.
   */
  async openReplyField(notification: NotificationPurposeAndId): Promise<boolean> {
    await this.#whenLoaded;
    const fullNotification = this.notifications.find(
      (other) => !createFilterExcludingNotification(notification)(other),
    );
    if (!fullNotification || !findReplyAction(fullNotification)) return false;
    if (this._notificationsBeingAnswered.includes(fullNotification)) return false;
    runInAction(() => {
      this._dismissedWithReply = this._dismissedWithReply.filter((other) => other !== fullNotification);
      this._closeEmptyReplyFields();
      this.setReplyText(notification, this.getReplyText(notification) ?? "");
      this.replyFieldToFocus = { notificationTag: getNotificationTag(notification) };
    });
    this.openTray();
    return true;
  }

  /**
   * Handles a tap on a notification that the device or a toast shows: opens its reply field if it takes a reply, else
   * its page.
   */
  async handleNotificationTap(response: NotificationResponse) {
    const isReplyFieldOpen = response.actionId === undefined && (await this.openReplyField(response));
    if (!isReplyFieldOpen) await platform().notifications.emitResponse(response);
  }

  /** Opens the page that belongs to a notification, which also closes the tray. */
  async openNotification({ purpose, id, payload }: ShownNotification) {
    if (!payload) this.closeTray();
    await platform().notifications.emitResponse({ purpose, id });
  }
  /** Runs an action of a notification, e.g. sends the reply that the user has typed. */
  async runNotificationAction(notification: ShownNotification, actionId: string, input?: string) {
    const { purpose, id } = notification;
    if (purpose === chatNotificationPurpose && input) await this._sendChatReply(notification, input);
    else await platform().notifications.emitResponse({ purpose, id, actionId, input });
  }

  /**
   * Sends a reply to a chat message, and returns whether the chat has confirmed it. Until then, the message and the
   * typed text stay stored, and a toast offers to send the reply again if that failed.
   */
  private async _sendChatReply(notification: ShownNotification, text: string): Promise<boolean> {
    // Ignores a second tap on "Send".
    if (!this.visibleNotifications.includes(notification)) return false;
    const isSamePlayer = createSamePlayerCheck();
    this._notificationsBeingAnswered = [...this._notificationsBeingAnswered, notification];
    sentRepliesStorage.set({ ...sentRepliesStorage.get(), [getNotificationTag(notification)]: text });
    const isConfirmed = await the("SendbirdController").sendMessageWithoutToast(
      getReplyChannelUrl(notification.payload),
      text,
      notification.id,
    );
    runInAction(() => {
      if (isConfirmed) this._setNotificationsDroppingOldest(this.notifications.filter((one) => one !== notification));
      else if (this.notifications.includes(notification)) this._addNotification(notification);
      this._notificationsBeingAnswered = this._notificationsBeingAnswered.filter((one) => one !== notification);
    });
    if (!isConfirmed && isSamePlayer()) this._showUnconfirmedReply(notification, text);
    return isConfirmed;
  }
  /** Shows a toast about a reply until the user sends, changes or dismisses it. */
  private _showUnconfirmedReply(notification: ShownNotification, text: string) {
    const closeToast = showUnconfirmedMessageToast(text, () => this._sendChatReply(notification, text));
    void when(
      () => !this.visibleNotifications.includes(notification) || this.getReplyText(notification) !== text,
      closeToast,
    );
  }
  /** Tells the user which replies the chat hadn't confirmed when the client ended. */
  async showUnconfirmedReplies() {
    await this.#whenLoaded;
    const sentReplies = sentRepliesStorage.take() ?? {};
    for (const notification of this.notifications) {
      const text = sentReplies[getNotificationTag(notification)];
      if (text !== undefined && text === this.getReplyText(notification))
        this._showUnconfirmedReply(notification, text);
    }
  }

  /** Removes a notification from the tray. If the user has typed a reply, a toast lets them go on writing. */
  async dismissNotification(notification: ShownNotification) {
    if (!this.hasUnsentReply(notification)) {
      await this._removeNotification(notification);
      return;
    }
    this._dismissedWithReply = [...this._dismissedWithReply, notification];
    showToast({
      text: "The reply wasn't sent",
      seconds: 6,
      action: { text: "Go on writing", run: () => unawaited(this.openReplyField(notification), "reply") },
      onClosed: () => {
        if (this._dismissedWithReply.includes(notification))
          unawaited(this._removeNotification(notification), "notification");
      },
    });
  }
  private async _removeNotification(notification: NotificationPurposeAndId) {
    // Removes the notification before the host has answered, because the list then moves as a result of the user's tap,
    // and the next one can be dismissed at once.
    this._setNotificationsDroppingOldest(this.notifications.filter(createFilterExcludingNotification(notification)));
    await platform().notifications.dismissIfDismissible(notification.purpose, notification.id);
  }
  /** The notifications that "Dismiss all" removes: all except ongoing ones and those with an unsent reply. */
  get bulkDismissibleNotifications(): readonly ShownNotification[] {
    return this.notifications.filter((notification) => !notification.ongoing && !this.hasUnsentReply(notification));
  }
  async dismissAll() {
    const newestShownAt = Math.max(...this.notifications.map(({ shownAt }) => shownAt));
    const dismissedNotifications = this.bulkDismissibleNotifications;
    const keptNotifications = this.notifications.filter((one) => !dismissedNotifications.includes(one));
    // Empties the tray at once, because the host reports each removed notification separately, which is slow.
    this._setNotificationsDroppingOldest(keptNotifications);
    // Keeps notifications that arrive before the host handles the request.
    await platform().notifications.cancelShownExceptOngoing(newestShownAt, keptNotifications.map(getNotificationTag));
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
    const seenNotifications = this.bulkDismissibleNotifications.filter((notification) =>
      this._seenNotificationKeys.includes(getNotificationKey(notification)),
    );
    await Promise.all(seenNotifications.map(this.dismissNotification));
  }

  /**
   * Adds a new or hidden notification, or replaces its former version, without moving the reply fields that the user
   * sees.
   */
  private _addNotification(notification: ShownNotification) {
    const otherNotifications = this.notifications.filter(createFilterExcludingNotification(notification));
    let index = 0;
    if (this.isTrayOpen && this.isReplyFieldOpen) {
      const formerVersion = this.visibleNotifications.find((other) => !otherNotifications.includes(other));
      index = formerVersion
        ? this.notifications.indexOf(formerVersion)
        : otherNotifications.findLastIndex(this._hasReplyField) + 1;
    }
    this._setNotificationsDroppingOldest(otherNotifications.toSpliced(index, 0, notification));
  }
  private _setNotificationsDroppingOldest(newNotifications: readonly ShownNotification[]) {
    // Drops the oldest notifications, which the host has deleted too. A notification stays while its reply field is
    // open.
    const oldestNotifications = newNotifications
      .filter(({ ongoing }) => !ongoing)
      .toSorted(compareNewestFirst)
      .slice(maxNonOngoingNotifications);
    this.notifications = newNotifications.filter(
      (notification) => !oldestNotifications.includes(notification) || this._hasReplyField(notification),
    );
    this._removeReplyTextsOfGoneNotifications();
    if (this.isTrayOpen) this._markAllSeen();
  }

  private _closeEmptyReplyFields() {
    this._keepReplyTexts((_, text) => text.trim() !== "");
  }
  private _removeReplyTextsOfGoneNotifications() {
    const tags = new Set(this.notifications.map(getNotificationTag));
    this._keepReplyTexts((tag) => tags.has(tag));
  }
  private _keepReplyTexts(shouldKeep: (notificationTag: string, text: string) => boolean) {
    const replyTexts = Object.entries(this.replyTexts);
    const keptTexts = replyTexts.filter(([tag, text]) => shouldKeep(tag, text));
    if (keptTexts.length === replyTexts.length) return;
    this.replyTexts = Object.fromEntries(keptTexts);
    replyTextsStorage.set(this.replyTexts);
  }

  private _markAllSeen() {
    const newSeenKeys = this.notifications.map(getNotificationKey);
    if (
      newSeenKeys.every((key) => this._seenNotificationKeys.includes(key)) &&
      newSeenKeys.length === this._seenNotificationKeys.length
    )
      return;
    this._seenNotificationKeys = newSeenKeys;
    unawaited(platform().keyValue.set(seenNotificationsStorageKey, newSeenKeys), "seen notifications");
  }
}
