import { errorText, log } from "./log.ts";

/** Events for whoever listens at that moment; nothing is replayed. They arrive after the posting call has returned. */
export class Broadcast<T> {
  private readonly _listeners = new Set<(event: T) => void>();

  add(event: T) {
    const present = [...this._listeners];
    queueMicrotask(() => {
      for (const listener of present) {
        if (!this._listeners.has(listener)) continue;
        try {
          listener(event);
        } catch (error) {
          log(`broadcast: ${errorText(error)}`);
        }
      }
    });
  }

  /** Returns how to stop listening. */
  listen(listener: (event: T) => void): () => void {
    this._listeners.add(listener);
    return () => this._listeners.delete(listener);
  }
}
