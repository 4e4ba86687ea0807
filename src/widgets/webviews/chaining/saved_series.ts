import type { ChainingPayload } from "../../../models/browser/chaining_payload.ts";
import { createSessionStorageValue } from "../../../utils/session_storage_value.ts";

/** The rest of a series of attacks, saved so that it continues after a reload of the app. */
export const attackSeriesSessionStorage = createSessionStorageValue<ChainingPayload>("kuvo_series");
