import { platform } from "../platform/platform.ts";
import { gameUrl } from "./open_link.ts";

/** Pages open by https. Addresses that the configuration itself gives as http stay so: a local game has no other. */
export function secureAddress(address: string): string {
  if (!/^http:/i.test(address)) return address;
  const { gameSite, gameApi, services } = platform().config;
  const local = [gameSite, gameApi, ...Object.values(services)].flatMap((known) =>
    URL.canParse(known) && known.startsWith("http:") ? [new URL(known).origin] : [],
  );
  return address.replace(/^http:\/\/[^/?#\s]*/i, (origin) =>
    local.includes(origin.toLowerCase()) ? origin : origin.replace(/^http/i, "https"),
  );
}

/** What the player typed as an address, made whole; "gym.php" is the game's. Null: nothing was typed. */
export function typedAddress(typed: string): string | null {
  const text = typed.replaceAll(" ", "");
  if (text === "") return null;
  if (/^\/?[\w-]+\.php/i.test(text)) return gameUrl(text);
  return /^https?:\/\//i.test(text) ? secureAddress(text) : `https://${text}`;
}
