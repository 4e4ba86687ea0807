/** How the user reloads a web page: with a button, by pulling down, or both. */
export type BrowserRefreshSetting = "icon" | "pull" | "both";
