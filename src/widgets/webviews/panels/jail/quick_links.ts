import type { PageKit } from "../../page/page_kit.ts";

/**
 * Runs in the jail. An address that ends in "1" acts at once, without the game's question; such links are marked. They
 * are as before when it ends.
 */
export function quickLinks(kit: PageKit, links: string) {
  kit.addStyles(`.kuvo-quick { background: #288a0059 !important }
    .kuvo-quick [class*="-icon"] { filter: brightness(0.5) !important }
    .dark-mode .kuvo-quick [class*="-icon"] { filter: brightness(1) !important }`);
  // The link itself keeps how it was: the page may copy its rows.
  const before = "data-kuvo-before";
  const atOnce = (address: string) => (address.endsWith("1") ? address : `${address}1`);
  /** The page may have given the link to another inmate since: what was kept is then somebody else's. */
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
  kit.atEnd(() => {
    for (const link of document.querySelectorAll(`[${before}]`)) {
      if (isKept(link)) link.setAttribute("href", link.getAttribute(before) ?? "");
      link.removeAttribute(before);
      link.classList.remove("kuvo-quick");
    }
  });
}
