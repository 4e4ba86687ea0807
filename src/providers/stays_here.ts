import { find, the } from "../config/registry.ts";
import { isStillLast } from "../utils/last_deed.ts";

/**
 * For what opens only once an answer is there: tells whether the player has stayed where they are since, and done nothing
 * else. What opened over their next deed would take taps that are meant for that.
 */
export function staysHere(): () => boolean {
  const place = () => {
    const { pages, dialogs } = the("Navigation");
    const browser = find("WebViewProvider");
    const shown = [browser?.browserShowInForeground, browser?.currentTab];
    return [the("UserController").playerId, the("DrawerPageState").section, pages, dialogs, ...shown];
  };
  const before = place();
  const isLast = isStillLast();
  return () => isLast() && place().every((part, at) => part === before[at]);
}
