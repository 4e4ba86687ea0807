/**
 * The pages and dialogs that other code opens by name. Each feature registers its own. A page's file loads when it is
 * first opened.
 */
import type { ComponentType } from "react";
import type { DrawerSection } from "../models/drawer_section.ts";

/** The pages of the drawer's sections. */
type SectionPages = Record<`section:${Exclude<DrawerSection, `divider${number}`>}`, object>;

/** The props of each page by name. Features add theirs in their `register.ts`. */
export interface Pages extends SectionPages {}

/**
 * The results with which some dialogs close, by name. The result is undefined if the user closes the dialog without a
 * choice.
 */
// biome-ignore lint/suspicious/noEmptyInterface: features add to it
export interface DialogResults {}
export type DialogResult<N> = N extends keyof DialogResults ? DialogResults[N] : never;

export type PageLoader<P> = () => Promise<{ default: ComponentType<P> }>;

const pageLoaders = new Map<string, PageLoader<never>>();

export function registerPage<N extends keyof Pages>(name: N, load: PageLoader<Pages[N]>) {
  pageLoaders.set(name as string, load as PageLoader<never>);
}

export const findPageLoader = (name: string): PageLoader<never> | undefined => pageLoaders.get(name);

export const clearPages = () => pageLoaders.clear();
