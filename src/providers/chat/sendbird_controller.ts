import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find, findMade, the } from "../../config/registry.ts";
import type { Chat } from "../../platform/cloud.ts";
import { platform } from "../../platform/platform.ts";
import {
  type ChatMessage,
  chatPurpose,
  createSendBirdNotificationsChannel,
  removeSendBirdNotificationsChannel,
  showSendbirdNotification,
} from "../../services/chat_notifications.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { errorText, keepOutOfLogs, log } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";
import { two } from "../../utils/numbers.ts";
import { Retries } from "../../utils/retries.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { untilLeaving } from "../../utils/when_leaving.ts";
import { noticesAnswered } from "../notifications/alert_places.ts";
import { samePlayer } from "../same_player.ts";

type Kind = "Faction" | "Company" | "Elimination";
const kinds: readonly Kind[] = ["Faction", "Company", "Elimination"];

const about = "chat notifications";
const dayMinutes = 1440;

/** What clocks show there, in minutes since midnight. */
function minutesIn(timeZone: string, moment: Date): number {
  const time = moment.toLocaleTimeString("en-GB", { timeZone, hour: "2-digit", minute: "2-digit" });
  const [hour = 0, minute = 0] = time.split(":").map(Number);
  return hour * 60 + minute;
}

/** By how many minutes clocks here are ahead of those there; 0 for a zone whose name only another app understands. */
function minutesAhead(here: string, there: string, moment: Date): number {
  try {
    return minutesIn(here, moment) - minutesIn(there, moment);
  } catch {
    return 0;
  }
}

/** The game's chat outside its pages: messages as notifications, answers to them, and texts that the app sends. */
export class SendbirdController {
  connected = false;
  /** The player wants their messages as notifications, and the chat service sends them here. */
  sendBirdNotificationsEnabled = false;
  /** The player has just switched them, and the service hasn't answered yet. */
  isSwitching = false;
  /** Whether the last registration with the chat service failed. It is repeated until it succeeds. */
  isRetrying = false;
  doNotDisturbEnabled = false;
  /** Times of day, "22:30", in the player's zone. */
  doNotDisturbStart = "00:00";
  doNotDisturbEnd = "00:00";
  private _excluded: Record<Kind, boolean> = { Faction: false, Company: false, Elimination: false };
  /** As the chat service has them: what it doesn't take goes back to that. */
  private _served = this._excluded;
  private _canPush = true;
  /** What the player changes counts more than what was asked before. */
  private readonly _changes: Record<Kind, number> = { Faction: 0, Company: 0, Elimination: 0 };
  /** How many choices wait for the service: what it says until then is older. */
  private readonly _underWay: Record<Kind, number> = { Faction: 0, Company: 0, Elimination: 0 };
  private _initialised: Promise<void> | undefined;
  /** Of these chats nobody knows yet what the player wants: they have taken another one's place. */
  private readonly _unknown = new Set<Kind>();
  /** The chat of the event under way. Known before the player excludes it, it lets that leave without a question before. */
  private _event: string | undefined;
  /** Where messages are sent to this device, as the chat service knows it. */
  private _token: string | null = null;
  private _last: Promise<unknown> = Promise.resolve();
  private readonly _retries = new Retries(() => this.register());
  /** Ends the toast that says they can't be switched on. */
  private _takeBack: () => void = () => undefined;

  constructor() {
    makeAutoObservable<
      this,
      | "_excluded"
      | "_served"
      | "_changes"
      | "_underWay"
      | "_initialised"
      | "_unknown"
      | "_event"
      | "_token"
      | "_last"
      | "_retries"
      | "_takeBack"
    >(
      this,
      {
        _excluded: observableRef,
        _served: false,
        _changes: false,
        _underWay: false,
        _initialised: false,
        _unknown: false,
        _event: false,
        _token: false,
        _last: false,
        _retries: false,
        _takeBack: false,
      },
      { autoBind: true },
    );
  }

  onInit() {
    unawaited(this.init(), "chat");
  }

  /** Loads the player's choices, once. */
  init(): Promise<void> {
    this._initialised ??= (async () => {
      const isOn = await prefs.getSendbirdNotificationsEnabled();
      const [Faction, Company, Elimination] = await Promise.all(
        kinds.map((kind) => prefs[`getSendbirdExclude${kind}Messages`]()),
      );
      runInAction(() => {
        this.sendBirdNotificationsEnabled = isOn;
        this._excluded = { Faction: Faction!, Company: Company!, Elimination: Elimination! };
        this._served = this._excluded;
      });
    })();
    return this._initialised;
  }

