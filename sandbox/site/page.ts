import type { JsonWritable } from "../../src/utils/exact_json.ts";
import type { Player } from "../state.ts";
import type { World } from "../world.ts";
import { type Html, html } from "./html.ts";

export interface PageView {
  world: World;
  /** The signed-in player. */
  player: Player;
  query: URLSearchParams;
}

export interface Page {
  /** File name in the address, and patterns for its query parameters. */
  path: string;
  query?: Record<string, RegExp>;
  /** Heading and window title. */
  title: string | ((view: PageView) => string);
  draw(view: PageView): Html;
  /** Handles a form that was sent from the page. Returns the message to show at the top. */
  handleForm?(view: PageView, form: URLSearchParams): string;
}

/** A response to a web page's script: HTML or JSON. */
export interface ScriptResponse {
  path: string;
  query: Record<string, RegExp>;
  respond(view: PageView, form: URLSearchParams): Html | { [key: string]: JsonWritable };
}

export const playerLink = (player: Player) => html`<a href="profiles.php?XID=${player.id}">${player.name}</a>`;
/** The heading at the top of a web page. */
export const heading = (title: string) => html`<div class="content-title"><h4>${title}</h4></div>`;
export const button = (text: string, name: string, value: string | number) =>
  html`<button name="${name}" value="${value}">${text}</button>`;
export const form = (content: Html | Html[]) => html`<form method="post">${content}</form>`;

/** Content that appears only some time after the page has loaded, as on many of the game's web pages. */
export const delayedContent = (content: Html, ms = 300) => html`<template data-late="${ms}">${content}</template>`;

/** Returns the player whose id or name is in the address. */
export function getPlayerFromQuery({ world, query }: PageView): Player | undefined {
  const name = query.get("NID")?.toLowerCase();
  if (name) return world.state.players.find((player) => player.name.toLowerCase() === name);
  return world.player(Number(query.get("XID") ?? query.get("user2ID") ?? query.get("ID")));
}
