/**
 * Tools on the game's pages that have settings on a page of the app. Their rows stay hidden until the feature that reads
 * them names the tool in its `register.ts`.
 */
export type PageTool =
  | "chatHighlight"
  | "cityShopsMax"
  /** Fixes of the foreign shops: details, basket, "BUY MAX". */
  | "foreignShops"
  | "gymWarnings"
  | "profileInfo"
  | "travelAnimation"
  /** The button that leads home from abroad. */
  | "travelHome"
  | "travelWarnings";

const tools = new Set<PageTool>();

export const registerTool = (tool: PageTool) => void tools.add(tool);

export const hasTool = (tool: PageTool): boolean => tools.has(tool);

export const clearTools = () => tools.clear();
