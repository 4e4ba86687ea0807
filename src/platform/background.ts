/** Named work that the host runs with no page open. */
export interface BackgroundTasks {
  registerPeriodic(uniqueName: string, taskName: string, seconds: number): Promise<void>;
  /** Replaces one of the same name. */
  registerOnce(
    uniqueName: string,
    taskName: string,
    delaySeconds: number,
    input?: Record<string, string>,
  ): Promise<void>;
  cancel(uniqueName: string): Promise<void>;
}

export interface PushMessage {
  /** Given by the host: what is shown of it names it. */
  id?: string;
  data: Record<string, string>;
  notification?: { title?: string; body?: string };
}

/**
 * An open page is asked to take each push ("push"); those that the host shows are notifications like all others. Event:
 * "push.opened" after a tap on one that the player's browser showed by itself.
 */
export interface Push {
  /** Null: no push can arrive. */
  token(): Promise<string | null>;
  /** The browser that calls has this address for a real cloud project's pushes; its worker hands them over with the key. */
  register(token: string, key: string): Promise<void>;
  deleteToken(): Promise<void>;
}
