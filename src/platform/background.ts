/** Named tasks that the host runs with or without an open client. */
export interface BackgroundTasks {
  registerPeriodic(uniqueName: string, taskName: string, seconds: number): Promise<void>;
  /** Replaces a task with the same `uniqueName`. */
  registerOnce(
    uniqueName: string,
    taskName: string,
    delaySeconds: number,
    input?: Record<string, string>,
  ): Promise<void>;
  cancel(uniqueName: string): Promise<void>;
}

export interface PushMessage {
  /** Assigned by the host. Notifications that show this push contain the same id. */
  id?: string;
  data: Record<string, string>;
  notification?: { title?: string; body?: string };
}

/**
 * Pushes from the cloud. The host offers each push to the open client with the request "push", and otherwise shows a
 * notification itself. The event "push.opened" follows a tap on a push that the browser has shown by itself.
 */
export interface Push {
  /** Returns the token to which pushes are sent. Null: no push can arrive. */
  token(): Promise<string | null>;
  /**
   * Registers the calling browser's token for pushes of a real cloud project. The browser's service worker passes the
   * pushes to the host and identifies itself by the key.
   */
  register(token: string, key: string): Promise<void>;
  deleteToken(): Promise<void>;
}
