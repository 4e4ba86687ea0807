/**
 * Limits two clock choices to fixed texts, checked at compile time.
 */
export type TimeFormatSetting = "h24" | "h12";
export type TimeZoneSetting = "localTime" | "zendraTime";
