/** A browser's push subscription, with everything that a sender needs. */
export interface BrowserSubscription {
  /** URL of the browser at its push service. Anybody who knows the URL and the keys can send to the browser. */
  endpoint: string;
  keys: { p256dh: string; auth: string };
}

/** How notifications reach the user while no client is open. */
export interface WaysToNotifyWhileClosed {
  /**
   * Public key with which the calling browser subscribes. Null: the browser needs no pushes, as it runs on the host's
   * computer, whose desktop shows notifications.
   */
  applicationServerKey: string | null;
  /** Whether notifications appear on the host's computer, on its desktop or in a browser. */
  alsoAppearsOnHostComputer: boolean;
}

/** Sends notifications to the user's browsers. A subscription ends when its browser is signed out. */
export interface WebPush {
  /** Returns how notifications reach the user now. */
  getWaysToNotifyWhileClosed(): Promise<WaysToNotifyWhileClosed>;
  /**
   * Sends further notifications for the calling browser to this subscription. Returns false if the browser's push
   * service refused the last one. With `workerAuthKey`, the browser's service worker can report a new subscription
   * while no client is open. `screenSize` helps to recognise a device that has subscribed at another address before.
   */
  subscribe(subscription: BrowserSubscription, workerAuthKey?: string, screenSize?: string): Promise<boolean>;
}
