/*
 * Adds "MAX" buttons to the city's shops through a script that runs in the page. On changes, the
 * script looks for items to buy and items to sell that have no button yet. The amount is worked
 * out when the user taps, from what the page shows at that moment, and is entered in the game's
 * own field.
 */
import { the } from "../../../../config/registry.ts";
import { type PageScriptHelpers, wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";

/** Runs in the city's shops. Adds "MAX" buttons, which enter the largest amount to buy, or the owned amount to sell. */
export function addMaxButtonsInCityShops(helpers: PageScriptHelpers) {
  helpers.addStyles(`.kuvo-buy-100-btn, .kuvo-sell-max-btn {
    min-height: 0; height: 16px; margin: 0 4px; padding: 0 5px; border: 1px solid #555;
    border-radius: 3px; background: #777; color: #fff; font: bold 9px/14px sans-serif; cursor: pointer }
    .kuvo-sell-max-btn { display: block; margin: 2px 0 0 auto }`);
  /** The largest amount that a shop sells in one purchase. */
  const maxPerPurchase = 100;

  // Returns the smallest of the limits that can be read. With $10,000 at a price of $250 and 1,000
  // in stock, the limits are 100, 40 and 1,000, so the result is 40.
  const getMaxToBuy = (card: Element, field: HTMLInputElement) => {
    const readText = (part: string) => card.querySelector(`:scope > .desc > ${part}`)?.textContent ?? "";
    // If the price element gives 0, uses the first dollar amount in the card's whole text.
    const price =
      helpers.parseAmount(readText(".price")) || helpers.parseAmount(/\$[\d,.]+[kmb]?/i.exec(card.textContent)?.[0]);
    const limits = [maxPerPurchase];
    // Unknown cash counts as 0, so the result is then 0 rather than an amount that the user may be
    // unable to pay.
    if (price > 0) limits.push(Math.floor((helpers.readCash() ?? 0) / price));
    // Takes "1,000" from "(1,000 in stock)". Text without such a number adds no limit.
    const stock = /\(([\d,]+)\)?\s*in stock/i.exec(readText(".stock"))?.[1];
    if (stock) limits.push(helpers.parseAmount(stock));
    if (/out of stock/i.test(readText(".stock"))) limits.push(0);
    if (Number(field.max) > 0) limits.push(Number(field.max));
    return Math.min(...limits);
  };
  const getOwnedAmount = (field: HTMLInputElement) => {
    // A missing attribute becomes NaN or 0, and the filter drops both. For `data-money` 7 and
    // `max` 5, the result is 5.
    const knownAmounts = [Number(field.dataset.money), Number(field.max)].filter((amount) => amount > 0);
    return knownAmounts.length > 0 ? Math.min(...knownAmounts) : 0;
  };

  helpers.runOnChanges(() => {
    if (helpers.readCash() === null) return;
    // `:not(:has(...))` leaves out cards that already have the button, so repeated runs don't add
    // a second one.
    for (const card of document.querySelectorAll(".item-desc:not(:has(.kuvo-buy-100-btn))")) {
      const field = card.querySelector<HTMLInputElement>(
        ":scope > .buy-act-wrap :is(input[name^='buyAmount'], .input-money, [class*='buyAmountInput'])",
      );
      const buttonParent =
        card.querySelector(":scope > .desc > .price") ?? card.querySelector(":scope > .desc > .name");
      if (!field || !buttonParent) continue;
      const fillMaxAmount = () => helpers.fillField(field, getMaxToBuy(card, field));
      buttonParent.append(
        helpers.createButton("kuvo-buy-100-btn", "MAX", "Buy max affordable / in stock", fillMaxAmount),
      );
    }
    for (const cell of document.querySelectorAll("ul.item > li.amount:not(:has(.kuvo-sell-max-btn))")) {
      const field = cell.querySelector<HTMLInputElement>("input[id^='sell'], .input-money");
      if (!field) continue;
      cell.append(
        helpers.createButton("kuvo-sell-max-btn", "MAX", "Sell all owned", () =>
          helpers.fillField(field, getOwnedAmount(field)),
        ),
      );
    }
  });
}

export const cityShopMaxButtonModule = defineScriptModule({
  uniqueScriptName: "cityShops",
  gamePages: ["shops"],
  // An empty array enables the script without extra arguments, and `null` keeps it off.
  getArgumentsIfEnabled: () => (the("SettingsProvider").cityShopsBuyMaxEnabled ? [] : null),
  pageScript: wrapScriptWithHelpers(addMaxButtonsInCityShops),
  idAndVersionForRemoteUpdate: { id: "city_shops_max", version: "1.0.1" },
});
