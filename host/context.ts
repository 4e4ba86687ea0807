import type { WebSocket } from "ws";
import type { PlatformEvents, RequestsToClient } from "../src/platform/platform.ts";
import type { HostConfig } from "./host_config.ts";

export interface SignedInBrowser {
  id: string;
  /** Whether the browser runs on the host's computer. */
  isOnHostComputer: boolean;
  /** Origin at which the browser has opened the app. Known only for the connected client. */
  origin?: string;
  /** Address of the browser's device in the network. Known only for the connected client. */
  deviceAddress?: string;
}

/**
 * What services need from the host: configuration, events, and access to the client. Passed to each service when it is
 * created.
 */
export interface HostContext {
  /**
   * The folder with the player's data. It has the subfolders "documents", "host" (stores, secrets, temporary files) and
   * "browser" (Chromium).
   */
  folder: string;
  /** The data folder, for what belongs to the computer and its browsers. It stays the same in another game. */
  sharedFolder: string;
  config: HostConfig;
  /** Emits an event to listeners in the host and to the connected client. */
  emitToHostAndClient<T extends keyof PlatformEvents>(topic: T, event: PlatformEvents[T]): void;
  /** Adds a listener for an event of any host service. Returns a function that removes the listener. */
  addHostEventListener<T extends keyof PlatformEvents>(
    topic: T,
    listener: (event: PlatformEvents[T]) => void,
  ): () => void;
  /**
   * Sends a request to the client. Resolves with `fallbackResponse` if no client is connected or the client doesn't
   * answer within `timeoutMs`.
   */
  requestFromClient<Q extends keyof RequestsToClient>(
    requestName: Q,
    args: Parameters<RequestsToClient[Q]>,
    timeoutMs: number,
    fallbackResponse: Awaited<ReturnType<RequestsToClient[Q]>>,
  ): Promise<Awaited<ReturnType<RequestsToClient[Q]>>>;
  /** Whether the active client is connected. Of several open clients, only one is active. */
  isClientConnected(): boolean;
  /** Returns the browser of the active client, or undefined if that client isn't connected. */
  getBrowserOfConnectedClient(): SignedInBrowser | undefined;
  /** Creates a URL with a one-time code that signs in one more browser. */
  createSignInUrl(): string;
  /**
   * Creates a URL that signs in the browser with this id at the computer's present address if the computer no longer has
   * the one in `origin`. Returns undefined if `origin` still works, or if other devices can't reach the computer.
   */
  createSignInUrlIfMoved(origin: string, browserId: string): string | undefined;
  /** Whether the browser with this id is still signed in to the host. */
  isBrowserIdSignedIn(browserId: string): boolean;
  /**
   * Accepts WebSockets on an additional path, such as "/pictures", for data that must not wait behind calls. Only the
   * active client can connect, with `platform().getHostWebSocketArgs(path)`. Its socket is closed when another client
   * becomes active.
   */
  addSocketHandler(path: string, accept: (socket: WebSocket, clientId: string) => void): void;
  /** Adds a step to the host's shutdown. Steps run in reverse order, with at most 3 s for all of them. */
  onShutdown(end: () => unknown): void;
}

/** Returns a function that creates one shared instance for each host, on first use. */
export function createPerHostSingletonGetter<T>(
  createInstance: (context: HostContext) => T,
): (context: HostContext) => T {
  const instances = new WeakMap<HostContext, T>();
  return (context) => {
    const instance = instances.get(context) ?? createInstance(context);
    instances.set(context, instance);
    return instance;
  };
}
