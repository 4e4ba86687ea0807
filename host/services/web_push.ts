import { generateKeyPairSync } from "node:crypto";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { buildPushPayload } from "@block65/webcrypto-web-push";
import type { ShownNotification } from "../../src/platform/notifications.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { getNotificationTag, toWebNotification, type WebNotification } from "../../src/platform/web_notification.ts";
import type { BrowserSubscription, WaysToNotifyWhileClosed, WebPush } from "../../src/platform/web_push.ts";
import { prefixBodyWithLateness } from "../../src/services/late_notifications.ts";
import { clock } from "../../src/utils/clock.ts";
import { readJsonObject } from "../../src/utils/exact_json.ts";
import { errorText, keepOutOfLogs, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { createPerHostSingletonGetter, type HostContext, type SignedInBrowser } from "../context.ts";
import { JsonFileStore } from "../files/json_file_store.ts";
import { hashText } from "../hash_text.ts";
import type { ServiceWorkerRequest } from "../service_worker_request.ts";
import { getBackgroundWorkContext } from "./background_work.ts";
import { getPrivateFileSecretStore, getSharedSecretStore } from "./secure_store.ts";

/** Maximum age of a notification that is pushed. Older ones are outdated, and the user finds them in the tray. */
const maxNotificationAgeMs = 3_600_000;
const requestTimeoutMs = 10_000;
const minRetryPauseMs = 5000;
const maxRetryPauseMs = 60_000;
/** Maximum number of characters. A push can hold 4 kB, and phones show less. */
const maxTextLengths = { title: 100, body: 500 };
const maxRemovedTags = 10;

const vapidKeysName = "webPushKeys";

interface VapidKeys {
  publicKey: string;
  privateKey: string;
}
interface Subscriber extends BrowserSubscription {
  /** Whether the browser runs on the host's computer. */
  isHere: boolean;
  /** Whether the browser's push service refused the last push. */
  isRefused: boolean;
  /** Whether the push address no longer works. The browser may report a new one. */
  isGone?: boolean;
  /** Origin at which the browser has opened the app. */
  origin?: string;
  /** Address of the browser's device in the network, and the size of its screen. */
  device?: string;
  /** The computer's new address of which the user has been told. */
  announcedHost?: string;
  /** All ids of this browser. It gets a new one when it moves to another address of this computer. */
  browserIds?: string[];
  /** Hash of the key with which the browser's service worker signs its requests. */
  key?: string;
}
/** Notifications that wait to be sent, by tag, the oldest first. */
type PushQueue = Map<string, ShownNotification>;

function createVapidKeys(): VapidKeys {
  const { x, y, d } = generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey.export({ format: "jwk" });
  const publicKeyPoint = Buffer.concat([Buffer.from([4]), Buffer.from(x!, "base64url"), Buffer.from(y!, "base64url")]);
  return { publicKey: publicKeyPoint.toString("base64url"), privateKey: d! };
}

/** Sends notifications to signed-in browsers through their push services. */
export class WebPushSender implements WebPush {
  private readonly _hostContext: HostContext;
  /** Subscribed browsers by browser id. */
  private readonly _subscribers: JsonFileStore<Subscriber>;
  private readonly _queues = new Map<string, PushQueue>();
  /** Tags of removed notifications. A browser may still show them until its next push, which contains these tags. */
  private readonly _removedTagsToSendWithPushes = new Set<string>();
  private readonly _shutdownController = new AbortController();
  private _vapidKeysPromise: Promise<VapidKeys> | undefined;

  constructor(context: HostContext) {
    this._hostContext = context;
    this._subscribers = new JsonFileStore(join(context.sharedFolder, "host", "push_subscriptions.json"));
    context.addHostEventListener("notification.gone", (one) => this._onNotificationRemoved(getNotificationTag(one)));
    context.onShutdown(() => this._shutdownController.abort());
    unawaited(this.removeSignedOutSubscribers(), "push subscriptions");
  }

  async getWaysToNotifyWhileClosed(): Promise<WaysToNotifyWhileClosed> {
    const browser = this._hostContext.getBrowserOfConnectedClient();
    const hasDesktopNotifications =
      (await getBackgroundWorkContext(this._hostContext).desktop?.canShowNotifications()) ?? false;
    if (hasDesktopNotifications && browser?.isOnHostComputer)
      return { applicationServerKey: null, alsoAppearsOnHostComputer: true };
    const subscribers = [...(await this._subscribers.readValues()).values()];
    const { publicKey } = await this._getVapidKeys();
    return {
      applicationServerKey: publicKey,
      alsoAppearsOnHostComputer: hasDesktopNotifications || subscribers.some(({ isHere, isGone }) => isHere && !isGone),
    };
  }

  async subscribe({ endpoint, keys }: BrowserSubscription, workerAuthKey?: string, screenSize?: string) {
    const browser = this._hostContext.getBrowserOfConnectedClient();
    if (!browser || !isHttpsUrl(endpoint)) throw new PlatformError("refused", "This is no push service");
    const { id, isOnHostComputer, origin, deviceAddress } = browser;
    const { p256dh, auth } = keys;
    const key = workerAuthKey && hashText(workerAuthKey);
    const device = deviceAddress && screenSize && `${deviceAddress} ${screenSize}`;
    return this._subscribers.updateValues((all) => {
      const isRefused = [...all.values()].some((one) => one.endpoint === endpoint && one.isRefused);
      const browserIds = new Set([id]);
      for (const [other, one] of all) {
        const isSameBrowser = one.browserIds?.includes(id);
        if (isSameBrowser) for (const formerId of one.browserIds ?? []) browserIds.add(formerId);
        // A phone has another subscription for each address at which it has opened the app. The phone's own address
        // doesn't identify it: a restarted router may give that to another phone, and several phones can share one.
        const isSameDevice = device !== undefined && one.device === device && one.origin !== origin;
        // Also removes former subscriptions of the same browser. Of several browsers on the host's computer, only one
        // is kept, so that notifications don't appear twice there.
        if (
          isSameBrowser ||
          isSameDevice ||
          one.endpoint === endpoint ||
          (key && one.key === key) ||
          (isOnHostComputer && one.isHere)
        )
          all.delete(other);
      }
      all.set(id, {
        endpoint,
        keys: { p256dh, auth },
        isHere: isOnHostComputer,
        isRefused,
        origin,
        device,
        browserIds: [...browserIds],
        key,
      });
      return !isRefused;
    });
  }

  /**
   * Handles a new subscription from a browser's service worker. Null: the browser isn't subscribed or not signed in.
   */
  async handleRenewedSubscription(request: ServiceWorkerRequest): Promise<object | null> {
    const [id] =
      [...(await this._subscribers.readValues())].find(
        ([, { key }]) => key !== undefined && request.isFromWorkerWithKeyHash(key),
      ) ?? [];
    if (!id || !this._hostContext.isBrowserIdSignedIn(id)) return null;
    const subscriptionJson = readJsonObject(request.text);
    const endpoint = subscriptionJson.text("endpoint");
    if (!isHttpsUrl(endpoint)) return null;
    const keys = {
      p256dh: subscriptionJson.object("keys").text("p256dh"),
      auth: subscriptionJson.object("keys").text("auth"),
    };
    await this._subscribers.updateValues((all) => {
      const subscriber = all.get(id);
      if (subscriber) all.set(id, { ...subscriber, endpoint, keys, isRefused: false, isGone: false });
    });
    return {};
  }

  /**
   * Pushes the notification to the selected browsers. Each browser has its own queue, so that none waits for another's
   * push service.
   */
  async pushToMatchingBrowsers(one: ShownNotification, shouldReceive: (browser: SignedInBrowser) => boolean) {
    const tag = getNotificationTag(one);
    this._removedTagsToSendWithPushes.delete(tag);
    for (const [id, { isHere, isGone }] of await this._subscribers.readValues()) {
      if (isGone || !shouldReceive({ id, isOnHostComputer: isHere })) continue;
      const existingQueue = this._queues.get(id);
      if (existingQueue) {
        existingQueue.delete(tag);
        existingQueue.set(tag, one);
        continue;
      }
      const queue: PushQueue = new Map([[tag, one]]);
      this._queues.set(id, queue);
      unawaited(this._sendQueuedPushes(id, queue), "push");
    }
  }

  async removeSignedOutSubscribers() {
    const isSignedOut = (id: string) => !this._hostContext.isBrowserIdSignedIn(id);
    if (![...(await this._subscribers.readValues()).keys()].some(isSignedOut)) return;
    await this._subscribers.updateValues((all) => {
      for (const id of [...all.keys()].filter(isSignedOut)) all.delete(id);
    });
  }

  /** Drops unsent pushes of a removed notification. Browsers that already show it remove it at their next push. */
  private _onNotificationRemoved(tag: string) {
    for (const queue of this._queues.values()) queue.delete(tag);
    this._removedTagsToSendWithPushes.add(tag);
    for (const old of [...this._removedTagsToSendWithPushes].slice(0, -maxRemovedTags))
      this._removedTagsToSendWithPushes.delete(old);
  }

  private async _sendQueuedPushes(id: string, queue: PushQueue) {
    let waitMs = minRetryPauseMs;
    try {
      for (
        let nextEntry = getFirstEntry(queue);
        nextEntry && !this._shutdownController.signal.aborted;
        nextEntry = getFirstEntry(queue)
      ) {
        const [tag, one] = nextEntry;
        const subscriber = this._hostContext.isBrowserIdSignedIn(id)
          ? (await this._subscribers.readValues()).get(id)
          : undefined;
        if (!subscriber || subscriber.isGone) return;
        const sendOutcome = await this._sendPush(id, subscriber, one).catch(logFailure);
        if (typeof sendOutcome === "number") {
          await pause(sendOutcome || waitMs, undefined, { ref: false, signal: this._shutdownController.signal }).catch(
            () => undefined,
          );
          waitMs = Math.min(waitMs * 2, maxRetryPauseMs);
          continue;
        }
        waitMs = minRetryPauseMs;
        // A newer version of the notification may have been added meanwhile. It stays in the queue.
        if (queue.get(tag) === one) queue.delete(tag);
        if (sendOutcome) await this._storeOutcome(id, subscriber, sendOutcome);
      }
    } finally {
      this._queues.delete(id);
    }
  }

  private async _storeOutcome(id: string, subscriber: Subscriber, outcome: "taken" | "refused" | "gone") {
    const isRefused = outcome === "refused";
    if (outcome !== "gone" && subscriber.isRefused === isRefused) return;
    await this._subscribers.updateValues((all) => {
      const currentSubscriber = all.get(id);
      // Ignores the outcome if the browser has another subscription by now.
      if (currentSubscriber?.endpoint !== subscriber.endpoint) return;
      all.set(id, outcome === "gone" ? { ...currentSubscriber, isGone: true } : { ...currentSubscriber, isRefused });
    });
  }

  /**
   * Leads a phone to this computer's new address, if the phone knows only a former one: a tap on the notification opens
   * the app there. Once the phone has subscribed there, it gets no more pushes for the former address. The text only
   * mentions the first of them, as a laptop may be away for the whole day.
   */
  private _leadToNewAddress(id: string, { origin, announcedHost }: Subscriber, notification: WebNotification) {
    const newAppUrl = origin && this._hostContext.createSignInUrlIfMoved(origin, id);
    if (!newAppUrl) return;
    notification.data.newAppUrl = newAppUrl;
    const { host } = new URL(newAppUrl);
    if (host === announcedHost) return;
    notification.body += "\n\nYour computer has a new address. Tap to open the app there.";
    this._changeSubscriber(id, () => ({ announcedHost: host }));
  }

  /** Stores the id that a subscribed browser has got at another address of this computer. */
  addBrowserId(id: string, newId: string) {
    this._changeSubscriber(id, ({ browserIds = [id] }) => ({ browserIds: [...new Set([...browserIds, newId])] }));
  }

  private _changeSubscriber(id: string, getChanges: (subscriber: Subscriber) => Partial<Subscriber>) {
    const subscriberStored = this._subscribers.updateValues((all) => {
      const subscriber = all.get(id);
      if (subscriber) all.set(id, { ...subscriber, ...getChanges(subscriber) });
    });
    unawaited(subscriberStored, "push subscriptions");
  }

  /**
   * Sends one push. Returns the outcome, or a number: the minimum pause in ms before another attempt. Undefined: the
   * notification is too old.
   */
  private async _sendPush(id: string, subscriber: Subscriber, one: ShownNotification) {
    const { endpoint, keys } = subscriber;
    const timeToLiveSeconds = Math.ceil((one.shownAt + maxNotificationAgeMs - clock.now()) / 1000);
    if (timeToLiveSeconds <= 0) return undefined;
    keepOutOfLogs(endpoint);
    const notification = toPushNotificationForBrowser(one);
    this._leadToNewAddress(id, subscriber, notification);
    const request = await buildPushPayload(
      {
        data: JSON.stringify({ ...notification, takenBack: [...this._removedTagsToSendWithPushes] }),
        options: {
          ttl: timeToLiveSeconds,
          urgency: hasLowImportance(one) ? "normal" : "high",
          topic: getPushTopic(notification.tag),
        },
      },
      { endpoint, keys, expirationTime: null },
      { ...(await this._getVapidKeys()), subject: this._hostContext.config.pushContact },
    );
    const signal = AbortSignal.any([this._shutdownController.signal, AbortSignal.timeout(requestTimeoutMs)]);
    // Follows no redirects, as they could lead to any address.
    const response = await fetch(endpoint, { ...request, redirect: "manual", signal }).catch(logFailure);
    if (!response) return 0;
    const { status, ok, headers } = response;
    const responseText = (await response.text().catch(() => "")).slice(0, 300);
    if (ok) return "taken";
    if (status === 404 || status === 410) return "gone";
    log(`push: ${status} ${responseText}`, "host");
    const isServiceBusy = status === 429 || status >= 500;
    return isServiceBusy ? Math.min(Number(headers.get("retry-after")) * 1000 || 0, maxNotificationAgeMs) : "refused";
  }

  private _getVapidKeys(): Promise<VapidKeys> {
    this._vapidKeysPromise ??= (async () => {
      const secretStore = getSharedSecretStore(this._hostContext);
      const storedKeys = await secretStore.get(vapidKeysName);
      if (storedKeys !== null) return JSON.parse(storedKeys);
      // Earlier versions stored the keys among the player's secrets.
      const formerKeys = await getPrivateFileSecretStore(this._hostContext).get(vapidKeysName);
      const keys = formerKeys ?? JSON.stringify(createVapidKeys());
      await secretStore.set(vapidKeysName, keys);
      return JSON.parse(keys);
    })().catch((error) => {
      this._vapidKeysPromise = undefined;
      throw error;
    });
    return this._vapidKeysPromise;
  }
}

const hasLowImportance = ({ channel: { importance } }: ShownNotification) =>
  importance === "min" || importance === "low";

/** Returns the notification in the form in which a browser shows it while no client is open. */
export function toPushNotificationForBrowser(one: ShownNotification): WebNotification {
  const title = one.title.slice(0, maxTextLengths.title);
  const body = prefixBodyWithLateness(one).slice(0, maxTextLengths.body);
  return toWebNotification({ ...one, title, body }, hasLowImportance(one) || one.channel.sound === false);
}

const isHttpsUrl = (endpoint: string) => /^https:/.test(endpoint);
const getFirstEntry = (queue: PushQueue) => queue.entries().next().value;
const logFailure = (error: unknown) => void log(`push: ${errorText(error)}`, "host");
/**
 * Returns the topic by which a push service replaces an older, undelivered push. Topics aren't encrypted, so a hash is
 * used.
 */
const getPushTopic = (tag: string) => hashText(tag).slice(0, 32);

/** Returns the host's only instance. */
export const getWebPushSender = createPerHostSingletonGetter((context) => new WebPushSender(context));
