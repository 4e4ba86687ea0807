import { clock } from "../../utils/clock.ts";
import type { JsonObject } from "../../utils/exact_json.ts";

/** The user's travel state at one time. "Zendra" is the home city. */
export class TravelModel {
  /** True during every flight and outside the home city. */
  abroad = false;
  destination: string | null = null;
  /** Seconds until landing. */
  timeLeft: number | null = null;
  /** Time of landing in epoch seconds. */
  timeStamp: number | null = null;
  timeArrival: Date = clock.date();
  departed: number | null = null;

  static fromJson(json: JsonObject): TravelModel {
    const travel = json.object("travel");
    const model = new TravelModel();
    model.destination = travel.text("destination", null);
    model.timeLeft = travel.int("time_left", null);
    model.timeStamp = travel.int("timestamp");
    model.departed = travel.int("departed", null);
    model.abroad = model.destination !== "Zendra" || (model.timeLeft ?? 0) > 0;
    model.timeArrival = new Date(model.timeStamp * 1000);
    return model;
  }
}
