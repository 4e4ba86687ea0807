import { importAppFile, waitUntilHostConnected } from "../utils/load_app_files.ts";
import { errorText, log } from "../utils/log.ts";
import { withTimeout } from "../utils/with_timeout.ts";
import type { CloudPush } from "./background.ts";
import type { CloudPushProject } from "./device.ts";
import { getOrCreateWorkerAuthKey, storePushSenderKey } from "./notification_worker.ts";

/** Scope of a second service worker. The first one receives the host's own pushes, with another key. */
const cloudPushWorkerScope = "/cloud-push/";
/** Maximum time for registering. Browsers without a push service never answer. */
const registerTimeoutMs = 10_000;

/**
 * Registers this browser for the pushes of a real cloud project. Only the project's own library, in a browser that may
 * show notifications, gets a token for them. The host stores the tokens of all the user's browsers.
 */
export class BrowserCloudPush implements CloudPush {
  private readonly _hostCloudPushService: CloudPush;
  private readonly _cloudProject: CloudPushProject;
  private _pushRegistrationPromise: Promise<void> | undefined;

  constructor(hostPush: CloudPush, project: CloudPushProject) {
    this._hostCloudPushService = hostPush;
    this._cloudProject = project;
  }

  async getUserPushToken() {
    if (globalThis.Notification?.permission === "granted" && navigator.serviceWorker) {
      this._pushRegistrationPromise ??= withTimeout(
        this._registerOrAllowRetry(),
        registerTimeoutMs,
        new Error("There is no push service"),
      );
      await this._pushRegistrationPromise.catch((error) => log(`cloud push: ${errorText(error)}`));
    }
    return this._hostCloudPushService.getUserPushToken();
  }

  storeBrowserTokenInHost(token: string, key: string) {
    return this._hostCloudPushService.storeBrowserTokenInHost(token, key);
  }

  async deleteTokensOfAllBrowsers() {
    this._pushRegistrationPromise = undefined;
    await Promise.all([
      this._hostCloudPushService.deleteTokensOfAllBrowsers(),
      findCloudPushWorker().then((worker) => worker?.unregister()),
    ]);
  }

  /** Registers the browser. After an error, the next `getUserPushToken` tries again; after a timeout, no call does. */
  private async _registerOrAllowRetry() {
    try {
      await this._registerAndStoreTokenInHost();
    } catch (error) {
      this._pushRegistrationPromise = undefined;
      throw error;
    }
  }

  private async _registerAndStoreTokenInHost() {
    await waitUntilHostConnected();
    const worker = await navigator.serviceWorker.register("/notices_worker.js", { scope: cloudPushWorkerScope });
    await waitUntilActive(worker);
    const [{ initializeApp, getApps }, { getMessaging, getToken }] = await importAppFile(() =>
      Promise.all([import("@firebase/app"), import("@firebase/messaging")]),
    );
    const messaging = getMessaging(getApps()[0] ?? initializeApp(this._cloudProject));
    const token = await getToken(messaging, { serviceWorkerRegistration: worker });
    await this._hostCloudPushService.storeBrowserTokenInHost(token, await getOrCreateWorkerAuthKey());
    const subscription = await worker.pushManager.getSubscription();
    if (subscription) await storePushSenderKey(worker, subscription);
  }
}

async function findCloudPushWorker(): Promise<ServiceWorkerRegistration | undefined> {
  const workerRegistrations = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  return workerRegistrations.find((one) => one.scope.endsWith(cloudPushWorkerScope));
}

/** Resolves when the service worker is active. A worker can't subscribe to pushes earlier. */
function waitUntilActive({ active, waiting, installing }: ServiceWorkerRegistration): Promise<void> {
  const worker = installing ?? waiting;
  if (active || !worker) return Promise.resolve();
  return new Promise((done) => {
    worker.addEventListener("statechange", () => worker.state === "activated" && done());
  });
}
