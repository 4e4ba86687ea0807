import { platform } from "../platform/platform.ts";
import { getGameUrl } from "./open_link.ts";

const webSchemePattern = /^https?:\/\//i;
/** An address of the local game's website, on any port. */
const localGameUrlPattern = /^http:\/\/www\.zendra\.localhost(?::\d+)?(?=[/?#]|$)/;

/**
 * Changes http addresses to https, except for those that are http in the configuration, as for the local game. Also
 * accepts "Https:", which phone keyboards produce.
 */
export function toHttpsUnlessConfiguredAsHttp(address: string): string {
  const text = address.replace(/^https?:/i, (scheme) => scheme.toLowerCase());
  if (!text.startsWith("http:")) return text;
  const { gameSite, gameApi, serviceUrls } = platform().config;
  // Converts an address of any local game, e.g. from a restored tab, to the same page of the present game.
  if (localGameUrlPattern.test(text)) return text.replace(localGameUrlPattern, gameSite);
  const httpOrigins = [gameSite, gameApi, ...Object.values(serviceUrls)].flatMap((serviceAddress) =>
    URL.canParse(serviceAddress) && serviceAddress.startsWith("http:") ? [new URL(serviceAddress).origin] : [],
  );
  return text.replace(/^http:\/\/[^/?#\s]*/, (origin) =>
    httpOrigins.includes(origin.toLowerCase()) ? origin : origin.replace("http", "https"),
  );
}

/** Completes an address that the user has typed; "gym.php" becomes the game's page. Returns null for an empty text. */
export function completeTypedAddress(typed: string): string | null {
  const text = typed.replaceAll(" ", "");
  if (text === "") return null;
  if (/^\/?[\w-]+\.php/i.test(text)) return getGameUrl(text);
  return webSchemePattern.test(text) ? toHttpsUnlessConfiguredAsHttp(text) : `https://${text}`;
}

/** Returns an error message if the typed text isn't a web address, else "". */
export function getAddressFormatError(typed: string): string {
  const address = completeTypedAddress(typed);
  if (address === null) return "Cannot be empty!";
  const text = typed.trim();
  // Whether the text has a scheme such as "mailto:" instead of a web address. Digits after the colon are a port, as in
  // "localhost:8080".
  const isOtherScheme = /^(?!https?:)[a-z][a-z\d+.-]*:(?!\d)/i.test(text);
  const host = URL.canParse(address) ? new URL(address).host : "";
  // Whether the host has a dot or a port, or is "localhost". A single word such as "gym" only counts as an address
  // after "http://" or "https://".
  const isAddressLike = webSchemePattern.test(text) || /[.:]|^localhost$/.test(host);
  return isOtherScheme || host === "" || !isAddressLike ? "Not a web address!" : "";
}
