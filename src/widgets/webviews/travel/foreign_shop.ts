import { the } from "../../../config/registry.ts";
import { type PageKit, withPageKit } from "../page/page_kit.ts";
import { createScriptModule } from "../page/script_module.ts";

/** Hides the item details in foreign shops: description, effect and owned amount. */
export const foreignDetailsModule = createScriptModule({
  name: "foreignDetails",
  gamePages: ["travel"],
  getArguments: () => (the("SettingsProvider").removeForeignItemsDetails ? [] : null),
  run: withPageKit((kit) => kit.addStyles("div.show-item-info, [id$='-itemInfoWrapper'] { display: none !important }")),
});

/**
 * Runs in foreign shops. Removes the focus that the page gives to an amount field, as a phone's keyboard would then
 * cover half of the page.
 */
export function preventAmountFocus(signal: AbortSignal, isWanted: boolean) {
  // The server's version of the "MAX" script reads this setting.
  Reflect.set(window, "__kuvoPreventBasketKeyboard", isWanted);
  if (!isWanted) return;
  const amounts = "input.input-money, [class*='buyPanel___'] input:not([type=submit], [type=button], [type=reset])";
  let pressed: EventTarget | null = null;
  /** Whether the user moves between fields by the Tab key. They then have a real keyboard, which covers nothing. */
  let usesTabKey = false;
  const options = { capture: true, signal };
  document.addEventListener(
    "pointerdown",
    ({ target }) => {
      pressed = target;
      usesTabKey = false;
    },
    options,
  );
  document.addEventListener(
    "keydown",
    ({ key }) => {
      usesTabKey ||= key === "Tab";
    },
    options,
  );
  document.addEventListener(
    "focusin",
    ({ target }) => {
      if (usesTabKey || target === pressed) return;
      if (target instanceof HTMLElement && target.matches(amounts)) target.blur();
    },
    options,
  );
}

export const basketKeyboardModule = createScriptModule({
  name: "basketKeyboard",
  gamePages: ["travel"],
  getArguments: () => [the("SettingsProvider").preventBasketKeyboard],
  run: preventAmountFocus,
});

/**
 * Runs in foreign shops. Adds a "MAX" button next to each "BUY", which enters the largest amount that the user can pay
 * and carry.
 */
export function addMaxButtonsInForeignShops(kit: PageKit) {
  const isAbroad = () => document.querySelector(".travel-home, .travel-home-header-button") && kit.readCash() !== null;
  // Hides the column with the item's type to make room for the button.
  kit.addStyles(`.kuvo-max-btn { position: relative; min-width: 44px; height: 30px; min-height: 0; margin-left: 4px;
      padding: 0 6px; font-size: 11px }
    .kuvo-max-btn::after { content: ""; position: absolute; inset: -7px 0 }
    [class*='itemsHeader___'] > :nth-child(3), [class*='stockTableWrapper'] [class*='row___'] > :nth-child(3) {
      display: none }
    [class*='stockTableWrapper'] [class*='row___'] > :nth-child(2) { min-width: 0; overflow: hidden; text-overflow: ellipsis }
    [class*='tabletColE___'] { min-width: 100px }`);

  /** Returns how many more items fit, e.g. 10 for "5 / 15". */
  const parseFreeSpace = (text: string | null | undefined) => {
    const [, currentCount, maxCount] = /([\d,]+)\s*\/\s*([\d,]+)/.exec(text ?? "") ?? [];
    return maxCount === undefined ? undefined : kit.parseAmount(maxCount) - kit.parseAmount(currentCount);
  };
  const getMaxToBuy = (row: Element, field: HTMLInputElement) => {
    const isShown = (part: Element) => part.checkVisibility();
    const question = row.querySelector("[class*='buyPanel___'] [class*='question___']")?.textContent;
    const priced = [...row.querySelectorAll("span")].filter((part) => part.textContent.includes("$") && isShown(part));
    const price = kit.parseAmount((question ?? priced.at(-1)?.textContent)?.split("$").at(-1));
    const canPay = price > 0 ? Math.floor((kit.readCash() ?? 0) / price) : Number.POSITIVE_INFINITY;
    // The page's own limit already includes the stock and the room for items.
    const allowed = Number(field.dataset.money);
    if (allowed > 0) return Math.min(allowed, canPay);
    const stock = row.querySelector("[class*='inlineStock___'], [class*='tabletColC___']")?.textContent;
    const bought = document.querySelector("[class*='messageContent___']")?.textContent?.split("purchased")[1];
    const room =
      parseFreeSpace(bought) ?? parseFreeSpace(document.querySelector("[class*='items-']")?.textContent) ?? 1000;
    return Math.max(0, Math.min(kit.parseAmount(stock) || Number.POSITIVE_INFINITY, room, canPay));
  };

  kit.runOnChanges(() => {
    if (!isAbroad()) return;
    for (const buy of document.querySelectorAll("li button.zendra-btn[type=submit]")) {
      const row = buy.closest("li");
      if (!row || buy.parentElement?.querySelector(".kuvo-max-btn")) continue;
      const fill = () => {
        const field = (buy.closest("form") ?? row).querySelector<HTMLInputElement>("input.input-money");
        if (field) kit.fillField(field, getMaxToBuy(row, field));
      };
      buy.after(kit.createButton("zendra-btn kuvo-max-btn", "MAX", "The most that you can pay and carry", fill));
    }
  });
}

export const foreignMaxModule = createScriptModule({
  name: "foreignMax",
  gamePages: ["travel"],
  getArguments: () => (the("SettingsProvider").foreignStocksBuyMaxEnabled ? [] : null),
  run: withPageKit(addMaxButtonsInForeignShops),
  snippet: { id: "travel_buy_max", version: "1.0.1" },
});
