import type { Feature } from "../../config/features.ts";
import { ProfileReadings } from "../../providers/strength/profile_readings.ts";

declare module "../../config/registry.ts" {
  interface Known {
    ProfileReadings: ProfileReadings;
  }
}

/** What the browser tells of other players above their pages. */
export const profileCheck: Feature = {
  providers: { ProfileReadings: () => new ProfileReadings() },
  tools: ["profileInfo"],
};