  /** False: the configuration names no chat service. */
  get isConfigured(): boolean {
    return platform().config.chat.enabled;
  }

  /** The player has the game's pages before their eyes, and the chat with them. */
  get browserInForeground(): boolean {
    return findMade("WebViewProvider")?.isOnScreen === true && !find("DeviceNotices")?.pageIsHidden;
  }

  /** The server's switch for all players. */
  get sendBirdPushAndroidRemoteConfigEnabled(): boolean {
    return this._canPush;
  }
  set sendBirdPushAndroidRemoteConfigEnabled(can: boolean) {
    if (can === this._canPush) return;
    this._canPush = can;
    if (this.connected) unawaited(this.register(), "chat");
  }

  /** What the service is told last has to be what the player wants: one after the other, while there is time for that. */
  private _inTurn<T>(work: () => Promise<T>): Promise<T> {
    const turn = untilLeaving(this._last).then(work, work);
    this._last = turn;
    return turn;
  }

  /** Signs the player in, and has their messages sent here or no longer. */
  register(): Promise<boolean> {
    return this.isConfigured ? this._inTurn(this._register) : Promise.resolve(false);
  }
  private async _register(): Promise<boolean> {
    try {
      await this.init();
      // A former player's address for pushes ends with them.
      await the("UserController").left;
      const { playerId } = the("UserController");
      if (playerId === 0) throw new Error("Invalid player ID, can't connect to Sendbird!");
      await platform().chat.connect(playerId);
      runInAction(() => {
        this.connected = true;
      });
      if (!this._canPush || !this.sendBirdNotificationsEnabled) {
        await this.sendbirdUnregisterFCMTokenAndChannel();
        return this._canPush;
      }
      await this.sendbirdRegisterFCMTokenAndChannel();
      unawaited(this.updateFactionAndCompanyPreferences(), "chat preferences");
      return true;
    } catch (error) {
      logToUser(`Can't connect to Sendbird: ${errorText(error)}`);
      if (the("UserController").playerId !== 0) this._retry();
      return false;
    }
  }

  private _retry() {
    this.isRetrying = true;
    this._retries.schedule();
  }
  private _stopRetries() {
    this.isRetrying = false;
    this._retries.stop();
  }

  /** The player is back: what failed is tried again, and messages follow when this device has got another address. */
  async resumed() {
    if (!this.isConfigured || the("UserController").playerId === 0) return;
    const isMoved = this.sendBirdNotificationsEnabled && (await platform().push.token()) !== this._token;
    if (!this.connected || isMoved) await this.register();
  }

  /** Another player, or none: what is known of the chat was the former one's. */
  playerChanged(id: number) {
    this._stopRetries();
    this.connected = false;
    this.doNotDisturbEnabled = false;
    this._event = undefined;
    for (const kind of kinds) this._changes[kind]++;
    if (id !== 0) unawaited(this.register(), "chat");
  }
  async anotherPlayer() {
    for (const kind of kinds) this._unknown.add(kind);
    await this.init();
    runInAction(() => {
      for (const kind of this._unknown) this._excluded = { ...this._excluded, [kind]: false };
      this._served = this._excluded;
    });
  }
  async keyRemoved() {
    const isNobody = the("UserController").playerId === 0;
    const { chat, notifications } = platform();
    await notifications.cancel(chatPurpose);
    try {
      // Whoever has taken their place signs them out by signing in.
      if (this.isConfigured && isNobody) await chat.disconnect();
    } finally {
      // A message may have come until then.
      await notifications.cancel(chatPurpose);
    }
  }

  /** Always as who plays at this moment. Both calls leave at once: the page may end, and the host does them in this order. */
  private _ask<T>(ask: (chat: Chat) => Promise<T>): Promise<T> {
    const { playerId } = the("UserController");
    if (playerId === 0) return Promise.reject(new Error("Invalid player ID, can't connect to Sendbird!"));
    const { chat } = platform();
    unawaited(chat.connect(playerId), "chat");
    return ask(chat);
  }

  /** Rejects unless the chat service sends the player's messages here from now on. */
  async sendbirdRegisterFCMTokenAndChannel() {
    const token = await platform().push.token();
    if (!token) throw new Error("could not get FCM token");
    keepOutOfLogs(token);
    await this._ask((chat) => chat.registerPush(token));
    this._token = token;
    this._stopRetries();
    unawaited(createSendBirdNotificationsChannel(), "chat channel");
  }

  async sendbirdUnregisterFCMTokenAndChannel() {
    this._token = null;
    unawaited(removeSendBirdNotificationsChannel(), "chat channel");
    await platform().chat.unregisterPush();
    this._stopRetries();
  }

