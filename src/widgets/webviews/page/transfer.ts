import { makeAutoObservable } from "mobx";

/** One file on its way to the player. */
export class Transfer {
  readonly name: string;
  /** 0 to 1; null while nobody knows how large the file is. */
  part: number | null = null;
  isOver = false;
  private _size = 0;
  private readonly _stop = new AbortController();

  constructor(name: string) {
    this.name = name;
    makeAutoObservable<Transfer, "_size" | "_stop">(
      this,
      { name: false, signal: false, _size: false, _stop: false },
      { autoBind: true },
    );
  }

  get signal() {
    return this._stop.signal;
  }
  cancel() {
    this._stop.abort();
  }
  /** The engine gets it first. That is half of the way: the player's device may be further away. */
  follow(received: number, total: number) {
    this._size = received;
    this.part = total > 0 ? Math.min(received / total, 1) / 2 : null;
  }
  /** So many bytes of what the engine has are here. */
  arrive(bytes: number) {
    this.part = 0.5 + Math.min(bytes / Math.max(this._size, 1), 1) / 2;
  }
  end() {
    this.isOver = true;
  }
}
