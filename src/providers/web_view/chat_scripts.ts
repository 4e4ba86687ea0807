import { createPageScript } from "../../utils/page_script.ts";

/**
 * Runs in web pages. Hides or shows the game's chat, also one that the page adds later. Returns a value, so that the
 * caller can tell that the script has run.
 */
function setChatHidden(isHidden: boolean) {
  try {
    const page = window as unknown as { __zendrakuvo?: { chatHidingStyles?: CSSStyleSheet } };
    page.__zendrakuvo ??= {};
    page.__zendrakuvo.chatHidingStyles ??= new CSSStyleSheet();
    const hidingStyles = page.__zendrakuvo.chatHidingStyles;
    // Uses an attribute selector: `#chatRoot` wouldn't match in a page without a doctype if this runs before it loads.
    hidingStyles.replaceSync("[class*='chat-app-container_'], [id='chatRoot'] { display: none !important }");
    const otherStyles = document.adoptedStyleSheets.filter((one) => one !== hidingStyles);
    document.adoptedStyleSheets = isHidden ? [...otherStyles, hidingStyles] : otherStyles;
  } catch {}
  return 123;
}

export const hideChatsScript = createPageScript(setChatHidden, true);
export const showChatsScript = createPageScript(setChatHidden, false);
