/** Does what concerns one thing in call order; different things don't wait for each other. */
export class Turns {
  private readonly _last = new Map<string, Promise<unknown>>();

  take<T>(of: string, work: () => Promise<T>): Promise<T> {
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

  /** Resolves when all that was asked for until now is done, or has failed. */
  async taken() {
    await Promise.allSettled(this._last.values());
  }
}
