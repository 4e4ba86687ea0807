import { defineScriptModule } from "../../page/script_module.ts";

/**
 * Runs in trades. Reloads the page when the user taps a link to the open trade, e.g. in the chat. The browser itself
 * would do nothing, as the address stays the same.
 */
export function reloadOnLinkToOpenTrade(signal: AbortSignal) {
  const reloadIfOpenTrade = (event: MouseEvent) => {
    const link = (event.target as Element).closest<HTMLAnchorElement>("a[href*='step=view']");
    const opensInThisTab = !event.defaultPrevented && !event.ctrlKey && !event.metaKey && !event.shiftKey;
    if (opensInThisTab && link?.href === location.href && link.target !== "_blank") location.reload();
  };
  document.addEventListener("click", reloadIfOpenTrade, { signal });
}

export const reloadOnLinkToOpenTradeModule = defineScriptModule({
  uniqueScriptName: "openTradeLink",
  gamePages: ["trade"],
  getArgumentsIfEnabled: () => [],
  pageScript: reloadOnLinkToOpenTrade,
});
