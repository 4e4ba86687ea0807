import type { Feature } from "../config/features.ts";

/** The drawer's About, Tips and Wiki pages. */
export const tipsWikiAndAboutFeature = {
  pages: {
    "section:about": () => import("./about_page.tsx"),
    "section:tips": () => import("./tips_page.tsx"),
    "section:wiki": () => import("./wiki_search_page.tsx"),
  },
} satisfies Feature;
