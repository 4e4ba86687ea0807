import type { Feature } from "../../../config/features.ts";

declare module "../../../config/pages.ts" {
  interface Pages {
    CityOptions: object;
    CrimesOptions: object;
    /** Asks for the maximum score in the filter of the jail's list. */
    JailRecordDialog: { currentMinScore: number; currentMaxScore: number };
  }
  interface DialogResults {
    /** The entered maximum score. */
    JailRecordDialog: number;
  }
}

export const panelsFeature = {
  pages: {
    CityOptions: () => import("./city/city_options.tsx"),
    CrimesOptions: () => import("./crimes/crimes_options.tsx"),
    JailRecordDialog: () => import("./jail/jail_record_dialog.tsx"),
  },
} satisfies Feature;
