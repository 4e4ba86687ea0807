import type { WebviewHandlers } from "./webview_handlers.ts";

type HandlerNamesOf<Handlers> = Handlers extends unknown ? Extract<keyof Handlers, string> : never;
type PageHandlers = ReturnType<(typeof WebviewHandlers)[keyof typeof WebviewHandlers]>;

/**
 * The object through which scripts in web pages call the app's handlers. `ModuleHandlers`: the handlers that a page
 * module adds for its own scripts.
 */
export interface PageBridge<ModuleHandlers = never> {
  callHandler(name: HandlerNamesOf<PageHandlers | ModuleHandlers>, ...args: unknown[]): Promise<unknown>;
}
