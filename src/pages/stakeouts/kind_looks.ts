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

/** How far somebody's state may go before it is news. */
export interface Limit {
  field: "lifePercentageLimit" | "offlineTimeLimit";
  /** Beside its value, and in its dialog. */
  label: string;
  title: string;
  unit: string;
  most: number;
  tooMuch: string;
  tooLittle: string;
}

interface Look {
  icon: string;
  tone: string;
  label: string;
  /** What is waited for, in full. */
  says(stakeout: Stakeout): string;
  limit?: Limit;
}

const percentage: Limit = {
  field: "lifePercentageLimit",
  label: "Percentage",
  title: "Life",
  unit: "%",
  most: 100,
  tooMuch: "Max 100%!",
  tooLittle: "Min 1%!",
};
const hours: Limit = {
  field: "offlineTimeLimit",
  label: "Hours",
  title: "Time",
  unit: "h",
  most: 1500,
  tooMuch: "Max 2 months!",
  tooLittle: "Min 1h!",
};

export const looks: Record<StakeoutKind["name"], Look> = {
  okay: { icon: mdiCheckCircle, tone: "k-green", label: "Is okay", says: () => "Is okay" },
  hospital: { icon: mdiHospitalBox, tone: "k-red", label: "Is hospitalized", says: () => "Is hospitalized" },
  revivable: { icon: mdiMedicalBag, tone: "k-green", label: "Is revivable", says: () => "Is revivable" },
  landed: { icon: mdiAirplaneLanding, tone: "k-blue", label: "Has landed", says: () => "Has landed" },
  online: { icon: mdiAccessPoint, tone: "k-green", label: "Comes online", says: () => "Is online" },
  life: {
    icon: mdiHeartHalfFull,
    tone: "k-red",
    label: "Life below %",
    says: ({ lifePercentageLimit }) => `Life below ${lifePercentageLimit}%`,
    limit: percentage,
  },
  offline: {
    icon: mdiTimerOutline,
    tone: "k-orange",
    label: "Offline time",
    says: ({ offlineTimeLimit }) => `Offline time longer than ${offlineTimeLimit} hours`,
    limit: hours,
  },
};
