/*
 * Shows a short, fixed list of articles with a search form. The search runs anew on each draw and
 * keeps no state; its text comes from the query and is put back into the field.
 */
import { html } from "../site/html.ts";
import type { Subject } from "../subject.ts";

const articles = [
  ["Energy", "It fills up by itself, 5 every 10 minutes, and is spent in the gym and in fights."],
  ["Travel", "The travel agency flies you to eleven countries, whose shops sell what the city doesn't have."],
  ["Chains", "Each hit of your faction within five minutes of the last one makes its chain longer."],
  ["Hospital", "Whoever loses a fight lies there for a while. A revive ends that at once."],
] as const;

/** The game's wiki. "?search=gym" shows only articles with that word. */
export const wikiSubject: Subject = {
  pages: [
    {
      path: "wiki",
      title: "Visitor Center",
      draw({ query }) {
        const searchText = query.get("search") ?? "";
        // Case doesn't matter, and an empty search text is contained in every string, so opening
        // the page without a search lists all articles.
        const containsSearch = (text: string) => text.toLowerCase().includes(searchText.toLowerCase());
        // A match in either the title or the text is enough: "gym" finds the Energy article
        // through its text.
        const matchingArticles = articles.filter((article) => article.some(containsSearch));
        return html`<form><p><label>Search <input name="search" value="${searchText}"></label> <button>Go</button></p></form>
          ${matchingArticles.map(([title, text]) => html`<article><h5>${title}</h5><p>${text}</p></article>`)}
          ${matchingArticles.length === 0 ? html`<p>The wiki has nothing on "${searchText}".</p>` : ""}`;
      },
    },
  ],
  cityMapEntries: [["Getting bored", "wiki", "Visitor Center"]],
};
