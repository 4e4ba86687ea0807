/**
 * Every page and dialog that something else leads to, by name. Its feature announces it and says what it is given; until
 * then a section, row or button that leads to it stays hidden: `hasPage("Loot")`. Its file loads when it is first opened.
 */
import type { ComponentType } from "react";

/** What each is given. Features add theirs in their `register.ts`. */
export interface Pages {
  /** Sections of the drawer have the names of `DrawerSection`. */
  [section: `section:${string}`]: object;
}

/** What some of them close with, beside their props. Undefined: the player gave no answer. */
// biome-ignore lint/suspicious/noEmptyInterface: features add to it
export interface Answers {}
export type AnswerOf<N> = N extends keyof Answers ? Answers[N] : never;

export type LoadPage<P> = () => Promise<{ default: ComponentType<P> }>;

const pages = new Map<string, LoadPage<never>>();

export function registerPage<N extends keyof Pages>(name: N, load: LoadPage<Pages[N]>) {
  pages.set(name as string, load as LoadPage<never>);
}

export const hasPage = (name: keyof Pages): boolean => pages.has(name as string);

export const loadPage = (name: string): LoadPage<never> | undefined => pages.get(name);

export const clearPages = () => pages.clear();
