import { errorText, log } from "./log.ts";

/**
 * Sends events to the current listeners, after the emitting call has returned. Later listeners don't get earlier
 * events.
 */
export class Broadcast<T> {
  private readonly _listeners = new Set<(event: T) => void>();

  emitInMicrotask(event: T) {
    const currentListeners = [...this._listeners];
    queueMicrotask(() => {
      for (const listener of currentListeners) {
        if (!this._listeners.has(listener)) continue;
        try {
          listener(event);
        } catch (error) {
          log(`broadcast: ${errorText(error)}`);
        }
      }
    });
  }

  /** Returns a function that removes the listener. */
  listen(listener: (event: T) => void): () => void {
    this._listeners.add(listener);
    return () => this._listeners.delete(listener);
  }
}
