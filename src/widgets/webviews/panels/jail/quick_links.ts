import type { PageKit } from "../../page/page_kit.ts";

/**
 * Runs in the jail. Changes links so that they act without the game's confirmation, which an address ending in "1"
 * does. The changed links are highlighted. They are restored when the tool is switched off.
 */
export function quickLinks(kit: PageKit, links: string) {
  kit.addStyles(`.kuvo-quick { background: #288a0059 !important }
    .kuvo-quick [class*="-icon"] { filter: brightness(0.5) !important }
    .dark-mode .kuvo-quick [class*="-icon"] { filter: brightness(1) !important }`);
  // Each changed link stores its original address itself, as the page may copy its rows.
  const before = "data-kuvo-before";
  const atOnce = (address: string) => (address.endsWith("1") ? address : `${address}1`);
  /**
   * Returns whether the link is still changed. The page may have reused it for another inmate, which makes the stored
   * address invalid.
   */
  const isKept = (link: Element) => {
    const address = link.getAttribute(before);
    return address !== null && link.getAttribute("href") === atOnce(address);
  };
  const mark = () => {
    for (const link of document.querySelectorAll(links)) {
      const address = link.getAttribute("href");
      if (!address || isKept(link)) continue;
      link.setAttribute(before, address);
      link.classList.add("kuvo-quick");
      link.setAttribute("href", atOnce(address));
    }
  };
  kit.runOnChanges(mark, { attributes: true, attributeFilter: ["href"] });
  kit.onEnd(() => {
    for (const link of document.querySelectorAll(`[${before}]`)) {
      if (isKept(link)) link.setAttribute("href", link.getAttribute(before) ?? "");
      link.removeAttribute(before);
      link.classList.remove("kuvo-quick");
    }
  });
}
