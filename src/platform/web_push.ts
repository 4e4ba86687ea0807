/** What a browser gives to whoever may push to it. */
export interface BrowserSubscription {
  /** Its address at a push service. Whoever knows it and the keys can write to the browser. */
  endpoint: string;
  keys: { p256dh: string; auth: string };
}

/** How alerts reach the player while no page is open. */
export interface PushWays {
  /** What the browser that asks subscribes with. Null: it runs on the host's computer, whose desktop shows them. */
  key: string | null;
  /** They come up at that computer, in whatever way. */
  atComputer: boolean;
}

/** Alerts to the player's browsers. A subscription ends with its browser's way in. */
export interface WebPush {
  ways(): Promise<PushWays>;
  /**
   * From now on alerts for the browser that calls go there. False: its push service turned the last one away. With that
   * key its worker can tell of a new subscription while no page is open.
   */
  subscribe(subscription: BrowserSubscription, workerKey?: string): Promise<boolean>;
}
