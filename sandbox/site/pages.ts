import { attack, commitCrime, crimes, fly, gymStats, train, useItem } from "../deeds.ts";
import { type Item, uses } from "../items.ts";
import { countries, day, home } from "../tables.ts";
import { agoText, money, spanText } from "../texts.ts";
import type { Player, World } from "../world.ts";
import { Html, html } from "./html.ts";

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

const person = (player: Player) => html`<a href="profiles.php?XID=${player.id}">${player.name}</a>`;
const button = (text: string, name: string, value: string | number) =>
  html`<button name="${name}" value="${value}">${text}</button>`;
const form = (content: Html | Html[]) => html`<form method="post">${content}</form>`;

const chosen = ({ world, query }: View) =>
  world.player(Number(query.get("XID") ?? query.get("user2ID") ?? query.get("ID")));

function profile(view: View) {
  const { world } = view;
  const player = chosen(view);
  if (!player) return html`<p>There is no such player.</p>`;
  const status = world.status(player);
  const faction = world.faction(player.faction);
  const company = world.company(player);
  const age = Math.floor((world.now() - player.signup) / day);
  const life = world.bar(player, "life");
  return html`
    <ul class="boxes">
      <li><span>Level</span><b>${player.level}</b></li>
      <li><span>Rank</span><b>${world.rank(player)} ${player.title}</b></li>
      <li><span>Age</span><b>${age} days</b></li>
    </ul>
    <p class="status ${status.color}">${status.description} ${new Html(status.details)}</p>
    <dl>
      <dt>Name</dt><dd>${player.name} [${player.id}]</dd>
      <dt>Faction</dt><dd>${
        faction
          ? html`${player.position} of <a href="factions.php?step=profile&amp;ID=${faction.id}">${faction.name}</a>`
          : "None"
      }</dd>
      <dt>Job</dt><dd>${company ? `${player.job} at ${company.name}` : player.job}</dd>
      <dt>Life</dt><dd>${life.current} / ${life.maximum}</dd>
      <dt>Last action</dt><dd>${world.lastAction(player).relative}</dd>
    </dl>
    <p><a class="button" href="loader.php?sid=attack&amp;user2ID=${player.id}">Attack</a>
    <a class="button" href="messages.php#/p=compose&amp;XID=${player.id}">Send message</a></p>`;
}

function attackPage(view: View) {
  const { world } = view;
  const target = chosen(view);
  if (!target) return html`<p>There is no such player.</p>`;
  const { current, maximum } = world.bar(target, "life");
  return html`
    <p>${person(target)}, level ${target.level}</p>
    <p><meter value="${current}" max="${maximum}"></meter> ${current} / ${maximum} life</p>
    <p>${world.status(target).description}</p>
    ${form(button("Start fight", "do", "attack"))}`;
}
const attackIs = (path: string, sid: string): Page => ({
  path,
  query: { sid: new RegExp(`^${sid}$`), user2ID: /^\d+$/ },
  title: "Attacking",
  draw: attackPage,
  act: (view) => {
    const target = chosen(view);
    return target ? attack(view.world, view.player, target) : "There is no such player.";
  },
});

const inState = (state: string) => (view: View) => {
  const { world } = view;
  const list = world.state.players.filter((player) => world.status(player).state === state);
  return html`<ul class="users-list">${list.map(
    (player) =>
      html`<li>${person(player)} <span>level ${player.level}</span> <span>${world.status(player).description}</span></li>`,
  )}</ul>`;
};

/** Anchors under which other pages link to a kind of item. */
const anchors: Record<string, string> = { Medical: "medical", Drug: "drugs", Candy: "candy", Booster: "boosters" };

function items({ world, player }: View) {
  const held = Object.entries(player.items).map(([id, count]) => ({ item: world.item(Number(id)) as Item, count }));
  const types = [...new Set([...Object.keys(anchors), ...held.map(({ item }) => item.type)])];
  return types.map((type) => {
    const rows = held.filter(({ item }) => item.type === type);
    return html`<section id="${anchors[type] ?? type.toLowerCase()}-items"><h5>${type}</h5>
      <ul class="items">${rows.map(
        ({ item, count }) => html`<li>
          <img src="images/items/${item.id}.svg" alt="" width="48" height="48"> ${item.name} x${count}
          ${uses[type] && form(button("Use", "use", item.id))}
        </li>`,
      )}</ul>${rows.length === 0 && html`<p>None.</p>`}</section>`;
  });
}

