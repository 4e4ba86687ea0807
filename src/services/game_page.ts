import { platform } from "../platform/platform.ts";

/** The paths of the game's pages for which the app has tools. The first match counts. */
const pathPatterns = {
  items: /^item\.php/,
  crimes: /^(?:crimes\.php|page\.php\?sid=crimes)/,
  gym: /^gym\.php/,
  hunting: /^index\.php\?page=hunting/,
  city: /^city\.php/,
  jail: /^jailview\.php/,
  bounties: /^bounties\.php/,
  shops: /^(?:shops|bigalgunshop)\.php/,
  /** The travel agency at home, or the shop abroad. */
  travel: /^(?:travelagency\.php|page\.php\?sid=travel\b)/,
  trade: /^trade\.php/,
  properties: /^properties\.php/,
  companies: /^companies\.php/,
  armoury: /^factions\.php\?step=your\b.*[#/&?]tab=armoury/,
  factionCrimes: /^factions\.php\?step=your\b.*\/tab=crimes/,
  faction: /^factions\.php/,
  /** The page where users add items to their own bazaar. */
  bazaarAdd: /^bazaar\.php#?\/?add/,
  bazaar: /^bazaar\.php.*userId=/,
  profile: /^profiles\.php\?(?:XID|NID)=/,
  attack: /^(?:(?:loader|page)\.php\?sid=attack|loader2\.php\?sid=getInAttack)&user2ID=/,
  newThread: /^forums\.php#\/?p=newthread/,
} satisfies Record<string, RegExp>;

export type GamePageKind = keyof typeof pathPatterns;

/** Headings that identify a page where the game may show something else at the same address, such as an error. */
const expectedHeadingPatterns: Partial<Record<GamePageKind, RegExp>> = {
  items: /items/i,
  crimes: /crimes/i,
  gym: /gym/i,
  city: /^(?!.*raceway).*city/i,
  trade: /trade/i,
  properties: /propert/i,
};

/** Headings of the login, error and validation pages, which can appear at any address. */
const loginOrErrorHeadingPattern = /^(?:log ?in|error|please validate.*)$/i;

export interface GamePageKindAndId {
  kind: GamePageKind;
  /** The id of the player, faction or trade that the page shows; null if the address contains none. */
  idInUrl: number | null;
}

const idInUrlPattern = /[?&#/](?:XID|user2ID|userId|ID)=(\d+)/;

/**
 * Returns which of the game's pages in `pathPatterns` a tab shows, or null for any other page. The heading is empty
 * while it isn't known yet.
 */
export function getGamePage(url: string, heading = ""): GamePageKindAndId | null {
  const { gameSite } = platform().config;
  if (!url.startsWith(`${gameSite}/`)) return null;
  const path = url.slice(gameSite.length + 1);
  const name = (Object.keys(pathPatterns) as GamePageKind[]).find((one) => pathPatterns[one].test(path));
  if (
    !name ||
    loginOrErrorHeadingPattern.test(heading) ||
    (heading !== "" && expectedHeadingPatterns[name]?.test(heading) === false)
  )
    return null;
  const id = Number(idInUrlPattern.exec(path)?.[1]);
  return { kind: name, idInUrl: Number.isSafeInteger(id) && id > 0 ? id : null };
}

/**
 * Returns JavaScript code that checks whether the web page in which it runs is of the same kind as the one at `url`,
 * and so has the same tools. The code accepts any page if the app has no tool for the one at `url`.
 */
export function createPageKindCheck(url: string): string {
  const kind = getGamePage(url)?.kind;
  return kind ? `${pathPatterns[kind]}.test(location.href.slice(location.origin.length + 1))` : "true";
}
