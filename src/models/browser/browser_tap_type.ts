/** How the player asked for a page; it decides between window and full screen. */
export type BrowserTapType = "short" | "long" | "chainShort" | "chainLong" | "notification" | "deeplink" | "quickItem";
