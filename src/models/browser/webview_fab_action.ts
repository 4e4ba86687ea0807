/** The actions of the browser's floating button. Settings store the index in this list. */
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
