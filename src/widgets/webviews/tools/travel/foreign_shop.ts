import { the } from "../../../../config/registry.ts";
import { type PageScriptHelpers, wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";

/** Hides the item details in foreign shops: description, effect and owned amount. */
export const hideForeignItemDetailsModule = defineScriptModule({
  uniqueScriptName: "foreignDetails",
  gamePages: ["travel"],
  getArgumentsIfEnabled: () => (the("SettingsProvider").removeForeignItemsDetails ? [] : null),
  pageScript: wrapScriptWithHelpers((helpers) =>
    helpers.addStyles("div.show-item-info, [id$='-itemInfoWrapper'] { display: none !important }"),
  ),
});

/**
 * Runs in foreign shops. Removes the focus that the page gives to an amount field, as a phone's keyboard would then
 * cover half of the page.
 */
export function preventAmountAutofocus(signal: AbortSignal, isEnabled: boolean) {
  // Sets a flag for the script of the "MAX" buttons that our server may send in place of the app's own
  // (`idAndVersionForRemoteUpdate`).
  Reflect.set(window, "__kuvoPreventBasketKeyboard", isEnabled);
  if (!isEnabled) return;
  const amountFieldSelector =
    "input.input-money, [class*='buyPanel___'] input:not([type=submit], [type=button], [type=reset])";
  let pressedElement: EventTarget | null = null;
  /** Whether the user moves between fields by the Tab key. They then have a real keyboard, which covers nothing. */
  let usesTabKey = false;
  const listenerOptions = { capture: true, signal };
  document.addEventListener(
    "pointerdown",
    ({ target }) => {
      pressedElement = target;
      usesTabKey = false;
    },
    listenerOptions,
  );
  document.addEventListener(
    "keydown",
    ({ key }) => {
      usesTabKey ||= key === "Tab";
    },
    listenerOptions,
  );
  document.addEventListener(
    "focusin",
    ({ target }) => {
      if (usesTabKey || target === pressedElement) return;
      if (target instanceof HTMLElement && target.matches(amountFieldSelector)) target.blur();
    },
    listenerOptions,
  );
}

export const preventAmountAutofocusModule = defineScriptModule({
  uniqueScriptName: "basketKeyboard",
  gamePages: ["travel"],
  getArgumentsIfEnabled: () => [the("SettingsProvider").preventBasketKeyboard],
  pageScript: preventAmountAutofocus,
});

/**
 * Runs in foreign shops. Adds a "MAX" button next to each "BUY", which enters the largest amount that the user can pay
 * and carry.
 */
export function addMaxButtonsInForeignShops(helpers: PageScriptHelpers) {
  const isAbroad = () =>
    document.querySelector(".travel-home, .travel-home-header-button") && helpers.readCash() !== null;
  // Hides the column with the item's type to make room for the button.
  helpers.addStyles(`.kuvo-max-btn { min-width: 44px; height: 30px; min-height: 0; margin-left: 4px;
      padding: 0 6px; font-size: 11px }
    [class*='itemsHeader___'] > :nth-child(3), [class*='stockTableWrapper'] [class*='row___'] > :nth-child(3) {
      display: none }
    [class*='stockTableWrapper'] [class*='row___'] > :nth-child(2) { min-width: 0; overflow: hidden; text-overflow: ellipsis }
    [class*='tabletColE___'] { min-width: 100px }`);

  /** Returns how many more items fit, e.g. 10 for "5 / 15". */
  const parseFreeSpace = (text: string | null | undefined) => {
    const [, currentCount, maxCount] = /([\d,]+)\s*\/\s*([\d,]+)/.exec(text ?? "") ?? [];
    return maxCount === undefined ? undefined : helpers.parseAmount(maxCount) - helpers.parseAmount(currentCount);
  };
  const getMaxToBuy = (row: Element, field: HTMLInputElement) => {
    const isElementVisible = (part: Element) => part.checkVisibility();
    const buyQuestion = row.querySelector("[class*='buyPanel___'] [class*='question___']");
    // Leaves out a question without a price, and a hidden one, which may not have its price yet.
    const priceInQuestion =
      buyQuestion?.textContent.includes("$") && isElementVisible(buyQuestion) ? buyQuestion.textContent : undefined;
    const priceElements = [...row.querySelectorAll("span")].filter(
      (part) => part.textContent.includes("$") && isElementVisible(part),
    );
    const price = helpers.parseAmount((priceInQuestion ?? priceElements.at(-1)?.textContent)?.split("$").at(-1));
    const maxAffordable = price > 0 ? Math.floor((helpers.readCash() ?? 0) / price) : Number.POSITIVE_INFINITY;
    // Uses the page's own limit if there is one, as it already includes the stock and the room for items.
    const pageLimit = Number(field.dataset.money);
    if (pageLimit > 0) return Math.min(pageLimit, maxAffordable);
    const stock = row.querySelector("[class*='inlineStock___'], [class*='tabletColC___']")?.textContent;
    const purchaseMessage = document.querySelector("[class*='messageContent___']")?.textContent?.split("purchased")[1];
    const freeSpace =
      parseFreeSpace(purchaseMessage) ??
      parseFreeSpace(document.querySelector("[class*='items-']")?.textContent) ??
      1000;
    return Math.max(0, Math.min(helpers.parseAmount(stock) || Number.POSITIVE_INFINITY, freeSpace, maxAffordable));
  };

  helpers.runOnChanges(() => {
    if (!isAbroad()) return;
    for (const buyButton of document.querySelectorAll("li button.zendra-btn[type=submit]")) {
      const row = buyButton.closest("li");
      if (!row || buyButton.parentElement?.querySelector(".kuvo-max-btn")) continue;
      const fillMaxAmount = () => {
        const field = (buyButton.closest("form") ?? row).querySelector<HTMLInputElement>("input.input-money");
        if (field) helpers.fillField(field, getMaxToBuy(row, field));
      };
      buyButton.after(
        helpers.createButton("zendra-btn kuvo-max-btn", "MAX", "The most that you can pay and carry", fillMaxAmount),
      );
    }
  });
}

export const foreignShopMaxButtonModule = defineScriptModule({
  uniqueScriptName: "foreignMax",
  gamePages: ["travel"],
  getArgumentsIfEnabled: () => (the("SettingsProvider").foreignStocksBuyMaxEnabled ? [] : null),
  pageScript: wrapScriptWithHelpers(addMaxButtonsInForeignShops),
  idAndVersionForRemoteUpdate: { id: "travel_buy_max", version: "1.0.1" },
});
