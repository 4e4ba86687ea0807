import { waitUntilHostConnected } from "../utils/load_app_files.ts";
import { errorText, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ValueStream } from "../utils/value_stream.ts";
import { withTimeout } from "../utils/with_timeout.ts";
import type { DeviceNotifications, DeviceNotificationsAvailability } from "./device_notifications.ts";
import { getOrCreateWorkerAuthKey, storePushSenderKey } from "./notification_worker.ts";
import type { NotificationResponse, ShownNotification } from "./notifications.ts";
import { getNotificationTag, toWebNotification } from "./web_notification.ts";
import type { BrowserSubscription, WebPush } from "./web_push.ts";
import "../../public/notification_icon.js";

declare global {
  /** Defined by `public/notification_icon.js`. */
  var notificationIconUrl: string;
}

const insecurePageReason = "Browsers show notifications only for pages from this computer or over https.";
const unsupportedBrowserReason =
  'This browser shows no notifications for pages. On an iPhone or iPad, add Zendra Kuvo to the home screen and open it there. It asks once for an address, which "Let another browser in" in the settings copies.';
const permissionDeniedReason =
  "Notifications are blocked for this address. You can allow them in your browser's settings for this site.";
const untrustedCertificateReason =
  "This browser doesn't trust your computer's certificate yet, and shows no alerts until it does.";
const noPushServiceReason =
  "No push service answers this browser, so alerts come here only while the app is open. Private windows have none, and some browsers neither: Chrome, Edge, Firefox and Safari do.";
const lastPushRejectedReason =
  'This browser\'s push service turned the last alert away, so they come here only while the app is open. It may want to know whom to reach: see "contact" in the README.';

const permissionAskedStorageKey = "kuvo_askedForNotices";
/** Maximum time for subscribing. Browsers without a push service never answer. */
const subscribeTimeoutMs = 10_000;
/**
 * Cache in which the service worker stores a tapped notification. A message to a client that is still loading could get
 * lost.
 */
const tapCacheName = "taps";
const tapCacheKey = "/tapped-notice";
/** Maximum age of a stored tap. A client that opens later wasn't opened by that tap. */
const maxTapAgeMs = 120_000;

/**
 * Shows notifications through the browser, as far as possible. Create the instance as soon as the client starts: the
 * tap that opened the client is delivered then.
 */
export class BrowserNotifications implements DeviceNotifications {
  readonly availabilityStream = new ValueStream<DeviceNotificationsAvailability>({ is: "ask" });
  /** The host's push service, which `setHostPushService` provides later. */
  private readonly _hostPushServicePromiseWithResolvers = Promise.withResolvers<WebPush>();
  private _lastAvailabilityUpdatePromise: Promise<void> = Promise.resolve();
  private _worker: ServiceWorkerRegistration | undefined;
  private _tapHandler: ((response: NotificationResponse) => Promise<void>) | undefined;

  constructor() {
    navigator.serviceWorker?.addEventListener("message", () =>
      unawaited(this._handleStoredTap(), "tapped notification"),
    );
    navigator.serviceWorker?.startMessages();
    unawaited(this._updateAvailabilityAndSubscribe(), "device notifications");
    unawaited(async () => {
      const permission = await navigator.permissions?.query({ name: "notifications" });
      if (permission)
        permission.onchange = () => unawaited(this._updateAvailabilityAndSubscribe(), "device notifications");
    }, "notification permission");
    // Subscribes again when the user returns, as the push service may be reachable then.
    document.addEventListener("visibilitychange", () => {
      if (!document.hidden && this.availabilityStream.value.is === "while open")
        unawaited(this._updateAvailabilityAndSubscribe(), "device notifications");
    });
  }

  get canShow() {
    const { is } = this.availabilityStream.value;
    return is === "on" || is === "while open";
  }
  get isClientHidden() {
    return document.hidden;
  }

  setHostPushService(pushService: WebPush) {
    this._hostPushServicePromiseWithResolvers.resolve(pushService);
  }

  waitUntilAvailabilityUpdated() {
    return this._lastAvailabilityUpdatePromise;
  }

  async requestPermissionAndSubscribe() {
    await Notification.requestPermission();
    await this._updateAvailabilityAndSubscribe();
  }

  async requestPermissionOnce() {
    if (this.availabilityStream.value.is !== "ask" || localStorage.getItem(permissionAskedStorageKey)) return;
    localStorage.setItem(permissionAskedStorageKey, "yes");
    await this.requestPermissionAndSubscribe();
  }

  setTapHandler(handler: (response: NotificationResponse) => Promise<void>) {
    this._tapHandler = handler;
    unawaited(this._handleStoredTap(), "tapped notification");
  }

  async hasPendingTap() {
    return (await readStoredTap()) !== null;
  }

  async show(one: ShownNotification, silent: boolean) {
    const { title, ...options } = toWebNotification(one, silent);
    await this._worker?.showNotification(title, { ...options, icon: notificationIconUrl });
  }

  async close(one: { purpose: string; id: number }) {
    for (const notification of await getShownNotifications({ tag: getNotificationTag(one) })) notification.close();
  }

