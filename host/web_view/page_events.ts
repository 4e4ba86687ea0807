import type { WebViewEvent } from "../../src/platform/web_views.ts";
import type { JavaScriptWorld } from "./documents.ts";
import type { LiveViewScriptMessage } from "./page_script_messages.ts";

type DistributiveOmit<T, K extends string> = T extends unknown ? Omit<T, K> : never;
/** An event for the client, without the id of the page's view. */
export type PageEvent = DistributiveOmit<WebViewEvent, "viewId">;

/** Events of a page for other parts of the host. */
export interface PageEvents {
  /** A page script reports something about fields, focus, selection or touches, for the client that shows the page. */
  liveViewMessage: { message: LiveViewScriptMessage; world: JavaScriptWorld };
  /** The current document has drawn itself for the first time. */
  firstPaint: undefined;
  /** `isAppOpeningOtherAddress` has changed. */
  appNavigationStartOrEnd: undefined;
  /** A new document has replaced the old one. */
  newDocument: undefined;
  /** A reason to delay the freezing of the page has ended: it has loaded, or has responded to the user's input. */
  freezingDelayEnded: undefined;
  /** The old document has blocked the navigation to this URL for too long, e.g. by an endless script. */
  navigationStalled: string;
  /** A web page calls the app through the bridge. `text`: the call as JSON. */
  bridgeCall: { text: string; world: JavaScriptWorld };
  /** The page tries to open a URL of another program, such as a mail address. The engine never opens such URLs. */
  otherProgramUrl: { url: string; isMainFrame: boolean };
  /** The page is about to open a link or form in a new tab, e.g. after a middle click. */
  newTabRequested: undefined;
}
