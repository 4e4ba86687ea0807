import { errorText, log } from "../src/utils/log.ts";

/** Passes events to listeners. An error in one listener doesn't keep the others from their event. */
export class EventEmitter<Events> {
  private readonly _listeners = new Map<keyof Events, Set<(event: never) => void>>();

  emit<T extends keyof Events>(topic: T, event: Events[T]) {
    for (const listener of [...(this._listeners.get(topic) ?? [])]) {
      try {
        (listener as (event: Events[T]) => void)(event);
      } catch (error) {
        log(`${String(topic)}: ${errorText(error)}`, "host");
      }
    }
  }

  /** Returns a function that removes the listener. */
  on<T extends keyof Events>(topic: T, listener: (event: Events[T]) => void): () => void {
    const listeners = this._listeners.get(topic) ?? new Set();
    this._listeners.set(topic, listeners.add(listener));
    return () => void listeners.delete(listener);
  }
}
