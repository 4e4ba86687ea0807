import { platform } from "../platform/platform.ts";
import { gameUrl } from "./open_link.ts";

const web = /^https?:\/\//i;
/** The small game's website, whichever port it had. */
const smallGame = /^http:\/\/www\.zendra\.localhost(?::\d+)?(?=[/?#]|$)/;

/**
 * Pages open by https. Addresses that the configuration itself gives as http stay so: a local game has no other. "Https:",
 * as a phone's keyboard begins it, is the same.
 */
export function secureAddress(address: string): string {
  const text = address.replace(/^https?:/i, (scheme) => scheme.toLowerCase());
  if (!text.startsWith("http:")) return text;
  const { localGame, gameSite, gameApi, services } = platform().config;
  // What the player kept of it, such as tabs, leads to the same pages of the real game once they play that.
  if (!localGame && smallGame.test(text)) return text.replace(smallGame, gameSite);
  const local = [gameSite, gameApi, ...Object.values(services)].flatMap((known) =>
    URL.canParse(known) && known.startsWith("http:") ? [new URL(known).origin] : [],
  );
  return text.replace(/^http:\/\/[^/?#\s]*/, (origin) =>
    local.includes(origin.toLowerCase()) ? origin : origin.replace("http", "https"),
  );
}

/** What the player typed as an address, made whole; "gym.php" is the game's. Null: nothing was typed. */
export function typedAddress(typed: string): string | null {
  const text = typed.replaceAll(" ", "");
  if (text === "") return null;
  if (/^\/?[\w-]+\.php/i.test(text)) return gameUrl(text);
  return web.test(text) ? secureAddress(text) : `https://${text}`;
}

/** Why what the player typed leads nowhere. Empty: it is an address of the web. */
export function addressFault(typed: string): string {
  const address = typedAddress(typed);
  if (address === null) return "Cannot be empty!";
  const text = typed.trim();
  // Made a web address, "mailto:" and its like would lead nowhere; behind a server's name stands its port.
  const isOther = /^(?!https?:)[a-z][a-z\d+.-]*:(?!\d)/i.test(text);
  const host = URL.canParse(address) ? new URL(address).host : "";
  // A lone word is a search, unless the player says otherwise.
  const isNamed = web.test(text) || /[.:]|^localhost$/.test(host);
  return isOther || host === "" || !isNamed ? "Not a web address!" : "";
}
