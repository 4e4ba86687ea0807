import { errorText, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ValueStream } from "../utils/value_stream.ts";
import { withTimeout } from "../utils/with_timeout.ts";
import { browserNoticeOf, tagOf } from "./browser_notice.ts";
import type { DeviceNotices, NoticesState } from "./device_notices.ts";
import { leaveSender, workerKey } from "./notices_worker.ts";
import type { NotificationResponse, ShownNotification } from "./notifications.ts";
import type { BrowserSubscription, WebPush } from "./web_push.ts";

const insecure = "Browsers show notifications only for pages from this computer or over https.";
const unknown =
  'This browser shows no notifications for pages. On an iPhone or iPad, add Zendra Kuvo to the home screen and open it there. It asks once for an address, which "Let another browser in" in the settings copies.';
const refused =
  "Notifications are blocked for this address. You can allow them in your browser's settings for this site.";
const untrusted = "This browser doesn't trust your computer's certificate yet, and shows no alerts until it does.";
const unpushed =
  "No push service answers this browser, so alerts come here only while the app is open. Private windows have none, and some browsers neither: Chrome, Edge, Firefox and Safari do.";
const turnedAway =
  'This browser\'s push service turned the last alert away, so they come here only while the app is open. It may want to know whom to reach: see "contact" in the README.';

const askedKey = "kuvo_askedForNotices";
/** Maximum time for subscribing. Browsers without a push service never answer. */
const subscribeMs = 10_000;
/**
 * Cache in which the service worker stores a tapped notification. A message to a client that is still loading could get
 * lost.
 */
const tapCache = "taps";
const tapPlace = "/tapped-notice";
/** Maximum age of a stored tap. A client that opens later wasn't opened by that tap. */
const tapMs = 120_000;

/**
 * Shows notifications through the browser, as far as possible. Create the instance as soon as the client starts: the
 * tap that opened the client is delivered then.
 */
export class BrowserNotices implements DeviceNotices {
  readonly state = new ValueStream<NoticesState>({ is: "ask" });
  private readonly _host = Promise.withResolvers<WebPush>();
  private _looked: Promise<void> = Promise.resolve();
  private _worker: ServiceWorkerRegistration | undefined;
  private _answer: ((response: NotificationResponse) => Promise<void>) | undefined;

  constructor() {
    navigator.serviceWorker?.addEventListener("message", () => unawaited(this._answerTap(), "tapped notification"));
    navigator.serviceWorker?.startMessages();
    unawaited(this._look(), "device notifications");
    unawaited(async () => {
      const permission = await navigator.permissions?.query({ name: "notifications" });
      if (permission) permission.onchange = () => unawaited(this._look(), "device notifications");
    }, "notification permission");
    // The push service may be reachable again when the user returns.
    document.addEventListener("visibilitychange", () => {
      if (!document.hidden && this.state.value.is === "while open") unawaited(this._look(), "device notifications");
    });
  }

  get isOn() {
    const { is } = this.state.value;
    return is === "on" || is === "while open";
  }
  get pageIsHidden() {
    return document.hidden;
  }

  connect(host: WebPush) {
    this._host.resolve(host);
  }

  settled() {
    return this._looked;
  }

  async ask() {
    await Notification.requestPermission();
    await this._look();
  }

  async askOnce() {
    if (this.state.value.is !== "ask" || localStorage.getItem(askedKey)) return;
    localStorage.setItem(askedKey, "yes");
    await this.ask();
  }

  onTap(answer: (response: NotificationResponse) => Promise<void>) {
    this._answer = answer;
    unawaited(this._answerTap(), "tapped notification");
  }

  async isTapped() {
    return (await readTap()) !== null;
  }

  async show(one: ShownNotification, silent: boolean) {
    const { title, ...options } = browserNoticeOf(one, silent);
    await this._worker?.showNotification(title, options);
  }

  async close(one: { purpose: string; id: number }) {
    for (const notice of await standing({ tag: tagOf(one) })) notice.close();
  }

