/** Runs tasks with the same key one after the other, and tasks with different keys in parallel. */
export class KeyedQueue {
  private readonly _lastTasks = new Map<string, Promise<unknown>>();

  runTask<T>(key: string, task: () => Promise<T>): Promise<T> {
    const result = this._lastTasks.get(key)?.then(task, task) ?? task();
    this._lastTasks.set(key, result);
    const removeWhenIdle = () => {
      if (this._lastTasks.get(key) === result) this._lastTasks.delete(key);
    };
    void result.then(removeWhenIdle, removeWhenIdle);
    return result;
  }

  get hasTasksOfAnyKey() {
    return this._lastTasks.size > 0;
  }

  /** Resolves when all tasks that were added until now have finished or failed. */
  async waitForTasksOfAllKeys() {
    await Promise.allSettled(this._lastTasks.values());
  }
}
