/**
 * Every page and dialog that something else leads to, by name. Its module registers it; until then a section, row or
 * button that leads to it stays hidden: `hasPage("Loot")`. The file of a page loads when it is first opened.
 */
import type { ComponentType } from "react";

/** What each is given. Dialogs also get `close(result)`. */
export interface Pages {
  /** Sections of the drawer have the names of `DrawerSection` and are given nothing. */
  [section: `section:${string}`]: object;
  SettingsPage: { highlight?: string };
  SettingsBrowserPage: { highlight?: string };
  AlternativeKeysPage: object;
  DrawerSectionsPage: object;
  ApiErrorDialog: object;
  BrowserInfoDialog: object;
  AppLinksBrowserDialog: object;
  ChangelogDialog: object;
  UpdateDialog: { details: string };
  UserScriptsPage: object;
  ForeignStockPage: object;
  /** Stock alerts that came while no page was open, one a line. */
  StockAlertsDialog: { text: string };
  /** The browser's whole screen. */
  WebViewStackView: object;
}

type Load<P> = () => Promise<{ default: ComponentType<P> }>;

const pages = new Map<string, Load<never>>();

export function registerPage<N extends keyof Pages>(name: N, load: Load<Pages[N]>) {
  pages.set(name as string, load as Load<never>);
}

export const hasPage = (name: keyof Pages): boolean => pages.has(name as string);

export const loadPage = (name: string): Load<never> | undefined => pages.get(name);

export const clearPages = () => pages.clear();
