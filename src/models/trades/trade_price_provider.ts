/** The site that provides prices for trades. */
export type TradePriceProvider = "none" | "zendraExchange" | "zendraW3b";
