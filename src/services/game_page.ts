import { platform } from "../platform/platform.ts";

/** The game's pages that the app has something for, each with its addresses. The first that fits counts. */
const addresses = {
  items: /^item\.php/,
  crimes: /^(?:crimes\.php|page\.php\?sid=crimes)/,
  gym: /^gym\.php/,
  hunting: /^index\.php\?page=hunting/,
  city: /^city\.php/,
  jail: /^jailview\.php/,
  bounties: /^bounties\.php/,
  shops: /^(?:shops|bigalgunshop)\.php/,
  /** The agency at home, the shop abroad. */
  travel: /^(?:travelagency\.php|page\.php\?sid=travel\b)/,
  trade: /^trade\.php/,
  properties: /^properties\.php/,
  companies: /^companies\.php/,
  armoury: /^factions\.php\?step=your\b.*[#/&?]tab=armoury/,
  factionCrimes: /^factions\.php\?step=your\b.*\/tab=crimes/,
  faction: /^factions\.php/,
  /** The player's own, where items are added. */
  bazaarAdd: /^bazaar\.php#?\/?add/,
  bazaar: /^bazaar\.php.*userId=/,
  profile: /^profiles\.php\?(?:XID|NID)=/,
  attack: /^(?:(?:loader|page)\.php\?sid=attack|loader2\.php\?sid=getInAttack)&user2ID=/,
  newThread: /^forums\.php#\/?p=newthread/,
} satisfies Record<string, RegExp>;

export type GamePageName = keyof typeof addresses;

/** At some addresses the game shows other pages, too, or says why it doesn't: their headings tell. */
const headings: Partial<Record<GamePageName, RegExp>> = {
  items: /items/i,
  crimes: /crimes/i,
  gym: /gym/i,
  city: /^(?!.*raceway).*city/i,
  trade: /trade/i,
  properties: /propert/i,
};

/** What may stand in the place of any of them. */
const elsewhere = /^(?:log ?in|error|please validate.*)$/i;

export interface GamePage {
  name: GamePageName;
  /** The player or trade that it is about; null: the address names none. */
  id: number | null;
}

const idIn = /[?&#/](?:XID|user2ID|userId|ID)=(\d+)/;

/** Which page of the game a tab shows. An empty heading isn't known yet. */
export function gamePageOf(url: string, heading = ""): GamePage | null {
  const { gameSite } = platform().config;
  if (!url.startsWith(`${gameSite}/`)) return null;
  const path = url.slice(gameSite.length + 1);
  const name = (Object.keys(addresses) as GamePageName[]).find((one) => addresses[one].test(path));
  if (!name || elsewhere.test(heading) || (heading !== "" && headings[name]?.test(heading) === false)) return null;
  const id = Number(idIn.exec(path)?.[1]);
  return { name, id: Number.isSafeInteger(id) && id > 0 ? id : null };
}
