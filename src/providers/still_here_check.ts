import { find, the } from "../config/registry.ts";
import { trackLaterActions } from "../utils/last_action.ts";

/**
 * Returns a function that tells whether the player has stayed in the same place and tapped nothing since. Check it
 * before opening something after a delay, which could otherwise catch a tap meant for something else.
 */
export function createStillHereCheck(): () => boolean {
  const getPlace = () => {
    const { pages, dialogs } = the("Navigation");
    const browser = find("WebViewProvider");
    const browserState = [browser?.browserShowInForeground, browser?.currentTab];
    return [the("UserController").playerId, the("DrawerPageState").section, pages, dialogs, ...browserState];
  };
  const initialPlace = getPlace();
  const isLast = trackLaterActions();
  return () => isLast() && getPlace().every((part, at) => part === initialPlace[at]);
}
