import type { StatusObservable } from "../../models/chaining/status_observable.ts";
import type { LiveUpdate } from "../../platform/live_updates.ts";
import { type RacingLiveActivityState, raceOf } from "../../services/racing_texts.ts";
import { clock } from "../../utils/clock.ts";
import { playerTime } from "../player_time.ts";

/** The game's replies are some seconds old by then. */
const sameMs = 120_000;
/** Without news it isn't known any more how the race stands. */
const staleMs = { soon: 60_000, unknown: 3_600_000 };
const resultMs = 15_000;

/** How a race reads; `told`: when the game said so. */
export function updateOf({ phase, seconds, result }: RacingLiveActivityState, told: number): LiveUpdate {
  if (phase === "finished") {
    return { subject: phase, title: "Race finished", body: result, until: clock.now() + resultMs };
  }
  const isWaiting = phase === "waiting";
  const title = isWaiting ? "Waiting to race" : "Currently racing";
  if (seconds === null) {
    const body = isWaiting ? "Start time pending" : "";
    return { subject: phase, title, body, until: clock.now() + staleMs.unknown };
  }
  const to = told + seconds * 1000;
  return {
    subject: phase,
    title,
    body: `Race ${isWaiting ? "starts" : "ends"} at ${playerTime(to).formatHour}`,
    from: isWaiting ? undefined : told,
    to,
    until: to + staleMs.soon,
  };
}

export function racingUpdate({ barsAndStatusModel: model }: StatusObservable, shown: LiveUpdate | null) {
  if (!model?.icons) return shown;
  const race = raceOf(model.icons);
  // A result alone is old news.
  if (!race || (race.phase === "finished" && !shown)) return null;
  const next = updateOf(race, (model.serverTime ?? clock.seconds()) * 1000);
  const isSame = shown?.subject === next.subject && Math.abs((shown.to ?? 0) - (next.to ?? 0)) < sameMs;
  return isSame ? shown : next;
}
