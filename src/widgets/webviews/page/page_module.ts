import type { WebViewEvent } from "../../../platform/web_views.ts";
import type { WebViewFullState } from "./web_view_full_state.ts";

/**
 * One concern of a tab's page: its panels, its fixes, chaining, downloads. Each has a file of its own and joins in at the
 * moments of a page load; the list in `page_modules.ts` is also their order. A moment that fails is logged and the next
 * module goes on.
 */
export interface PageModule {
  /** The page begins to change; its content is still the old or an empty one. */
  onLoadStart?(url: string): void | Promise<void>;
  /** 0 to 100. */
  onProgress?(percent: number): void | Promise<void>;
  /** The page is there. */
  onLoadStop?(url: string): void | Promise<void>;
  /** The address changed, also within a page. */
  onAddress?(url: string): void;
  /** Something that the page loaded. */
  onResource?(resource: { url: string; initiatorType: string }): void;
  /** What else the engine tells: files that the page gives or wants. */
  onEvent?(event: WebViewEvent): void | Promise<void>;
  dispose?(): void;
}

export type MakePageModule = (page: WebViewFullState) => PageModule;
