/** The website from which the app gets the prices of items in a trade; "none" if the user wants none. */
export type TradePriceProvider = "none" | "zendraExchange" | "zendraW3b";
