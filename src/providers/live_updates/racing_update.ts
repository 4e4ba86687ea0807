import type { StatusObservable } from "../../models/chaining/status_observable.ts";
import type { LiveUpdate } from "../../platform/live_updates.ts";
import { getRaceState, type RacingLiveActivityState } from "../../services/racing_texts.ts";
import { clock } from "../../utils/clock.ts";
import { createFormatterForGivenTime } from "../create_formatter_for_time.ts";

/** Times that differ by less than this belong to the same race, as the game's responses may be some seconds old. */
const maxSameRaceTimeDifferenceMs = 120_000;
/**
 * How long a live update stays if no newer one replaces it: counted from the announced start or end of the race
 * (`timeKnown`), or from now if that time is unknown.
 */
const raceUpdateExpiryDelaysMs = { timeKnown: 60_000, timeUnknown: 3_600_000 };
const raceResultShownMs = 15_000;

/** Returns the live update for a state of the race. `fetchedAt`: when the game responded, in epoch milliseconds. */
export function createRacingUpdate({ phase, seconds, result }: RacingLiveActivityState, fetchedAt: number): LiveUpdate {
  if (phase === "finished") {
    return { subject: phase, title: "Race finished", body: result, until: clock.now() + raceResultShownMs };
  }
  const isWaiting = phase === "waiting";
  const title = isWaiting ? "Waiting to race" : "Currently racing";
  if (seconds === null) {
    const body = isWaiting ? "Start time pending" : "";
    return { subject: phase, title, body, until: clock.now() + raceUpdateExpiryDelaysMs.timeUnknown };
  }
  const to = fetchedAt + seconds * 1000;
  return {
    subject: phase,
    title,
    body: `Race ${isWaiting ? "starts" : "ends"} at ${createFormatterForGivenTime(to).formatHour}`,
    from: isWaiting ? undefined : fetchedAt,
    to,
    until: to + raceUpdateExpiryDelaysMs.timeKnown,
  };
}

export function chooseRacingUpdate({ barsAndStatusModel: model }: StatusObservable, shownUpdate: LiveUpdate | null) {
  if (!model?.icons) return shownUpdate;
  const race = getRaceState(model.icons);
  // Ignores a result without a live update of the race, as such a result is outdated.
  if (!race || (race.phase === "finished" && !shownUpdate)) return null;
  const newUpdate = createRacingUpdate(race, (model.serverTime ?? clock.getEpochSeconds()) * 1000);
  const isSameRace =
    shownUpdate?.subject === newUpdate.subject &&
    Math.abs((shownUpdate.to ?? 0) - (newUpdate.to ?? 0)) < maxSameRaceTimeDifferenceMs;
  return isSameRace ? shownUpdate : newUpdate;
}
