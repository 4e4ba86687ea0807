import type { Feature } from "../../config/features.ts";
import { the } from "../../config/registry.ts";

declare module "../../config/pages.ts" {
  interface Pages {
    /** Loads the spy reports of the user's faction, and lists them. */
    SpiesManagementDialog: object;
  }
}

export const spyDialogsFeature = {
  pages: {
    SpiesManagementDialog: async () => {
      await the("SpiesController").whenLoaded;
      return import("./spies_management_dialog.tsx");
    },
  },
} satisfies Feature;
