/**
 * Runs in the jail. An address that ends in "1" acts at once, without the game's question; such links are marked. They
 * are as before when it ends.
 */
export function quickLinks(signal: AbortSignal, links: string) {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`.kuvo-quick { background: #288a0059 !important }
    .kuvo-quick [class*="-icon"] { filter: brightness(0.5) !important }
    .dark-mode .kuvo-quick [class*="-icon"] { filter: brightness(1) !important }`);
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  // The link itself keeps how it was: the page may copy its rows.
  const before = "data-kuvo-before";
  const change = () => {
    for (const link of document.querySelectorAll(links)) {
      const address = link.getAttribute("href");
      if (!address || link.hasAttribute(before)) continue;
      link.setAttribute(before, address);
      link.classList.add("kuvo-quick");
      if (!address.endsWith("1")) link.setAttribute("href", `${address}1`);
    }
  };
  change();
  const changes = new MutationObserver(change);
  changes.observe(document.body, { childList: true, subtree: true });
  signal.addEventListener("abort", () => {
    changes.disconnect();
    for (const link of document.querySelectorAll(`[${before}]`)) {
      link.setAttribute("href", link.getAttribute(before) ?? "");
      link.removeAttribute(before);
      link.classList.remove("kuvo-quick");
    }
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((one) => one !== sheet);
  });
}
