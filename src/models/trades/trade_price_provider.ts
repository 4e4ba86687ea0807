/** The trader price site in use. */
export type TradePriceProvider = "none" | "zendraExchange" | "zendraW3b";
