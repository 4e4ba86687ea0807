/** What is new for users in the latest version, the most important change first. */
export const latestChanges = [
  "The app remembers who you are: enter your key once in Settings.",
  "A browser on the game's website, with tabs, userscripts and tools above the pages.",
  "Chaining: targets, the war, retaliation, and a watcher that warns you before the chain breaks.",
  "Drawer sections in your own order.",
  "Three themes, and an app bar at the top or at the bottom.",
];
