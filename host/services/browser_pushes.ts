import { join } from "node:path";
import type { CloudPush, PushMessage } from "../../src/platform/background.ts";
import type { ShownNotification } from "../../src/platform/notifications.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { WebNotification } from "../../src/platform/web_notification.ts";
import { sendPushTokenToCloudAndChat } from "../../src/services/background_push.ts";
import { type JsonObject, readJsonObject } from "../../src/utils/exact_json.ts";
import { errorText, keepOutOfLogs, log } from "../../src/utils/log.ts";
import { CloudHttpClient, getCloudConfigOrThrow, getCloudServiceUrl } from "../cloud/cloud_client.ts";
import { createInstallationId, registerInstallation } from "../cloud/installation.ts";
import { createPerHostSingletonGetter, type HostContext, type SignedInBrowser } from "../context.ts";
import { JsonFileStore } from "../files/json_file_store.ts";
import { hashText } from "../hash_text.ts";
import type { ServiceWorkerRequest } from "../service_worker_request.ts";
import { getBackgroundWorkContext, isNotificationFromPush } from "./background_work.ts";
import { handlePushInClientOrHost, parsePushJson } from "./receive_push.ts";
import { toPushNotificationForBrowser } from "./web_push.ts";

interface PushRegistration {
  token: string;
  /** Hash of the key with which the browser's service worker signs its requests. */
  key: string;
  /** Whether the browser runs on the host's computer. */
  isHere: boolean;
  /** When the browser registered, in epoch milliseconds. */
  at: number;
}

/** Number of pushes that are recognised if a service worker sends them again. */
const maxRememberedPushes = 50;

/**
 * Receives pushes of a real cloud project. The project's push service delivers them to a browser of the user, whose
 * service worker sends them to the host. The host then handles them like all other pushes.
 */
export class BrowserForwardedPushReceiver implements CloudPush {
  private readonly _hostContext: HostContext;
  /** Registrations by browser id. */
  private readonly _registrationsByBrowserId: JsonFileStore<PushRegistration>;
  /** Notifications by push id. A service worker whose connection broke sends the same push again. */
  private readonly _notificationPromisesByPushId = new Map<string, Promise<WebNotification>>();
  private _lastNotificationPromise: Promise<WebNotification | undefined> = Promise.resolve(undefined);

  constructor(context: HostContext) {
    this._hostContext = context;
    this._registrationsByBrowserId = new JsonFileStore(join(context.folder, "host", "push_tokens.json"));
  }

  /** Returns the token of the one browser that should get the cloud's pushes. Null: no browser has registered. */
  async getUserPushToken() {
    const signedInRegistrations = [...(await this._registrationsByBrowserId.readValues())]
      .filter(([id]) => this._hostContext.isBrowserIdSignedIn(id))
      .map(([, one]) => one);
    // Sorts phones to the front, as they receive pushes even while the browser is closed. Among several devices, the
    // last used one comes first.
    signedInRegistrations.sort((one, other) => Number(one.isHere) - Number(other.isHere) || other.at - one.at);
    const token = signedInRegistrations[0]?.token ?? null;
    if (token) keepOutOfLogs(token);
    return token;
  }

  async storeBrowserTokenInHost(token: string, key: string) {
    const browser = this._hostContext.getBrowserOfConnectedClient();
    if (!browser) throw new PlatformError("refused", "No page is open");
    keepOutOfLogs(token);
    await this._registrationsByBrowserId.updateValues((all) => {
      for (const id of [...all.keys()]) if (!this._hostContext.isBrowserIdSignedIn(id)) all.delete(id);
      all.set(browser.id, { token, key: hashText(key), isHere: browser.isOnHostComputer, at: Date.now() });
    });
  }

  /** Forgets the tokens of all browsers. */
  async deleteTokensOfAllBrowsers() {
    await this._registrationsByBrowserId.updateValues((all) => all.clear());
  }

  /** Returns the id and registration of the browser that sent the request, or null if it isn't signed in. */
  private async _findSignedInRegistration(
    request: ServiceWorkerRequest,
  ): Promise<[id: string, one: PushRegistration] | null> {
    const foundRegistration = [...(await this._registrationsByBrowserId.readValues())].find(([, { key }]) =>
      request.isFromWorkerWithKeyHash(key),
    );
    return foundRegistration && this._hostContext.isBrowserIdSignedIn(foundRegistration[0]) ? foundRegistration : null;
  }

