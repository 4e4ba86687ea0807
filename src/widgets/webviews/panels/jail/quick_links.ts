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
  const before = new Map<Element, string>();
  const change = () => {
    for (const link of before.keys()) if (!link.isConnected) before.delete(link);
    for (const link of document.querySelectorAll(links)) {
      const address = link.getAttribute("href");
      if (!address || before.has(link)) continue;
      before.set(link, address);
      link.classList.add("kuvo-quick");
      if (!address.endsWith("1")) link.setAttribute("href", `${address}1`);
    }
  };
  change();
  const changes = new MutationObserver(change);
  changes.observe(document.body, { childList: true, subtree: true });
  signal.addEventListener("abort", () => {
    changes.disconnect();
    for (const [link, address] of before) {
      link.setAttribute("href", address);
      link.classList.remove("kuvo-quick");
    }
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((one) => one !== sheet);
  });
}
