import type { ComponentType } from "react";
import type { WebViewPage } from "../../../models/browser/web_view_page.ts";
import type { WebViewEvent } from "../../../platform/web_views.ts";
import type { WebViewController, WebViewHandler } from "../../../providers/web_view/web_view_controller.ts";
import type { GamePage, GamePageName } from "../../../services/game_page.ts";
import type { AttackWalk } from "../chaining/attack_walk.ts";
import type { Answer, Question } from "./page_question.ts";

/** A tab's page as its modules know it. What can change is observable. */
export interface ToolPage extends WebViewPage {
  /** None until the engine has the view. */
  readonly controller: WebViewController | null;
  readonly isOnGame: boolean;
  /** It is the tab on screen, and the player looks at the browser. */
  readonly isSeen: boolean;
  /** Which of the game's pages it is; null: none that the app has a tool for. */
  readonly game: GamePage | null;
  /** 0 to 1. */
  readonly progress: number;
  readonly walk: AttackWalk;
  /** What the page says, for as long as it is there: it is asked again with each change. */
  ask<A, G = undefined>(question: Question<A, G>): Answer<A>;
  load(url: string): void;
  reload(): Promise<void>;
  setChatRemoval(active: boolean): void;
  setBackButton(closesBrowser: boolean): void;
}

/** A tool that the player sees above or below the page. */
export interface PagePanel {
  /** "bar": next to the page's own bar, wherever the player has that. */
  at: "top" | "bar" | "bottom";
  View: ComponentType;
}

/**
 * One concern of a tab's page: its panels, its fixes, chaining, downloads. Each has a file of its own and joins in at the
 * moments of a page load; the list in `page_modules.ts` is also the order of moments, panels and icons. A moment that
 * fails is logged and the next module goes on.
 */
export interface PageModule {
  /** Its panel and its icon show only on these pages of the game; without it, on all. */
  on?: readonly GamePageName[];
  panel?: PagePanel;
  /** In the page's bar. */
  Icon?: ComponentType;
  /** The icon stays during a series of attacks, whose buttons take the place of the others. */
  inSeries?: boolean;
  /** What the game's own pages may call, and no other site's, by name. */
  handlers?: Readonly<Record<string, WebViewHandler>>;

  /** The page begins to change; its content is still the old or an empty one. */
  onLoadStart?(url: string): void | Promise<void>;
  /** 0 to 100. */
  onProgress?(percent: number): void | Promise<void>;
  /** The page is there. */
  onLoadStop?(url: string): void | Promise<void>;
  /** The page was there before the app's own, and still has what it got then. */
  onTakeUp?(): void | Promise<void>;
  /** The page writes into its console. What all pages say all the time is left out. */
  onConsole?(text: string, isError: boolean): void;
  /** What else the engine tells: files that the page gives or wants. */
  onEvent?(event: WebViewEvent): void | Promise<void>;
  /** The player left the browser for the app. */
  onBrowserClosed?(): void | Promise<void>;
  /** The page has the whole screen from now on. */
  onFullScreen?(): void | Promise<void>;
  dispose?(): void;
}

export type MakePageModule = (page: ToolPage) => PageModule;
