import { Answers } from "./answers.ts";
import { FFScouterComm } from "./ffscouter_comm.ts";

/** When players who are in the air will land. */
export class FFScouterFlightsController {
  readonly players = new Answers(120, FFScouterComm.getPlayerFlights);
}
