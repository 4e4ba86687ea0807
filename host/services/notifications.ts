import { join } from "node:path";
import {
  answerTo,
  asleepMs,
  type Channel,
  mostShown,
  type Notification,
  type NotificationResponse,
  type Notifications,
  type ScheduledNotification,
  type ShownNotification,
} from "../../src/platform/notifications.ts";
import { getBodyWithLateness } from "../../src/services/late_notifications.ts";
import { clock } from "../../src/utils/clock.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { type HostContext, oncePerHost, type SignedInBrowser } from "../context.ts";
import type { DesktopNotice } from "../desktop/notice.ts";
import { SmallStore } from "../files/small_store.ts";
import { backgroundWork, isOfPush } from "./background_work.ts";
import { mustBeAhead, scheduleOf } from "./schedule.ts";
import { webPushOf } from "./web_push.ts";

/** Maximum time between a tap and the start of the app. A later start has another cause. */
const launchMs = 120_000;
/** The host's own desktop, in the same form as the user's browsers. */
const computer: SignedInBrowser = { id: "", isOnHostComputer: true };

/** Returns a function that tells whether a browser is on the same device as `other`. */
const isWith =
  (other: SignedInBrowser | undefined) =>
  ({ id, isOnHostComputer: isHere }: SignedInBrowser) =>
    other !== undefined && (id === other.id || (isHere && other.isOnHostComputer));

const keyOf = (purpose: string, id: number) => `${purpose} ${id}`;

/**
 * Stores scheduled notifications, shown notifications and their channels across restarts, like a phone's notification
 * tray.
 */
export class Shade implements Notifications {
  private readonly _context: HostContext;
  private readonly _shown: SmallStore<ShownNotification>;
  private readonly _channels: SmallStore<Channel>;
  private readonly _onDesktop = new Map<string, DesktopNotice>();
  /** Ids of pushes that were already shown, the newest last. */
  private readonly _told = new Set<string>();
  private _launch: { response: NotificationResponse; at: number } | undefined;

  constructor(context: HostContext) {
    this._context = context;
    this._shown = new SmallStore(join(context.folder, "host", "notifications.json"));
    this._channels = new SmallStore(join(context.folder, "host", "channels.json"));
    scheduleOf(context).handle<ScheduledNotification>("notification", ({ at: _, ...notification }, lateMs) =>
      this.post(notification, lateMs),
    );
  }

  show(notification: Notification) {
    return this.post(notification, 0);
  }

  /** Changes a shown notification without alerting the user again. */
  async reword(notification: Notification) {
    const { purpose, id } = notification;
    const before = (await this._shown.read()).get(keyOf(purpose, id));
    if (!before) return;
    const shown = { ...before, ...notification, channel: before.channel };
    await this._shown.change((all) => void (all.has(keyOf(purpose, id)) && all.set(keyOf(purpose, id), shown)));
    this._context.emit("notification.shown", shown);
  }
  /** Changes the text only on the computer's desktop, which can't display a countdown of its own. */
  async rewordOnDesktop({ purpose, id }: Pick<Notification, "purpose" | "id">, title: string, body: string) {
    await this._onDesktop.get(keyOf(purpose, id))?.reword(title, body);
  }

  async post(notification: Notification, lateMs: number) {
    const { purpose, id, push } = notification;
    if (push !== undefined) {
      if (this._told.has(push)) return;
      this._told.add(push);
      for (const old of [...this._told].slice(0, -mostShown)) this._told.delete(old);
    }
    const channel = await this._channelFor(notification.channel);
    const shown: ShownNotification = { ...notification, channel, shownAt: clock.now(), lateMs };
    let forgotten: string[] = [];
    const put = (all: Map<string, ShownNotification>) => {
      // Deletes an older version first, so that the new one is added at the end.
      all.delete(keyOf(purpose, id));
      all.set(keyOf(purpose, id), shown);
      const old = [...all].filter(([, { ongoing }]) => !ongoing).slice(0, -mostShown);
      forgotten = old.map(([key]) => key);
      for (const key of forgotten) all.delete(key);
    };
    // The notification is shown even if a full disk prevents storing it.
    await this._shown.change(put).catch((error) => log(`notifications: ${errorText(error)}`, "host"));
    this._context.emit("notification.shown", shown);
    // An open client removes these notifications itself, except one to which the user is replying.
    for (const key of forgotten) this._closeOnDesktop(key);
    unawaited(this._bring(shown), "notification");
  }

  async schedule(notification: ScheduledNotification) {
    mustBeAhead(notification.at);
    const { purpose, id, at } = notification;
    await scheduleOf(this._context).set("notification", keyOf(purpose, id), at, notification);
  }

  async pending() {
    return (await scheduleOf(this._context).all<ScheduledNotification>("notification")).map(({ what }) => what);
  }
  async shown() {
    return [...(await this._shown.read()).values()];
  }

  async cancel(purpose: string, id?: number) {
    const isMeant = (one: Notification) => one.purpose === purpose && (id === undefined || one.id === id);
    for (const one of (await this.pending()).filter(isMeant)) {
      await scheduleOf(this._context).remove("notification", keyOf(purpose, one.id));
    }
    await this._remove(isMeant);
  }
  async cancelShown(until = Number.POSITIVE_INFINITY) {
    await this._remove(({ ongoing, shownAt }) => !ongoing && shownAt <= until);
  }

