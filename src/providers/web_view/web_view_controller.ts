import { observable, runInAction } from "mobx";
import { platform } from "../../platform/platform.ts";
import type { NewView, WebViewEvent, WebViewQuestions, WebViews } from "../../platform/web_views.ts";
import { log } from "../../utils/log.ts";

type Answers = {
  [Q in keyof WebViewQuestions]?: (...args: Tail<Parameters<WebViewQuestions[Q]>>) => ReturnType<WebViewQuestions[Q]>;
};
type Tail<T extends unknown[]> = T extends [unknown, ...infer R] ? R : never;
type PerView = {
  [M in keyof WebViews]: WebViews[M] extends (view: string, ...rest: infer R) => infer Result
    ? (...rest: R) => Result
    : never;
};

/** The origin of a call to a handler. Reported by the engine, so web pages can't forge it. */
export interface HandlerCall {
  origin: string;
  url: string;
  isMainFrame: boolean;
}

export type WebViewHandler = (args: unknown[], call: HandlerCall) => unknown;

const controllers = new Map<string, WebViewController>();
let listening: (() => void)[] = [];

/** Connects to the platform interface once, and passes on events and requests to the controller of their view. */
function listenOnce() {
  if (listening.length > 0) return;
  const ask =
    <Q extends keyof WebViewQuestions>(question: Q, none: unknown) =>
    (view: string, ...rest: unknown[]) => {
      const answer = controllers.get(view)?.answers[question] as ((...args: unknown[]) => unknown) | undefined;
      return answer ? answer(...rest) : none;
    };
  const port = platform();
  const answer = port.answer.bind(port) as typeof port.answer;
  listening = [
    port.on("webView", (event) => controllers.get(event.view)?.onEvent(event)),
    answer("webView.navigate", ask("webView.navigate", true) as WebViewQuestions["webView.navigate"]),
    answer("webView.createWindow", ask("webView.createWindow", false) as WebViewQuestions["webView.createWindow"]),
    answer("webView.login", ask("webView.login", null) as WebViewQuestions["webView.login"]),
    answer("webView.dialog", ask("webView.dialog", { accept: false }) as WebViewQuestions["webView.dialog"]),
    answer("webView.handler", (view, { name, args, ...call }) => {
      const handler = controllers.get(view)?.handlers.get(name);
      if (!handler) throw new Error(`No handler named ${name}`);
      return handler(args, call);
    }),
  ];
}

/** Calls that load another page in a view. */
const moves: readonly (keyof WebViews)[] = ["load", "loadHtml", "goBack", "goForward"];
/** Calls that the engine hasn't confirmed yet, by view id: their number, and the URL of the last one. */
const sent = observable.map<string, { underWay: number; to: string | null }>();
/** Returns whether a view is about to load another page. User input could still reach the old one. */
export const isSentElsewhere = (view: string): boolean => (sent.get(view)?.underWay ?? 0) > 0;
export const sentTo = (view: string): string | null => sent.get(view)?.to ?? null;

function sends(view: string, move: Promise<unknown>, to: unknown) {
  const count = (by: 1 | -1, last?: string | null) =>
    runInAction(() => {
      const { underWay = 0, to = null } = sent.get(view) ?? {};
      sent.set(view, { underWay: underWay + by, to: last === undefined ? to : last });
    });
  count(1, typeof to === "string" ? to : null);
  const heard = () => count(-1);
  move.then(heard, heard);
}

/** Returns whether this run of the client uses the view. Views from an earlier run may still be open in the host. */
export const isInUse = (view: string): boolean => controllers.has(view);

/** Resets everything for tests, in which each platform interface needs new listeners. */
export function forgetControllers() {
  for (const stop of listening) stop();
  listening = [];
  controllers.clear();
}

/** Controls one view of the engine. Panels, scripts and handlers use it to reach their web page. */
export class WebViewController {
  readonly handlers = new Map<string, WebViewHandler>();
  answers: Answers = {};
  onEvent: (event: WebViewEvent) => void = () => undefined;
  private _gone = false;

  readonly id: string;

  constructor(id: string) {
    this.id = id;
    listenOnce();
    controllers.set(id, this);
  }

  /** The engine's functions for this view, e.g. `controller.view.load(url)`. */
  readonly view = new Proxy({} as PerView, {
    get:
      (_, name: keyof WebViews) =>
      (...rest: unknown[]) => {
        const answer = (platform().webViews[name] as (...args: unknown[]) => Promise<unknown>)(this.id, ...rest);
        if (moves.includes(name)) sends(this.id, answer, name === "load" ? rest[0] : null);
        return answer;
      },
  });

  /** Adds a handler that web pages can call. Replaces an earlier one with the same name. */
  addHandler(name: string, handler: WebViewHandler) {
    this.handlers.set(name, handler);
  }

  create(options: NewView) {
    return platform().webViews.create(this.id, options);
  }

  get isGone() {
    return this._gone;
  }

  dispose() {
    if (this._gone) return;
    this._gone = true;
    controllers.delete(this.id);
    runInAction(() => sent.delete(this.id));
    platform()
      .webViews.dispose(this.id)
      .catch((error) => log(`View ${this.id} was not closed: ${error}`));
  }
}
