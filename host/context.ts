import type { WebSocket } from "ws";
import type { PageQuestions, PlatformEvents } from "../src/platform/platform.ts";
import type { HostConfig } from "./config.ts";

/** A browser that was let in. */
export interface Browser {
  id: string;
  /** It runs on the host's own computer. */
  isHere: boolean;
}

/** What every service of the host is made from. */
export interface HostContext {
  /** The folder that holds everything: "documents", "temporary", "host" (stores, secrets), "browser" (Chromium). */
  folder: string;
  config: HostConfig;
  /** Tells the page, when one is there, and whoever listens in the host. */
  emit<T extends keyof PlatformEvents>(topic: T, event: PlatformEvents[T]): void;
  /** Listens to what any service emits. */
  on<T extends keyof PlatformEvents>(topic: T, listener: (event: PlatformEvents[T]) => void): () => void;
  /** Asks the page. Without one, or when it doesn't answer in time, the fallback is the answer. */
  ask<Q extends keyof PageQuestions>(
    question: Q,
    args: Parameters<PageQuestions[Q]>,
    limitMs: number,
    fallback: Awaited<ReturnType<PageQuestions[Q]>>,
  ): Promise<Awaited<ReturnType<PageQuestions[Q]>>>;
  /** True while a page holds the lease and is connected. */
  pageIsOpen(): boolean;
  /** Where that page is open. */
  browserInUse(): Browser | undefined;
  /** An address that lets one more browser in. */
  newWayIn(): string;
  /** False once the player has signed it out. */
  isLetIn(browserId: string): boolean;
  /**
   * Takes the page's sockets on a path of their own, such as "/pictures", for what must not wait behind calls. Only the
   * page that has the app gets through, by `platform().line(path)`; its socket is closed when another page takes over.
   */
  addSocket(path: string, accept: (socket: WebSocket, pageId: string) => void): void;
  /** Runs at the host's end, last made first ended; the host waits for them, at most 3 s. */
  atEnd(end: () => unknown): void;
}

/** What there is one of in each host, whoever asks for it. It is made for the first one. */
export function oneForEach<T>(make: (context: HostContext) => T): (context: HostContext) => T {
  const made = new WeakMap<HostContext, T>();
  return (context) => {
    const known = made.get(context) ?? make(context);
    made.set(context, known);
    return known;
  };
}
