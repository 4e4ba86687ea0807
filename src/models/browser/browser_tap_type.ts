/**
 * How the user opened a web page, e.g. by a short or a long press. For each way, a setting determines whether the
 * browser opens in full screen.
 */
export type BrowserTapType = "short" | "long" | "chainShort" | "chainLong" | "notification" | "deeplink" | "quickItem";
