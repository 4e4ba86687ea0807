import { FFScouterComm } from "./ffscouter_comm.ts";
import { FFScouterRequestCache } from "./ffscouter_request_cache.ts";

/** Fetches when players who are flying will land. */
export class FFScouterFlightsController {
  readonly playerFlightsCache = new FFScouterRequestCache(120, FFScouterComm.getPlayerFlights);
}
