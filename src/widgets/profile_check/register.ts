import type { Feature } from "../../config/features.ts";
import { ProfileCache } from "../../providers/strength/profile_cache.ts";

declare module "../../config/registry.ts" {
  interface Known {
    ProfileCache: ProfileCache;
  }
}

/** What the browser tells of other players above their pages. */
export const profileCheck: Feature = {
  providers: { ProfileCache: () => new ProfileCache() },
  tools: ["profileInfo"],
};
