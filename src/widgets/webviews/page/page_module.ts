import type { ComponentType } from "react";
import type { WebViewPage } from "../../../models/browser/web_view_page.ts";
import type { LoadPhase, WebViewEvent } from "../../../platform/web_views.ts";
import type { WebPageCallHandler } from "../../../providers/web_view/view_handlers.ts";
import type { WebViewController } from "../../../providers/web_view/web_view_controller.ts";
import type { GamePageKind, GamePageKindAndId } from "../../../services/game_page.ts";
import type { AttackNavigator, NavigablePage } from "../chaining/attack_navigator.ts";
import type { ObservablePageValue, PageValueSource } from "./page_value.ts";

/** What some of the game's pages show only abroad: the country's shop, or just the button for travelling home. */
export type ForeignContent = "shop" | "travelHome";

/** A tab's page as its modules use it. Everything that can change is observable. */
export interface TabPage extends WebViewPage, NavigablePage {
  /** Controls the tab's view in the engine; null until the engine has created the view. */
  readonly controller: WebViewController | null;
  readonly isOnGame: boolean;
  /** Whether the tab is the active one and the browser is visible. */
  readonly isVisible: boolean;
  /** The game's page that is open; null if the app has no tool for it. A page with a foreign shop is a travel page. */
  readonly currentGamePage: GamePageKindAndId | null;
  readonly foreignContent: ForeignContent | null;
  readonly loadPhase: LoadPhase;
  readonly attackNavigator: AttackNavigator;
  /** Reads a value from the web page, and again after each change of the page. */
  watchPageValueAsObservable<A, G = undefined>(source: PageValueSource<A, G>): ObservablePageValue<A>;
  /**
   * Runs a script that does what the user has tapped in the app, and waits for its promise, if it returns one. While the
   * tab loads, the script waits for the new web page. Returns false without running it there if that page doesn't have
   * the same tools, and `undefined` if the web page is left before the end of the script, or after an error.
   */
  runScriptForTap(source: string): Promise<unknown>;
  reload(): Promise<void>;
  setChatRemovalActive(active: boolean): void;
  setForeignContent(content: ForeignContent | null): void;
}

/** A tool that is shown above or below the web page. */
export interface PagePanel {
  /** "bar": next to the tab's own bar, which is at the top or bottom by the user's settings. */
  position: "top" | "bar" | "bottom";
  View: ComponentType;
}

/**
 * One feature of a tab's page, such as a panel, a fix, chaining or downloads. Its methods are called at fixed moments
 * of a page load. The order in `page_modules.ts` is the order of the calls, panels and buttons. An error in one module
 * is logged and doesn't affect the others.
 */
export interface PageModule {
  /** The game's pages on which the panel and the button are shown; all pages if not set. */
  gamePagesWithPanelAndButton?: readonly GamePageKind[];
  panel?: PagePanel;
  /** A button in the tab's bar. */
  BarButton?: ComponentType;
  /** Whether the button also stays during a series of attacks, which hides the other modules' buttons. */
  isButtonShownInAttackSeries?: boolean;
  /** Handlers by name. Only the game's own web pages can call them. */
  gamePageHandlers?: Readonly<Record<string, WebPageCallHandler>>;

  /** Called when a new document starts loading. Its content is still the old one or empty. */
  onLoadStart?(url: string): void | Promise<void>;
  /** Called when the document is complete, except for pictures and the like. */
  onDocumentReady?(): void | Promise<void>;
  /** Called once for each document, when it has loaded. */
  onLoadStop?(url: string): void | Promise<void>;
  /**
   * Called when the app continues with a web page that was already open before the app was reloaded. The web page may
   * still have the scripts it got then.
   */
  onAppReloaded?(): void | Promise<void>;
  /** Called when the web page writes to its console. Common messages without a meaning are left out. */
  onConsoleMessage?(text: string, isError: boolean): void;
  /** Called for the engine's events that none of the methods above reports, such as downloads and file choosers. */
  onOtherEngineEvent?(event: WebViewEvent): void | Promise<void>;
  /** Called when the user leaves the browser for the app. */
  onBrowserHidden?(): void | Promise<void>;
  /** Called when the browser enters full screen. */
  onFullScreenEntered?(): void | Promise<void>;
  dispose?(): void;
}

export type CreatePageModule = (page: TabPage) => PageModule;
