import { type Html, html } from "./html.ts";
import type { AjaxRoute, PageDefinition, PageRequest } from "./page.ts";

const rowsPerPage = 10;

/**
 * Defines a page of the game's website with a long list, ten rows at a time. The page is empty at first. Its script
 * then requests the rows from the returned `listAjaxRoute`, and others when the player clicks a page number.
 */
export function definePagedList(
  path: string,
  title: string,
  drawRows: (request: PageRequest) => Html[],
  listClass: string,
) {
  const getPartAddress = (start: number) => `${path}?step=list&start=${start}`;
  const page: PageDefinition = { path, title, draw: () => html`<div data-part="${getPartAddress(0)}"></div>` };
  const listAjaxRoute: AjaxRoute = {
    path,
    queryPatterns: { step: /^list$/ },
    respondWithHtmlOrJson(request) {
      const allRows = drawRows(request);
      const startIndex = Number(request.query.get("start")) || 0;
      const pageStarts = allRows.flatMap((_, n) => (n % rowsPerPage === 0 ? n : []));
      return html`<ul class="${listClass}">${allRows.slice(startIndex, startIndex + rowsPerPage)}</ul>
      <p class="gallery-wrapper">${pageStarts.map(
        (from, n) =>
          html`<a class="button" href="#start=${from}" data-turn="${getPartAddress(from)}"${from === startIndex && html` aria-current="page"`}>${n + 1}</a> `,
      )}</p>`;
    },
  };
  return { page, listAjaxRoute };
}
