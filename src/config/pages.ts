/**
 * The pages and dialogs that other code opens by name. Each feature registers its own; until then, buttons and sections
 * that lead to them stay hidden: `hasPage("Loot")`. A page's file loads when it is first opened.
 */
import type { ComponentType } from "react";

/** The props of each page by name. Features add theirs in their `register.ts`. */
export interface Pages {
  /** Pages of the drawer's sections. The part after the colon is a `DrawerSection`. */
  [section: `section:${string}`]: object;
}

/**
 * The results with which some dialogs close, by name. The result is undefined if the user closes the dialog without a
 * choice.
 */
// biome-ignore lint/suspicious/noEmptyInterface: features add to it
export interface DialogResults {}
export type DialogResult<N> = N extends keyof DialogResults ? DialogResults[N] : never;

export type LoadPage<P> = () => Promise<{ default: ComponentType<P> }>;

const pages = new Map<string, LoadPage<never>>();

export function registerPage<N extends keyof Pages>(name: N, load: LoadPage<Pages[N]>) {
  pages.set(name as string, load as LoadPage<never>);
}

export const hasPage = (name: keyof Pages): boolean => pages.has(name as string);

export const loadPage = (name: string): LoadPage<never> | undefined => pages.get(name);

export const clearPages = () => pages.clear();
