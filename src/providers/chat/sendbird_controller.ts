import { makeAutoObservable, observableRef, runInAction, when } from "mobx";
import { find, findCreatedInstance, the } from "../../config/registry.ts";
import type { Chat } from "../../platform/cloud.ts";
import { platform } from "../../platform/platform.ts";
import {
  type ChatMessage,
  chatNotificationPurpose,
  createSendBirdNotificationsChannel,
  removeSendBirdNotificationsChannel,
  showSendbirdNotification,
} from "../../services/chat_notifications.ts";
import { prefs } from "../../services/prefs.ts";
import { waitForResponseOrLeave } from "../../utils/client_leave.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, keepOutOfLogs, log } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import { padToTwoDigits } from "../../utils/numbers.ts";
import { Retries } from "../../utils/retries.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { waitForPermissionResponse } from "../notifications/alert_toasts.ts";
import { createSamePlayerCheck } from "../same_player_check.ts";

type ExcludableChatKind = "Faction" | "Company" | "Elimination";
const excludableChatKinds: readonly ExcludableChatKind[] = ["Faction", "Company", "Elimination"];

const replaceableToastSubject = "chat notifications";
/** Time without input after which the user may have left the game's pages open and gone away. */
const maxReadingWithoutInputMs = 60_000;
const dayMinutes = 1440;

/** Returns the time of day in a time zone, in minutes since midnight. */
function getMinutesOfDay(timeZone: string, moment: Date): number {
  const time = moment.toLocaleTimeString("en-GB", { timeZone, hour: "2-digit", minute: "2-digit" });
  const [hour = 0, minute = 0] = time.split(":").map(Number);
  return hour * 60 + minute;
}

/**
 * Returns by how many minutes clocks in the time zone `localTimeZone` are ahead of those in `otherTimeZone`; 0 if the
 * browser doesn't know a time zone's name.
 */
function getMinutesBetweenTimeZones(localTimeZone: string, otherTimeZone: string, moment: Date): number {
  try {
    return getMinutesOfDay(localTimeZone, moment) - getMinutesOfDay(otherTimeZone, moment);
  } catch {
    return 0;
  }
}

export const showMessageSentToast = () => showToast({ text: "Your message was sent!", color: toastPalette.green });
/**
 * Shows a message that the chat service hasn't confirmed, with a button to send it again. Returns a function that closes
 * the toast. It closes by itself when the user signs out, as the next player could read the message and send it under
 * their own name.
 */
export function showUnconfirmedMessageToast(text: string, resend: () => void, onDismissed?: () => void): () => void {
  const isSamePlayer = createSamePlayerCheck();
  const closeToast = showToast({
    title: "The chat hasn't confirmed your message",
    text: `\n${text}`,
    color: toastPalette.red,
    seconds: null,
    action: { text: "Send again", run: resend },
    onClosed: () => isSamePlayer() && onDismissed?.(),
  });
  void when(() => !isSamePlayer(), closeToast);
  return closeToast;
}

/**
 * The game's chat outside the game's own pages. Shows new messages as notifications, sends the user's replies, and
 * sends texts from the app by `sendMessage`. The host talks to the chat service, always as the current player, and
 * keeps all tokens. New messages arrive as pushes; `showSendbirdNotification` decides which of them the user sees.
 */
