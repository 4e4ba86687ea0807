import { find } from "../config/registry.ts";
import type { BrowserTapType } from "../models/browser/browser_tap_type.ts";
import { platform } from "../platform/platform.ts";
import { unawaited } from "../utils/unawaited.ts";

/** An address of the game's website from a path: "gym.php". */
export const gameUrl = (path: string): string => `${platform().config.gameSite}/${path.replace(/^\//, "")}`;

export const attackUrl = (playerId: number | string): string => gameUrl(`page.php?sid=attack&user2ID=${playerId}`);

/** Opens an address where the player likes pages to open. */
export function openLink(url: string, tap: BrowserTapType = "short") {
  const browser = find("WebViewProvider");
  if (browser) unawaited(browser.openBrowserPreference(tap, url), "open link");
  else platform().hand.openOutside(url);
}

/** A link and how the player tapped on it. */
export interface TappedLink {
  url: string;
  shortTap: boolean;
}

export const openTapped = ({ url, shortTap }: TappedLink) => openLink(url, shortTap ? "short" : "long");
