/*
 * Answers version 2 requests with plain reply objects built from the world's records. answerV2
 * tries the patterns in endpoints from top to bottom, copies the captured number into the call's
 * id and hands that call to the matching function. The address "/user" goes one step further: user
 * looks up each requested name in selections and merges the partial replies into one, in the new
 * or the old form. Functions that give lists in pages pass their full list to page, which cuts out
 * the rows and builds the neighbour links. Requests that cannot be answered end in a GameError
 * with a number, so a caller gets either a whole reply or an exception.
 */
import type { Writable } from "../src/utils/exact_json.ts";
import {
  asked,
  awardsOf,
  battleStats,
  daysSince,
  effectSum,
  effects,
  jobPoints,
  limitOf,
  moneyOf,
  profile,
  skillLevel,
  skillsOf,
  statNames,
} from "./api_v1.ts";
import { type Call, GameError } from "./call.ts";
import { between, companyTypes, day, homes, hour, skills } from "./tables.ts";
import { escapeHtml } from "./texts.ts";
import type { Player, World } from "./world.ts";

type Reply = { [key: string]: Writable };

/** The new form gives null where the old one gives 0 or an empty text. */
function status(world: World, player: Player) {
  const { description, details, state, color, until } = world.status(player);
  return { description, details: details || null, state, color, until: until || null };
}

/**
 * Both links default to null, so a reply without pages still has the same _metadata shape as one
 * with pages.
 */
const links = (next: string | null = null, prev: string | null = null) => ({ _metadata: { links: { next, prev } } });

/** One page of a list, with the addresses of its neighbours. */
function page<T>(call: Call, path: string, list: T[], size: number) {
  // A missing or unreadable offset becomes 0, and a negative one is raised to 0, because slice
  // would count a negative start from the end of the list.
  const offset = Math.max(0, Number(call.query.get("offset")) || 0);
  const address = (start: number) => `${call.site.replace("//www.", "//api.")}/v2${path}?offset=${start}`;
  // With 250 rows, size 100 and offset 100, this gives rows 100 to 199, next at 200 and prev at 0.
  // At offset 200 the next link is null, since 300 is past the end. An offset of 30 still gets a
  // prev link, held at 0 instead of -70.
  return {
    rows: list.slice(offset, offset + size),
    ...links(
      offset + size < list.length ? address(offset + size) : null,
      offset > 0 ? address(Math.max(0, offset - size)) : null,
    ),
  };
}

/**
 * Indexed by item id modulo 3, so a weapon with id 7 is "orange" in every listing. The modulus
 * must stay equal to the length of this array.
 */
const rarities = ["yellow", "orange", "red"];
function listings({ world, me }: Call) {
  return me.listings.map((offer) => {
    const item = world.item(offer.item)!;
    // Decides the shape of the item part below: other items keep the same keys, but with null for
    // rarity, uid and stats and an empty bonuses list.
    const weapon = item.weaponType !== null;
    return {
      id: offer.id,
      price: offer.price,
      average_price: item.marketValue,
      amount: offer.amount,
      is_anonymous: offer.hidden,
      available: offer.amount,
      item: {
        id: item.id,
        name: item.name,
        type: item.type,
        rarity: weapon ? rarities[item.id % 3] : null,
        uid: weapon ? 11_000_000_000 + offer.id : null,
        stats: weapon ? { damage: 61.25, accuracy: 48.9, armor: null, quality: 103.4 } : null,
        bonuses: weapon ? [{ id: 20, title: "Surprise", description: "12% chance of confetti", value: 12 }] : [],
      },
    };
  });
}

function counters(world: World, player: Player): Reply {
  const { used } = player;
  return {
    drugs: { xanax: used.xanax, ecstasy: used.ecstasy, lsd: used.lsd, total: used.xanax + used.ecstasy + used.lsd },
    items: { used: { stat_enhancers: used.enhancers, energy_drinks: used.cans } },
    other: { refills: { energy: used.refills }, awards: awardsOf(world, player) },
    networth: { total: world.networth(player).total },
    crimes: { offenses: { total: player.crimes } },
  };
}

