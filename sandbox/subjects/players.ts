/*
 * Defines who a player is and shows it in the API, on profile pages and on the home page. Initial
 * values such as gender, title, signup and spouse are set first; ranks, awards and ages are then
 * computed from the player's current state whenever they are asked for. The version 2 profile is
 * built on top of the version 1 profile, so a change to the old one can reach the new one. Status
 * icons are gathered from the subjects of the world, this one included, and profile links can swap
 * the page content without a new document.
 */
import { statsRanksTriggers } from "../../src/services/stats_calculator.ts";
import { type ApiCall, getRequestedPlayer, requireOwnPlayer, toKeyedObject } from "../api_call.ts";
import { getNamedPlayersAndRivals } from "../population.ts";
import { getSeededRandomNumber, seededInteger, seededPick } from "../seeded_random.ts";
import { Html, html } from "../site/html.ts";
import { drawDelayedContent, drawPlayerLink, getPlayerFromQuery, type PageRequest } from "../site/page.ts";
import type { Player } from "../state.ts";
import { type ApiResponse, createInitialValueGetterByOwnerName, type StatusIcon, type Subject } from "../subject.ts";
import { escapeHtml, formatDollars } from "../texts.ts";
import { daySeconds, getDaysSince, hourSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { drawBarAndCooldownLists, getBar } from "./bars.ts";
import { getJobJson, getPlayerCompany } from "./companies.ts";
import { getPlayerFactionJson } from "./factions.ts";
import { drawForeignShop } from "./foreign_shops.ts";
import { getTotalStats } from "./gym.ts";
import { getHomePropertyKind, propertyKinds } from "./housing.ts";
import { getNetworthPartsAndTotal } from "./money.ts";
import { getLastAction, getLocationOrDestination, getStatus, getStatusCauses, getStatusV2 } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    gender: string;
    title: string;
    /**
     * When the player signed up, in epoch seconds. Ages and awards are derived from it.
     */
    signup: number;
    donator: boolean;
    /** The spouse's id; 0 for none. */
    spouse: number;
    /** When the player married, in epoch seconds; 0 without a spouse. */
    marriedAt: number;
  }
}

const playerTitles = ["Lookout", "Pickpocket", "Fixer", "Courier", "Forger", "Safecracker", "Smuggler", "Ringleader"];

/** Values that raise a player's rank: each one that the player has reached adds one rank. */
const rankThresholds = {
  level: [2, 6, 11, 26, 31, 50, 71, 100],
  crimes: [100, 5_000, 10_000, 20_000, 30_000, 50_000],
  networth: [5e6, 5e7, 5e8, 5e9, 5e10],
  totalStats: [2_000, 25_000, 250_000, 2_500_000, 25_000_000, 250_000_000],
};

/**
 * Adds up the thresholds reached in four areas and uses the sum as an index into the ranks. Level
 * 26 reaches 4 steps, 5,000 crimes 2, a networth of 6 million 1 and total stats of 30,000 2, which
 * gives index 9. A value equal to a threshold counts as reached.
 */
function getRank(world: World, player: Player) {
  const countReached = (value: number, rankSteps: number[]) => rankSteps.filter((step) => value >= step).length;
  const rankIndex =
    countReached(player.level, rankThresholds.level) +
    countReached(player.crimeCount, rankThresholds.crimes) +
    countReached(getNetworthPartsAndTotal(world, player).total, rankThresholds.networth) +
    countReached(getTotalStats(player), rankThresholds.totalStats);
  // The thresholds allow sums from 0 to 25. The limit keeps a high sum at the last rank if the
  // list of ranks is shorter than that.
  return statsRanksTriggers[Math.min(statsRanksTriggers.length - 1, rankIndex)]!;
}

/**
 * Four awards per level plus one for every full 100 days since signup: level 15 after 1,250 days
 * gives 60 + 12 = 72. Nothing is stored, so the profile and the personal statistics agree as long
 * as both call this.
 */
export const countAwards = (world: World, player: Player) =>
  player.level * 4 + Math.floor(getDaysSince(world, player.signup) / 100);

/**
 * Collects icons from the subjects that define `getPlayerStatusIcons`; others add nothing. The
 * flag `isOwnPlayer` lets a subject hold back private icons, as racing does. Sorting by id makes
 * the result independent of the order of subjects, and it happens on the new array from `flatMap`,
 * so no subject's own array is reordered.
 */
