import type { Feature } from "../../config/features.ts";
import { ProfileCache } from "../../providers/strength/profile_cache.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    ProfileCache: ProfileCache;
  }
}

/** Information about other players, shown above their web pages in the in-app browser. */
export const profileCheckFeature = {
  lazyProviderFactories: { ProfileCache: () => new ProfileCache() },
} satisfies Feature;
