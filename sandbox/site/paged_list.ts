import { type Html, html } from "./html.ts";
import type { Page, PageRequest, ScriptResponder } from "./page.ts";

const rowsPerPage = 10;

/**
 * Returns a web page with a long list. The page's script loads the first rows after the page, and further rows when the
 * player turns the page.
 */
export function createPagedList(path: string, title: string, rows: (request: PageRequest) => Html[], list: string) {
  const getPartAddress = (start: number) => `${path}?step=list&start=${start}`;
  const page: Page = { path, title, draw: () => html`<div data-part="${getPartAddress(0)}"></div>` };
  const listResponder: ScriptResponder = {
    path,
    query: { step: /^list$/ },
    respond(request) {
      const allRows = rows(request);
      const startIndex = Number(request.query.get("start")) || 0;
      const pageStarts = allRows.flatMap((_, n) => (n % rowsPerPage === 0 ? n : []));
      return html`<ul class="${list}">${allRows.slice(startIndex, startIndex + rowsPerPage)}</ul>
      <p class="gallery-wrapper">${pageStarts.map(
        (from, n) =>
          html`<a class="button" href="#start=${from}" data-turn="${getPartAddress(from)}"${from === startIndex && html` aria-current="page"`}>${n + 1}</a> `,
      )}</p>`;
    },
  };
  return { page, listResponder };
}