/** A player's homes, with who lives there for rent. */
function properties({ world, me }: Call) {
  // Passes undefined through instead of failing on a player who was not found.
  const named = (player: Player | undefined) => player && { id: player.id, name: player.name };
  // Builds one entry; kind is an index into homes and must exist there. The fields in more are
  // spread last, so they win over a field of the same name. Owner 1500 with kind 4 gets id 301504.
  // Kind 3 has modifications but no staff, while kind 4 has both.
  const home = (kind: number, owner: Player, more: Reply) => {
    const [name, happy, cost, upkeep] = homes[kind]!;
    return {
      id: 300_000 + owner.id + kind,
      owner: named(owner),
      property: { id: kind, name },
      happy,
      upkeep: { property: upkeep, staff: kind > 3 ? 12_500 : 0 },
      market_price: cost,
      modifications: kind > 2 ? ["Hot water", "Secret door"] : [],
      staff: kind > 3 ? [{ type: "Gardener", amount: 2 }] : [],
      ...more,
    };
  };
  // False while the player lives somewhere other than the home they own; that home is then still
  // listed, but with nobody in it and status "none".
  const isHome = world.livesIn(me) === me.home;
  const list: Reply[] = [home(me.home, me, { used_by: isHome ? [named(me)] : [], status: isHome ? "in_use" : "none" })];
  for (const tenant of world.state.players) {
    const { rents } = tenant;
    // Keeps running leases where the player is either the tenant or the landlord. A lease ending
    // exactly now counts as over.
    if (!rents || rents.until <= world.now() || (tenant !== me && rents.from !== me.id)) continue;
    // A started day counts as a whole one: 36 hours left gives 2. The check above leaves only
    // leases that end later than now, so the result is at least 1.
    const left = Math.ceil((rents.until - world.now()) / day);
    const terms = { cost: 700_000, cost_per_day: 50_000, rental_period: 14, rental_period_remaining: left };
    const owner = world.player(rents.from)!;
    list.push(
      home(rents.kind, owner, { used_by: [named(tenant)], status: "rented", ...terms, rented_by: named(tenant) }),
    );
  }
  return list;
}

