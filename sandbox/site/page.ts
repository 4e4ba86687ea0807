import type { Writable } from "../../src/utils/exact_json.ts";
import type { Player } from "../state.ts";
import type { World } from "../world.ts";
import { type Html, html } from "./html.ts";

export interface View {
  world: World;
  /** Who is logged in. */
  player: Player;
  query: URLSearchParams;
}

export interface Page {
  /** File name in the address, and what must stand in the query. */
  path: string;
  query?: Record<string, RegExp>;
  /** Heading and window title. */
  title: string | ((view: View) => string);
  draw(view: View): Html;
  /** A form on the page was sent. Returns what the page then says on top. */
  act?(view: View, form: URLSearchParams): string;
}

/** What the game answers to a page's own script: a piece of a page, or JSON. */
export interface Answer {
  path: string;
  query: Record<string, RegExp>;
  answer(view: View, form: URLSearchParams): Html | { [key: string]: Writable };
}

export const person = (player: Player) => html`<a href="profiles.php?XID=${player.id}">${player.name}</a>`;
/** What a page begins with. */
export const heading = (title: string) => html`<div class="content-title"><h4>${title}</h4></div>`;
export const button = (text: string, name: string, value: string | number) =>
  html`<button name="${name}" value="${value}">${text}</button>`;
export const form = (content: Html | Html[]) => html`<form method="post">${content}</form>`;

/** Drawn by the page's own script some time after the page is there, as the game does with much of what it shows. */
export const late = (content: Html, ms = 300) => html`<template data-late="${ms}">${content}</template>`;

/** The player whom the address tells by number or name. */
export function chosen({ world, query }: View): Player | undefined {
  const name = query.get("NID")?.toLowerCase();
  if (name) return world.state.players.find((player) => player.name.toLowerCase() === name);
  return world.player(Number(query.get("XID") ?? query.get("user2ID") ?? query.get("ID")));
}