  /** On only once the service has taken it. */
  sendBirdNotificationsToggle(enabled: boolean): Promise<void> {
    this._takeBack();
    this.isSwitching = true;
    return this._inTurn(() => this._toggle(enabled));
  }
  private async _toggle(enabled: boolean) {
    try {
      // At once: if the page ends now, the next start goes on with what the player wants.
      await prefs.setSendbirdNotificationsEnabled(enabled);
      if (enabled) {
        // A browser may get its address only once the player has allowed notifications.
        if ((await platform().push.token()) === null) await noticesAnswered();
        await this.sendbirdRegisterFCMTokenAndChannel();
      }
      runInAction(() => {
        this.sendBirdNotificationsEnabled = enabled;
      });
      if (enabled) unawaited(this.updateFactionAndCompanyPreferences(), "chat preferences");
      // Without an answer, what still comes isn't shown, and the next start tells the service again.
      else await this.sendbirdUnregisterFCMTokenAndChannel();
    } catch (error) {
      logToUser(`Failed to switch Sendbird notifications: ${errorText(error)}`);
      if (!enabled) return;
      await prefs.setSendbirdNotificationsEnabled(false);
      const text = "There was an error activating chat notifications!";
      this._takeBack = showToast({ text, color: toastColors.red, about });
    } finally {
      runInAction(() => {
        this.isSwitching = false;
      });
    }
  }

  get excludeFactionMessages(): boolean {
    return this._excluded.Faction;
  }
  set excludeFactionMessages(exclude: boolean) {
    this._exclude("Faction", exclude);
  }
  get excludeCompanyMessages(): boolean {
    return this._excluded.Company;
  }
  set excludeCompanyMessages(exclude: boolean) {
    this._exclude("Company", exclude);
  }
  get excludeEliminationMessages(): boolean {
    return this._excluded.Elimination;
  }
  set excludeEliminationMessages(exclude: boolean) {
    this._exclude("Elimination", exclude);
  }

  private _exclude(kind: Kind, exclude: boolean) {
    if (kind !== "Elimination" && this._idOf(kind) === 0) {
      const text = `No ${kind.toLowerCase()} found!\n\nIf you just joined one, please reload your API key or relaunch the app and retry`;
      showToast({ text, color: toastColors.red, seconds: 10, about });
      this._keepExcluded(kind, false);
      return;
    }
    const change = ++this._changes[kind];
    this._unknown.delete(kind);
    this._keepExcluded(kind, exclude);
    const tell = async () => {
      // A newer choice has its own turn, and another player their own choice.
      if (change !== this._changes[kind]) return;
      try {
        await this._setPush(kind, exclude);
        this._served = { ...this._served, [kind]: exclude };
      } catch (error) {
        log(`Sendbird push preference: ${errorText(error)}`);
        if (change !== this._changes[kind]) return;
        this._keepExcluded(kind, this._served[kind]);
        const text = "The chat service didn't take this. Please try again later.";
        showToast({ text, color: toastColors.red, about });
      }
    };
    // Two quick taps arrive in their order.
    unawaited(this._follow(kind, this._inTurn(tell)), "chat preference");
  }

  /** While the choice is on its way, whether the player made it just now or takes it along. */
  private async _follow(kind: Kind, told: Promise<void>) {
    this._underWay[kind]++;
    try {
      await told;
    } finally {
      this._underWay[kind]--;
    }
  }

  private _keepExcluded(kind: Kind, exclude: boolean) {
    runInAction(() => {
      this._excluded = { ...this._excluded, [kind]: exclude };
    });
    unawaited(prefs[`setSendbirdExclude${kind}Messages`](exclude), "chat preference");
  }

  private _idOf(kind: "Faction" | "Company") {
    const { factionId, companyId } = the("UserController");
    return kind === "Faction" ? factionId : companyId;
  }

  private async _channelOf(kind: Kind): Promise<string | undefined> {
    if (kind === "Elimination") {
      const all = await this._ask((chat) => chat.channels());
      this._event = all.find((channelUrl) => channelUrl.startsWith("elimination-"));
      return this._event;
    }
    const id = this._idOf(kind);
    return id === 0 ? undefined : `${kind.toLowerCase()}-${id}`;
  }

  private async _setPush(kind: Kind, exclude: boolean) {
    const channel = (kind === "Elimination" && this._event) || (await this._channelOf(kind));
    if (channel) await this._ask((chat) => chat.setChannelPush(channel, exclude ? "off" : "all"));
  }

