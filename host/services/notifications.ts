import { join } from "node:path";
import type {
  Channel,
  Notification,
  NotificationResponse,
  Notifications,
  ScheduledNotification,
  ShownNotification,
} from "../../src/platform/notifications.ts";
import { toldBody } from "../../src/services/late_notice.ts";
import { clock } from "../../src/utils/clock.ts";
import { errorText, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";
import { backgroundWork } from "./background_work.ts";
import { mustBeAhead, scheduleOf } from "./schedule.ts";

const mostShown = 100;
/** Whoever opens the app later did not do it by that tap. */
const launchMs = 120_000;

const keyOf = (purpose: string, id: number) => `${purpose} ${id}`;

/** The phone's notification shade: what is planned, what is shown and on which channels, kept across restarts. */
export class Shade implements Notifications {
  private readonly _context: HostContext;
  private readonly _shown: SmallStore<ShownNotification>;
  private readonly _channels: SmallStore<Channel>;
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

  async post(notification: Notification, lateMs: number) {
    const { purpose, id } = notification;
    const channel = await this._channelFor(notification.channel);
    const shown: ShownNotification = { ...notification, channel, shownAt: clock.now(), lateMs };
    const put = (all: Map<string, ShownNotification>) => {
      // At the end also when it replaces an older one.
      all.delete(keyOf(purpose, id));
      all.set(keyOf(purpose, id), shown);
      const old = [...all].filter(([, { ongoing }]) => !ongoing).slice(0, -mostShown);
      for (const [key] of old) all.delete(key);
    };
    // A full disk must not keep an alert from the player.
    await this._shown.change(put).catch((error) => log(`notifications: ${errorText(error)}`, "host"));
    this._context.emit("notification.shown", shown);
    if (!this._context.pageIsOpen()) unawaited(this._onDesktop(shown), "desktop notification");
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
  async cancelShown() {
    await this._remove(({ ongoing }) => !ongoing);
  }

  async respond({ purpose, id, actionId, input }: NotificationResponse) {
    const key = keyOf(purpose, id);
    const shown = (await this._shown.read()).get(key);
    // A second tap on the same one does nothing.
    if (!shown) return;
    if (!shown.ongoing) await this._remove((one) => one === shown);
    const response: NotificationResponse = { purpose, id, payload: shown.payload, actionId, input };
    if (!this._context.pageIsOpen()) {
      this._launch = { response, at: clock.now() };
      backgroundWork(this._context).openApp?.();
      return;
    }
    this._context.emit("notification.response", response);
  }
  async dismiss(purpose: string, id: number) {
    await this._remove((one) => one.purpose === purpose && one.id === id && !one.ongoing);
  }
  async launchResponse() {
    const launch = this._launch;
    this._launch = undefined;
    return launch && clock.now() - launch.at < launchMs ? launch.response : null;
  }

  async channels() {
    return [...(await this._channels.read()).values()];
  }
  /** A channel that is there keeps its sound, vibration and importance. */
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

  private async _remove(isMeant: (one: ShownNotification) => boolean) {
    const gone = [...(await this._shown.read())].filter(([, one]) => isMeant(one));
    if (gone.length === 0) return;
    await this._shown.change((all) => {
      for (const [key] of gone) all.delete(key);
    });
    for (const [, { purpose, id }] of gone) this._context.emit("notification.gone", { purpose, id });
  }

  private async _onDesktop(one: ShownNotification) {
    const { title, purpose, id } = one;
    if (await backgroundWork(this._context).notice?.(title, toldBody(one))) await this.respond({ purpose, id });
  }
}

const shades = new WeakMap<HostContext, Shade>();

/** The one shade of this host: alarms and pushes post there too. */
export function createNotifications(context: HostContext): Shade {
  const known = shades.get(context) ?? new Shade(context);
  shades.set(context, known);
  return known;
}
