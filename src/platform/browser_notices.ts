import { errorText, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ValueStream } from "../utils/value_stream.ts";
import type { DeviceNotices, NoticesState } from "./device_notices.ts";
import type { NotificationResponse, ShownNotification } from "./notifications.ts";

const insecure = "Browsers show notifications only for pages from this computer or over https.";
const unknown =
  "This browser shows no notifications for pages. On an iPhone or iPad, add Zendra Kuvo to the home screen and open it there.";
const refused =
  "Notifications are blocked for this address. You can allow them in your browser's settings for this site.";
const untrusted = "This browser doesn't trust your computer's certificate yet, and shows no alerts until it does.";

const tagOf = ({ purpose, id }: { purpose: string; id: number }) => `${purpose} ${id}`;

/** Newer browsers know more than the type library does. */
interface FullOptions extends NotificationOptions {
  renotify: boolean;
  timestamp: number;
  vibrate?: number[];
  actions: { action: string; title: string }[];
}

/**
 * The device's notifications, as far as the browser shows them for a page. Make it as soon as the page runs: a tap that
 * opened the page is delivered then.
 */
export class BrowserNotices implements DeviceNotices {
  readonly state = new ValueStream<NoticesState>({ is: "ask" });
  private _worker: ServiceWorkerRegistration | undefined;
  private _answer: ((response: NotificationResponse) => void) | undefined;
  private _early: NotificationResponse[] = [];

  constructor() {
    navigator.serviceWorker?.addEventListener("message", ({ data }) => {
      if (this._answer) this._answer(data);
      else this._early.push(data);
    });
    navigator.serviceWorker?.startMessages();
    unawaited(this._look(), "device notifications");
    unawaited(async () => {
      const permission = await navigator.permissions?.query({ name: "notifications" });
      if (permission) permission.onchange = () => unawaited(this._look(), "device notifications");
    }, "notification permission");
  }

  get isOn() {
    return this.state.value.is === "on";
  }
  get pageIsHidden() {
    return document.hidden;
  }

  async ask() {
    await Notification.requestPermission();
    await this._look();
  }

  onTap(answer: (response: NotificationResponse) => void) {
    this._answer = answer;
    for (const response of this._early.splice(0)) answer(response);
  }

  async show(one: ShownNotification, silent: boolean) {
    const { purpose, id, title, body, ongoing, shownAt, channel, actions = [] } = one;
    const options: FullOptions = {
      body,
      tag: tagOf(one),
      renotify: !silent,
      data: { purpose, id, ongoing },
      icon: "/images/icon.svg",
      timestamp: shownAt,
      silent,
      // A typed answer is given in the app's own tray.
      actions: actions
        .filter(({ inputLabel }) => !inputLabel)
        .map((action) => ({ action: action.id, title: action.title })),
    };
    // The app's patterns begin with a wait, the browser's with a vibration.
    if (!silent && channel.vibration) options.vibrate = [0, ...channel.vibration];
    await this._worker?.showNotification(title || "Zendra Kuvo", options);
  }

  async close(one: { purpose: string; id: number }) {
    for (const notice of (await this._worker?.getNotifications({ tag: tagOf(one) })) ?? []) notice.close();
  }

  async closeAll() {
    for (const notice of (await this._worker?.getNotifications()) ?? []) if (!notice.data?.ongoing) notice.close();
  }

  private async _look() {
    this.state.set(await this._read());
  }

  private async _read(): Promise<NoticesState> {
    if (!window.isSecureContext) return { is: "impossible", why: insecure };
    if (!("Notification" in window) || !navigator.serviceWorker) return { is: "impossible", why: unknown };
    if (Notification.permission === "denied") return { is: "refused", why: refused };
    if (Notification.permission === "default") return { is: "ask" };
    try {
      await navigator.serviceWorker.register("/notices_worker.js");
      this._worker = await navigator.serviceWorker.ready;
      return { is: "on" };
    } catch (error) {
      log(`notices worker: ${errorText(error)}`);
      return { is: "impossible", why: untrusted, remedy: "/trust" };
    }
  }
}
