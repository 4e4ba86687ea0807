/** Events for whoever listens now; nothing is replayed. They arrive after the posting call has returned. */
export class Broadcast<T> {
  private readonly _listeners = new Set<(event: T) => void>();

  add(event: T) {
    queueMicrotask(() => {
      for (const listener of [...this._listeners]) listener(event);
    });
  }

  /** Returns how to stop listening. */
  listen(listener: (event: T) => void): () => void {
    this._listeners.add(listener);
    return () => this._listeners.delete(listener);
  }
}
