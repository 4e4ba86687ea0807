import type { PlatformEvents } from "../src/platform/platform.ts";
import { errorText, log } from "../src/utils/log.ts";

/** Passes events between the host's services. */
export class HostInternalEventEmitter {
  private readonly _listeners = new Map<string, Set<(event: never) => void>>();

  emitToHostListeners<T extends keyof PlatformEvents>(topic: T, event: PlatformEvents[T]) {
    for (const listener of [...(this._listeners.get(topic) ?? [])]) {
      try {
        (listener as (event: PlatformEvents[T]) => void)(event);
      } catch (error) {
        log(`${topic}: ${errorText(error)}`, "host");
      }
    }
  }

  on<T extends keyof PlatformEvents>(topic: T, listener: (event: PlatformEvents[T]) => void): () => void {
    const listeners = this._listeners.get(topic) ?? new Set();
    this._listeners.set(topic, listeners.add(listener as (event: never) => void));
    return () => void listeners.delete(listener as (event: never) => void);
  }
}
