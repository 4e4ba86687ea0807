import type { ChainDetails } from "../../models/chaining/chain_model.ts";
import { clock } from "../../utils/clock.ts";

type ChainPhase = "none" | "chain" | "cooldown";

function getPhaseAndSecondsLeft({ current, timeout, cooldown }: ChainDetails): { phase: ChainPhase; seconds: number } {
  if (cooldown) return { phase: "cooldown", seconds: cooldown };
  return current && timeout ? { phase: "chain", seconds: timeout } : { phase: "none", seconds: 0 };
}

/**
 * Counts down to the end of the chain or of its cooldown. Stores the end as a time, so that ticks skipped by the
 * browser don't matter.
 */
export class ChainCountdown {
  private _phase: ChainPhase = "none";
  private _chainStart: number | null = null;
  private _hitCount = 0;
  /** Compared with `clock.nowWithoutOffset()`. */
  private _phaseEndsAt = 0;

  /** The seconds left, rounded, as ticks come slightly before or after the full second. */
  get phaseSecondsLeft(): number {
    return Math.max(0, Math.round((this._phaseEndsAt - clock.nowWithoutOffset()) / 1000));
  }

  /**
   * Updates the countdown from a response of the game, which may be outdated. Only a new hit can extend the time; any
   * other response can only shorten it. Responses from before the last hit are ignored.
   */
  update(chain: ChainDetails) {
    const { phase, seconds } = getPhaseAndSecondsLeft(chain);
    const hitCount = chain.current ?? 0;
    const isSameChain = phase === this._phase && chain.start === this._chainStart;
    if (isSameChain && hitCount < this._hitCount) return;
    const endsAt = clock.nowWithoutOffset() + seconds * 1000;
    this._phaseEndsAt = isSameChain && hitCount === this._hitCount ? Math.min(endsAt, this._phaseEndsAt) : endsAt;
    this._phase = phase;
    this._chainStart = chain.start;
    this._hitCount = hitCount;
  }

  /** Accepts the next response as it is. Needed after the device's clock was set or for another faction's chain. */
  resetAtNextResponse() {
    this._phase = "none";
  }
}
