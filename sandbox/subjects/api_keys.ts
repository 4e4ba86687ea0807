import { between } from "../chance.ts";
import { html } from "../site/html.ts";
import { button, form } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";

declare module "../state.ts" {
  interface Player {
    /** Keys that they made beside their first one. */
    moreKeys: string[];
  }
}

const signs = "abcdefghijkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789";

function newKey({ id, moreKeys }: Player): string {
  const sign = (_: unknown, n: number) => signs[between(0, signs.length - 1, "key", id, moreKeys.length, n)];
  return Array.from({ length: 16 }, sign).join("");
}

export const apiKeys: Subject = {
  player: { moreKeys: () => [] },
  pages: [
    {
      path: "preferences.php",
      title: "API Keys",
      draw: ({ player }) => html`<p>Programs that ask the game in your name need one of these.</p>
      <ul>${[player.key, ...player.moreKeys].map((key) => html`<li><code>${key}</code></li>`)}</ul>
      ${form(button("Make a new key", "make", "key"))}`,
      act({ player }) {
        if (player.moreKeys.length >= 10) return "You have enough keys.";
        player.moreKeys.push(newKey(player));
        return "Your new key is the last one of the list.";
      },
    },
  ],
  map: [["Getting by", "preferences.php", "API keys"]],
};
