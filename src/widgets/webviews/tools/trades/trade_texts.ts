import type { TradeTexts } from "../../../../providers/trades/open_trade.ts";

/**
 * Runs in the trade page. Returns the texts of both sides, null if no trade is open, or `undefined` while the page is
 * still loading.
 */
export function readTradeTexts(): TradeTexts | null | undefined {
  if (!/step=(?:initiateTrade|view)\b/.test(location.href)) return null;
  const heading = document.querySelector(".right .title-black");
  const isTradeOver = document.body.textContent?.includes("The trade was accepted by");
  if (isTradeOver && heading?.textContent?.toLowerCase().includes("items traded")) return null;
  const readLines = (side: string, kind: number) =>
    [...document.querySelectorAll(`#trade-container .${side} .color${kind} .name`)].map((line) =>
      (line.textContent ?? "").replace(/\s+/g, " ").trim(),
    );
  const readSide = (side: string) => ({
    money: readLines(side, 1),
    items: readLines(side, 2),
    properties: readLines(side, 3),
    shares: readLines(side, 4),
  });
  const [left, right] = [readSide("left"), readSide("right")];
  const hasTexts = [left, right].some((side) => Object.values(side).some((texts) => texts.length > 0));
  if (!hasTexts) return undefined;

  // Ignores unchanged texts for up to 3 seconds, as the page still shows the previous trade for a moment after its
  // address has changed.
  const page = window as unknown as { __zendrakuvo?: { trade?: { id: string; text: string; untilMs?: number } } };
  page.__zendrakuvo ??= {};
  const { trade: lastReadTrade } = page.__zendrakuvo;
  const [id = ""] = /ID=\d+/.exec(location.href) ?? [];
  const trade = { left, right, sellerHeadingHtml: heading?.outerHTML.slice(0, 2000) ?? "" };
  const tradeJson = JSON.stringify(trade);
  if (lastReadTrade && lastReadTrade.id !== id && lastReadTrade.text === tradeJson) {
    lastReadTrade.untilMs ??= performance.now() + 3000;
    if (performance.now() < lastReadTrade.untilMs) return undefined;
  }
  page.__zendrakuvo.trade = { id, text: tradeJson };
  return trade;
}
