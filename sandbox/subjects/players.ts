import { statsRanksTriggers } from "../../src/services/stats_calculator.ts";
import { asked, type Call, keyed, own } from "../call.ts";
import { castOf } from "../cast.ts";
import { between, chance, pick } from "../chance.ts";
import { Html, html } from "../site/html.ts";
import { button, chosen, late, person, type View } from "../site/page.ts";
import type { Player } from "../state.ts";
import { type Icon, named, type Reply, type Subject } from "../subject.ts";
import { dollars, escapeHtml } from "../texts.ts";
import { day, daysSince, hour } from "../times.ts";
import type { World } from "../world.ts";
import { barLines, barOf } from "./bars.ts";
import { companyOf, jobBlock } from "./companies.ts";
import { factionBlock } from "./factions.ts";
import { totalOf } from "./gym.ts";
import { homeOf, homes } from "./housing.ts";
import { networthOf } from "./money.ts";
import { home, lastActionOf, plightOf, statusOf, statusV2 } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    gender: string;
    title: string;
    signup: number;
    donator: boolean;
    spouse: number;
    wedded: number;
  }
}

const titles = ["Lookout", "Pickpocket", "Fixer", "Courier", "Forger", "Safecracker", "Smuggler", "Ringleader"];

/** Each figure that a player's level, crimes and wealth reach lifts the rank by one, and so does each band of strength. */
const rankSteps = {
  level: [2, 6, 11, 26, 31, 50, 71, 100],
  crimes: [100, 5_000, 10_000, 20_000, 30_000, 50_000],
  networth: [5e6, 5e7, 5e8, 5e9, 5e10],
  strength: [2_000, 25_000, 250_000, 2_500_000, 25_000_000, 250_000_000],
};

function rankOf(world: World, player: Player) {
  const reached = (value: number, steps: number[]) => steps.filter((step) => value >= step).length;
  const rank =
    reached(player.level, rankSteps.level) +
    reached(player.crimes, rankSteps.crimes) +
    reached(networthOf(world, player).total, rankSteps.networth) +
    reached(totalOf(player), rankSteps.strength);
  return statsRanksTriggers[Math.min(statsRanksTriggers.length - 1, rank)]!;
}

export const awardsOf = (world: World, player: Player) =>
  player.level * 4 + Math.floor(daysSince(world, player.signup) / 100);

const iconsOf = (world: World, player: Player, own: boolean) =>
  world.subjects.flatMap((subject) => subject.icons?.(world, player, own) ?? []).sort((a, b) => a.id - b.id);
const iconTexts = (world: World, player: Player, own: boolean) =>
  keyed(
    iconsOf(world, player, own),
    ({ id }) => `icon${id}`,
    ({ title, description }) => escapeHtml(description ? `${title} - ${description}` : title),
  );

function profile(call: Call): Reply {
  const { world } = call;
  const player = asked(call);
  const { hospital, jail } = plightOf(world, player);
  const now = world.now();
  return {
    rank: `${rankOf(world, player)} ${player.title}`,
    level: player.level,
    honor: between(0, 900, "honor", player.id),
    gender: player.gender,
    property: homes[homeOf(world, player)]![0],
    signup: new Date(player.signup * 1000).toISOString().slice(0, 19).replace("T", " "),
    awards: awardsOf(world, player),
    friends: between(0, 90, "friends", player.id),
    enemies: between(0, 30, "enemies", player.id),
    forum_posts: between(0, 900, "posts", player.id),
    karma: between(0, 500, "karma", player.id),
    age: daysSince(world, player.signup),
    role: "Civilian",
    donator: player.donator ? 1 : 0,
    player_id: player.id,
    name: player.name,
    property_id: 300_000 + player.id,
    revivable: player.id % 3 === 0 ? 1 : 0,
    profile_image: `${call.site}/images/players/${player.id}.svg`,
    life: barOf(world, player, "life"),
    status: statusOf(world, player),
    job: jobBlock(player),
    faction: factionBlock(world, player),
    married: {
      spouse_id: player.spouse,
      spouse_name: world.player(player.spouse)?.name ?? "None",
      duration: player.spouse ? daysSince(world, player.wedded) : 0,
    },
    basicicons: iconTexts(world, player, false),
    states: {
      hospital_timestamp: hospital && hospital.until > now ? hospital.until : 0,
      jail_timestamp: jail && jail.until > now ? jail.until : 0,
    },
    last_action: lastActionOf(world, player),
    competition: null,
  };
}

function profileV2(call: Call): Reply {
  const { world } = call;
  const player = asked(call);
  const { current, maximum } = barOf(world, player, "life");
  const old = profile(call);
  const same = (...names: string[]) => Object.fromEntries(names.map((name) => [name, old[name]]));
  return {
    profile: {
      id: player.id,
      name: player.name,
      level: player.level,
      rank: rankOf(world, player),
      title: player.title,
      age: old.age,
      signed_up: player.signup,
      faction_id: player.faction || null,
      ...same("role", "gender"),
      status: statusV2(world, player),
      spouse: player.spouse
        ? {
            id: player.spouse,
            name: world.player(player.spouse)?.name ?? "",
            days_married: daysSince(world, player.wedded),
          }
        : null,
      property: { id: homeOf(world, player), name: old.property },
      image: old.profile_image,
      revivable: old.revivable === 1,
      donator: player.donator,
      ...same("awards", "friends", "enemies", "forum_posts", "karma", "last_action"),
      life: { current, maximum },
    },
  };
}

