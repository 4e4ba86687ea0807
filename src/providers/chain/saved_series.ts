import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";
import { prefs } from "../../services/prefs.ts";
import { parseStoredJsonSavingUnreadable } from "../../services/stored_list.ts";
import { clock } from "../../utils/clock.ts";
import { writeJson } from "../../utils/exact_json.ts";

/** Time without an attack after which a series ends, so that the next day the main tab is an ordinary one again. */
const maxPauseMs = 3_600_000;

/**
 * Returns whether a series has ended because the user hasn't attacked anybody for an hour. Also true if the clock was set
 * back by more than an hour.
 */
export const isSeriesOver = ({ lastAttackTime = clock.now() }: ChainingPayload) =>
  Math.abs(clock.now() - lastAttackTime) > maxPauseMs;

/**
 * Loads the rest of the user's last series of attacks; null if there is none. The series is stored as a setting, so that
 * it continues after a reload of the app and on the user's other devices.
 */
export const loadSavedSeries = async () =>
  parseStoredJsonSavingUnreadable<ChainingPayload>("attack_series_unreadable", await prefs.getAttackSeries());

/** Returns the setting's value for a series. */
export const toSavedSeries = (series: ChainingPayload | null) => (series ? writeJson({ ...series }) : "");
