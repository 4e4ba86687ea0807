import { the } from "../../../config/registry.ts";
import { toCssColor } from "../../../utils/stored_color.ts";
import { type PageKit, withPageKit } from "./page_kit.ts";
import { createScriptModule } from "./script_module.ts";

/**
 * Runs in the game's web pages. Highlights chat messages that contain one of the words. The first word is the user's
 * own name; their messages get an outline.
 */
export function highlightChat(kit: PageKit, words: string[], background: string, outline: string) {
  kit.addStyles(`.kuvo-chat-highlight { background-color: ${background} !important }
    .kuvo-chat-outline { box-shadow: 0 0 0 1px ${outline} }`);
  const lowerCaseWords = words.map((word) => word.toLowerCase());
  const messages = "#chatRoot [class*='chat-box-body__'] [class*='chat-box-message__box__']";
  // The game adds its chat some time after the page has loaded.
  kit.runOnChanges(() => {
    for (const box of document.querySelectorAll(messages)) {
      const fullText = (box.firstElementChild?.tagName === "DIV" ? box.lastElementChild : box)?.textContent ?? "";
      const text = fullText.toLowerCase();
      const end = text.indexOf(":");
      const messageText = text.slice(end + 1);
      box.classList.toggle("kuvo-chat-outline", end > 0 && text.slice(0, end).trim() === lowerCaseWords[0]);
      box.classList.toggle(
        "kuvo-chat-highlight",
        lowerCaseWords.some((word) => messageText.includes(word)),
      );
    }
  });
}

/** Highlights chat messages that contain the user's name or one of their chosen words. */
export const chatHighlightModule = createScriptModule({
  name: "chatHighlight",
  getArguments() {
    const settings = the("SettingsProvider");
    const { playerName } = the("UserController");
    if (!settings.highlightChat || playerName === "") return null;
    const color = settings.highlightColor;
    return [[playerName, ...settings.highlightWordList], toCssColor(color), toCssColor((color | 0xff000000) >>> 0)];
  },
  run: withPageKit(highlightChat),
});
