import { the } from "../../../config/registry.ts";
import { cssColor } from "../../../utils/stored_color.ts";
import { type PageKit, withKit } from "./page_kit.ts";
import { whileOn } from "./while_on.ts";

/** Runs in the game's pages. The first word is the player's own name: their messages get an outline. */
export function highlightChat(kit: PageKit, words: string[], background: string, outline: string) {
  kit.dress(`.kuvo-chat-highlight { background-color: ${background} !important }
    .kuvo-chat-outline { box-shadow: 0 0 0 1px ${outline} }`);
  const wanted = words.map((word) => word.toLowerCase());
  const messages = "#chatRoot [class*='chat-box-body__'] [class*='chat-box-message__box__']";
  // The game brings its chat some time after the page.
  kit.keep(() => {
    for (const box of document.querySelectorAll(messages)) {
      const whole = (box.firstElementChild?.tagName === "DIV" ? box.lastElementChild : box)?.textContent ?? "";
      const text = whole.toLowerCase();
      const end = text.indexOf(":");
      const said = text.slice(end + 1);
      box.classList.toggle("kuvo-chat-outline", end > 0 && text.slice(0, end).trim() === wanted[0]);
      box.classList.toggle(
        "kuvo-chat-highlight",
        wanted.some((word) => said.includes(word)),
      );
    }
  });
}

/** Messages that name the player, or another word of theirs, stand out in the game's chat. */
export const chatHighlightModule = whileOn({
  name: "chatHighlight",
  given() {
    const settings = the("SettingsProvider");
    const { playerName } = the("UserController");
    if (!settings.highlightChat || playerName === "") return null;
    const color = settings.highlightColor;
    return [[playerName, ...settings.highlightWordList], cssColor(color), cssColor((color | 0xff000000) >>> 0)];
  },
  run: withKit(highlightChat),
});
