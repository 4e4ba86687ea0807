/**
 * Named tasks that the host runs with or without an open client. `taskName` says what to run, `uniqueName` identifies
 * the scheduled task.
 */
export interface BackgroundTasks {
  registerPeriodicTask(uniqueName: string, taskName: string, seconds: number): Promise<void>;
  /** Replaces a task with the same `uniqueName`. */
  registerOneTimeTask(
    uniqueName: string,
    taskName: string,
    delaySeconds: number,
    input?: Record<string, string>,
  ): Promise<void>;
  cancelTask(uniqueName: string): Promise<void>;
}

export interface PushMessage {
  /** Assigned by the host. Notifications that show this push contain the same id. */
  id?: string;
  data: Record<string, string>;
  notification?: { title?: string; body?: string };
}

/**
 * Pushes from the cloud. The host offers each push to the open client with the request "handlePush", and otherwise
 * shows a notification itself.
 */
export interface CloudPush {
  /** Returns the token to which the cloud sends this user's pushes, or null if no push can arrive. */
  getUserPushToken(): Promise<string | null>;
  /**
   * Stores the calling browser's token for pushes of a real cloud project in the host. The browser's service worker
   * passes the pushes to the host and identifies itself by `key`.
   */
  storeBrowserTokenInHost(token: string, key: string): Promise<void>;
  /** Deletes the tokens of all the user's browsers, so that no push arrives. */
  deleteTokensOfAllBrowsers(): Promise<void>;
}