  async closeAllExceptOngoing() {
    for (const notification of await getShownNotifications()) if (!notification.data?.ongoing) notification.close();
  }

  async closeAllNotMatching(isWanted: (one: { purpose: string; id: number }) => boolean) {
    for (const notification of await getShownNotifications()) if (!isWanted(notification.data)) notification.close();
  }

  /**
   * Handles the stored tap and deletes it only afterwards. If the client has to reload first, it handles the tap after
   * the reload.
   */
  private async _handleStoredTap() {
    const tap = this._tapHandler && (await readStoredTap());
    if (!tap) return;
    await this._tapHandler?.(tap);
    await (await caches.open(tapCacheName)).delete(tapCacheKey);
  }

  /**
   * Updates whether this browser can show notifications, and subscribes to pushes if it can. Calls run one after the
   * other, so that the last one decides.
   */
  private _updateAvailabilityAndSubscribe(): Promise<void> {
    const updateState = async () => {
      const state = await this._checkPermissionAndRegisterWorker();
      // Keeps the state "on" while the browser subscribes again.
      if (state.is !== "while open" || !this.canShow) this.availabilityStream.set(state);
      if (state.is === "while open") this.availabilityStream.set(await this._subscribe());
    };
    this._lastAvailabilityUpdatePromise = this._lastAvailabilityUpdatePromise.catch(() => undefined).then(updateState);
    return this._lastAvailabilityUpdatePromise;
  }

  private async _checkPermissionAndRegisterWorker(): Promise<DeviceNotificationsAvailability> {
    if (!window.isSecureContext) return { is: "impossible", why: insecurePageReason };
    if (!("Notification" in window) || !navigator.serviceWorker)
      return { is: "impossible", why: unsupportedBrowserReason };
    if (Notification.permission === "denied") return { is: "refused", why: permissionDeniedReason };
    if (Notification.permission === "default") return { is: "ask" };
    // Another program may answer while the host is away, and its worker would stay installed.
    await waitUntilHostConnected();
    try {
      await navigator.serviceWorker.register("/notices_worker.js");
      this._worker = await navigator.serviceWorker.ready;
      return { is: "while open", why: noPushServiceReason };
    } catch (error) {
      log(`notices worker: ${errorText(error)}`);
      return { is: "impossible", why: untrustedCertificateReason, remedy: "/trust" };
    }
  }

  /**
   * Stores what the service worker needs to report the browser's next push address, and returns the worker's key. If
   * that fails, e.g. on a full disk, pushes still arrive at the present address.
   */
  private async _prepareAndGetWorkerAuthKey(subscription: PushSubscription): Promise<string | undefined> {
    try {
      await storePushSenderKey(this._worker!, subscription);
      return await getOrCreateWorkerAuthKey();
    } catch (error) {
      log(`notices worker: ${errorText(error)}`);
      return undefined;
    }
  }

  private async _subscribe(): Promise<DeviceNotificationsAvailability> {
    try {
      const pushService = await this._hostPushServicePromiseWithResolvers.promise;
      const { applicationServerKey } = await pushService.getWaysToNotifyWhileClosed();
      if (applicationServerKey !== null) {
        const timeoutError = new Error("There is no push service");
        const subscription = await withTimeout(
          subscribeToPush(applicationServerKey, this._worker!.pushManager),
          subscribeTimeoutMs,
          timeoutError,
        );
        const isAccepted = await pushService.subscribe(
          subscription.toJSON() as BrowserSubscription,
          await this._prepareAndGetWorkerAuthKey(subscription),
          getScreenSize(),
        );
        if (!isAccepted) return { is: "while open", why: lastPushRejectedReason };
      }
      return { is: "on" };
    } catch (error) {
      log(`push subscription: ${errorText(error)}`);
      return { is: "while open", why: noPushServiceReason };
    }
  }
}

/** Returns the notifications that this device shows, including those from before the client was opened. */
async function getShownNotifications(filter?: GetNotificationOptions): Promise<Notification[]> {
  // Asks all service workers, as each only knows the notifications of its own pushes.
  const workerRegistrations = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  return (await Promise.all(workerRegistrations.map((one) => one.getNotifications(filter)))).flat();
}

/** Returns the size and pixel density of this device's screen. Turning the device doesn't change the result. */
const getScreenSize = () => [screen.width, screen.height, devicePixelRatio].sort((one, other) => one - other).join(" ");

async function subscribeToPush(key: string, manager: PushManager): Promise<PushSubscription> {
  const options = { userVisibleOnly: true, applicationServerKey: key };
  try {
    return await manager.subscribe(options);
  } catch (error) {
    if ((error as Error).name !== "InvalidStateError") throw error;
    // Ends the subscription, which still uses the key of another host, and subscribes again.
    await (await manager.getSubscription())?.unsubscribe();
    return manager.subscribe(options);
  }
}

/** Returns the tap that the service worker has stored. Null: there is none, or it is too old. */
async function readStoredTap(): Promise<NotificationResponse | null> {
  // `caches` only exists where service workers are supported.
  const storedTap = await globalThis.caches?.match(tapCacheKey);
  if (!storedTap) return null;
  const { at, response } = await storedTap.json();
  return Date.now() - at < maxTapAgeMs ? response : null;
}
