/** Runs tasks with the same key one after the other, and tasks with different keys in parallel. */
export class KeyedQueue {
  private readonly _last = new Map<string, Promise<unknown>>();

  run<T>(key: string, task: () => Promise<T>): Promise<T> {
    const result = this._last.get(key)?.then(task, task) ?? task();
    this._last.set(key, result);
    const removeWhenIdle = () => {
      if (this._last.get(key) === result) this._last.delete(key);
    };
    void result.then(removeWhenIdle, removeWhenIdle);
    return result;
  }

  get isBusy() {
    return this._last.size > 0;
  }

  /** Resolves when all tasks that were added until now have finished or failed. */
  async waitForQueued() {
    await Promise.allSettled(this._last.values());
  }
}