const getAllStatusIcons = (world: World, player: Player, isOwnPlayer: boolean) =>
  world.subjectList
    .flatMap((subject) => subject.getPlayerStatusIcons?.(world, player, isOwnPlayer) ?? [])
    .sort((a, b) => a.id - b.id);
/**
 * Turns the icons into version 1 texts under keys such as `icon8`, for example "Married - To" and
 * the spouse's name. An object has one value per key, so a player shouldn't have two icons with
 * the same id at once.
 */
const getIconTexts = (world: World, player: Player, isOwnPlayer: boolean) =>
  toKeyedObject(
    getAllStatusIcons(world, player, isOwnPlayer),
    ({ id }) => `icon${id}`,
    ({ title, description }) => escapeHtml(description ? `${title} - ${description}` : title),
  );

/**
 * Builds the version 1 profile, which `getProfileV2` also reads by field name. Numbers such as
 * honor, friends and karma aren't stored: they are drawn from a fixed word and the player's id, so
 * they stay the same between requests. The signup time is cut to the first 19 characters of its
 * ISO form, which leaves date and time in UTC without milliseconds.
 */
function getProfile(call: ApiCall): ApiResponse {
  const { world } = call;
  const player = getRequestedPlayer(call);
  // A cause can be absent or have an end that has already passed. The timestamps in `states`
  // therefore compare `until` with the current time and are 0 in both cases.
  const { hospital, jail } = getStatusCauses(world, player);
  const now = world.nowSeconds();
  return {
    rank: `${getRank(world, player)} ${player.title}`,
    level: player.level,
    honor: seededInteger(0, 900, "honor", player.id),
    gender: player.gender,
    property: propertyKinds[getHomePropertyKind(world, player)]![0],
    signup: new Date(player.signup * 1000).toISOString().slice(0, 19).replace("T", " "),
    awards: countAwards(world, player),
    friends: seededInteger(0, 90, "friends", player.id),
    enemies: seededInteger(0, 30, "enemies", player.id),
    forum_posts: seededInteger(0, 900, "posts", player.id),
    karma: seededInteger(0, 500, "karma", player.id),
    age: getDaysSince(world, player.signup),
    role: "Civilian",
    donator: player.donator ? 1 : 0,
    player_id: player.id,
    name: player.name,
    property_id: 300_000 + player.id,
    revivable: player.id % 3 === 0 ? 1 : 0,
    profile_image: `${call.siteAddress}/images/players/${player.id}.svg`,
    life: getBar(world, player, "life"),
    status: getStatus(world, player),
    job: getJobJson(player),
    faction: getPlayerFactionJson(world, player),
    married: {
      spouse_id: player.spouse,
      spouse_name: world.getPlayer(player.spouse)?.name ?? "None",
      duration: player.spouse ? getDaysSince(world, player.marriedAt) : 0,
    },
    basicicons: getIconTexts(world, player, false),
    states: {
      hospital_timestamp: hospital && hospital.until > now ? hospital.until : 0,
      jail_timestamp: jail && jail.until > now ? jail.until : 0,
    },
    last_action: getLastAction(world, player),
    competition: null,
  };
}

/**
 * Rearranges the version 1 profile for version 2. Rank and title are separate fields here instead
 * of one text, flags are booleans instead of 0 and 1, and a missing faction or spouse is null,
 * where version 1 gives spouse id 0 and the name "None".
 */
function getProfileV2(call: ApiCall): ApiResponse {
  const { world } = call;
  const player = getRequestedPlayer(call);
  const { current, maximum } = getBar(world, player, "life");
  const oldProfile = getProfile(call);
  // Fields are looked up by name at run time. Renaming one in `getProfile` without changing the
  // names passed here would leave it undefined in version 2.
  const copyFields = (...names: string[]) => Object.fromEntries(names.map((name) => [name, oldProfile[name]]));
  return {
    profile: {
      id: player.id,
      name: player.name,
      level: player.level,
      rank: getRank(world, player),
      title: player.title,
      age: oldProfile.age,
      signed_up: player.signup,
      faction_id: player.faction || null,
      ...copyFields("role", "gender"),
      status: getStatusV2(world, player),
      spouse: player.spouse
        ? {
            id: player.spouse,
            name: world.getPlayer(player.spouse)?.name ?? "",
            days_married: getDaysSince(world, player.marriedAt),
          }
        : null,
      property: { id: getHomePropertyKind(world, player), name: oldProfile.property },
      image: oldProfile.profile_image,
      revivable: oldProfile.revivable === 1,
      donator: player.donator,
      ...copyFields("awards", "friends", "enemies", "forum_posts", "karma", "last_action"),
      life: { current, maximum },
    },
  };
}