/** Selections of "/user": the new form, and for some the old form that a request can still ask for. */
const selections: Record<string, { now: (call: Call) => Reply; before?: (call: Call) => Reply }> = {
  profile: {
    now: (call) => {
      const { world } = call;
      const player = asked(call);
      const { current, maximum } = world.bar(player, "life");
      // The new profile takes several values from the old reply, so the two forms cannot disagree
      // on them. A change to the keys of profile therefore also reaches this form, where a missing
      // key would turn into undefined.
      const old = profile(call);
      const same = (...names: string[]) => Object.fromEntries(names.map((name) => [name, old[name]]));
      // Zero or empty links to other records become null here: no faction, no spouse. A spouse
      // whose player record is not found keeps the id and gets an empty name. The old revivable
      // value is turned from a number into a boolean.
      return {
        profile: {
          id: player.id,
          name: player.name,
          level: player.level,
          rank: world.rank(player),
          title: player.title,
          age: old.age,
          signed_up: player.signup,
          faction_id: player.faction || null,
          ...same("role", "gender"),
          status: status(world, player),
          spouse: player.spouse
            ? {
                id: player.spouse,
                name: world.player(player.spouse)?.name ?? "",
                days_married: daysSince(world, player.wedded),
              }
            : null,
          property: { id: world.livesIn(player), name: homes[world.livesIn(player)]![0] },
          image: old.profile_image,
          revivable: old.revivable === 1,
          donator: player.donator,
          ...same("awards", "friends", "enemies", "forum_posts", "karma", "last_action"),
          life: { current, maximum },
        },
      };
    },
    before: profile,
  },
  personalstats: { now: (call) => ({ personalstats: counters(call.world, asked(call)) }) },
  bazaar: {
    now: (call) => ({
      bazaar: asked(call).bazaar.map(({ item, quantity, price }) => {
        const { name, type, marketValue } = call.world.item(item)!;
        return { ID: item, name, type, quantity, price, market_price: marketValue };
      }),
    }),
  },
  faction: {
    now: (call) => {
      const player = asked(call);
      const faction = call.world.faction(player.faction);
      return {
        faction: faction
          ? {
              id: faction.id,
              name: escapeHtml(faction.name),
              tag: escapeHtml(faction.tag),
              position: player.position,
              days_in_faction: daysSince(call.world, player.joined),
            }
          : null,
      };
    },
  },
  job: {
    now: (call) => {
      const player = asked(call);
      const company = call.world.company(player);
      return {
        job: company
          ? {
              id: company.id,
              name: escapeHtml(company.name),
              position: player.job,
              days_in_company: daysSince(call.world, player.hired),
            }
          : null,
      };
    },
  },
  icons: {
    // The second argument is true when the player asks about themselves; asked must return the
    // very same object as call.me for that, as the two are compared by identity.
    now: (call) => ({
      icons: call.world.icons(asked(call), asked(call) === call.me).map(({ id, title, description, until }) => ({
        id,
        title,
        description: description || null,
        until: until || null,
      })),
    }),
  },
  money: {
    // A bank balance of 0 gives null for the whole city_bank entry, and a player without a faction
    // gets null for faction instead of a zero balance.
    now: ({ world, me }) => ({
      money: {
        points: me.money.points,
        wallet: me.money.wallet,
        company: 0,
        vault: me.money.vault,
        cayman_bank: me.money.cayman,
        city_bank: me.money.bank ? { amount: me.money.bank, until: me.money.bankUntil } : null,
        faction: me.faction ? { money: me.money.faction, points: 0 } : null,
        daily_networth: world.networth(me).total,
      },
    }),
    before: moneyOf,
  },
  education: {
    now: ({ world, me }) => {
      const { complete, current } = world.education(me);
      return { education: { complete, current } };
    },
  },
  workstats: { now: ({ me }) => ({ workstats: me.work }), before: ({ me }) => me.work },
  battlestats: {
    // One entry for each name in statNames, so a stat added there shows up here by itself. The
    // total is written after the spread.
    now: ({ world, me }) => ({
      battlestats: {
        ...Object.fromEntries(
          statNames.map((stat) => [
            stat,
            { value: me[stat], modifier: effectSum(me, stat), modifiers: effects(me, stat) },
          ]),
        ),
        total: world.total(me),
      },
    }),
    before: battleStats,
  },
  jobpoints: {
    now: ({ me }) => {
      const { jobs, companies } = jobPoints(me);
      const named = companies.map(({ type, points }) => ({
        company: { id: type, name: companyTypes[type]![0] },
        points,
      }));
      return { jobpoints: { jobs, companies: named } };
    },
    before: ({ me }) => {
      const { jobs, companies } = jobPoints(me);
      // The old form is keyed by company type instead of being a list. A Map keeps the order of
      // companies, whereas a plain object would sort number-like keys: types 10 and 2 would come
      // out as 2, 10.
      const byType = companies.map(
        ({ type, points }) => [String(type), { name: companyTypes[type]![0], jobpoints: points }] as const,
      );
      return { jobpoints: { jobs, companies: new Map(byType) } };
    },
  },
  properties: { now: (call) => ({ properties: properties(call) }) },
  skills: {
    now: ({ me }) => ({
      skills: Object.entries(skills).map(([slug, name]) => ({ slug, name, level: skillLevel(me, slug) })),
    }),
    before: skillsOf,
  },
  itemmarket: { now: (call) => ({ itemmarket: listings(call) }) },
};
/**
 * Selections that may be asked about another player. Each of these finds its player through
 * asked(call); the others read call.me directly and would answer with the caller's own data
 * whatever id was given. A selection must use asked before it is added here.
 */
