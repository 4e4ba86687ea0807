export type PageScriptHelpers = ReturnType<typeof createPageScriptHelpers>;

/**
 * Helper functions shared by the app's scripts in the game's web pages. Runs there as text. Everything that the helpers
 * add is removed when `signal` aborts.
 */
export function createPageScriptHelpers(signal: AbortSignal) {
  /** Returns the first amount in a text, e.g. 1200 for "$1.2k each", or 0 if there is none. */
  const parseAmount = (text: string | null | undefined): number => {
    const [, digits = "0", unit = ""] = /(\d[\d,]*(?:\.\d+)?)(?:([kmb])(?![a-z]))?/i.exec(text ?? "") ?? [];
    const unitSize = { k: 1e3, m: 1e6, b: 1e9 }[unit.toLowerCase()] ?? 1;
    return Math.floor(Number((Number(digits.replaceAll(",", "")) * unitSize).toFixed(2)));
  };
  const onEnd = (cleanUp: () => void) => signal.addEventListener("abort", cleanUp);
  return {
    onEnd,

    /** Adds CSS to the web page. A `<style>` element would be blocked by the page's content security policy. */
    addStyles(css: string) {
      const styleSheet = new CSSStyleSheet();
      styleSheet.replaceSync(css);
      document.adoptedStyleSheets = [...document.adoptedStyleSheets, styleSheet];
      onEnd(() => {
        document.adoptedStyleSheets = document.adoptedStyleSheets.filter((one) => one !== styleSheet);
      });
    },

    /**
     * Runs `update` now, and again after each change of the document, before the next repaint. `observerOptions`:
     * further kinds of changes to observe.
     */
    runOnChanges(update: () => void, observerOptions: MutationObserverInit = {}) {
      let frameRequest = 0;
      const changeObserver = new MutationObserver(() => {
        frameRequest ||= requestAnimationFrame(() => {
          frameRequest = 0;
          update();
        });
      });
      changeObserver.observe(document.body, { childList: true, subtree: true, ...observerOptions });
      onEnd(() => {
        changeObserver.disconnect();
        cancelAnimationFrame(frameRequest);
      });
      update();
    },

    /**
     * Creates a small button. The web page's own scripts don't receive its clicks. Don't enlarge its touch area, which
     * would cover buttons of the game: Chromium moves taps that miss a small button by up to 12 pixels to the button,
     * unless they hit another one.
     */
    createButton(className: string, text: string, title: string, onClick: () => void) {
      const button = document.createElement("button");
      // Adds a space that separates the label from an amount before it: "$1.2k MAX".
      Object.assign(button, { type: "button", className, textContent: ` ${text}`, title });
      button.addEventListener("click", (event) => {
        event.preventDefault();
        event.stopPropagation();
        onClick();
      });
      onEnd(() => button.remove());
      return button;
    },

    parseAmount,

    /** Returns the user's money, or null if the page doesn't show it. */
    readCash(): number | null {
      // Prefers the first selectors, as the last one may match a rounded amount.
      const cashSelectors = ["#user-money", "[data-currency-money]", ".user-information .money"];
      const cashElement = cashSelectors.map((selector) => document.querySelector(selector)).find((place) => place);
      if (!cashElement) return null;
      const exactAmount = cashElement.getAttribute("data-money") ?? cashElement.getAttribute("data-currency-money");
      return parseAmount(exactAmount || cashElement.textContent);
    },

    /** Enters an amount into a field, with the events that the web page's scripts expect. */
    fillField(field: HTMLInputElement, amount: number) {
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(field, String(amount));
      for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
      // Sends key events, too, as some forms of the game only react to those.
      for (const type of ["keydown", "keyup"]) {
        field.dispatchEvent(new KeyboardEvent(type, { key: "0", bubbles: true }));
      }
    },
  };
}

/** Wraps a script for `defineScriptModule` so that its first argument is the helper functions. */
export function wrapScriptWithHelpers<A extends unknown[]>(script: (helpers: PageScriptHelpers, ...given: A) => void) {
  const scriptWithHelpers = (signal: AbortSignal, ...given: A) => script(createPageScriptHelpers(signal), ...given);
  return Object.assign(scriptWithHelpers, {
    toString: () => `(signal, ...given) => (${script})((${createPageScriptHelpers})(signal), ...given)`,
  });
}
