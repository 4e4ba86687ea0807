export type PageKit = ReturnType<typeof pageKit>;

/** What the app's scripts in the game's pages share. It runs there: its text is taken. All that it does ends with the signal. */
export function pageKit(signal: AbortSignal) {
  /** The first number in a text: "$1.2k each" is 1200. 0: it has none. */
  const amountIn = (text: string | null | undefined): number => {
    const [, digits = "0", unit = ""] = /(\d[\d,]*(?:\.\d+)?)(?:([kmb])(?![a-z]))?/i.exec(text ?? "") ?? [];
    const size = { k: 1e3, m: 1e6, b: 1e9 }[unit.toLowerCase()] ?? 1;
    return Math.floor(Number((Number(digits.replaceAll(",", "")) * size).toFixed(2)));
  };
  const atEnd = (work: () => void) => signal.addEventListener("abort", work);
  return {
    atEnd,

    /** Adds a style sheet. A style element of ours would be blocked by the page's policy. */
    dress(css: string) {
      const sheet = new CSSStyleSheet();
      sheet.replaceSync(css);
      document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
      atEnd(() => {
        document.adoptedStyleSheets = document.adoptedStyleSheets.filter((one) => one !== sheet);
      });
    },

    /** Does it now, and again before the screen shows what the page has drawn since. `also`: what else is a change. */
    keep(work: () => void, also: MutationObserverInit = {}) {
      let frame = 0;
      const changes = new MutationObserver(() => {
        frame ||= requestAnimationFrame(() => {
          frame = 0;
          work();
        });
      });
      changes.observe(document.body, { childList: true, subtree: true, ...also });
      atEnd(() => {
        changes.disconnect();
        cancelAnimationFrame(frame);
      });
      work();
    },

    /** A small button beside something of the page, which doesn't notice its taps. */
    button(className: string, text: string, title: string, act: () => void) {
      const button = document.createElement("button");
      // The space keeps its text apart from an amount before it: "$1.2k MAX".
      Object.assign(button, { type: "button", className, textContent: ` ${text}`, title });
      button.addEventListener("click", (event) => {
        event.preventDefault();
        event.stopPropagation();
        act();
      });
      atEnd(() => button.remove());
      return button;
    },

    amountIn,

    /** The player's money; null: the page doesn't say. */
    cash(): number | null {
      // The last one may only have it rounded, and stand first.
      const places = ["#user-money", "[data-currency-money]", ".user-information .money"];
      const shown = places.map((place) => document.querySelector(place)).find((place) => place);
      if (!shown) return null;
      const exact = shown.getAttribute("data-money") ?? shown.getAttribute("data-currency-money");
      return amountIn(exact || shown.textContent);
    },

    /** Types an amount for the player, so that the page's own scripts notice. */
    fill(field: HTMLInputElement, amount: number) {
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, String(amount));
      for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
      // Some forms of the game wake only for a key.
      for (const type of ["keydown", "keyup"]) {
        field.dispatchEvent(new KeyboardEvent(type, { key: "0", bubbles: true }));
      }
    },
  };
}

/** A script for `whileOn` that uses the kit. */
export function withKit<A extends unknown[]>(script: (kit: PageKit, ...given: A) => void) {
  const whole = (signal: AbortSignal, ...given: A) => script(pageKit(signal), ...given);
  return Object.assign(whole, {
    toString: () => `(signal, ...given) => (${script})((${pageKit})(signal), ...given)`,
  });
}
