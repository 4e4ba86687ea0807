/** The actions of the browser's floating button. Settings store an action as its place here. */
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
