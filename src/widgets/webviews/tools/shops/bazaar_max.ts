import { type PageScriptHelpers, wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";

/**
 * Runs in other players' bazaars. Adds a "MAX" button to each offer, which enters the largest amount that is on sale
 * and that the user can pay.
 */
export function addMaxButtonsInBazaar(helpers: PageScriptHelpers) {
  // Makes room below the game's button, which "MAX" fills without covering the button.
  helpers.addStyles(`:has(> .max-buy) { position: relative; box-sizing: border-box; padding-bottom: 20px }
    :has(> .max-buy) > :is([class*='buy___'], [class*='activate-buy-button']) { max-height: 100% }
    .max-buy { position: absolute; inset: auto 0 0; z-index: 2; width: 100%; max-width: 64px; height: 20px;
      min-height: 0; margin: auto; padding: 0; border: 0; background: none; color: #ff8000;
      font: bold 9px/19px sans-serif; text-align: center; cursor: pointer }
    .max-buy::before { content: ""; position: absolute; top: 2px; left: 50%; box-sizing: border-box; width: 32px;
      height: 15px; margin-left: -16px; border: 1px solid; border-radius: 8px }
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