const publicSelections = ["profile", "personalstats", "bazaar", "faction", "job", "icons"];

/** `legacy` lists the selections that are wanted in their old form; "*" means all that have one. */
function user(call: Call): Reply {
  const id = call.query.get("id") ?? "";
  // A copy with the id from the query, so asked can find the player meant while me remains the
  // caller.
  const about = { ...call, id };
  // An empty legacy parameter counts as missing and falls back to the world's setting.
  const legacy = (call.query.get("legacy") || call.world.legacy).split(",");
  const reply: Reply = {};
  for (const name of (call.query.get("selections") ?? "").split(",")) {
    // Object.hasOwn keeps names such as "toString" from finding something inherited. A missing
    // selections parameter splits into one empty name, which is not in the table and ends in error
    // 4.
    const selection = Object.hasOwn(selections, name) ? selections[name] : undefined;
    if (!selection) throw new GameError(4);
    // Comes after the check for unknown names, so a misspelt selection gives error 4 even when
    // another player is asked about. One refused name fails the whole request.
    if (asked(about) !== call.me && !publicSelections.includes(name)) throw new GameError(7);
    const old = legacy.includes(name) || legacy.includes("*");
    // A selection without an old form answers in the new one even under "*": legacy "*" with
    // "profile,job" gives the old profile and the new job. Replies are merged at the top level, so
    // a later selection replaces an equal key of an earlier one.
    Object.assign(reply, (old && selection.before ? selection.before : selection.now)(about));
  }
  return { ...reply, ...links() };
}

function organizedCrime({ world, me }: Call): Reply {
  const faction = world.faction(me.faction);
  if (!faction) return { organizedCrime: null };
  // Sent as an ordinary reply with an error text inside, not thrown as a GameError.
  if (!faction.newCrimes) return { organizedCrime: { error: "Must be migrated to organized crimes 2.0" } };
  const crime = world.newCrime(faction);
  // Members without a slot in the crime get the same null as players without a faction.
  if (!crime.slots.some(({ user }) => user === me.id)) return { organizedCrime: null };
  // One slot without a user is enough for "Recruiting"; "Planning" needs all of them filled. Each
  // user's joined_at is the same moment, an hour after the crime begins.
  return {
    organizedCrime: {
      id: crime.id,
      name: crime.name,
      difficulty: 4,
      status: crime.slots.every(({ user }) => user) ? "Planning" : "Recruiting",
      created_at: crime.begins,
      ready_at: crime.ready,
      slots: crime.slots.map(({ position, passRate, user, item }) => ({
        position,
        item_requirement: item && { id: item.id, is_reusable: true, is_available: item.there },
        user: user && { id: user, joined_at: crime.begins + hour },
        checkpoint_pass_rate: passRate,
      })),
    },
  };
}

/** Month, day, length in days, title, description, starts for everybody at the same moment. */
const festivals = [
  [1, 12, 3, "Double Soup Days", "Every canteen fills the bowl twice.", true],
  [4, 1, 1, "Silly Hat Day", "Hats give happiness.", false],
  [6, 20, 2, "Harbour Regatta", "Races pay double.", true],
  [9, 5, 7, "Lantern Week", "The harbour glows, and so do the gyms.", false],
  [12, 20, 12, "Long Night", "Shops stay open.", true],
] as const;

/**
 * Each pattern is anchored at both ends, so "/user" does not catch "/user/list". The first capture
 * group, where there is one, reaches the function as call.id.
 */
