/** The actions that the user can assign to the browser's floating button. Settings store an action's index. */
export const webviewFabActions = [
  "home",
  "back",
  "forward",
  "reload",
  "openTabsMenu",
  "closeCurrentTab",
  "closeBrowser",
] as const;

export type WebviewFabAction = (typeof webviewFabActions)[number];
