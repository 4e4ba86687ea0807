import type { WebViewEvent, WebViewRequestsToClient } from "../../platform/web_views.ts";
import type { WebPageQuestions } from "./web_page_questions.ts";

/** Answers to the engine's questions about one view, such as whether the view may navigate. */
type EngineRequestHandlers = {
  [Q in keyof WebViewRequestsToClient]?: (
    ...args: WithoutFirstElement<Parameters<WebViewRequestsToClient[Q]>>
  ) => ReturnType<WebViewRequestsToClient[Q]>;
};
type WithoutFirstElement<T extends unknown[]> = T extends [unknown, ...infer R] ? R : never;

/** The web page or frame that called a handler. Reported by the engine, so web pages can't forge it. */
export interface CallingPageOrFrame {
  origin: string;
  url: string;
  isMainFrame: boolean;
}

/** A function of the app that web pages can call. */
export type WebPageCallHandler = (args: unknown[], caller: CallingPageOrFrame) => unknown;

/** What handles the events and requests of one view. */
export interface ViewHandlers {
  /** Functions that web pages can call, by name. */
  readonly handlers: ReadonlyMap<string, WebPageCallHandler>;
  readonly engineRequestHandlers: EngineRequestHandlers;
  readonly questions: WebPageQuestions;
  handleEvent(event: WebViewEvent): void;
}

/**
 * The handlers of all views that this run of the client uses. Views from an earlier run, which may still be open in the
 * host, have none.
 */
export const viewHandlersById = new Map<string, ViewHandlers>();