function drawProfilePage(request: PageRequest) {
  const { world } = request;
  const player = getPlayerFromQuery(request);
  // The player comes from the address, which may name nobody. Everything below needs a player, so
  // this has to come first.
  if (!player) return html`<p>There is no such player.</p>`;
  const status = getStatus(world, player);
  const faction = world.getFaction(player.faction);
  const company = getPlayerCompany(player);
  const life = getBar(world, player, "life");
  // The picture is kept apart from the rest because it goes through `drawDelayedContent`. That is
  // why the page swap script calls `showDelayedContent` after it has replaced the main element.
  const picture = html`<a class="profile-image-wrapper" href="/profiles.php?XID=${player.id}">
    <img src="images/players/${player.id}.svg" alt="" width="64" height="64"></a>`;
  return html`
    ${drawLinksToNextProfiles(world, player)}
    ${drawDelayedContent(picture)}
    <ul class="boxes">
      <li><span>Level</span><b>${player.level}</b></li>
      <li><span>Rank</span><b>${getRank(world, player)} ${player.title}</b></li>
      <li><div class="age"><ul class="box-value">${getDaysSince(world, player.signup).toLocaleString("en-US")}</ul><div class="box-name">days old</div></div></li>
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
      <dt>Last action</dt><dd>${getLastAction(world, player).relative}</dd>
    </dl>
    <p><a class="button" href="loader.php?sid=attack&amp;user2ID=${player.id}">Attack</a>
    <a class="button" href="messages.php#/p=compose&amp;XID=${player.id}">Send message</a></p>`;
}

/**
 * Draws links to the profiles of the next four players, one for each kind of profile link on the real website. Links
 * with `data-swap` don't load a new document.
 */
function drawLinksToNextProfiles({ state: { players } }: World, player: Player) {
  // The search compares object identity, so the player has to be the very object from the state.
  const index = players.indexOf(player);
  // The remainder wraps around the end of the list: among 10 players, index 8 leads to 9, 0, 1 and
  // 2. With four players or fewer, the links come back to the player.
  const [one, two, three, four] = [1, 2, 3, 4].map((step) => players[(index + step) % players.length]!);
  // The last two links are caught by `pageSwapScript`, which changes the address before it
  // requests the page. A response is dropped if the address has changed again in the meantime, so
  // a slow answer can't replace a newer profile. Going back changes just the address of such an
  // entry, hence the reload on `popstate`.
  return html`<nav class="neighbours" aria-label="Neighbours">${drawPlayerLink(one!)}
    <a href="profiles.php?NID=${two!.name}">${two!.name}</a>
    <a href="profiles.php?XID=${three!.id}" data-swap>${three!.name}</a>
    <a href="profiles.php?NID=${four!.name}" data-swap>${four!.name}</a></nav>`;
}

/**
 * Loads links with `data-swap` into the current document and changes the address immediately, as the real website does.
 */
const pageSwapScript = `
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
      showDelayedContent();
    },
  });
});
addEventListener("popstate", () => {
  if (location.pathname === "/profiles.php") location.reload();
});
`;

/**
 * Draws the page for the player of the request, not for one named in the address. The cooldowns
 * are placed inside the same `dl` as the money, so they have to be drawn as terms and
 * descriptions. The foreign shop appears just in the state "Abroad".
 */
function drawHomePage({ world, player }: PageRequest) {
  const status = getStatus(world, player);
  const { bars, cooldowns } = drawBarAndCooldownLists(world, player);
  const { wallet, points } = player.money;
  return html`
    <p class="status ${status.color}">${status.description} ${new Html(status.details)}</p>
    ${bars}
    <dl><dt>Money</dt><dd>${formatDollars(wallet)}</dd><dt>Points</dt><dd>${points}</dd><dt>Level</dt><dd>${player.level}</dd>
    ${cooldowns}</dl>
    ${status.state === "Abroad" && drawDelayedContent(drawForeignShop(world, player))}`;
}
/**
 * Uses the same state check as `drawHomePage`, so the title names a place exactly when the foreign
 * shop is drawn; any other state gives "Home".
 */
