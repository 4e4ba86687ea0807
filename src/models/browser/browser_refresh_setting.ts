/** How the player reloads a page: by a button, by pulling it down, or both. */
export type BrowserRefreshSetting = "icon" | "pull" | "both";
