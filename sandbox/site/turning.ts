import { type Html, html } from "./html.ts";
import type { Answer, Page, View } from "./page.ts";

const rowsAtOnce = 10;

/**
 * A page with a long list: its own script brings the first rows some time after the page, and others when the player
 * turns to them.
 */
export function turningList(path: string, title: string, rows: (view: View) => Html[], list: string) {
  const part = (start: number) => `${path}?step=list&start=${start}`;
  const page: Page = { path, title, draw: () => html`<div data-part="${part(0)}"></div>` };
  const answer: Answer = {
    path,
    query: { step: /^list$/ },
    answer(view) {
      const all = rows(view);
      const start = Number(view.query.get("start")) || 0;
      const turns = all.flatMap((_, n) => (n % rowsAtOnce === 0 ? n : []));
      return html`<ul class="${list}">${all.slice(start, start + rowsAtOnce)}</ul>
      <p class="gallery-wrapper">${turns.map(
        (from, n) =>
          html`<a class="button" href="#start=${from}" data-turn="${part(from)}"${from === start && html` aria-current="page"`}>${n + 1}</a> `,
      )}</p>`;
    },
  };
  return { page, answer };
}
