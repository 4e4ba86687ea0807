/**
 * Tools on the game's web pages that have settings in the app. The settings of a tool stay hidden until a feature lists
 * the tool in its `register.ts`.
 */
export type WebPageToolName =
  | "chatHighlight"
  | "cityShopsMax"
  /** Improvements of the foreign shops: hidden item details, quantity field, "BUY MAX" button. */
  | "foreignShops"
  | "gymWarnings"
  | "profileInfo"
  | "travelAnimation"
  /** The button for travelling home from abroad. */
  | "travelHome"
  | "travelWarnings";

const registeredTools = new Set<WebPageToolName>();

export const registerWebPageTool = (tool: WebPageToolName) => void registeredTools.add(tool);

export const isWebPageToolRegistered = (tool: WebPageToolName): boolean => registeredTools.has(tool);

export const clearRegisteredWebPageTools = () => registeredTools.clear();