  async closeAll() {
    for (const notice of await standing()) if (!notice.data?.ongoing) notice.close();
  }

  async closeUnless(isWanted: (one: { purpose: string; id: number }) => boolean) {
    for (const notice of await standing()) if (!isWanted(notice.data)) notice.close();
  }

  /**
   * Handles the stored tap and deletes it only afterwards. If the client has to reload first, it handles the tap after
   * the reload.
   */
  private async _answerTap() {
    const tap = this._answer && (await readTap());
    if (!tap) return;
    await this._answer?.(tap);
    await (await caches.open(tapCache)).delete(tapPlace);
  }

  /** Updates the state. Calls run one after the other, so that the last one decides. */
  private _look(): Promise<void> {
    const look = async () => {
      const state = await this._read();
      // While the browser subscribes again, the state stays "on".
      if (state.is !== "while open" || !this.isOn) this.state.set(state);
      if (state.is === "while open") this.state.set(await this._subscribe());
    };
    this._looked = this._looked.catch(() => undefined).then(look);
    return this._looked;
  }

  private async _read(): Promise<NoticesState> {
    if (!window.isSecureContext) return { is: "impossible", why: insecure };
    if (!("Notification" in window) || !navigator.serviceWorker) return { is: "impossible", why: unknown };
    if (Notification.permission === "denied") return { is: "refused", why: refused };
    if (Notification.permission === "default") return { is: "ask" };
    try {
      await navigator.serviceWorker.register("/notices_worker.js");
      this._worker = await navigator.serviceWorker.ready;
      return { is: "while open", why: unpushed };
    } catch (error) {
      log(`notices worker: ${errorText(error)}`);
      return { is: "impossible", why: untrusted, remedy: "/trust" };
    }
  }

  /**
   * Stores what the service worker needs to report the browser's next push address, and returns the worker's key. If
   * that fails, e.g. on a full disk, pushes still arrive at the present address.
   */
  private async _prepareWorker(subscription: PushSubscription): Promise<string | undefined> {
    try {
      await leaveSender(this._worker!, subscription);
      return await workerKey();
    } catch (error) {
      log(`notices worker: ${errorText(error)}`);
      return undefined;
    }
  }

  private async _subscribe(): Promise<NoticesState> {
    try {
      const host = await this._host.promise;
      const { key } = await host.ways();
      if (key !== null) {
        const late = new Error("There is no push service");
        const subscription = await withTimeout(subscriptionFor(key, this._worker!.pushManager), subscribeMs, late);
        const isWelcome = await host.subscribe(
          subscription.toJSON() as BrowserSubscription,
          await this._prepareWorker(subscription),
        );
        if (!isWelcome) return { is: "while open", why: turnedAway };
      }
      return { is: "on" };
    } catch (error) {
      log(`push subscription: ${errorText(error)}`);
      return { is: "while open", why: unpushed };
    }
  }
}

/** Returns the notifications that this device shows, including those from before the client was opened. */
async function standing(filter?: GetNotificationOptions): Promise<Notification[]> {
  // Each service worker only knows the notifications of its own pushes.
  const all = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  return (await Promise.all(all.map((one) => one.getNotifications(filter)))).flat();
}

async function subscriptionFor(key: string, manager: PushManager): Promise<PushSubscription> {
  const options = { userVisibleOnly: true, applicationServerKey: key };
  try {
    return await manager.subscribe(options);
  } catch (error) {
    if ((error as Error).name !== "InvalidStateError") throw error;
    // The browser is still subscribed with the key of another host.
    await (await manager.getSubscription())?.unsubscribe();
    return manager.subscribe(options);
  }
}

/** Returns the tap that the service worker has stored. Null: there is none, or it is too old. */
async function readTap(): Promise<NotificationResponse | null> {
  // `caches` only exists where service workers are supported.
  const left = await globalThis.caches?.match(tapPlace);
  if (!left) return null;
  const { at, response } = await left.json();
  return Date.now() - at < tapMs ? response : null;
}
