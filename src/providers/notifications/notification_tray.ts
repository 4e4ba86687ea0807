import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find, the } from "../../config/registry.ts";
import { tagOf } from "../../platform/browser_notice.ts";
import {
  answerTo,
  mostShown,
  type NotificationAction,
  type NotificationResponse,
  type ShownNotification,
} from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { chatOfPayload, chatPurpose } from "../../services/chat_notifications.ts";
import { unawaited } from "../../utils/unawaited.ts";

const seenKey = "kuvo_seenNotifications";

type Named = Pick<ShownNotification, "purpose" | "id">;
const isOther = (one: Named) => (other: Named) => other.purpose !== one.purpose || other.id !== one.id;
const markOf = ({ purpose, id, shownAt }: ShownNotification) => `${purpose} ${id} ${shownAt}`;

/** The app's own notification shade: what the host holds as shown, and which of it the player has looked at. */
export class NotificationTray {
  /** The newest first. */
  shown: readonly ShownNotification[] = [];
  isOpen = false;
  /** The player types an answer to this one. */
  answering: { to: string; action: NotificationAction } | null = null;
  private _seen: readonly string[] = [];
  private _started: Promise<void> = Promise.resolve();

  constructor() {
    makeAutoObservable<this, "_seen" | "_started">(
      this,
      { shown: observableRef, answering: observableRef, _seen: observableRef, _started: false },
      { autoBind: true },
    );
  }

  /** How many came since the player last looked. */
  get news(): number {
    return this.shown.filter((one) => !one.live && !this._seen.includes(markOf(one))).length;
  }

  start(): Promise<void> {
    this._started = this._start();
    return this._started;
  }
  private async _start() {
    platform().on("notification.response", (response) => {
      if (response.toAnswer) unawaited(this.answer(response), "notification");
    });
    platform().on("notification.shown", (one) => this._set([one, ...this.shown.filter(isOther(one))]));
    platform().on("notification.gone", (one) => {
      if (!this.shown.every(isOther(one))) this._set(this.shown.filter(isOther(one)));
    });
    const { notifications, keyValue } = platform();
    const [held, seen] = await Promise.all([notifications.shown(), keyValue.get(seenKey)]);
    const early = this.shown;
    runInAction(() => {
      if (Array.isArray(seen)) this._seen = seen;
      this.shown = [...early, ...held.reverse().filter((one) => early.every(isOther(one)))];
    });
    // Taken back while no page was open here to hear of it.
    unawaited(
      () => find("DeviceNotices")?.closeUnless((one) => !this.shown.every(isOther(one))),
      "device notifications",
    );
  }

  open() {
    this.isOpen = true;
    this._look();
  }
  close() {
    this.isOpen = false;
    this.answering = null;
  }

  /** Opens the field for an answer to it, or closes it again. */
  choose(one: ShownNotification, action: NotificationAction) {
    const to = tagOf(one);
    this.answering = this.answering?.to === to ? null : { to, action };
  }
  /** Opens with the field for an answer to that one. False: it takes none, or is gone. */
  async answer(one: Named): Promise<boolean> {
    await this._started;
    const found = this.shown.find((other) => !isOther(one)(other));
    const action = found && answerTo(found);
    if (!action) return false;
    runInAction(() => {
      this.answering = { to: tagOf(one), action };
    });
    this.open();
    return true;
  }

  /** A tap among the device's own notifications: what can be answered waits here for that, all else leads on. */
  async tapOutside(response: NotificationResponse) {
    const isToAnswer = response.actionId === undefined && (await this.answer(response));
    if (!isToAnswer) await platform().notifications.respond(response);
  }

  /** The same as a tap in the device's own shade. */
  async tap({ purpose, id }: Named) {
    this.close();
    await platform().notifications.respond({ purpose, id });
  }
  async act(one: ShownNotification, actionId: string, input?: string) {
    const { purpose, id, payload } = one;
    const { notifications } = platform();
    if (purpose !== chatPurpose || !input) {
      await notifications.respond({ purpose, id, actionId, input });
      return;
    }
    // A second tap on "Send" comes before the host has taken the message away.
    if (this.shown.every(isOther(one))) return;
    this._set(this.shown.filter(isOther(one)));
    // Both leave at once: of a response the host would tell this page alone, which may end now.
    const sent = the("SendbirdController").sendMessage(chatOfPayload(payload), input);
    await Promise.all([sent, notifications.dismiss(purpose, id)]);
  }
  async dismiss({ purpose, id }: Named) {
    await platform().notifications.dismiss(purpose, id);
  }
  async dismissAll() {
    const newest = Math.max(...this.shown.map(({ shownAt }) => shownAt));
    // At once: the host tells of each that it is gone, and a hundred take their time.
    this._set(this.shown.filter(({ ongoing }) => ongoing));
    // What comes until the host hears of it is still news.
    await platform().notifications.cancelShown(newest);
  }

  /**
   * For players who want old notifications gone when they come back to the app: the device's own, and here what they have
   * looked at. Those that nobody has seen yet stay.
   */
  async clearOld() {
    unawaited(() => find("DeviceNotices")?.closeAll(), "device notifications");
    // What brought them here still has to lead on, which it can't once it is gone.
    if (await find("DeviceNotices")?.isTapped()) return;
    // They are just looking, and may be typing.
    if (this.isOpen) return;
    const old = this.shown.filter((one) => !one.ongoing && this._seen.includes(markOf(one)));
    await Promise.all(old.map(this.dismiss));
  }

  private _set(shown: readonly ShownNotification[]) {
    let count = 0;
    // The host has let go of older ones: a tap on them would do nothing. What the player is answering stays.
    const stays = (one: ShownNotification) => one.ongoing || count++ < mostShown || tagOf(one) === this.answering?.to;
    this.shown = shown.filter(stays);
    if (this.isOpen) this._look();
  }

  private _look() {
    const seen = this.shown.map(markOf);
    if (seen.every((mark) => this._seen.includes(mark)) && seen.length === this._seen.length) return;
    this._seen = seen;
    unawaited(platform().keyValue.set(seenKey, seen), "seen notifications");
  }
}
