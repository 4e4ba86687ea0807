/**
 * Tools on the game's web pages that have settings in the app. The settings of a tool stay hidden until a feature lists
 * the tool in its `register.ts`.
 */
export type PageTool =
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

const tools = new Set<PageTool>();

export const registerTool = (tool: PageTool) => void tools.add(tool);

export const hasTool = (tool: PageTool): boolean => tools.has(tool);

export const clearTools = () => tools.clear();
