import { makeAutoObservable } from "mobx";

/** One file on its way to the player. */
export class Transfer {
  readonly name: string;
  /** 0 to 1; null while nobody knows how large the file is. */
  part: number | null = null;
  isOver = false;
  private readonly _stop = new AbortController();

  constructor(name: string) {
    this.name = name;
    makeAutoObservable<Transfer, "_stop">(this, { name: false, signal: false, _stop: false }, { autoBind: true });
  }

  get signal() {
    return this._stop.signal;
  }
  cancel() {
    this._stop.abort();
  }
  follow(received: number, total: number) {
    this.part = total > 0 ? Math.min(received / total, 1) : null;
  }
  end() {
    this.isOver = true;
  }
}
