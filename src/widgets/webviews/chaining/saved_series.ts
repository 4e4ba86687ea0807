import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import { createTabValue } from "../../../utils/tab_value.ts";

/** The rest of a series of attacks, saved so that it continues after a reload of the app. */
export const savedAttackSeries = createTabValue<ChainingPayload>("kuvo_series");
