import type { Feature } from "../../config/features.ts";

/** All that can be owned in the game, and what it is worth. */
export const items: Feature = {
  pages: { "section:items": () => import("./items_page.tsx") },
};
