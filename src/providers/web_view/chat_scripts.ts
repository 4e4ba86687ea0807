/** Page scripts. They end with a value, so that whoever runs them has an answer. */
const onChats = (change: string) =>
  `(() => {
  try {
    for (const chat of document.querySelectorAll("[class*='chat-app-container_'], #chatRoot")) chat.style.${change};
  } catch {}
  return 123;
})()`;

export const hideChats = onChats('setProperty("display", "none", "important")');
export const showChats = onChats('removeProperty("display")');