function factionPage(view: View) {
  const { world, player, query } = view;
  const faction = world.faction(query.get("step") === "profile" ? Number(query.get("ID")) : player.faction);
  if (!faction) return html`<p>There is no such faction.</p>`;
  const chain = world.chain(faction);
  const war = world.wars().find(({ sides, end }) => !end && sides.some((side) => side.faction === faction));
  return html`
    <p>Respect ${faction.respect.toLocaleString("en-US")}, best chain ${faction.bestChain}</p>
    <p>${chain.timeout ? `Chain: ${chain.current} hits, ${chain.timeout} seconds left` : "No chain"}</p>
    ${
      war &&
      html`<p>Ranked war: ${war.sides.map(({ faction: { name }, score }) => html`<b>${name}</b> ${score} `)}
      ${war.start > world.now() && `starts ${new Date(war.start * 1000).toISOString().slice(0, 16).replace("T", " ")}`}</p>`
    }
    <table><tr><th>Member</th><th>Level</th><th>Position</th><th>Status</th></tr>
    ${world.members(faction.id).map(
      (member) => html`<tr><td>${person(member)}</td><td>${member.level}</td><td>${member.position}</td>
        <td>${world.status(member).description}</td></tr>`,
    )}</table>`;
}

function homePage({ world, player }: View) {
  const status = world.status(player);
  const bars = (["energy", "nerve", "happy", "life"] as const).map((name) => {
    const { current, maximum } = world.bar(player, name);
    return html`<p class="bar ${name}"><span>${name}</span> <meter value="${current}" max="${maximum}"></meter> ${current} / ${maximum}</p>`;
  });
  const { wallet, points } = player.money;
  const cooldowns = (["drug", "medical", "booster"] as const).filter((name) => world.cooldown(player, name) > 0);
  return html`
    <p class="status ${status.color}">${status.description} ${new Html(status.details)}</p>
    ${bars}
    <dl><dt>Money</dt><dd>${money(wallet)}</dd><dt>Points</dt><dd>${points}</dd><dt>Level</dt><dd>${player.level}</dd>
    ${cooldowns.map((name) => html`<dt>${name} cooldown</dt><dd>${spanText(world.cooldown(player, name))}</dd>`)}</dl>
    ${status.state === "Abroad" && html`<form method="post" action="travelagency.php">${button("Fly home", "to", home)}</form>`}`;
}

const city = {
  "Getting by": { "gym.php": "Gym", "crimes.php": "Crimes", "item.php": "Items", "travelagency.php": "Travel agency" },
  "Getting into trouble": {
    "hospitalview.php": "Hospital",
    "jailview.php": "Jail",
    "factions.php?step=your": "Faction",
  },
  "Getting bored": { "newspaper.php": "Newspaper", "museum.php": "Museum" },
};

const stories = [
  "A gull stole the mayor's hat",
  "Soup prices rise",
  "Tram late, nobody surprised",
  "Fog expected to stay",
];

function newspaper() {
  return html`
    <p><a href="newspaper.php" target="_blank" rel="opener">Open in a new window</a> ·
    <a href="files/newspaper.txt" download>Download this issue</a></p>
    <form method="post">
      <p><label>Section <select name="section"><option>Lost and found</option><option>Letters</option><option>Weather</option></select></label></p>
      <p><label>Day <input type="date" name="day"></label></p>
      <p><label>Title <input name="title" maxlength="80"></label></p>
      <p><label>Text <textarea name="text" rows="4"></textarea></label></p>
      <p><label>Picture <input type="file" accept="image/*"></label></p>
      <p>${button("Send to the editor", "do", "send")}
      <button type="button" data-alert="The editor is at lunch.">Ring the editor</button>
      <button type="button" data-confirm="Cancel the newspaper for ever?">Cancel subscription</button></p>
    </form>
    ${Array.from(
      { length: 80 },
      (_, n) => html`<article><h5>${stories[n % stories.length]!}, part ${Math.floor(n / 4) + 1}</h5>
      <p>${"Witnesses saw nothing, twice. The harbour master promised to look into it as soon as the fog lifts. ".repeat(3)}</p></article>`,
    )}`;
}

/** Article, pieces in stock, pieces sold a day. */
const articles = [
  ["Noodles", 40, 65],
  ["Broth", 90, 60],
  ["Chopsticks", 15, 125],
] as const;

const companyPage = () =>
  form(html`<table><tr><th>Article</th><th>Stock</th><th>Sold a day</th><th>Order</th></tr>
    ${articles.map(
      ([name, stock, sold]) => html`<tr data-stock="${stock}" data-sold="${sold}"><td>${name}</td><td>${stock}</td>
        <td>${sold}</td><td><input name="${name}" type="number" min="0" size="4" aria-label="${name}"></td></tr>`,
    )}</table><p>${button("Order", "do", "order")}</p>`);

const racePage = () =>
  form(html`<h5>Start a custom race</h5>
    <p><label>Title <input name="title" maxlength="40"></label></p>
    <p><label>Track <select name="track"><option>Harbour</option><option>Old Town</option><option>Lighthouse Road</option></select></label></p>
    <p><label>Laps <input name="laps" type="number" min="1" max="100" value="5"></label></p>
    <p>${button("Start", "do", "race")}</p>`);

