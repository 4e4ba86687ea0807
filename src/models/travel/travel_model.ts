import { clock } from "../../utils/clock.ts";
import type { JsonObject } from "../../utils/exact_json.ts";

/** The user's travel state at one time. "Zendra" is the home city. */
export class TravelModel {
  /** Whether the user is flying, in either direction, or staying in a foreign country. */
  abroad = false;
  destination: string | null = null;
  /** Seconds from the game's response until the landing. */
  timeLeft: number | null = null;
  /** Time of landing in epoch seconds. */
  timeStamp: number | null = null;
  /** Time of landing, the same as `timeStamp`. */
  timeArrival: Date = clock.date();
  /** Time of departure in epoch seconds. */
  departed: number | null = null;

  static fromJson(json: JsonObject): TravelModel {
    const travelObject = json.object("travel");
    const travelModel = new TravelModel();
    travelModel.destination = travelObject.text("destination", null);
    travelModel.timeLeft = travelObject.int("time_left", null);
    travelModel.timeStamp = travelObject.int("timestamp");
    travelModel.departed = travelObject.int("departed", null);
    travelModel.abroad = travelModel.destination !== "Zendra" || (travelModel.timeLeft ?? 0) > 0;
    travelModel.timeArrival = new Date(travelModel.timeStamp * 1000);
    return travelModel;
  }
}
