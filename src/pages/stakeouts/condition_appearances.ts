/*
 * Maps the id of a stakeout condition to what the screens show for it: an icon, a colour class, a
 * label and a text built from the stakeout. Life and offline time also carry a limit config, which
 * names the stakeout field that holds the user's number. The card reads the number through that
 * name and the dialog takes its maximum and messages from the same config, so neither needs a
 * branch per condition.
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
export interface ConditionLimitConfig {
  /**
   * Serves as a key into the stakeout to read the current limit, and is passed to the controller
   * when a new limit is saved.
   */
  stakeoutField: "lifePercentageLimit" | "offlineTimeLimit";
  /** Label beside the value; `limitLabelInDialog` is the label in the dialog that changes it. */
  limitLabelOnCard: string;
  limitLabelInDialog: string;
  unit: string;
  max: number;
  tooHighError: string;
  tooLowError: string;
}

interface ConditionAppearance {
  icon: string;
  colorClass: string;
  label: string;
  /** Describes the condition with its limit, e.g. "Life below 20%". */
  getDescription(stakeout: Stakeout): string;
  /**
   * Absent for conditions without a number. The card shows its limit button and the dialog only if
   * this is set.
   */
  limitConfig?: ConditionLimitConfig;
}

const lifePercentageLimitConfig: ConditionLimitConfig = {
  stakeoutField: "lifePercentageLimit",
  limitLabelOnCard: "Percentage",
  limitLabelInDialog: "Life",
  unit: "%",
  max: 100,
  tooHighError: "Max 100%!",
  tooLowError: "Min 1%!",
};
/**
 * The limit counts hours: 1500 hours are 62.5 days, which the error text gives as 2 months.
 */
const offlineHoursLimitConfig: ConditionLimitConfig = {
  stakeoutField: "offlineTimeLimit",
  limitLabelOnCard: "Hours",
  limitLabelInDialog: "Time",
  unit: "h",
  max: 1500,
  tooHighError: "Max 2 months!",
  tooLowError: "Min 1h!",
};

/**
 * Looked up directly with the id of a kind, with no fallback for a missing entry.
 */
export const conditionAppearances: Record<StakeoutKind["id"], ConditionAppearance> = {
  okay: { icon: mdiCheckCircle, colorClass: "k-green", label: "Is okay", getDescription: () => "Is okay" },
  hospital: {
    icon: mdiHospitalBox,
    colorClass: "k-red",
    label: "Is hospitalized",
    getDescription: () => "Is hospitalized",
  },
  revivable: {
    icon: mdiMedicalBag,
    colorClass: "k-green",
    label: "Is revivable",
    getDescription: () => "Is revivable",
  },
  landed: { icon: mdiAirplaneLanding, colorClass: "k-blue", label: "Has landed", getDescription: () => "Has landed" },
  online: { icon: mdiAccessPoint, colorClass: "k-green", label: "Comes online", getDescription: () => "Is online" },
  life: {
    icon: mdiHeartHalfFull,
    colorClass: "k-red",
    label: "Life below %",
    getDescription: ({ lifePercentageLimit }) => `Life below ${lifePercentageLimit}%`,
    limitConfig: lifePercentageLimitConfig,
  },
  offline: {
    icon: mdiTimerOutline,
    colorClass: "k-orange",
    label: "Offline time",
    getDescription: ({ offlineTimeLimit }) => `Offline time longer than ${offlineTimeLimit} hours`,
    limitConfig: offlineHoursLimitConfig,
  },
};
