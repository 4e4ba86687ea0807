import { find } from "../config/registry.ts";
import type { BrowserTapType } from "../models/browser/browser_tap_type.ts";
import { platform } from "../platform/platform.ts";
import { unawaited } from "../utils/unawaited.ts";

/** Returns the full address for a path of the game's website, such as "gym.php". */
export const getGameUrl = (path: string): string => `${platform().config.gameSite}/${path.replace(/^\//, "")}`;

export const getAttackUrl = (playerId: number | string): string =>
  getGameUrl(`page.php?sid=attack&user2ID=${playerId}`);

/**
 * Opens an address in the browser that the user has chosen in the settings. In the in-app browser, `tap` decides
 * whether the page opens in full screen. Resolves to false if the user stays on a web page that asked before being left.
 */
export async function openLinkUnlessUserStays(url: string, tap: BrowserTapType): Promise<boolean> {
  const browser = find("WebViewProvider");
  if (browser) return browser.openBrowserPreference(tap, url);
  platform().clientDevice.openUrlExternally(url);
  return true;
}

/** The same as `openLinkUnlessUserStays`, for callers that don't need the result. */
export const openLink = (url: string, tap: BrowserTapType = "short") =>
  unawaited(openLinkUnlessUserStays(url, tap), "open link");

/** A tapped link, and whether it was a short or a long tap. */
export interface TappedLink {
  url: string;
  shortTap: boolean;
}

export const openTappedLink = ({ url, shortTap }: TappedLink) => openLink(url, shortTap ? "short" : "long");
