import { platform } from "../../platform/platform.ts";

/** Returns whether a URL belongs to the game's website, on any of its hosts. */
export function isOnGameSite(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const domain = new URL(platform().config.gameSite).hostname.replace(/^www\./, "");
  return `.${new URL(url).hostname}`.endsWith(`.${domain}`);
}

/**
 * Returns whether a URL logs in anybody who opens it, by a secret in the URL. Such URLs must not be saved with a tab.
 */
export const isAutoLoginUrl = (url: string) => url.includes("/citywatch-auth.php?");

/**
 * Returns whether opening a URL bails or busts a player out of jail, which costs money or nerve. When the user goes back,
 * the browser requests the page again, which would repeat that.
 */
export const isJailRescueUrl = (url: string) => /\/jailview\.php\?(.*&)?step=(buy|breakout)1(&|#|$)/.test(url);
/** Returns the URL of the jail's list in place of one that bails or busts a player out. Other URLs stay the same. */
export const replaceJailRescueUrl = (url: string) => (isJailRescueUrl(url) ? url.slice(0, url.indexOf("?")) : url);

/** Returns the id of the player whose attack page a URL shows. */
function getAttackedPlayerId({ pathname, searchParams }: URL): number | undefined {
  if (!/loader2?\.php|page\.php/.test(pathname)) return undefined;
  if (!["attack", "getInAttack"].includes(searchParams.get("sid") ?? "")) return undefined;
  const id = searchParams.get("user2ID") ?? "";
  return /^\s*[+-]?\d+\s*$/.test(id) ? Number(id) : undefined;
}

const hasHomePagePath = ({ pathname }: URL) => pathname === "/" || pathname === "/index.php";

/** Returns whether two URLs are equal, or show the same website's home page or the same player's attack page. */
export function areUrlsEquivalent(firstUrl: string, secondUrl: string): boolean {
  if (firstUrl === secondUrl) return true;
  if (!URL.canParse(firstUrl) || !URL.canParse(secondUrl)) return false;
  const [a, b] = [new URL(firstUrl), new URL(secondUrl)];
  if (a.origin !== b.origin) return false;
  if (hasHomePagePath(a) && hasHomePagePath(b) && a.search === b.search) return true;
  const playerId = getAttackedPlayerId(a);
  return playerId !== undefined && playerId === getAttackedPlayerId(b);
}
