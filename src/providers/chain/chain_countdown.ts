import type { ChainDetails } from "../../models/chaining/chain_model.ts";
import { clock } from "../../utils/clock.ts";

type Phase = "none" | "chain" | "cooldown";

function readPhase({ current, timeout, cooldown }: ChainDetails): { phase: Phase; seconds: number } {
  if (cooldown) return { phase: "cooldown", seconds: cooldown };
  return current && timeout ? { phase: "chain", seconds: timeout } : { phase: "none", seconds: 0 };
}

/** When the chain breaks or its cooldown ends. It is a moment of the clock, so no tick that a browser leaves out matters. */
export class ChainCountdown {
  private _phase: Phase = "none";
  private _start: number | null = null;
  private _hits = 0;
  private _end = 0;

  /** To the nearest: ticks come a little before or after the full second. */
  get secondsLeft(): number {
    return Math.max(0, Math.round((this._end - clock.now()) / 1000));
  }

  /**
   * The game may hand out an answer that it made a while ago, also when the time is up by then: only a hit adds time, any
   * other answer can just take some, and one from before the last hit none.
   */
  follow(chain: ChainDetails) {
    const { phase, seconds } = readPhase(chain);
    const hits = chain.current ?? 0;
    const isSame = phase === this._phase && chain.start === this._start;
    if (isSame && hits < this._hits) return;
    const end = clock.now() + seconds * 1000;
    this._end = isSame && hits === this._hits ? Math.min(end, this._end) : end;
    this._phase = phase;
    this._start = chain.start;
    this._hits = hits;
  }

  /** The clock was set, or another player signs in: the next answer counts as it is. */
  forget() {
    this._phase = "none";
  }
}
