import { the } from "../../../../config/registry.ts";
import { toCssColor } from "../../../../utils/stored_color.ts";
import { type PageScriptHelpers, wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";

/**
 * Runs in the game's web pages. Highlights chat messages that contain one of the words. The first word is the user's
 * name; messages that the user has written get an outline.
 */
export function highlightChatMessagesWithWords(
  helpers: PageScriptHelpers,
  words: string[],
  backgroundColor: string,
  outlineColor: string,
) {
  helpers.addStyles(`.kuvo-chat-highlight { background-color: ${backgroundColor} !important }
    .kuvo-chat-outline { box-shadow: 0 0 0 1px ${outlineColor} }`);
  const lowerCaseWords = words.map((word) => word.toLowerCase());
  const messageSelector = "#chatRoot [class*='chat-box-body__'] [class*='chat-box-message__box__']";
  // Checks again after each change, as the game adds its chat some time after the page has loaded.
  helpers.runOnChanges(() => {
    for (const messageBox of document.querySelectorAll(messageSelector)) {
      const fullText =
        (messageBox.firstElementChild?.tagName === "DIV" ? messageBox.lastElementChild : messageBox)?.textContent ?? "";
      const text = fullText.toLowerCase();
      const nameEnd = text.indexOf(":");
      const messageText = text.slice(nameEnd + 1);
      messageBox.classList.toggle(
        "kuvo-chat-outline",
        nameEnd > 0 && text.slice(0, nameEnd).trim() === lowerCaseWords[0],
      );
      messageBox.classList.toggle(
        "kuvo-chat-highlight",
        lowerCaseWords.some((word) => messageText.includes(word)),
      );
    }
  });
}

/** Highlights chat messages that contain the user's name or one of their chosen words. */
export const chatHighlightModule = defineScriptModule({
  uniqueScriptName: "chatHighlight",
  getArgumentsIfEnabled() {
    const settings = the("SettingsProvider");
    const { playerName } = the("UserController");
    if (!settings.highlightChat || playerName === "") return null;
    const color = settings.highlightColor;
    return [[playerName, ...settings.highlightWordList], toCssColor(color), toCssColor((color | 0xff000000) >>> 0)];
  },
  pageScript: wrapScriptWithHelpers(highlightChatMessagesWithWords),
});
