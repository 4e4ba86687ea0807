import type { Feature } from "../../config/features.ts";

/** Items: all items of the game with their market values. */
export const itemsFeature = {
  pages: { "section:items": () => import("./items_page.tsx") },
} satisfies Feature;
