/*
 * Lets a player see their API keys and create further ones on a page of the website. The form
 * handler checks the limit, derives a key from the player's id and the number of keys already
 * added, and appends it to `moreKeys`. The page then lists the player's first key followed by the
 * added ones in order of creation.
 */
import { seededInteger } from "../seeded_random.ts";
import { html } from "../site/html.ts";
import { drawButton, drawPostForm } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";

/**
 * Merges the field into the shared `Player` type. The getter in `initialPlayerValueGetters` must
 * stay with it, because a saved player without the field would make the spread and `length` below
 * fail.
 */
declare module "../state.ts" {
  interface Player {
    /** Further API keys that the player has created. */
    moreKeys: string[];
  }
}

/**
 * Leaves out l, o, I, O, 0 and 1, which are easily confused when a key is read or typed. The 56
 * characters that remain have the indexes 0 to 55.
 */
const keyCharacters = "abcdefghijkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789";

/**
 * The seed contains the current length of `moreKeys`, so a player's next key differs from the one
 * before only because the list has grown in between. Call this before the new key is added, and
 * add the key before calling it again.
 */
function createApiKeyText({ id, moreKeys }: Player): string {
  // The position `n` is part of the seed; without it, all 16 characters would be drawn from the
  // same seed.
  const randomCharacter = (_: unknown, n: number) =>
    keyCharacters[seededInteger(0, keyCharacters.length - 1, "key", id, moreKeys.length, n)];
  return Array.from({ length: 16 }, randomCharacter).join("");
}

export const apiKeysPageSubject: Subject = {
  initialPlayerValueGetters: { moreKeys: () => [] },
  pages: [
    {
      path: "preferences.php",
      title: "API Keys",
      draw: ({ player }) => html`<p>Programs that ask the game in your name need one of these.</p>
      <ul>${[player.key, ...player.moreKeys].map((key) => html`<li><code>${key}</code></li>`)}</ul>
      ${drawPostForm(drawButton("Make a new key", "make", "key"))}`,
      handleForm({ player }) {
        // Counts only the added keys, so the page can list up to 11 with the player's first one.
        if (player.moreKeys.length >= 10) return "You have enough keys.";
        // The key is created before `push` lengthens the list: the first added key is seeded with
        // 0, the second with 1.
        player.moreKeys.push(createApiKeyText(player));
        // Holds because `push` appends and the page lists `moreKeys` after `player.key`.
        return "Your new key is the last one of the list.";
      },
    },
  ],
  cityMapEntries: [["Getting by", "preferences.php", "API keys"]],
};