  async respond(given: NotificationResponse) {
    const response = await this._take(given);
    if (response) this._context.emit("notification.response", response);
  }
  async dismiss(purpose: string, id: number) {
    await this._remove((one) => one.purpose === purpose && one.id === id && (!one.ongoing || one.live !== undefined));
  }
  async launchResponse() {
    const launch = this._launch;
    this._launch = undefined;
    return launch && clock.now() - launch.at < launchMs ? launch.response : null;
  }

  async channels() {
    return [...(await this._channels.read()).values()];
  }
  /** Existing channels keep their sound, vibration and importance. */
  async createChannels(channels: Channel[]) {
    await this._channels.change((all) => {
      for (const channel of channels) {
        const there = all.get(channel.id);
        all.set(channel.id, there ? { ...there, name: channel.name, description: channel.description } : channel);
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

  private async _channelFor(channel: Channel): Promise<Channel> {
    const known = (await this._channels.read()).get(channel.id);
    if (known) return known;
    unawaited(this.createChannels([channel]), "notification channel");
    return channel;
  }

  /**
   * Completes the response with the stored payload and removes the notification. Undefined: the notification is already
   * gone, e.g. after a second tap.
   */
  private async _take({
    purpose,
    id,
    actionId,
    input,
  }: NotificationResponse): Promise<NotificationResponse | undefined> {
    const shown = (await this._shown.read()).get(keyOf(purpose, id));
    if (!shown) return undefined;
    if (!shown.ongoing) await this._remove((one) => one === shown);
    return { purpose, id, payload: shown.payload, actionId, input };
  }

  private async _remove(isMeant: (one: ShownNotification) => boolean) {
    const gone = [...(await this._shown.read())].filter(([, one]) => isMeant(one));
    if (gone.length === 0) return;
    await this._shown.change((all) => {
      for (const [key] of gone) all.delete(key);
    });
    for (const [key, { purpose, id }] of gone) {
      this._context.emit("notification.gone", { purpose, id });
      this._closeOnDesktop(key);
    }
  }

  /** Shows the notification on all the user's devices, but only once on the device where a client is open. */
  private async _bring(one: ShownNotification) {
    const page = this._context.getClientBrowser();
    const shownBy = isOfPush(one) ? backgroundWork(this._context).shownBy : undefined;
    const isWithPage = isWith(page);
    const showsIt = isWith(shownBy);
    this._tell(one, (browser) => !isWithPage(browser) && !showsIt(browser));
    if (!page || (await this._context.requestFromClient("alertsShownIn", [], asleepMs, null))) return;
    if (await this._stands(one)) this._tell(one, (browser) => isWithPage(browser) && !showsIt(browser));
  }

  private _tell(one: ShownNotification, isMeant: (browser: SignedInBrowser) => boolean) {
    const push = webPushOf(this._context);
    unawaited(
      push.send(one, (browser) => !browser.isOnHostComputer && isMeant(browser)),
      "push",
    );
    if (isMeant(computer)) unawaited(this._tellHere(one), "desktop notification");
  }

  /** Shows the notification on the computer's desktop. Without a desktop, sends it to the computer's browser. */
  private async _tellHere(one: ShownNotification) {
    const { desktop, openApp } = backgroundWork(this._context);
    const notice = await desktop?.show(one.title, getBodyWithLateness(one), one.live !== undefined);
    if (!notice) return webPushOf(this._context).send(one, ({ isOnHostComputer: isHere }) => isHere);
    if (!(await this._stands(one))) return notice.close();
    const key = keyOf(one.purpose, one.id);
    this._closeOnDesktop(key);
    this._onDesktop.set(key, notice);
    const isTapped = await notice.tapped;
    // After the user has closed a live update on the desktop, its next countdown must not show it again.
    if (one.live && this._onDesktop.get(key) === notice) this._onDesktop.delete(key);
    if (!isTapped) return;
    const { purpose, id } = one;
    const isToAnswer = answerTo(one) !== undefined && (await this._stands(one));
    const response = isToAnswer ? { purpose, id, toAnswer: true } : await this._take(one);
    if (!response) return;
    const isAtPage =
      this._context.getClientBrowser()?.isOnHostComputer &&
      (await this._context.requestFromClient("alertsShownIn", [], asleepMs, null)) === "page";
    if (isAtPage) {
      this._context.emit("notification.response", response);
      return;
    }
    this._launch = { response, at: clock.now() };
    openApp?.();
  }

  /** Returns whether the notification was neither removed nor replaced. */
  private async _stands(one: ShownNotification): Promise<boolean> {
    return (await this._shown.read()).get(keyOf(one.purpose, one.id)) === one;
  }

  private _closeOnDesktop(key: string) {
    unawaited(async () => this._onDesktop.get(key)?.close(), "desktop notification");
    this._onDesktop.delete(key);
  }
}

/** Returns the host's only instance, which alarms and pushes use too. */
export const createNotifications = oncePerHost((context) => new Shade(context));
