import { makeAutoObservable, observableRef, runInAction } from "mobx";
import { find } from "../../config/registry.ts";
import type { ShownNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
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
  private _seen: readonly string[] = [];

  constructor() {
    makeAutoObservable<this, "_seen">(this, { shown: observableRef, _seen: observableRef }, { autoBind: true });
  }

  /** How many came since the player last looked. */
  get news(): number {
    return this.shown.filter((one) => !this._seen.includes(markOf(one))).length;
  }

  async start() {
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
  }

  /** The same as a tap in the device's own shade. */
  async tap({ purpose, id }: Named) {
    this.close();
    await platform().notifications.respond({ purpose, id });
  }
  async act({ purpose, id }: Named, actionId: string, input?: string) {
    await platform().notifications.respond({ purpose, id, actionId, input });
  }
  async dismiss({ purpose, id }: Named) {
    await platform().notifications.dismiss(purpose, id);
  }
  async dismissAll() {
    // At once: the host tells of each that it is gone, and a hundred take their time.
    this._set(this.shown.filter(({ ongoing }) => ongoing));
    await platform().notifications.cancelShown();
  }

  /**
   * For players who want old notifications gone when they come back to the app: the device's own, and here what they have
   * looked at. Those that nobody has seen yet stay.
   */
  async clearOld() {
    unawaited(() => find("DeviceNotices")?.closeAll(), "device notifications");
    const old = this.shown.filter((one) => !one.ongoing && this._seen.includes(markOf(one)));
    await Promise.all(old.map(this.dismiss));
  }

  private _set(shown: readonly ShownNotification[]) {
    this.shown = shown;
    if (this.isOpen) this._look();
  }

  private _look() {
    const seen = this.shown.map(markOf);
    if (seen.every((mark) => this._seen.includes(mark)) && seen.length === this._seen.length) return;
    this._seen = seen;
    unawaited(platform().keyValue.set(seenKey, seen), "seen notifications");
  }
}
