/**
 * Creates a page script that changes the style of the game's chat. The script returns a value, so that the caller can
 * tell that it has run.
 */
const createChatScript = (styleChange: string) =>
  `(() => {
  try {
    for (const chat of document.querySelectorAll("[class*='chat-app-container_'], #chatRoot")) chat.style.${styleChange};
  } catch {}
  return 123;
})()`;

export const hideChatsScript = createChatScript('setProperty("display", "none", "important")');
export const showChatsScript = createChatScript('removeProperty("display")');
