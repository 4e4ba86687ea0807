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

const registeredToolNames = new Set<WebPageToolName>();

export const registerWebPageTool = (tool: WebPageToolName) => void registeredToolNames.add(tool);

export const isWebPageToolRegistered = (tool: WebPageToolName): boolean => registeredToolNames.has(tool);

export const clearRegisteredWebPageTools = () => registeredToolNames.clear();
