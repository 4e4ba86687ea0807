/*
 * Holds the look of stakeout kinds in a table keyed by kind name: icon, tone, label and a function
 * that words the condition for a given stakeout. The two kinds with a user-set number, life and
 * offline, point to a limit object with the stakeout field, unit, maximum and error texts. The
 * description reads the number from the stakeout itself, so the limit object holds rules and
 * wording but no current value.
 */
import {
  mdiAccessPoint,
  mdiAirplaneLanding,
  mdiCheckCircle,
  mdiHeartHalfFull,
  mdiHospitalBox,
  mdiMedicalBag,
  mdiTimerOutline,
} from "@mdi/js";
import type { Stakeout } from "../../models/stakeouts/stakeout.ts";
import type { StakeoutKind } from "../../providers/stakeouts/stakeout_kinds.ts";

/** Limit that the user sets for a stakeout condition, e.g. the percentage for "Life below %". */
export interface StakeoutLimit {
  /**
   * Typed as two literal names, so a limit can't point to another stakeout field.
   */
  field: "lifePercentageLimit" | "offlineTimeLimit";
  /** Label beside the value; `title` is the label in the dialog that changes it. */
  label: string;
  title: string;
  unit: string;
  max: number;
  maxError: string;
  minError: string;
}

interface KindLook {
  icon: string;
  tone: string;
  label: string;
  /** Describes the condition with its limit, e.g. "Life below 20%". */
  getDescription(stakeout: Stakeout): string;
  /**
   * Left out for kinds that are simply met or not, such as okay or landed.
   */
  limit?: StakeoutLimit;
}

const lifeLimit: StakeoutLimit = {
  field: "lifePercentageLimit",
  label: "Percentage",
  title: "Life",
  unit: "%",
  max: 100,
  maxError: "Max 100%!",
  minError: "Min 1%!",
};
/**
 * The maximum is in hours, matching the unit: 1500 / 24 = 62.5 days, about the 2 months in the
 * message.
 */
const offlineLimit: StakeoutLimit = {
  field: "offlineTimeLimit",
  label: "Hours",
  title: "Time",
  unit: "h",
  max: 1500,
  maxError: "Max 2 months!",
  minError: "Min 1h!",
};

export const kindLooks: Record<StakeoutKind["name"], KindLook> = {
  okay: { icon: mdiCheckCircle, tone: "k-green", label: "Is okay", getDescription: () => "Is okay" },
  hospital: { icon: mdiHospitalBox, tone: "k-red", label: "Is hospitalized", getDescription: () => "Is hospitalized" },
  revivable: { icon: mdiMedicalBag, tone: "k-green", label: "Is revivable", getDescription: () => "Is revivable" },
  landed: { icon: mdiAirplaneLanding, tone: "k-blue", label: "Has landed", getDescription: () => "Has landed" },
  online: { icon: mdiAccessPoint, tone: "k-green", label: "Comes online", getDescription: () => "Is online" },
  life: {
    icon: mdiHeartHalfFull,
    tone: "k-red",
    label: "Life below %",
    // A stakeout with a limit of 20 gives "Life below 20%"; the label stays the same for any
    // limit.
    getDescription: ({ lifePercentageLimit }) => `Life below ${lifePercentageLimit}%`,
    limit: lifeLimit,
  },
  offline: {
    icon: mdiTimerOutline,
    tone: "k-orange",
    label: "Offline time",
    getDescription: ({ offlineTimeLimit }) => `Offline time longer than ${offlineTimeLimit} hours`,
    limit: offlineLimit,
  },
};