/** Every page of the website. Later ones go here too; the first that fits an address is shown. */
export const pages: Page[] = [
  { path: "", title: "Home", draw: homePage },
  { path: "index.php", title: "Home", draw: homePage },
  {
    path: "profiles.php",
    title: (view) => `${chosen(view)?.name ?? "Nobody"}'s Profile`,
    draw: profile,
  },
  {
    path: "factions.php",
    title: ({ world, player }) => world.faction(player.faction)?.name ?? "Faction",
    draw: factionPage,
  },
  {
    path: "item.php",
    title: "Items",
    draw: (view) => html`${items(view)}`,
    act: ({ world, player }, sent) => useItem(world, player, world.item(Number(sent.get("use")))),
  },
  {
    path: "gym.php",
    title: "Gym",
    draw: ({ world, player }) => html`<p>You have ${world.bar(player, "energy").current} energy.</p>
      ${form(gymStats.map((stat) => html`<p>${stat}: ${player[stat].toLocaleString("en-US")} ${button("Train", "train", stat)}</p>`))}`,
    act: ({ world, player }, sent) => train(world, player, sent.get("train") ?? ""),
  },
  {
    path: "crimes.php",
    title: "Crimes",
    draw: ({ world, player }) => html`<p>You have ${world.bar(player, "nerve").current} nerve.</p>
      ${form(crimes.map(([name, nerve], n) => html`<p>${name} (${nerve} nerve) ${button("Go", "crime", n)}</p>`))}`,
    act: ({ world, player }, sent) => commitCrime(world, player, Number(sent.get("crime") ?? -1)),
  },
  {
    path: "travelagency.php",
    title: "Travel Agency",
    draw: () =>
      form(
        countries.map(
          ([name, , minutes, price]) =>
            html`<p>${name}: ${minutes} minutes, ${money(price)} ${button("Fly", "to", name)}</p>`,
        ),
      ),
    act: ({ world, player }, sent) => fly(world, player, sent.get("to") ?? ""),
  },
  {
    path: "events.php",
    title: "Events",
    draw: ({ world, player }) => {
      const list = world.events(player);
      const page = html`<ul class="events">${list.map(
        ({ at, html: text, read }) =>
          html`<li class="${read ? "read" : "unread"}"><span>${agoText(world.now() - at)}</span> ${new Html(text)}</li>`,
      )}</ul>`;
      for (const event of list) event.read = true;
      return page;
    },
  },
  {
    path: "messages.php",
    title: "Messages",
    draw: ({ world, player }) => {
      const list = world.messages(player);
      const page = html`${list.map(
        ({ id, from, at, title, text, read }) => html`<details id="message${id}" class="${read ? "read" : "unread"}">
          <summary><b>${world.player(from)?.name ?? "Zendra"}</b> ${title} <span>${agoText(world.now() - at)}</span></summary>
          <p>${text}</p></details>`,
      )}
      <form method="post"><h5>Write a message</h5>
      <p><label>To <input name="to" list="players" required></label></p>
      <p><label>Subject <input name="title" maxlength="80"></label></p>
      <p><label>Text <textarea name="text" rows="5" required></textarea></label></p>
      <p>${button("Send", "do", "send")}</p></form>`;
      for (const message of list) message.seen = message.read = true;
      return page;
    },
    act: ({ world, player }, sent) => {
      const to = world.state.players.find(({ id, name }) => [String(id), name].includes(sent.get("to")?.trim() ?? ""));
      if (!to) return "There is no such player.";
      world.state.messages.push({
        id: world.newId(),
        to: to.id,
        from: player.id,
        at: world.now(),
        type: "User message",
        title: sent.get("title") || "No subject",
        text: sent.get("text") ?? "",
        seen: false,
        read: false,
      });
      return `Your message to ${to.name} was sent.`;
    },
  },
  {
    path: "city.php",
    title: "City",
    draw: () =>
      html`${Object.entries(city).map(
        ([heading, places]) =>
          html`<h5>${heading}</h5><ul>${Object.entries(places).map(([address, name]) => html`<li><a href="${address}">${name}</a></li>`)}</ul>`,
      )}`,
  },
  { path: "hospitalview.php", title: "Hospital", draw: inState("Hospital") },
  { path: "jailview.php", title: "Jail", draw: inState("Jail") },
  {
    path: "companies.php",
    title: ({ world, player }) => world.company(player)?.name ?? "Company",
    draw: companyPage,
    act: (_, sent) => `Ordered: ${articles.map(([name]) => `${Number(sent.get(name)) || 0} ${name}`).join(", ")}.`,
  },
  {
    path: "page.php",
    query: { sid: /^racing$/ },
    title: "Race Track",
    draw: racePage,
    act: (_, sent) => `"${sent.get("title") || "Your race"}" waits for drivers.`,
  },
  attackIs("loader.php", "attack"),
  attackIs("page.php", "attack"),
  attackIs("loader2.php", "getInAttack"),
  {
    path: "newspaper.php",
    title: "Newspaper",
    draw: newspaper,
    act: (_, sent) => `Thank you for "${sent.get("title") || "nothing"}".`,
  },
  {
    path: "museum.php",
    title: "Museum",
    draw: () =>
      html`<p><a href="files/poster.png">Poster of the exhibition</a></p><p class="museum">${Array.from({ length: 200 }, (_, n) => html`<img src="images/museum/${n + 1}.png" alt="Exhibit ${n + 1}" width="160" height="120"> `)}</p>`,
  },
];
