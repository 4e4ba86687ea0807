/*
 * Ties three page names to loaders that import the code only when called, and declares their
 * types, with one dialog result, in the shared interfaces.
 */
import type { Feature } from "../../../config/features.ts";

declare module "../../../config/pages.ts" {
  interface Pages {
    CityOptions: object;
    CrimesOptions: object;
    JailRecordDialog: { minScore: number; currentMaxScore: number };
  }
  interface DialogResults {
    /** The maximum score for the jail's list. */
    JailRecordDialog: number;
  }
}

export const panelsFeature: Feature = {
  pages: {
    CityOptions: () => import("./city/city_options.tsx"),
    CrimesOptions: () => import("./crimes/crimes_options.tsx"),
    JailRecordDialog: () => import("./jail/jail_record_dialog.tsx"),
  },
};
