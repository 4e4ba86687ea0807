import { the } from "../../../config/registry.ts";
import { cssColor } from "../../../utils/stored_color.ts";
import { whileOn } from "./while_on.ts";

/** Runs in the game's pages. The first word is the player's own name: their messages get an outline. */
export function highlightChat(signal: AbortSignal, words: string[], background: string, outline: string) {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`.kuvo-chat-highlight { background-color: ${background} !important }
    .kuvo-chat-outline { box-shadow: 0 0 0 1px ${outline} }`);
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  const wanted = words.map((word) => word.toLowerCase());
  const mark = () => {
    for (const box of document.querySelectorAll("[class*='chat-box-body__'] [class*='chat-box-message__box__']")) {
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
  };
  const messages = new MutationObserver(mark);
  // The game brings its chat some time after the page.
  let looks = 0;
  const look = () => {
    const chat = document.querySelector("#chatRoot");
    if (!chat && ++looks < 22) return;
    clearInterval(timer);
    if (!chat) return;
    mark();
    messages.observe(chat, { childList: true, subtree: true });
  };
  const timer = setInterval(look, 500);
  look();
  signal.addEventListener("abort", () => {
    clearInterval(timer);
    messages.disconnect();
    sheet.replaceSync("");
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
  run: highlightChat,
});
