/*
 * Declares the parameters of the dashboard's settings pages and tells the app how to load each
 * one. The declarations extend the shared `Pages` interface, so calls that open a page are checked
 * against them. The loaders use dynamic imports, so a page's code is fetched when its loader is
 * called.
 */
import type { Feature } from "../../config/features.ts";
import type { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";

/**
 * Merges into the existing interface and leaves nothing behind at run time. A new page needs an
 * entry both here and in the loaders below.
 */
declare module "../../config/pages.ts" {
  interface Pages {
    HospitalAheadOptions: object;
    IconsFilterPage: object;
    JailAheadOptions: object;
    /** Settings for notifications about the dashboard's events. */
    ProfileNotificationsAndroid: { energyMax: number; nerveMax: number };
    ProfileOptionsPage: {
      /** Whether the dashboard has data from the game. False until the first response, and after repeated errors. */
      apiGood: boolean;
      user: OwnProfileExtended | null;
      statsChart: StatsChartZendraStats | null;
    };
    RaceStartAheadOptions: object;
    WarAheadOptions: object;
  }
}

/**
 * Several pages share this module. Repeated calls are cheap, because a module is loaded and run
 * once.
 */
const importAheadOptions = () => import("./ahead_options.tsx");

/** The dashboard's settings pages. */
export const profileOptionsFeature = {
  pages: {
    // A loader has to deliver its component as `default`, so the named export is wrapped.
    HospitalAheadOptions: async () => ({ default: (await importAheadOptions()).HospitalAheadOptions }),
    IconsFilterPage: () => import("./icons_filter_page.tsx"),
    JailAheadOptions: async () => ({ default: (await importAheadOptions()).JailAheadOptions }),
    ProfileNotificationsAndroid: () => import("./profile_notifications_android.tsx"),
    ProfileOptionsPage: () => import("./profile_options_page.tsx"),
    RaceStartAheadOptions: async () => ({ default: (await importAheadOptions()).RaceStartAheadOptions }),
    WarAheadOptions: async () => ({ default: (await importAheadOptions()).WarAheadOptions }),
  },
} satisfies Feature;
