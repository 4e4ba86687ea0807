import { the } from "../../../config/registry.ts";
import { type PageKit, withPageKit } from "../page/page_kit.ts";
import { createScriptModule } from "../page/script_module.ts";

/** What an item is, what it does and how many there are: in the way of who knows and wants to buy. */
export const foreignDetailsModule = createScriptModule({
  name: "foreignDetails",
  gamePages: ["travel"],
  getArguments: () => (the("SettingsProvider").removeForeignItemsDetails ? [] : null),
  run: withPageKit((kit) => kit.addStyles("div.show-item-info, [id$='-itemInfoWrapper'] { display: none !important }")),
});

/** Runs in the shops abroad. The page puts the cursor into an amount by itself, and a phone's keyboard then covers half of it. */
export function keepKeyboardAway(signal: AbortSignal, isWanted: boolean) {
  // A newer "MAX" of the server's looks here for what the player wants.
  Reflect.set(window, "__kuvoPreventBasketKeyboard", isWanted);
  if (!isWanted) return;
  const amounts = "input.input-money, [class*='buyPanel___'] input:not([type=submit], [type=button], [type=reset])";
  let pressed: EventTarget | null = null;
  /** Who goes from field to field by keys has a keyboard that covers nothing. */
  let hasKeys = false;
  const options = { capture: true, signal };
  document.addEventListener(
    "pointerdown",
    ({ target }) => {
      pressed = target;
      hasKeys = false;
    },
    options,
  );
  document.addEventListener(
    "keydown",
    ({ key }) => {
      hasKeys ||= key === "Tab";
    },
    options,
  );
  document.addEventListener(
    "focusin",
    ({ target }) => {
      if (hasKeys || target === pressed) return;
      if (target instanceof HTMLElement && target.matches(amounts)) target.blur();
    },
    options,
  );
}

export const basketKeyboardModule = createScriptModule({
  name: "basketKeyboard",
  gamePages: ["travel"],
  getArguments: () => [the("SettingsProvider").preventBasketKeyboard],
  run: keepKeyboardAway,
});

/** Runs in the shops abroad: "MAX" beside each "BUY" enters the most that the player can pay and carry. */
export function offerMaxAbroad(kit: PageKit) {
  const isThere = () => document.querySelector(".travel-home, .travel-home-header-button") && kit.readCash() !== null;
  // What kind of thing each item is makes room for the button.
  kit.addStyles(`.kuvo-max-btn { position: relative; min-width: 44px; height: 30px; min-height: 0; margin-left: 4px;
      padding: 0 6px; font-size: 11px }
    .kuvo-max-btn::after { content: ""; position: absolute; inset: -7px 0 }
    [class*='itemsHeader___'] > :nth-child(3), [class*='stockTableWrapper'] [class*='row___'] > :nth-child(3) {
      display: none }
    [class*='stockTableWrapper'] [class*='row___'] > :nth-child(2) { min-width: 0; overflow: hidden; text-overflow: ellipsis }
    [class*='tabletColE___'] { min-width: 100px }`);

  /** "5 / 15": so many more fit. */
  const roomIn = (text: string | null | undefined) => {
    const [, had, most] = /([\d,]+)\s*\/\s*([\d,]+)/.exec(text ?? "") ?? [];
    return most === undefined ? undefined : kit.amountIn(most) - kit.amountIn(had);
  };
  const mostToBuy = (row: Element, field: HTMLInputElement) => {
    const isShown = (part: Element) => part.checkVisibility();
    const question = row.querySelector("[class*='buyPanel___'] [class*='question___']")?.textContent;
    const priced = [...row.querySelectorAll("span")].filter((part) => part.textContent.includes("$") && isShown(part));
    const price = kit.amountIn((question ?? priced.at(-1)?.textContent)?.split("$").at(-1));
    const canPay = price > 0 ? Math.floor((kit.readCash() ?? 0) / price) : Number.POSITIVE_INFINITY;
    // What the page itself allows has stock and room in it.
    const allowed = Number(field.dataset.money);
    if (allowed > 0) return Math.min(allowed, canPay);
    const stock = row.querySelector("[class*='inlineStock___'], [class*='tabletColC___']")?.textContent;
    const bought = document.querySelector("[class*='messageContent___']")?.textContent?.split("purchased")[1];
    const room = roomIn(bought) ?? roomIn(document.querySelector("[class*='items-']")?.textContent) ?? 1000;
    return Math.max(0, Math.min(kit.amountIn(stock) || Number.POSITIVE_INFINITY, room, canPay));
  };

  kit.runOnChanges(() => {
    if (!isThere()) return;
    for (const buy of document.querySelectorAll("li button.zendra-btn[type=submit]")) {
      const row = buy.closest("li");
      if (!row || buy.parentElement?.querySelector(".kuvo-max-btn")) continue;
      const fill = () => {
        const field = (buy.closest("form") ?? row).querySelector<HTMLInputElement>("input.input-money");
        if (field) kit.fillField(field, mostToBuy(row, field));
      };
      buy.after(kit.createButton("zendra-btn kuvo-max-btn", "MAX", "The most that you can pay and carry", fill));
    }
  });
}

export const foreignMaxModule = createScriptModule({
  name: "foreignMax",
  gamePages: ["travel"],
  getArguments: () => (the("SettingsProvider").foreignStocksBuyMaxEnabled ? [] : null),
  run: withPageKit(offerMaxAbroad),
  snippet: { id: "travel_buy_max", version: "1.0.1" },
});
