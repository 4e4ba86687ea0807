/** What players notice of the newest version, the most important first. */
export const changes = [
  "The app remembers who you are: enter your key once in Settings.",
  "Drawer sections in your own order.",
  "Three themes, and an app bar at the top or at the bottom.",
];