  /**
   * Handles a new push subscription from a browser's service worker while no client is open. Null: the browser isn't
   * signed in.
   */
  async handleRenewedSubscription(request: ServiceWorkerRequest): Promise<object | null> {
    const registration = await this._findSignedInRegistration(request);
    if (!registration) return null;
    const [id, oldRegistration] = registration;
    const previousToken = await this.getUserPushToken();
    const token = await this._requestTokenFromCloud(readJsonObject(request.text));
    await this._registrationsByBrowserId.updateValues((all) => {
      // Skips the change if a client has registered a new token meanwhile or the registration was deleted.
      if (all.get(id)?.token === oldRegistration.token) all.set(id, { ...oldRegistration, token });
    });
    const newToken = await this.getUserPushToken();
    if (newToken !== null && newToken !== previousToken) await sendPushTokenToCloudAndChat(newToken);
    return {};
  }

  /** Requests a push token for the subscription. The cloud project's own library would need an open client for that. */
  private async _requestTokenFromCloud(subscription: JsonObject): Promise<string> {
    const cloud = getCloudConfigOrThrow(this._hostContext);
    const client = new CloudHttpClient(this._hostContext);
    const installation = await registerInstallation(this._hostContext, client, createInstallationId());
    const keys = subscription.object("keys");
    const webSubscription = {
      endpoint: subscription.text("endpoint"),
      p256dh: keys.text("p256dh"),
      auth: keys.text("auth"),
    };
    const reply = await client.send({
      url: `${getCloudServiceUrl(cloud, "fcmregistrations.googleapis.com")}/v1/projects/${cloud.projectId}/registrations`,
      headers: { "x-goog-api-key": cloud.apiKey, "x-goog-firebase-installations-auth": `FIS ${installation.token}` },
      body: { web: webSubscription },
    });
    const token = (reply.parsedBody as JsonObject).text("token");
    keepOutOfLogs(token);
    return token;
  }

  /**
   * Handles a push from a service worker and returns the notification for the worker to show. Null: the browser isn't
   * signed in.
   */
  async handleWorkerPush(request: ServiceWorkerRequest): Promise<WebNotification | null> {
    const registration = await this._findSignedInRegistration(request);
    if (!registration) return null;
    const pushJson = readJsonObject(request.text);
    const messageId = pushJson.text("fcmMessageId", "");
    const earlierNotification = this._notificationPromisesByPushId.get(messageId);
    if (earlierNotification) return earlierNotification;
    const previousNotification = this._lastNotificationPromise;
    // Handles pushes one after the other, so that they are shown in the order of their arrival.
    const notification = previousNotification
      .catch(() => undefined)
      .then((last) =>
        this._handlePushAndGetNotification(
          { id: registration[0], isOnHostComputer: registration[1].isHere },
          parsePushJson(pushJson),
          last,
        ),
      );
    this._lastNotificationPromise = notification;
    if (messageId) this._notificationPromisesByPushId.set(messageId, notification);
    for (const old of [...this._notificationPromisesByPushId.keys()].slice(0, -maxRememberedPushes))
      this._notificationPromisesByPushId.delete(old);
    return notification;
  }

  /** Handles a push like any other and returns the notification that the browser has to show for it. */
  private async _handlePushAndGetNotification(
    browser: SignedInBrowser,
    push: PushMessage,
    lastNotification: WebNotification | undefined,
  ): Promise<WebNotification> {
    const backgroundWork = getBackgroundWorkContext(this._hostContext);
    let shownNotification: ShownNotification | undefined;
    const removeListener = this._hostContext.addHostEventListener("notification.shown", (one) => {
      if (isNotificationFromPush(one)) shownNotification ??= one;
    });
    backgroundWork.browserThatReceivedPush = browser;
    const silentOptions = { silent: true, renotify: false, vibrate: undefined };
    try {
      const isTakenByClient = await handlePushInClientOrHost(this._hostContext, push);
      if (shownNotification) {
        const notification = toPushNotificationForBrowser(shownNotification);
        // Silences the notification if the client in this browser plays the sound and vibrates itself.
        const isClientInSameBrowser = this._hostContext.getBrowserOfConnectedClient()?.id === browser.id;
        return isTakenByClient && isClientInSameBrowser ? { ...notification, ...silentOptions } : notification;
      }
    } catch (error) {
      log(`push: ${errorText(error)}`, "host");
    } finally {
      removeListener();
      backgroundWork.browserThatReceivedPush = undefined;
    }
    // Shows the last notification again without a sound if the push was a duplicate. Browsers require a visible
    // notification for each push.
    const { title = "Zendra Kuvo", body = "" } = push.notification ?? push.data;
    const defaultNotification = { title, body, tag: "push", actions: [], timestamp: Date.now() };
    return { ...(lastNotification ?? { ...defaultNotification, data: { purpose: "push", id: 0 } }), ...silentOptions };
  }
}

/** Returns the host's only instance. */
export const getBrowserForwardedPushReceiver = createPerHostSingletonGetter(
  (context) => new BrowserForwardedPushReceiver(context),
);