function profilePage(view: View) {
  const { world } = view;
  const player = chosen(view);
  if (!player) return html`<p>There is no such player.</p>`;
  const status = statusOf(world, player);
  const faction = world.faction(player.faction);
  const company = companyOf(player);
  const life = barOf(world, player, "life");
  const picture = html`<a class="profile-image-wrapper" href="/profiles.php?XID=${player.id}">
    <img src="images/players/${player.id}.svg" alt="" width="64" height="64"></a>`;
  return html`
    ${neighbours(world, player)}
    ${late(picture)}
    <ul class="boxes">
      <li><span>Level</span><b>${player.level}</b></li>
      <li><span>Rank</span><b>${rankOf(world, player)} ${player.title}</b></li>
      <li><div class="age"><ul class="box-value">${daysSince(world, player.signup).toLocaleString("en-US")}</ul><div class="box-name">days old</div></div></li>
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
      <dt>Last action</dt><dd>${lastActionOf(world, player).relative}</dd>
    </dl>
    <p><a class="button" href="loader.php?sid=attack&amp;user2ID=${player.id}">Attack</a>
    <a class="button" href="messages.php#/p=compose&amp;XID=${player.id}">Send message</a></p>`;
}

/** Who joined the game next, by each way that leads to a profile. */
function neighbours({ state: { players } }: World, player: Player) {
  const place = players.indexOf(player);
  const [one, two, three, four] = [1, 2, 3, 4].map((step) => players[(place + step) % players.length]!);
  return html`<nav class="neighbours" aria-label="Neighbours">${person(one!)}
    <a href="profiles.php?NID=${two!.name}">${two!.name}</a>
    <a href="profiles.php?XID=${three!.id}" data-swap>${three!.name}</a>
    <a href="profiles.php?NID=${four!.name}" data-swap>${four!.name}</a></nav>`;
}

/** What has "data-swap" changes the address at once and brings its page into this one. */
const swapPages = `
document.addEventListener("click", (event) => {
  const link = event.target.closest("[data-swap]");
  if (!link) return;
  event.preventDefault();
  history.pushState(null, "", link.href);
  ajaxWrapper({
    url: link.href,
    oncomplete({ responseText }) {
      if (location.href !== link.href) return;
      const page = new DOMParser().parseFromString(responseText, "text/html");
      document.title = page.title;
      document.querySelector("main").replaceWith(page.querySelector("main"));
      drawLate();
    },
  });
});
addEventListener("popstate", () => {
  if (location.pathname === "/profiles.php") location.reload();
});
`;

function homePage({ world, player }: View) {
  const status = statusOf(world, player);
  const { bars, cooldowns } = barLines(world, player);
  const { wallet, points } = player.money;
  return html`
    <p class="status ${status.color}">${status.description} ${new Html(status.details)}</p>
    ${bars}
    <dl><dt>Money</dt><dd>${dollars(wallet)}</dd><dt>Points</dt><dd>${points}</dd><dt>Level</dt><dd>${player.level}</dd>
    ${cooldowns}</dl>
    ${status.state === "Abroad" && html`<p><a href="page.php?sid=travel">To the shops</a></p><form method="post" action="travelagency.php">${button("Fly home", "to", home)}</form>`}`;
}

/** Who somebody is. */
export const players: Subject = {
  player: {
    gender: named(
      () => ({
        MaraQuill: "Female",
        TobiasFenn: "Male",
        OdetteMarsh: "Female",
        PietNovice: "Enby",
        InesCalloway: "Female",
      }),
      ({ id }) => pick(["Male", "Female", "Enby"], "gender", id),
    ),
    title: named(
      () => ({
        MaraQuill: "Safecracker",
        TobiasFenn: "Courier",
        OdetteMarsh: "Lookout",
        PietNovice: "Lookout",
        InesCalloway: "Ringleader",
      }),
      ({ id }) => pick(titles, "title", id),
    ),
    signup: named(
      (now) => ({ PietNovice: now - 2 * hour }),
      ({ id }, world) => world.now() - between(1_000, 2_500, "age", id) * day,
    ),
    donator: named(
      () => ({ MaraQuill: true, PietNovice: false }),
      ({ id }) => chance("donator", id) < 0.7,
    ),
    spouse: (player, world) => {
      const { mara, tobias } = castOf(world);
      return player === mara ? tobias.id : player === tobias ? mara.id : 0;
    },
    wedded: ({ spouse }, world) => (spouse ? world.now() - 212 * day : 0),
  },
  v1: {
    user: {
      profile,
      icons: (call) => ({ icons: iconTexts(call.world, own(call), true) }),
      discord: (call) => {
        const { id } = asked(call);
        return { discord: { userID: id, discordID: id % 2 ? String(BigInt(id) * 81_985_529_216n) : "" } };
      },
    },
  },
  v2User: {
    profile: { ofOthers: true, now: profileV2, before: profile },
    icons: {
      ofOthers: true,
      now: (call) => ({
        icons: iconsOf(call.world, asked(call), asked(call) === call.me).map(({ id, title, description, until }) => ({
          id,
          title,
          description: description ? escapeHtml(description) : null,
          until: until || null,
        })),
      }),
    },
  },
  icons(world, { donator, gender, spouse }) {
    const icons: Icon[] = [];
    if (donator) icons.push({ id: 4, title: "Subscriber" });
    if (gender !== "Enby") icons.push({ id: gender === "Male" ? 6 : 7, title: gender });
    if (spouse) icons.push({ id: 8, title: "Married", description: `To ${world.player(spouse)?.name}` });
    return icons;
  },
  script: swapPages,
  pages: [
    { path: "", title: "Home", draw: homePage },
    { path: "index.php", title: "Home", draw: homePage },
    { path: "profiles.php", title: (view) => `${chosen(view)?.name ?? "Nobody"}'s Profile`, draw: profilePage },
  ],
};
