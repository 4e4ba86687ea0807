import { observable, runInAction } from "mobx";
import { platform } from "../../platform/platform.ts";
import type {
  NewViewOptions,
  WebPageDialog,
  WebViewEvent,
  WebViewRequestsToClient,
  WebViews,
} from "../../platform/web_views.ts";
import { recordGameAction } from "../../services/game_actions.ts";
import { log } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { type ViewHandlers, viewHandlersById, type WebPageCallHandler } from "./view_handlers.ts";
import { WebPageQuestions } from "./web_page_questions.ts";

type ViewFunctions = {
  [M in keyof WebViews]: WebViews[M] extends (view: string, ...rest: infer R) => infer Result
    ? (...rest: R) => Result
    : never;
};

let platformListenerRemovers: (() => void)[] = [];

/** Connects to the platform interface once, and passes on events and requests to the controller of their view. */
function connectToPlatform() {
  if (platformListenerRemovers.length > 0) return;
  const createRequestHandler =
    <Q extends keyof WebViewRequestsToClient>(requestName: Q, defaultResponse: unknown) =>
    (view: string, ...rest: unknown[]) => {
      const requestHandler = viewHandlersById.get(view)?.engineRequestHandlers[requestName] as
        | ((...args: unknown[]) => unknown)
        | undefined;
      return requestHandler ? requestHandler(...rest) : defaultResponse;
    };
  const platformInterface = platform();
  const setRequestHandler = platformInterface.setRequestHandler.bind(
    platformInterface,
  ) as typeof platformInterface.setRequestHandler;
  platformListenerRemovers = [
    platformInterface.on("webView", (event) => viewHandlersById.get(event.viewId)?.handleEvent(event)),
    platformInterface.on("userActionInGame", recordGameAction),
    setRequestHandler(
      "webView.navigate",
      createRequestHandler("webView.navigate", true) as WebViewRequestsToClient["webView.navigate"],
    ),
    setRequestHandler(
      "webView.createWindow",
      createRequestHandler("webView.createWindow", false) as WebViewRequestsToClient["webView.createWindow"],
    ),
    setRequestHandler("webView.login", async (view, { host, realm }) => {
      const login = await viewHandlersById.get(view)?.questions.ask({ kind: "login", host, message: realm });
      return login ? { user: login.user.trim(), password: login.password.trim() } : null;
    }),
    setRequestHandler("webView.handler", (view, { name, args, ...caller }) => {
      const handler = viewHandlersById.get(view)?.handlers.get(name);
      if (!handler) throw new Error(`No handler named ${name}`);
      return handler(args, caller);
    }),
  ];
}

/** Calls that load another web page in a view. */
const navigationFunctionNames: readonly (keyof WebViews)[] = ["loadUrl", "loadHtml", "goBack", "goForward"];
/** Navigation calls that the engine hasn't confirmed yet, by view id: their number, and the URL of the last one. */
const unconfirmedNavigationsByViewId = observable.map<string, { count: number; url: string | null }>();
/** Returns whether a view is about to load another web page. Until then, user input would still reach the old one. */
export const isNavigationPending = (view: string): boolean =>
  (unconfirmedNavigationsByViewId.get(view)?.count ?? 0) > 0;
/**
 * Returns the URL that the app last told a view to load, even after it has loaded. Null: there was none, or it is
 * unknown, as after going back.
 */
export const getLastRequestedUrl = (view: string): string | null =>
  unconfirmedNavigationsByViewId.get(view)?.url ?? null;

function trackPendingNavigation(view: string, navigation: Promise<unknown>, url: unknown) {
  const updateCount = (difference: 1 | -1, lastUrl?: string | null) =>
    runInAction(() => {
      const { count: pendingCount = 0, url: pendingUrl = null } = unconfirmedNavigationsByViewId.get(view) ?? {};
      unconfirmedNavigationsByViewId.set(view, {
        count: pendingCount + difference,
        url: lastUrl === undefined ? pendingUrl : lastUrl,
      });
    });
  updateCount(1, typeof url === "string" ? url : null);
  const onConfirmed = () => updateCount(-1);
  navigation.then(onConfirmed, onConfirmed);
}

/** Resets everything for tests, in which each platform interface needs new listeners. */
export function resetControllersForTest() {
  for (const stop of platformListenerRemovers) stop();
  platformListenerRemovers = [];
  viewHandlersById.clear();
}

/** Controls one view of the engine. Panels, scripts and handlers use it to reach their web page. */
export class WebViewController implements ViewHandlers {
  readonly handlers = new Map<string, WebPageCallHandler>();
  engineRequestHandlers: ViewHandlers["engineRequestHandlers"] = {};
  onEvent: (event: WebViewEvent) => void = () => undefined;
  questions = new WebPageQuestions();
  /** Called when the user stays on a web page that has asked before being left. */
  onNavigationCancelled: () => void = () => undefined;
  private _isDisposed = false;

  readonly id: string;

  constructor(id: string) {
    this.id = id;
    connectToPlatform();
    viewHandlersById.set(id, this);
  }

  /** The engine's functions for this view, e.g. `controller.view.loadUrl(url)`. */
  readonly view = new Proxy({} as ViewFunctions, {
    get:
      (_, name: keyof WebViews) =>
      (...rest: unknown[]) => {
        const response = (platform().webViews[name] as (...args: unknown[]) => Promise<unknown>)(this.id, ...rest);
        if (navigationFunctionNames.includes(name))
          trackPendingNavigation(this.id, response, name === "loadUrl" ? rest[0] : null);
        return response;
      },
  });

  /** Adds a handler that web pages can call. Replaces an earlier one with the same name. */
  addHandler(name: string, handler: WebPageCallHandler) {
    this.handlers.set(name, handler);
  }

  handleEvent(event: WebViewEvent) {
    if (event.is === "dialog") unawaited(this.showDialog(event.dialog), "dialog");
    else if (event.is === "loadStart" || event.is === "rendererGone" || event.is === "closeWindow")
      this.questions.withdraw("all");
    this.onEvent(event);
  }

  /** Shows the web page's dialog in place of the last one, and sends the user's answer. Null: it has closed. */
  async showDialog(dialog: WebPageDialog | null) {
    this.questions.withdraw("dialog");
    const answer = dialog && (await this.questions.ask(dialog));
    if (!dialog || answer === undefined) return;
    if (dialog.kind === "beforeunload" && !answer) this.onNavigationCancelled();
    await this.view.answerDialog(dialog.number, { accept: answer !== null, typedText: answer?.text });
  }

  createView(options: NewViewOptions) {
    return platform().webViews.create(this.id, options);
  }

  get isDisposed() {
    return this._isDisposed;
  }

  dispose() {
    if (this._isDisposed) return;
    this._isDisposed = true;
    viewHandlersById.delete(this.id);
    runInAction(() => unconfirmedNavigationsByViewId.delete(this.id));
    platform()
      .webViews.dispose(this.id)
      .catch((error) => log(`View ${this.id} was not closed: ${error}`));
  }
}
