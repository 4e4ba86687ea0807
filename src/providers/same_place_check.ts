import { find, the } from "../config/registry.ts";
import { trackLaterActions } from "../utils/last_action.ts";

/**
 * Returns a function that tells whether the player has stayed in the same place and tapped nothing since. Check it
 * before opening something after a delay, which could otherwise catch a tap meant for something else.
 */
export function createSamePlaceCheck(): () => boolean {
  const getCurrentPlace = () => {
    const { pages, dialogs } = the("Navigation");
    const browser = find("WebViewProvider");
    const browserState = [browser?.browserShowInForeground, browser?.currentTab];
    return [the("UserController").playerId, the("DrawerPageState").currentSection, pages, dialogs, ...browserState];
  };
  const initialPlace = getCurrentPlace();
  const hasNoLaterAction = trackLaterActions();
  return () => hasNoLaterAction() && getCurrentPlace().every((part, at) => part === initialPlace[at]);
}
