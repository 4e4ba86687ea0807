import { platform } from "../../platform/platform.ts";

/** Returns whether a URL belongs to the game's website, on any of its hosts. */
export function isOnGameSite(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const domain = new URL(platform().config.gameSite).hostname.replace(/^www\./, "");
  return `.${new URL(url).hostname}`.endsWith(`.${domain}`);
}

/** Returns whether a URL logs its visitor in. Such URLs must not be saved with a tab. */
export const isLoginAddress = (url: string) => url.includes("/citywatch-auth.php?");

/** Returns the id of the player whose attack page a URL shows. */
function attackedPlayer({ pathname, searchParams }: URL): number | undefined {
  if (!/loader2?\.php|page\.php/.test(pathname)) return undefined;
  if (!["attack", "getInAttack"].includes(searchParams.get("sid") ?? "")) return undefined;
  const id = searchParams.get("user2ID") ?? "";
  return /^\s*[+-]?\d+\s*$/.test(id) ? Number(id) : undefined;
}

const isHome = ({ pathname }: URL) => pathname === "/" || pathname === "/index.php";

/** Returns whether two URLs show the same page of the game: the home page, or the attack page of one player. */
export function areUrlsEquivalent(first: string, second: string): boolean {
  if (first === second) return true;
  if (!URL.canParse(first) || !URL.canParse(second)) return false;
  const [a, b] = [new URL(first), new URL(second)];
  if (a.origin !== b.origin) return false;
  if (isHome(a) && isHome(b) && a.search === b.search) return true;
  const player = attackedPlayer(a);
  return player !== undefined && player === attackedPlayer(b);
}
