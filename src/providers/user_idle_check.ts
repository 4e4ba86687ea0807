import { find, the } from "../config/registry.ts";
import { createStillLastActionCheck } from "../utils/last_action.ts";

/**
 * Returns a function that tells whether the user has done nothing since: no tap, no key press, still the same screen.
 * Check it before opening something after a delay, which could otherwise catch a tap meant for something else.
 */
export function createIdleSinceNowCheck(): () => boolean {
  const getCurrentScreen = () => {
    const { pages, dialogs } = the("Navigation");
    const browser = find("WebViewProvider");
    const browserState = [browser?.browserShowInForeground, browser?.currentTab];
    return [the("UserController").playerId, the("DrawerPageState").currentSection, pages, dialogs, ...browserState];
  };
  const initialScreen = getCurrentScreen();
  const hasNoLaterAction = createStillLastActionCheck();
  return () => hasNoLaterAction() && getCurrentScreen().every((part, at) => part === initialScreen[at]);
}
