/** How the user opened a web page. Determines whether the browser opens in a window or in full screen. */
export type BrowserTapType = "short" | "long" | "chainShort" | "chainLong" | "notification" | "deeplink" | "quickItem";