export class SendbirdController {
  /** Whether the user is signed in to the chat service. */
  connected = false;
  /** Whether the user wants notifications for chat messages and the chat service sends them to this device. */
  sendBirdNotificationsEnabled = false;
  /** Whether the user has just switched notifications on or off and the chat service hasn't responded yet. */
  isSwitchingNotifications = false;
  /** Whether the last registration with the chat service failed. It is repeated until it succeeds. */
  isRetryingRegistration = false;
  doNotDisturbEnabled = false;
  /** Times of day such as "22:30", in the user's time zone. */
  doNotDisturbStart = "00:00";
  doNotDisturbEnd = "00:00";
  private _exclusionByChat: Record<ExcludableChatKind, boolean> = {
    Faction: false,
    Company: false,
    Elimination: false,
  };
  /** The exclusions that the chat service has stored. A choice that the service refuses is reset to these. */
  #exclusionsStoredByService = this._exclusionByChat;
  private _isPushAllowedByRemoteConfig = true;
  /**
   * Version of each chat's exclusion, which increases with every change. Responses to requests from an earlier version
   * are ignored.
   */
  readonly #exclusionVersions: Record<ExcludableChatKind, number> = { Faction: 0, Company: 0, Elimination: 0 };
  /**
   * Number of choices per chat that are still being sent. Until they have arrived, the service's own values are
   * outdated.
   */
  readonly #unsentExclusionChangeCountByChat: Record<ExcludableChatKind, number> = {
    Faction: 0,
    Company: 0,
    Elimination: 0,
  };
  #whenChoicesLoaded: Promise<void> | undefined;
  /** Chats whose exclusion isn't known yet because another player has signed in. */
  readonly #chatsWithUnknownExclusion = new Set<ExcludableChatKind>();
  /**
   * Channel of the running elimination event. Known in advance, so that excluding this chat needs only one request,
   * which is sent even if the page closes.
   */
  #eliminationChannelUrl: string | undefined;
  /** The push token under which the chat service knows this device. */
  #registeredToken: string | null = null;
  #lastChatTask: Promise<unknown> = Promise.resolve();
  readonly #registrationRetryScheduler = new Retries(() => this.register());
  /** Closes the toast that reports a failed activation. */
  #closeErrorToast: () => void = () => undefined;

  constructor() {
    makeAutoObservable<this, "_exclusionByChat">(
      this,
      {
        _exclusionByChat: observableRef,
      },
      { autoBind: true },
    );
  }

  onInit() {
    unawaited(this.init(), "chat");
  }

  /** Loads the user's stored choices once. */
  init(): Promise<void> {
    this.#whenChoicesLoaded ??= (async () => {
      const areNotificationsEnabled = await prefs.getSendbirdNotificationsEnabled();
      const [Faction, Company, Elimination] = await Promise.all(
        excludableChatKinds.map((kind) => prefs[`getSendbirdExclude${kind}Messages`]()),
      );
      runInAction(() => {
        this.sendBirdNotificationsEnabled = areNotificationsEnabled;
        this._exclusionByChat = { Faction: Faction!, Company: Company!, Elimination: Elimination! };
        this.#exclusionsStoredByService = this._exclusionByChat;
      });
    })();
    return this.#whenChoicesLoaded;
  }

  /** Whether the configuration names a chat service. */
  get isConfigured(): boolean {
    return platform().config.chat.enabled;
  }

  /**
   * Whether the user is looking at the game's pages, which show the chat themselves. While the user writes a reply above
   * them, its dialog covers the chat.
   */
  get browserInForeground(): boolean {
    return (
      findCreatedInstance("WebViewProvider")?.isBrowserOnScreen === true &&
      !find("DeviceNotifications")?.isClientHidden &&
      !find("Navigation")?.dialogs.some(({ name }) => name === "ChatReplyDialog")
    );
  }

  /** Whether remote configuration allows chat notifications for all players. */
  get sendBirdPushAndroidRemoteConfigEnabled(): boolean {
    return this._isPushAllowedByRemoteConfig;
  }
  set sendBirdPushAndroidRemoteConfigEnabled(isAllowed: boolean) {
    if (isAllowed === this._isPushAllowedByRemoteConfig) return;
    this._isPushAllowedByRemoteConfig = isAllowed;
    if (this.connected) unawaited(this.register(), "chat");
  }

  /**
   * Runs tasks one after the other, so that the chat service ends up with the user's latest choice. When the page
   * closes, waiting tasks start at once.
   */
  private _queueChatTask<T>(startTask: () => Promise<T>): Promise<T> {
    const task = waitForResponseOrLeave(this.#lastChatTask).then(startTask, startTask);
    this.#lastChatTask = task;
    return task;
  }

  /**
   * Signs the user in to the chat service. Then registers this device for chat messages, or removes it if the user
   * doesn't want them.
   */
  register(): Promise<boolean> {
    return this.isConfigured ? this._queueChatTask(this._signInAndUpdateRegistration) : Promise.resolve(false);
  }
  private async _signInAndUpdateRegistration(): Promise<boolean> {
    try {
      await this.init();
      // Waits until the previous player is signed out, which deletes that player's push token. The token must not be
      // used again.
      await the("UserController").whenPreviousPlayerSignedOut;
      const { playerId } = the("UserController");
      if (playerId === 0) throw new Error("Invalid player ID, can't connect to Sendbird!");
      await platform().chat.connect(playerId);
      runInAction(() => {
        this.connected = true;
      });
      if (!this._isPushAllowedByRemoteConfig || !this.sendBirdNotificationsEnabled) {
        await this.sendbirdUnregisterFCMTokenAndChannel();
        return this._isPushAllowedByRemoteConfig;
      }
      await this.sendbirdRegisterFCMTokenAndChannel();
      unawaited(this.updateFactionAndCompanyPreferences(), "chat preferences");
      return true;
    } catch (error) {
      logToUser(`Can't connect to Sendbird: ${errorText(error)}`);
      if (the("UserController").playerId !== 0) this._scheduleRetry();
      return false;
    }
  }

  private _scheduleRetry() {
    this.isRetryingRegistration = true;
    this.#registrationRetryScheduler.scheduleRetry();
  }
  private _stopRetries() {
    this.isRetryingRegistration = false;
    this.#registrationRetryScheduler.cancelRetries();
  }

  /**
   * Registers again when the user returns to the app, if the last registration failed or the push token has changed.
   */
  async registerAgainIfNeeded() {
    if (!this.isConfigured || the("UserController").playerId === 0) return;
    const hasNewPushToken =
      this.sendBirdNotificationsEnabled && (await platform().push.getUserPushToken()) !== this.#registeredToken;
    if (!this.connected || hasNewPushToken) await this.register();
  }

  /** Discards the previous player's chat state and registers the new player, if there is one. */
  onSignInOrOut(id: number) {
    this._stopRetries();
    this.connected = false;
    this.doNotDisturbEnabled = false;
    this.#eliminationChannelUrl = undefined;
    for (const kind of excludableChatKinds) this.#exclusionVersions[kind]++;
    if (id !== 0) unawaited(this.register(), "chat");
  }
  /** Resets the exclusions until those of the new player are loaded from the chat service. */
  async resetExclusionsForNewPlayer() {
    for (const kind of excludableChatKinds) this.#chatsWithUnknownExclusion.add(kind);
    await this.init();
    runInAction(() => {
      for (const kind of this.#chatsWithUnknownExclusion)
        this._exclusionByChat = { ...this._exclusionByChat, [kind]: false };
      this.#exclusionsStoredByService = this._exclusionByChat;
    });
  }
  /** Removes the previous player's chat notifications, and signs out of the chat service. */
  async clearNotificationsAndDisconnect() {
    const isSignedOut = the("UserController").playerId === 0;
    const { chat, notifications } = platform();
    await notifications.cancel(chatNotificationPurpose);
    try {
      // Signs out of the chat service. Skipped if another player has signed in, because that sign-in has replaced the
      // previous one.
      if (this.isConfigured && isSignedOut) await chat.disconnectAndRemovePushToken();
    } finally {
      // Also removes notifications for messages that arrived during the sign-out.
      await notifications.cancel(chatNotificationPurpose);
    }
  }

  /**
   * Signs in to the chat service as the current player, and calls the service. Doesn't wait for the sign-in, as the
   * page may close; the host runs both calls in order.
   */
  private _signInAndCallChat<T>(callChat: (chat: Chat) => Promise<T>): Promise<T> {
    const { playerId } = the("UserController");
    if (playerId === 0) return Promise.reject(new Error("Invalid player ID, can't connect to Sendbird!"));
    const { chat } = platform();
    unawaited(chat.connect(playerId), "chat");
    return callChat(chat);
  }

  /** Registers this device's push token, so that the chat service sends messages here. Rejects if that fails. */
  async sendbirdRegisterFCMTokenAndChannel() {
    const token = await platform().push.getUserPushToken();
    if (!token) throw new Error("could not get FCM token");
    keepOutOfLogs(token);
    await this._signInAndCallChat((chat) => chat.registerPushToken(token));
    this.#registeredToken = token;
    this._stopRetries();
    unawaited(createSendBirdNotificationsChannel(), "chat channel");
  }

  async sendbirdUnregisterFCMTokenAndChannel() {
    this.#registeredToken = null;
    unawaited(removeSendBirdNotificationsChannel(), "chat channel");
    await platform().chat.unregisterPushToken();
    this._stopRetries();
  }

  /** Switches chat notifications on or off. They only count as on once the chat service has confirmed it. */
  sendBirdNotificationsToggle(enabled: boolean): Promise<void> {
    this.#closeErrorToast();
    this.isSwitchingNotifications = true;
    return this._queueChatTask(() => this._switchNotifications(enabled));
  }
  private async _switchNotifications(enabled: boolean) {
    try {
      // Stores the choice at once, so that the next start continues with it if the page closes now.
      await prefs.setSendbirdNotificationsEnabled(enabled);
      if (enabled) {
        // Waits for the user's permission to show notifications, as some browsers provide a push token only then.
        if ((await platform().push.getUserPushToken()) === null) await waitForPermissionResponse();
        await this.sendbirdRegisterFCMTokenAndChannel();
      }
      runInAction(() => {
        this.sendBirdNotificationsEnabled = enabled;
      });
      if (enabled) unawaited(this.updateFactionAndCompanyPreferences(), "chat preferences");
      // Removes this device from the chat service. If that fails, the app hides further messages, and the next start
      // tries again.
      else await this.sendbirdUnregisterFCMTokenAndChannel();
    } catch (error) {
      logToUser(`Failed to switch Sendbird notifications: ${errorText(error)}`);
      if (!enabled) return;
      await prefs.setSendbirdNotificationsEnabled(false);
      const text = "There was an error activating chat notifications!";
      this.#closeErrorToast = showToast({ text, color: toastPalette.red, subject: replaceableToastSubject });
    } finally {
      runInAction(() => {
        this.isSwitchingNotifications = false;
      });
    }
  }

  get excludeFactionMessages(): boolean {
    return this._exclusionByChat.Faction;
  }
  set excludeFactionMessages(exclude: boolean) {
    this._changeChatExclusion("Faction", exclude);
  }
  get excludeCompanyMessages(): boolean {
    return this._exclusionByChat.Company;
  }
  set excludeCompanyMessages(exclude: boolean) {
    this._changeChatExclusion("Company", exclude);
  }
  get excludeEliminationMessages(): boolean {
    return this._exclusionByChat.Elimination;
  }
  set excludeEliminationMessages(exclude: boolean) {
    this._changeChatExclusion("Elimination", exclude);
  }

  private _changeChatExclusion(kind: ExcludableChatKind, isExcluded: boolean) {
    if (kind !== "Elimination" && this._getUserFactionOrCompanyId(kind) === 0) {
      const text = `No ${kind.toLowerCase()} found!\n\nIf you just joined one, please reload your API key or relaunch the app and retry`;
      showToast({ text, color: toastPalette.red, seconds: 10, subject: replaceableToastSubject });
      this._storeChatExclusionLocally(kind, false);
      return;
    }
    const version = ++this.#exclusionVersions[kind];
    this.#chatsWithUnknownExclusion.delete(kind);
    this._storeChatExclusionLocally(kind, isExcluded);
    const sendChoice = async () => {
      // Sends nothing if the user has changed the choice since, which has queued another task, or if another player
      // has signed in.
      if (version !== this.#exclusionVersions[kind]) return;
      try {
        await this._sendPushExclusion(kind, isExcluded);
        this.#exclusionsStoredByService = { ...this.#exclusionsStoredByService, [kind]: isExcluded };
      } catch (error) {
        log(`Sendbird push preference: ${errorText(error)}`);
        if (version !== this.#exclusionVersions[kind]) return;
        this._storeChatExclusionLocally(kind, this.#exclusionsStoredByService[kind]);
        const text = "The chat service didn't take this. Please try again later.";
        showToast({ text, color: toastPalette.red, subject: replaceableToastSubject });
      }
    };
    // Sends the choices one after the other, so that the last one wins.
    unawaited(this._countExclusionChangeUntilSent(kind, this._queueChatTask(sendChoice)), "chat preference");
  }

  /** Counts a choice as pending until it has been sent. */
  private async _countExclusionChangeUntilSent(kind: ExcludableChatKind, sending: Promise<void>) {
    this.#unsentExclusionChangeCountByChat[kind]++;
    try {
      await sending;
    } finally {
      this.#unsentExclusionChangeCountByChat[kind]--;
    }
  }

  private _storeChatExclusionLocally(kind: ExcludableChatKind, isExcluded: boolean) {
    runInAction(() => {
      this._exclusionByChat = { ...this._exclusionByChat, [kind]: isExcluded };
    });
    unawaited(prefs[`setSendbirdExclude${kind}Messages`](isExcluded), "chat preference");
  }

  private _getUserFactionOrCompanyId(kind: "Faction" | "Company") {
    const { factionId, companyId } = the("UserController");
    return kind === "Faction" ? factionId : companyId;
  }

  private async _findChannelUrlOfChatKind(kind: ExcludableChatKind): Promise<string | undefined> {
    if (kind === "Elimination") {
      const channelUrls = await this._signInAndCallChat((chat) => chat.getChannelUrls());
      this.#eliminationChannelUrl = channelUrls.find((channelUrl) => channelUrl.startsWith("elimination-"));
      return this.#eliminationChannelUrl;
    }
    const id = this._getUserFactionOrCompanyId(kind);
    return id === 0 ? undefined : `${kind.toLowerCase()}-${id}`;
  }

  private async _sendPushExclusion(kind: ExcludableChatKind, isExcluded: boolean) {
    const channel =
      (kind === "Elimination" && this.#eliminationChannelUrl) || (await this._findChannelUrlOfChatKind(kind));
    if (channel) await this._signInAndCallChat((chat) => chat.setChannelPushMode(channel, isExcluded ? "off" : "all"));
  }

  /** Loads the exclusions from the chat service, as the user may have changed them on another device. */
  async updateFactionAndCompanyPreferences() {
    if (!this.isConfigured || !this.sendBirdNotificationsEnabled) return;
    for (const kind of excludableChatKinds) {
      if (this.#unsentExclusionChangeCountByChat[kind] > 0) continue;
      const versionAtRequest = this.#exclusionVersions[kind];
      try {
        const channel = await this._findChannelUrlOfChatKind(kind);
        if (!channel) continue;
        const isExcluded = (await this._signInAndCallChat((chat) => chat.getChannelPushMode(channel))) === "off";
        if (versionAtRequest !== this.#exclusionVersions[kind]) continue;
        this.#exclusionsStoredByService = { ...this.#exclusionsStoredByService, [kind]: isExcluded };
        if (isExcluded !== this._exclusionByChat[kind]) this._storeChatExclusionLocally(kind, isExcluded);
        this.#chatsWithUnknownExclusion.delete(kind);
      } catch (error) {
        log(`Sendbird push preference: ${errorText(error)}`);
      }
    }
  }

  updatePushPreferencesAfterFactionChange() {
    return this._applyExclusionToNewChat("Faction");
  }
  updatePushPreferencesAfterCompanyChange() {
    return this._applyExclusionToNewChat("Company");
  }
  /** Applies the user's exclusion to the chat of a new faction or company, if the exclusion is known. */
  private async _applyExclusionToNewChat(kind: "Faction" | "Company") {
    await this.init();
    if (!this.isConfigured || !this.sendBirdNotificationsEnabled || this.#chatsWithUnknownExclusion.has(kind)) return;
    const version = ++this.#exclusionVersions[kind];
    const sendExclusion = async () => {
      if (version === this.#exclusionVersions[kind]) await this._sendPushExclusion(kind, this._exclusionByChat[kind]);
    };
    // Queued like the user's choices: a choice made meanwhile has to reach the chat service last.
    await this._countExclusionChangeUntilSent(kind, this._queueChatTask(sendExclusion));
  }

  getLocalTimeZone(): string {
    return Intl.DateTimeFormat().resolvedOptions().timeZone;
  }

  /** Loads the quiet hours from the chat service. Returns false if that failed. */
  async getDoNotDisturbSettings(): Promise<boolean> {
    try {
      const quietHours = await this._signInAndCallChat((chat) => chat.getDoNotDisturb());
      const { isOn, timezone } = quietHours;
      const [localTimeZone, now] = [this.getLocalTimeZone(), clock.date()];
      // Converts quiet hours that were set in another time zone to local time, as they still follow the clocks there.
      const isOtherTimeZone = isOn && timezone !== "" && timezone !== localTimeZone;
      const shiftMinutes = isOtherTimeZone ? getMinutesBetweenTimeZones(localTimeZone, timezone, now) : 0;
      const formatLocalTime = (hour: number, minute: number) => {
        const minutes = (hour * 60 + minute + shiftMinutes + dayMinutes) % dayMinutes;
        return `${padToTwoDigits(Math.floor(minutes / 60))}:${padToTwoDigits(minutes % 60)}`;
      };
      this._updateDoNotDisturbFields(
        isOn,
        formatLocalTime(quietHours.startHour, quietHours.startMin),
        formatLocalTime(quietHours.endHour, quietHours.endMin),
      );
      return true;
    } catch (error) {
      logToUser(`Sendbird: error getting Do Not Disturb: ${errorText(error)}`);
      return false;
    }
  }

  /** Saves the quiet hours. Returns false if the chat service refused them and nothing has changed. */
  async setDoNotDisturbSettings(on: boolean, start: string, end: string): Promise<boolean> {
    const [startHour = 0, startMin = 0] = start.split(":").map(Number);
    const [endHour = 0, endMin = 0] = end.split(":").map(Number);
    const timezone = this.getLocalTimeZone();
    try {
      await this._signInAndCallChat((chat) =>
        chat.setDoNotDisturb({ isOn: on, startHour, startMin, endHour, endMin, timezone }),
      );
      this._updateDoNotDisturbFields(on, start, end);
      return true;
    } catch (error) {
      logToUser(`Sendbird: error updating Do Not Disturb: ${errorText(error)}`);
      return false;
    }
  }

  private _updateDoNotDisturbFields(on: boolean, start: string, end: string) {
    runInAction(() => {
      this.doNotDisturbEnabled = on;
      this.doNotDisturbStart = start;
      this.doNotDisturbEnd = end;
    });
  }

  /** Sends a message. If that fails, returns false and shows a toast with a button to send the message again. */
  async sendMessage(channelUrl: string, text: string): Promise<boolean> {
    const isSamePlayer = createSamePlayerCheck();
    const isConfirmed = await this.sendMessageWithoutToast(channelUrl, text);
    const resend = async () => {
      if (await this.sendMessage(channelUrl, text)) showMessageSentToast();
    };
    if (!isConfirmed && isSamePlayer()) showUnconfirmedMessageToast(text, () => unawaited(resend(), "chat"));
    return isConfirmed;
  }

  /** Sends a message, and returns whether the chat service has confirmed it. Takes the same values as the platform. */
  async sendMessageWithoutToast(...message: Parameters<Chat["sendMessage"]>): Promise<boolean> {
    try {
      await this._signInAndCallChat((chat) => chat.sendMessage(...message));
      return true;
    } catch (error) {
      log(`Sendbird: error sending a message: ${errorText(error)}`);
      return false;
    }
  }

  /**
   * Shows a notification for an incoming message. While the game's pages are on the screen, which show the chat
   * themselves, waits until there was no input for a minute, and shows nothing if the user does anything before. While the
   * app isn't open, the host shows the notification.
   */
  async onMessageReceived(message: ChatMessage) {
    const getLastInputAt = () => find("HostConnection")?.lastInputAt ?? Number.NEGATIVE_INFINITY;
    const lastInputAt = getLastInputAt();
    const remainingMs = lastInputAt + maxReadingWithoutInputMs - performance.now();
    if (!this.browserInForeground || remainingMs <= 0) {
      await showSendbirdNotification(message);
      return;
    }
    const showIfUserIsAway = () =>
      lastInputAt === getLastInputAt() && unawaited(showSendbirdNotification(message), "chat notification");
    setTimeout(showIfUserIsAway, remainingMs);
  }
}
