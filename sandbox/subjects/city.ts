/*
 * Draws the city's map and a few pages with much content: a long newspaper, a museum with 200
 * pictures and an archive that loads its cards one by one. The map is put together from the
 * entries that the subjects register, including the ones at the end of this subject. The archive
 * takes three cooperating parts: its page writes the number of cards into an attribute, the
 * site-wide script sends one request per card, and the AJAX route answers each of them.
 */
import { html } from "../site/html.ts";
import { drawButton, type PageRequest } from "../site/page.ts";
import { cityMapStreetNames, type Subject } from "../subject.ts";
import { drawEmptyLostItemsMap } from "./lost_items.ts";

const newspaperHeadlines = [
  "A gull stole the mayor's hat",
  "Soup prices rise",
  "Tram late, nobody surprised",
  "Fog expected to stay",
];

/**
 * The 80 articles go through the headlines in turn, and the part number rises after each full
 * round. Article n = 5 is "Soup prices rise, part 2".
 */
const drawNewspaper = () => html`
    <p><a href="newspaper.php" target="_blank" rel="opener">Open in a new window</a> ·
    <a href="files/newspaper.txt" download>Download this issue</a></p>
    <p><a href="mailto:editor@zendra.localhost">Write to the editor</a> ·
    <a href="tel:+15550100">Call the editor</a></p>
    <form method="post">
      <p><label>Section <select name="section"><option>Lost and found</option><option>Letters</option><option>Weather</option></select></label></p>
      <p><label>Day <input type="date" name="day"></label></p>
      <p><label>Title <input name="title" maxlength="80"></label></p>
      <p><label>Text <textarea name="text" rows="4"></textarea></label></p>
      <p><label>Picture <input type="file" accept="image/*"></label></p>
      <p>${drawButton("Send to the editor", "do", "send")}
      <button type="button" data-alert="The editor is at lunch.">Ring the editor</button>
      <button type="button" data-alert="80 stories wait for you." data-confirm="Cancel the newspaper for ever?">Cancel subscription</button></p>
    </form>
    ${Array.from(
      { length: 80 },
      (
        _,
        n,
      ) => html`<article><h5>${newspaperHeadlines[n % newspaperHeadlines.length]!}, part ${Math.floor(n / 4) + 1}</h5>
      <p>${"Witnesses saw nothing, twice. The harbour master promised to look into it as soon as the fog lifts. ".repeat(3)}</p></article>`,
    )}`;

function drawCityMap(request: PageRequest) {
  const { world } = request;
  // Subjects without map entries count as an empty list.
  const mapEntries = world.subjectList.flatMap(({ cityMapEntries = [] }) => cityMapEntries);
  // The street list sets the order of the headings. An entry appears only if its street name
  // equals one in the list exactly, and a street without entries still gets its heading.
  return html`${cityMapStreetNames.map(
    (street) =>
      html`<h5>${street}</h5><ul class="street">${mapEntries
        .filter(([entryStreet]) => entryStreet === street)
        .map(([, address, name]) => html`<li><a href="${address}">${name}</a></li>`)}</ul>`,
  )}${drawEmptyLostItemsMap(request)}`;
}

/** The city's map, newspaper, archive and museum. */
export const cityPagesSubject: Subject = {
  pages: [
    { path: "city.php", title: "City", draw: drawCityMap },
    {
      path: "newspaper.php",
      title: "Newspaper",
      draw: drawNewspaper,
      // Uses || and not ??, so that a title field left empty also becomes "nothing".
      handleForm: (_, sentForm) => `Thank you for "${sentForm.get("title") || "nothing"}".`,
    },
    {
      path: "archive.php",
      title: "Archive",
      // The site-wide script finds this paragraph by its `data-cards` attribute and appends the
      // number of responses to it. On pages without the attribute, the script sends no requests.
      draw: ({ query }) => html`<p data-cards="${query.get("cards") ?? "0"}">Card by card: </p>`,
    },
    {
      path: "museum.php",
      title: "Museum",
      draw: () =>
        html`<p><a href="files/poster.png">Poster of the exhibition</a></p><p class="museum">${Array.from({ length: 200 }, (_, n) => html`<img src="images/museum/${n + 1}.png" alt="Exhibit ${n + 1}" width="160" height="120"> `)}</p>`,
    },
  ],
  ajaxRoutes: [
    {
      path: "archive.php",
      queryPatterns: { card: /^\d+$/ },
      // The script counts the responses without reading them, so the card's number is enough as
      // content.
      respondWithHtmlOrJson: ({ query }) => ({ card: query.get("card") ?? "" }),
    },
  ],
  siteWideScript: `
// Requests each card separately, like some of the game's older web pages.
const cards = document.querySelector("[data-cards]");
const requests = Array.from({ length: cards?.dataset.cards ?? 0 }, (_, n) => fetch("archive.php?card=" + n));
Promise.all(requests).then((responses) => cards?.append(responses.length + " cards"));`,
  cityMapEntries: [
    ["Getting bored", "newspaper.php", "Newspaper"],
    ["Getting bored", "museum.php", "Museum"],
    ["Getting bored", "archive.php?cards=500", "Archive"],
  ],
};
