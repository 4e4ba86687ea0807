import { platform } from "../../platform/platform.ts";

/** Whether the game's website serves this address, under whichever of its hosts. */
export function isOnGameSite(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const domain = new URL(platform().config.gameSite).hostname.replace(/^www\./, "");
  return `.${new URL(url).hostname}`.endsWith(`.${domain}`);
}

/** Whoever has this address soon enough is logged in by it: no tab keeps it. */
export const isLoginAddress = (url: string) => url.includes("/citywatch-auth.php?");

/** The player whom an address attacks. */
function attackedPlayer({ pathname, searchParams }: URL): number | undefined {
  if (!/loader2?\.php|page\.php/.test(pathname)) return undefined;
  if (!["attack", "getInAttack"].includes(searchParams.get("sid") ?? "")) return undefined;
  const id = searchParams.get("user2ID") ?? "";
  return /^\s*[+-]?\d+\s*$/.test(id) ? Number(id) : undefined;
}

const isHome = ({ pathname }: URL) => pathname === "/" || pathname === "/index.php";

/** Whether two addresses show the same page of the game: its home page, or the attack on one player. */
export function areUrlsEquivalent(first: string, second: string): boolean {
  if (first === second) return true;
  if (!URL.canParse(first) || !URL.canParse(second)) return false;
  const [a, b] = [new URL(first), new URL(second)];
  if (a.origin !== b.origin) return false;
  if (isHome(a) && isHome(b) && a.search === b.search) return true;
  const player = attackedPlayer(a);
  return player !== undefined && player === attackedPlayer(b);
}
