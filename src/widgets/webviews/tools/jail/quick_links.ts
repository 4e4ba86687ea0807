import type { PageScriptHelpers } from "../../page/page_script_helpers.ts";

/**
 * Runs in the jail. Adds a "1" to the addresses of links, which makes the game act without a confirmation. The changed
 * links are highlighted, and restored when the tool is switched off.
 */
export function makeLinksSkipConfirmation(helpers: PageScriptHelpers, linkSelector: string) {
  helpers.addStyles(`.kuvo-quick { background: #288a0059 !important }
    .kuvo-quick [class*="-icon"] { filter: brightness(0.5) !important }
    .dark-mode .kuvo-quick [class*="-icon"] { filter: brightness(1) !important }`);
  // The attribute in which each changed link stores its original address. The page may copy a row including it.
  const originalAttribute = "data-kuvo-before";
  const toQuickAddress = (address: string) => (address.endsWith("1") ? address : `${address}1`);
  /**
   * Returns whether the link is still changed. The page may have reused it for another inmate, which makes the stored
   * address invalid.
   */
  const isStillQuick = (link: Element) => {
    const address = link.getAttribute(originalAttribute);
    return address !== null && link.getAttribute("href") === toQuickAddress(address);
  };
  const makeAllLinksQuick = () => {
    for (const link of document.querySelectorAll(linkSelector)) {
      const address = link.getAttribute("href");
      if (!address || isStillQuick(link)) continue;
      link.setAttribute(originalAttribute, address);
      link.classList.add("kuvo-quick");
      link.setAttribute("href", toQuickAddress(address));
    }
  };
  helpers.runOnChanges(makeAllLinksQuick, { attributes: true, attributeFilter: ["href"] });
  helpers.onEnd(() => {
    for (const link of document.querySelectorAll(`[${originalAttribute}]`)) {
      if (isStillQuick(link)) link.setAttribute("href", link.getAttribute(originalAttribute) ?? "");
      link.removeAttribute(originalAttribute);
      link.classList.remove("kuvo-quick");
    }
  });
}
