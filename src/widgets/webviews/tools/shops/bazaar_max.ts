import { type PageScriptHelpers, wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";

/**
 * Runs in other players' bazaars. Adds a "MAX" button to each offer, which enters the largest amount that is on sale
 * and that the user can pay.
 */
export function addMaxButtonsInBazaar(helpers: PageScriptHelpers) {
  helpers.addStyles(`.max-buy { position: absolute; bottom: 3px; left: 50%; z-index: 2; width: 32px; height: 15px;
    min-height: 0; margin-left: -16px; padding: 0; border: 1px solid #ff8000; border-radius: 8px; background: none;
    color: #ff8000; font: bold 9px/13px sans-serif; text-align: center; cursor: pointer }
    .max-buy::after { content: ""; position: absolute; inset: -12px -8px -6px }
    :has(> .max-buy) { position: relative }
    :has(> .max-buy) > :is([class*='buy___'], [class*='activate-buy-button']) { padding-bottom: 20px }
    [class*='field___'] { overflow: visible }`);
  /** The largest amount that the game sells in one purchase. */
  const maxPerPurchase = 10_000;
  const wideButtonSelector = "[class*='activate-buy-button'], button[aria-label*='Buy']";

  const fillMaxAmount = (offer: Element) => {
    const readText = (part: string) => offer.querySelector(part)?.textContent ?? "";
    const stock = helpers.parseAmount(readText("[class*='amountValue_'], [class*='amount___']"));
    const price = helpers.parseAmount(readText("[class*='price___']"));
    const cash = helpers.readCash();
    if (stock === 0 || price === 0 || cash === null) return;
    const amount = Math.min(stock, Math.floor(cash / price), maxPerPurchase);
    const findField = () => offer.querySelector<HTMLInputElement>("[class*='buyAmountInput_']");
    const openField = findField();
    if (openField) {
      helpers.fillField(openField, amount);
      return;
    }
    offer.querySelector<HTMLElement>(wideButtonSelector)?.click();
    // Waits for the amount field, which the web page creates only after this click.
    let attempts = 0;
    const timer = setInterval(() => {
      const newField = findField();
      if (newField) helpers.fillField(newField, amount);
      if (newField || ++attempts > 20) clearInterval(timer);
    }, 50);
  };

  helpers.runOnChanges(() => {
    for (const buyButton of document.querySelectorAll(`[class*='buy___'], ${wideButtonSelector}`)) {
      const offer = buyButton.closest("[class*='item___'], [class*='rowItems_']");
      const buttonParent = buyButton.parentElement;
      if (!offer || !buttonParent || offer.querySelector(".max-buy")) continue;
      buttonParent.append(helpers.createButton("max-buy", "MAX", "As many as you can pay", () => fillMaxAmount(offer)));
    }
  });
}

export const bazaarMaxButtonModule = defineScriptModule({
  uniqueScriptName: "bazaarMax",
  gamePages: ["bazaar"],
  getArgumentsIfEnabled: () => [],
  pageScript: wrapScriptWithHelpers(addMaxButtonsInBazaar),
});
