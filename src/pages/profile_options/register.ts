import type { Feature } from "../../config/features.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    HospitalAheadOptions: object;
    IconsFilterPage: object;
    JailAheadOptions: object;
    /** How the player is alerted to each event of the dashboard. */
    ProfileNotificationsAndroid: { energyMax: number; nerveMax: number };
    ProfileOptionsPage: {
      /** Whether the dashboard's last reading of the player succeeded. */
      apiGood: boolean;
      user: OwnProfileExtended | null;
      statsChart: StatsChartZendraStats | null;
    };
    RaceStartAheadOptions: object;
    WarAheadOptions: object;
  }
}

const ahead = () => import("./ahead_options.tsx");

export const profileOptions: Feature = {
  pages: {
    HospitalAheadOptions: async () => ({ default: (await ahead()).HospitalAheadOptions }),
    IconsFilterPage: () => import("./icons_filter_page.tsx"),
    JailAheadOptions: async () => ({ default: (await ahead()).JailAheadOptions }),
    ProfileNotificationsAndroid: () => import("./profile_notifications_android.tsx"),
    ProfileOptionsPage: () => import("./profile_options_page.tsx"),
    RaceStartAheadOptions: async () => ({ default: (await ahead()).RaceStartAheadOptions }),
    WarAheadOptions: async () => ({ default: (await ahead()).WarAheadOptions }),
  },
};
