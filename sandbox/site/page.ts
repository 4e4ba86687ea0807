import type { JsonWritable } from "../../src/utils/exact_json.ts";
import type { Player } from "../state.ts";
import type { World } from "../world.ts";
import { type Html, html } from "./html.ts";

export interface PageRequest {
  world: World;
  /** The signed-in player. */
  player: Player;
  query: URLSearchParams;
}

export interface PageDefinition {
  /** File name in the address, and patterns for its query parameters. */
  path: string;
  queryPatterns?: Record<string, RegExp>;
  /** Heading and window title. */
  title: string | ((request: PageRequest) => string);
  draw(request: PageRequest): Html;
  /** Handles a form that was sent from the page. Returns the message to show at the top. */
  handleForm?(request: PageRequest, form: URLSearchParams): string;
}

/** Responds to requests that scripts of the game's web pages send to an address, with a part of a page or with JSON. */
export interface AjaxRoute {
  path: string;
  queryPatterns: Record<string, RegExp>;
  respondWithHtmlOrJson(request: PageRequest, form: URLSearchParams): Html | { [key: string]: JsonWritable };
}

export const drawPlayerLink = (player: Player) => html`<a href="profiles.php?XID=${player.id}">${player.name}</a>`;
/** The heading at the top of a web page. */
export const drawHeading = (title: string) => html`<div class="content-title"><h4>${title}</h4></div>`;
export const drawButton = (text: string, name: string, value: string | number) =>
  html`<button name="${name}" value="${value}">${text}</button>`;
export const drawPostForm = (content: Html | Html[]) => html`<form method="post">${content}</form>`;

/** Draws a field in which the page's script writes out "5k" as "5,000". Read its value by `readAmount`. */
export const drawAmountField = (name: string, moreAttributes?: Html) =>
  html`<input name="${name}" inputmode="numeric" aria-label="Amount" data-amount ${moreAttributes}>`;
/** Returns the number in a field of `drawAmountField`; 0 unless it is a whole number above 0. */
export function readAmount(form: URLSearchParams, name: string): number {
  const amount = Number(form.get(name)?.replaceAll(",", ""));
  return Number.isInteger(amount) && amount > 0 ? amount : 0;
}

/** Content that appears only some time after the page has loaded, as on many of the game's web pages. */
export const drawDelayedContent = (content: Html, ms = 300) => html`<template data-late="${ms}">${content}</template>`;

/** Returns the player whose id or name is in the address. */
export function getPlayerFromQuery({ world, query }: PageRequest): Player | undefined {
  const name = query.get("NID")?.toLowerCase();
  if (name) return world.state.players.find((player) => player.name.toLowerCase() === name);
  return world.getPlayer(Number(query.get("XID") ?? query.get("user2ID") ?? query.get("ID")));
}