  /** Other devices of the player change them, too. */
  async updateFactionAndCompanyPreferences() {
    if (!this.isConfigured || !this.sendBirdNotificationsEnabled) return;
    for (const kind of kinds) {
      if (this._underWay[kind] > 0) continue;
      const change = this._changes[kind];
      try {
        const channel = await this._channelOf(kind);
        if (!channel) continue;
        const isOff = (await this._ask((chat) => chat.getChannelPush(channel))) === "off";
        if (change !== this._changes[kind]) continue;
        this._served = { ...this._served, [kind]: isOff };
        if (isOff !== this._excluded[kind]) this._keepExcluded(kind, isOff);
        this._unknown.delete(kind);
      } catch (error) {
        log(`Sendbird push preference: ${errorText(error)}`);
      }
    }
  }

  updatePushPreferencesAfterFactionChange() {
    return this._tellNewChat("Faction");
  }
  updatePushPreferencesAfterCompanyChange() {
    return this._tellNewChat("Company");
  }
  /** The player's choice goes with them, once it is known. */
  private async _tellNewChat(kind: "Faction" | "Company") {
    await this.init();
    if (!this.isConfigured || !this.sendBirdNotificationsEnabled || this._unknown.has(kind)) return;
    this._changes[kind]++;
    await this._follow(kind, this._setPush(kind, this._excluded[kind]));
  }

  getLocalTimeZone(): string {
    return Intl.DateTimeFormat().resolvedOptions().timeZone;
  }

  /** False: the service can't say. */
  async getDoNotDisturbSettings(): Promise<boolean> {
    try {
      const quiet = await this._ask((chat) => chat.getDoNotDisturb());
      const { on, timezone } = quiet;
      const [here, now] = [this.getLocalTimeZone(), clock.date()];
      // Whoever has travelled since they set it hears nothing by the clocks of that place, not by those of this one.
      const isElsewhere = on && timezone !== "" && timezone !== here;
      const shift = isElsewhere ? minutesAhead(here, timezone, now) : 0;
      const timeOf = (hour: number, minute: number) => {
        const minutes = (hour * 60 + minute + shift + dayMinutes) % dayMinutes;
        return `${two(Math.floor(minutes / 60))}:${two(minutes % 60)}`;
      };
      this._keepQuiet(on, timeOf(quiet.startHour, quiet.startMin), timeOf(quiet.endHour, quiet.endMin));
      return true;
    } catch (error) {
      logToUser(`Sendbird: error getting Do Not Disturb: ${errorText(error)}`);
      return false;
    }
  }

  /** False: the service didn't take it, and nothing has changed. */
  async setDoNotDisturbSettings(on: boolean, start: string, end: string): Promise<boolean> {
    const [startHour = 0, startMin = 0] = start.split(":").map(Number);
    const [endHour = 0, endMin = 0] = end.split(":").map(Number);
    const timezone = this.getLocalTimeZone();
    try {
      await this._ask((chat) => chat.setDoNotDisturb({ on, startHour, startMin, endHour, endMin, timezone }));
      this._keepQuiet(on, start, end);
      return true;
    } catch (error) {
      logToUser(`Sendbird: error updating Do Not Disturb: ${errorText(error)}`);
      return false;
    }
  }

  private _keepQuiet(on: boolean, start: string, end: string) {
    runInAction(() => {
      this.doNotDisturbEnabled = on;
      this.doNotDisturbStart = start;
      this.doNotDisturbEnd = end;
    });
  }

  /** False: the player was told that it failed, and can send it again. */
  async sendMessage(channelUrl: string, text: string): Promise<boolean> {
    const isSame = samePlayer();
    try {
      await this._ask((chat) => chat.send(channelUrl, text));
      return true;
    } catch (error) {
      log(`Sendbird: error sending a message: ${errorText(error)}`);
      // The next player would read it, and send it as theirs.
      if (!isSame()) return false;
      showToast({
        title: "The chat hasn't confirmed your message",
        text: `\n${text}`,
        color: toastColors.red,
        seconds: null,
        action: {
          text: "Send again",
          run: () => {
            if (isSame()) unawaited(this._sendAgain(channelUrl, text), "chat");
          },
        },
      });
      return false;
    }
  }

  private async _sendAgain(channelUrl: string, text: string) {
    if (await this.sendMessage(channelUrl, text)) {
      showToast({ text: "Your message was sent!", color: toastColors.green });
    }
  }

  /** While a page is open. Without one the host shows messages by itself. */
  async onMessageReceived(message: ChatMessage) {
    if (!this.browserInForeground) await showSendbirdNotification(message);
  }
}