const endpoints: [RegExp, (call: Call) => Reply][] = [
  [/^\/user$/, user],
  [
    /^\/user\/virus$/,
    ({ world, me: { virus } }) => ({
      virus:
        virus && virus.until > world.now()
          ? { item: { id: virus.item, name: world.item(virus.item)?.name ?? "" }, until: virus.until }
          : null,
    }),
  ],
  [
    /^\/user\/itemmarket$/,
    (call) => {
      const { rows, _metadata } = page(call, "/user/itemmarket", listings(call), 100);
      return { itemmarket: rows, _metadata };
    },
  ],
  [
    /^\/user\/list$/,
    (call) => {
      const { world, me, query } = call;
      if (query.get("cat") !== "Targets") throw new GameError(4);
      // Targets without a player record drop out before paging, so they leave no gaps in a page
      // and do not count towards the next link.
      const targets = me.targets.flatMap((id) => world.player(id) ?? []);
      // Reverses the new array made by flatMap, so the stored me.targets keeps its order.
      if (query.get("sort") === "DESC") targets.reverse();
      // Caps the page size at 50: if limitOf gives 80, the page still holds 50 rows.
      const { rows, _metadata } = page(call, "/user/list", targets, Math.min(50, limitOf(call, 20)));
      return {
        list: rows.map((player) => ({
          id: player.id,
          name: player.name,
          level: player.level,
          faction_id: player.faction || null,
          last_action: world.lastAction(player),
          status: status(world, player),
        })),
        _metadata,
      };
    },
  ],
  [/^\/user\/organizedcrime$/, organizedCrime],
  [/^\/user\/calendar$/, ({ me }) => ({ calendar: { start_time: `${between(0, 23, "calendar", me.id)}:15 ZCT` } })],
  [
    /^\/zendra\/calendar$/,
    ({ world }) => {
      // The world's clock counts seconds, while Date takes milliseconds. The year is read in UTC
      // to match Date.UTC below.
      const year = new Date(world.now() * 1000).getUTCFullYear();
      const events = festivals.map(([month, date, days, title, description, fixed]) => {
        // Months count from 0 in Date.UTC, hence the minus 1; dividing by 1000 returns to seconds.
        // Lantern Week starts on 5 September at midnight UTC and ends on 12 September at midnight.
        // Long Night runs past the year's end, to 1 January.
        const start = Date.UTC(year, month - 1, date) / 1000;
        return { title, description, start, end: start + days * day, fixed_start_time: fixed };
      });
      // Month 9 is October when counting from 0, so the contest runs from 1 to 15 October.
      const start = Date.UTC(year, 9, 1) / 1000;
      const contest = {
        title: "Grand Scavenger Hunt",
        description: "Ten clues.",
        start,
        end: start + 14 * day,
        fixed_start_time: true,
      };
      return { calendar: { competitions: [contest], events } };
    },
  ],
  [
    /^\/market\/(\d+)\/itemmarket$/,
    (call) => {
      const item = call.world.item(Number(call.id));
      if (!item) throw new GameError(6);
      // The path is built from the item's own id, so leading zeros in the request do not return in
      // the links.
      const { rows, _metadata } = page(call, `/market/${item.id}/itemmarket`, call.world.offers(item), 100);
      // The cache timestamp is rounded down to a multiple of 30 seconds: 1000 becomes 990, and
      // requests within the same half minute get the same value.
      return {
        itemmarket: {
          item: { id: item.id, name: item.name, type: item.type, average_price: item.marketValue },
          listings: rows,
          cache_timestamp: call.world.now() - (call.world.now() % 30),
        },
        _metadata,
      };
    },
  ],
];

/** Version 2: an address for each kind of record. The path comes without "/v2". */
export function answerV2(path: string, call: Call): Writable {
  // The patterns carry no g flag, so exec keeps no position between requests and the shared table
  // can be reused. Each function gets a copy of the call, with an empty id when its pattern
  // captures nothing.
  for (const [pattern, answer] of endpoints) {
    const match = pattern.exec(path);
    if (match) return answer({ ...call, id: match[1] ?? "" });
  }
  throw new GameError(3);
}