const getHomePageTitle = ({ world, player }: PageRequest) =>
  getStatus(world, player).state === "Abroad" ? getLocationOrDestination(world, player) : "Home";

/** Players' profiles and the home page. */
export const playersSubject: Subject = {
  initialPlayerValueGetters: {
    gender: createInitialValueGetterByOwnerName(
      () => ({
        MaraQuill: "Female",
        TobiasFenn: "Male",
        OdetteMarsh: "Female",
        PietNovice: "Enby",
        InesCalloway: "Female",
      }),
      ({ id }) => seededPick(["Male", "Female", "Enby"], "gender", id),
    ),
    title: createInitialValueGetterByOwnerName(
      () => ({
        MaraQuill: "Safecracker",
        TobiasFenn: "Courier",
        OdetteMarsh: "Lookout",
        PietNovice: "Lookout",
        InesCalloway: "Ringleader",
      }),
      ({ id }) => seededPick(playerTitles, "title", id),
    ),
    signup: createInitialValueGetterByOwnerName(
      (now) => ({ PietNovice: now - 2 * hourSeconds }),
      ({ id }, world) => world.nowSeconds() - seededInteger(1_000, 2_500, "age", id) * daySeconds,
    ),
    donator: createInitialValueGetterByOwnerName(
      () => ({ MaraQuill: true, PietNovice: false }),
      ({ id }) => getSeededRandomNumber("donator", id) < 0.7,
    ),
    // The marriage is set from both sides, so the two spouses point at each other. Everyone else
    // gets 0, which the profile code treats as unmarried.
    spouse: (player, world) => {
      const { mara, tobias } = getNamedPlayersAndRivals(world);
      return player === mara ? tobias.id : player === tobias ? mara.id : 0;
    },
    // Reads `spouse`, which must already have its value when this runs. Both spouses get the same
    // 212 days, counted back from the current time.
    marriedAt: ({ spouse }, world) => (spouse ? world.nowSeconds() - 212 * daySeconds : 0),
  },
  v1Selections: {
    user: {
      profile: getProfile,
      // Passes true, so private icons are included. The `basicicons` of the profile pass false
      // even when players request their own.
      icons: (call) => ({ icons: getIconTexts(call.world, requireOwnPlayer(call), true) }),
      discord: (call) => {
        const { id } = getRequestedPlayer(call);
        // Odd ids get a number as text: id 3 gives "245956587648". BigInt keeps the digits exact,
        // since the product passes the largest exact integer of a normal number at ids of about
        // 110,000.
        return { discord: { userID: id, discordID: id % 2 ? String(BigInt(id) * 81_985_529_216n) : "" } };
      },
    },
  },
  v2UserSelections: {
    profile: { isPublic: true, newFormat: getProfileV2, oldFormat: getProfile },
    icons: {
      isPublic: true,
      // Asks for private icons just when the requested player is the caller. Title and description
      // stay separate here, and a missing description or end time becomes null instead of being
      // left out.
      newFormat: (call) => ({
        icons: getAllStatusIcons(call.world, getRequestedPlayer(call), getRequestedPlayer(call) === call.caller).map(
          ({ id, title, description, until }) => ({
            id,
            title,
            description: description ? escapeHtml(description) : null,
            until: until || null,
          }),
        ),
      }),
    },
  },
  // The order of the icons doesn't matter, because `getAllStatusIcons` sorts them. "Enby" has no
  // gender icon; any gender other than that and "Male" gets id 7.
  getPlayerStatusIcons(world, { donator, gender, spouse }) {
    const icons: StatusIcon[] = [];
    if (donator) icons.push({ id: 4, title: "Subscriber" });
    if (gender !== "Enby") icons.push({ id: gender === "Male" ? 6 : 7, title: gender });
    if (spouse) icons.push({ id: 8, title: "Married", description: `To ${world.getPlayer(spouse)?.name}` });
    return icons;
  },
  siteWideScript: pageSwapScript,
  pages: [
    { path: "", title: getHomePageTitle, draw: drawHomePage },
    { path: "index.php", title: getHomePageTitle, draw: drawHomePage },
    {
      path: "profiles.php",
      // Looks up the player in the same way as `drawProfilePage`, so an unknown player gives
      // "Nobody's Profile" above the message that there is none.
      title: (request) => `${getPlayerFromQuery(request)?.name ?? "Nobody"}'s Profile`,
      draw: drawProfilePage,
    },
  ],
};
