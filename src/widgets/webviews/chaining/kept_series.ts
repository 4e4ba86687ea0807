import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import { overReload } from "../../../utils/over_reload.ts";

/** What was left of the player's series when the app's page was loaded anew. */
export const keptSeries = overReload<ChainingPayload>("kuvo_series");
