/** Runs tasks with the same key one after the other, and tasks with different keys in parallel. */
export class KeyedQueue {
  private readonly _last = new Map<string, Promise<unknown>>();

  run<T>(of: string, work: () => Promise<T>): Promise<T> {
    const turn = this._last.get(of)?.then(work, work) ?? work();
    this._last.set(of, turn);
    const leave = () => {
      if (this._last.get(of) === turn) this._last.delete(of);
    };
    void turn.then(leave, leave);
    return turn;
  }

  get isBusy() {
    return this._last.size > 0;
  }

  /** Resolves when all tasks that were added until now have finished or failed. */
  async waitForQueued() {
    await Promise.allSettled(this._last.values());
  }
}
