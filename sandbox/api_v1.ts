/*
 * Answers requests to version 1 of the simulated game's API with data computed from the world's
 * current state. `answerV1` finds the table for a section, runs the function behind each requested
 * selection and merges the results into one object. Those functions first settle whom the call is
 * about: `asked` accepts any existing player, while `own` and `ownFaction` refuse data that the
 * caller may not see. Figures that the world doesn't store are drawn with `between` from a range
 * and some key parts, such as a label and the player's id. Nothing is kept here between calls, and
 * failures leave as a `GameError` with the game's code.
 */
import type { Writable } from "../src/utils/exact_json.ts";
import { type Call, GameError, keyed } from "./call.ts";
import { between, courses, day, homes, skills, starterJobs, stocks } from "./tables.ts";
import { escapeHtml } from "./texts.ts";
import type { Attack, BarName, Faction, Player, World } from "./world.ts";

type Reply = { [key: string]: Writable };

/**
 * Counts full days and rounds down, so 1.9 days give 1. The time must be in the unit of
 * `world.now()`, which is seconds.
 */
export const daysSince = (world: World, time: number) => Math.floor((world.now() - time) / day);

/** The player whom a call is about. */
export function asked({ world, me, id }: Call): Player {
  // An address without an id is about the caller. An id that no player has ends in code 6.
  if (!id) return me;
  const player = world.player(Number(id));
  if (!player) throw new GameError(6);
  return player;
}
/** For what the game tells nobody else. */
function own(call: Call): Player {
  const player = asked(call);
  // Compares the objects themselves, not their ids. Callers may give their own id in the address
  // as long as `world.player` returns the same object as `me`.
  if (player !== call.me) throw new GameError(7);
  return player;
}
/**
 * A missing limit, a text that isn't a number and 0 all fall back to the default, so `limit=0`
 * asks for 100 entries rather than none.
 */
export const limitOf = ({ query }: Call, otherwise = 100) => Number(query.get("limit")) || otherwise;
/** Links in the game's texts are whole addresses. */
const withSite = (html: string, site: string) => html.replaceAll('<a href="/', `<a href = "${site}/`);

/**
 * Four awards for each level and one for each full 100 days since signup: level 10 after 250 days
 * gives 40 + 2 = 42.
 */
export const awardsOf = (world: World, player: Player) =>
  player.level * 4 + Math.floor(daysSince(world, player.signup) / 100);

// ---- what several replies share

function jobBlock(world: World, player: Player) {
  // For a company's employee, `player.job` is the position within the company. For anybody else it
  // is the name of a starter job, so "army" is shown as "Army" with the position "Trainee", and
  // "none" as "None" in both fields.
  const company = world.company(player);
  return company
    ? {
        job: "Employee",
        position: player.job,
        company_id: company.id,
        company_name: escapeHtml(company.name),
        company_type: company.type,
      }
    : {
        job: player.job === "none" ? "None" : player.job[0]!.toUpperCase() + player.job.slice(1),
        position: player.job === "none" ? "None" : "Trainee",
        company_id: 0,
        company_name: "None",
        company_type: 0,
      };
}

/**
 * Players without a faction get the same fields, filled with "None", 0 or an empty text, so the
 * reply keeps its shape.
 */
function factionBlock(world: World, player: Player) {
  const faction = world.faction(player.faction);
  return {
    position: faction ? player.position : "None",
    faction_id: player.faction,
    days_in_faction: faction ? daysSince(world, player.joined) : 0,
    faction_name: faction ? escapeHtml(faction.name) : "None",
    faction_tag: faction ? escapeHtml(faction.tag) : "",
  };
}

/**
 * Works for any player, not just the caller. What it adds must therefore be public, which is also
 * why the icons are requested with `all` set to false.
 */
export function profile(call: Call): Reply {
  const { world } = call;
  const player = asked(call);
  const { hospital, jail } = world.plight(player);
  // The time is read once, so that both timestamps below are judged against the same moment. A
  // hospital or jail stay that has ended is reported as 0, like one that never was.
  const now = world.now();
  return {
    rank: `${world.rank(player)} ${player.title}`,
    level: player.level,
    honor: between(0, 900, "honor", player.id),
    gender: player.gender,
    property: homes[world.livesIn(player)]![0],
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
    life: world.bar(player, "life"),
    status: world.status(player),
    job: jobBlock(world, player),
    faction: factionBlock(world, player),
    married: {
      spouse_id: player.spouse,
      spouse_name: world.player(player.spouse)?.name ?? "None",
      duration: player.spouse ? daysSince(world, player.wedded) : 0,
    },
    basicicons: icons(world, player, false),
    states: {
      hospital_timestamp: hospital && hospital.until > now ? hospital.until : 0,
      jail_timestamp: jail && jail.until > now ? jail.until : 0,
    },
    last_action: world.lastAction(player),
    competition: null,
  };
}

/**
 * Title and description are joined before escaping, as in "title - description". Without a
 * description the dash is left out too.
 */
const icons = (world: World, player: Player, all: boolean) =>
  keyed(
    world.icons(player, all),
    ({ id }) => `icon${id}`,
    ({ title, description }) => escapeHtml(description ? `${title} - ${description}` : title),
  );

function bars(call: Call): Reply {
  const player = own(call);
  const { world } = call;
  const bar = (name: BarName) => world.bar(player, name);
  const faction = world.faction(player.faction);
  // Without a faction there is no chain, so zeros stand in for it. The modifier is 1, because it
  // is a factor and 0 would cancel whatever is multiplied by it.
  const { current, max, timeout, modifier, cooldown } = faction
    ? world.chain(faction)
    : { current: 0, max: 0, timeout: 0, modifier: 1, cooldown: 0 };
  // The chain's maximum is named `maximum` here, but `max` in the faction's own chain selection.
  // Readers of the two replies depend on the difference.
  return {
    server_time: world.now(),
    happy: bar("happy"),
    life: bar("life"),
    energy: bar("energy"),
    nerve: bar("nerve"),
    chain: { current, maximum: max, timeout, modifier: modifier, cooldown },
  };
}

/**
 * Money is private, so `own` refuses other players with code 7 before anything is read. The
 * remaining bank time is 0 both without a deposit and once the deposit has run out.
 */
export function moneyOf(call: Call): Reply {
  const player = own(call);
  const { money: purse } = player;
  return {
    points: purse.points,
    cayman_bank: purse.cayman,
    vault_amount: purse.vault,
    company_funds: 0,
    daily_networth: call.world.networth(player).total,
    money_onhand: purse.wallet,
    city_bank: { amount: purse.bank, time_left: purse.bank ? Math.max(0, purse.bankUntil - call.world.now()) : 0 },
  };
}

/**
 * The order here is also the order of the stats in the replies. The names double as property names
 * of a player, so they can't be changed on their own.
 */
export const statNames = ["strength", "speed", "dexterity", "defense"] as const;
/** What acts on a player's battle stats, in percent. */
export function effects(player: Player, stat: (typeof statNames)[number]) {
  // One percent per completed course, at most 20: with 27 courses the value is still 20.
  const list = [{ value: Math.min(20, player.courses.length), reason: "from education" }];
  // The value is drawn from the stat and the faction, not from the player, so it is a property of
  // the faction that its members share.
  if (player.faction)
    list.push({ value: between(1, 15, stat, player.faction), reason: "from your faction's training hall" });
  if (stat === "speed" && player.home > 2) list.push({ value: -3, reason: "from too many stairs at home" });
  // Zero values, such as education without any course, are dropped so that no "0%" line appears.
  // Negative numbers bring their own sign, so a plus is added to positive ones only: "+12% speed
  // from education", but "-3% speed from too many stairs at home".
  return list
    .filter(({ value }) => value !== 0)
    .map(({ value, reason }) => ({
      value,
      effect: `${value > 0 ? "+" : ""}${value}% ${stat} ${reason}`,
      type: "general",
    }));
}
/**
 * The percentages are added, not multiplied: 20, 7 and -3 give 24. A stat without any effect gives
 * 0.
 */
export const effectSum = (player: Player, stat: (typeof statNames)[number]) =>
  effects(player, stat).reduce((sum, { value }) => sum + value, 0);

/**
 * The stats and the total are the bare values, with the modifiers beside them and not included.
 * Sum and texts both come from `effects`, so each modifier agrees with the lines that explain it.
 */
export function battleStats(call: Call): Reply {
  const player = own(call);
  return Object.fromEntries([
    ...statNames.map((stat) => [stat, player[stat]]),
    ["total", call.world.total(player)],
    ...statNames.map((stat) => [`${stat}_modifier`, effectSum(player, stat)]),
    ...statNames.map((stat) => [`${stat}_info`, effects(player, stat).map(({ effect }) => effect)]),
  ]);
}

/**
 * Draws hundredths and divides at the end. At level 40 the range is 0 to 4,400, so the skill is at
 * most 44. From level 91 the range exceeds 10,000, and the cap keeps the skill at 100 or below.
 */
export const skillLevel = (player: Player, slug: string) =>
  Math.min(10_000, between(0, player.level * 110, "skill", player.id, slug)) / 100;
/**
 * Levels are sent as texts with two decimals, so 7.5 becomes "7.50".
 */
export const skillsOf = (call: Call): Reply =>
  Object.fromEntries(Object.keys(skills).map((slug) => [slug, skillLevel(own(call), slug).toFixed(2)]));

/**
 * Points are drawn for every starter job, whether the player has it or not. Company points are
 * listed for a few company types, and only while the player works in a company.
 */
export const jobPoints = (player: Player) => ({
  jobs: Object.fromEntries(starterJobs.map((job) => [job, between(0, 60, "points", player.id, job)])),
  companies: player.company
    ? [1, 3, 5, 6].map((type) => ({ type, points: between(0, 240, "points", player.id, type) }))
    : [],
});

/**
 * Without a flight, both times and the time left are 0, and only the destination tells where the
 * player is. The time left is also kept from falling below 0 after the arrival.
 */
function travel(call: Call): Reply {
  const player = own(call);
  const { flight } = call.world.plight(player);
  return {
    travel: {
      destination: call.world.place(player),
      method: "Private",
      timestamp: flight?.arrives ?? 0,
      departed: flight?.departed ?? 0,
      time_left: Math.max(0, (flight?.arrives ?? 0) - call.world.now()),
    },
  };
}

function messages(call: Call, unreadOnly: boolean): Reply {
  const { world } = call;
  // Filtering happens before the limit is applied, so a request for 25 new messages gets 25 unread
  // ones if there are that many, however many read ones lie between them.
  const list = world.messages(own(call)).filter(({ read }) => !unreadOnly || !read);
  return {
    messages: keyed(
      list.slice(0, limitOf(call)),
      ({ id }) => id,
      (message) => ({
        timestamp: message.at,
        ID: message.from,
        name: world.player(message.from)?.name ?? null,
        type: message.type,
        title: typeof message.title === "number" ? message.title : escapeHtml(message.title),
        seen: message.seen ? 1 : 0,
        read: message.read ? 1 : 0,
      }),
    ),
  };
}

function events(call: Call, unreadOnly: boolean): Reply {
  // The start time is inclusive, and without it every event qualifies. Events hold links relative
  // to the website, which are completed with the site's address when the reply is built.
  const from = Number(call.query.get("from") ?? 0);
  const list = call.world.events(own(call)).filter(({ at, read }) => at >= from && !(unreadOnly && read));
  return {
    events: keyed(
      list.slice(0, limitOf(call)),
      ({ id }) => id,
      ({ at, html }) => ({ timestamp: at, event: withSite(html, call.site) }),
    ),
  };
}

/** What one attack was worth. The target's level can be worked back from it. */
export function worth(world: World, attack: Attack) {
  // The chain bonus grows by 1% for each hit and stops at double: chain 25 gives 1.25, and chain
  // 100 or more gives 2. Factors that the world doesn't simulate stay at 1, so they leave the
  // product unchanged.
  const modifiers = {
    fair_fight: attack.fairFight,
    war: attack.war ? 2 : 1,
    retaliation: 1,
    group_attack: 1,
    overseas: attack.abroad ? 1.25 : 1,
    chain_bonus: 1 + Math.min(attack.chain, 100) / 100,
    warlord_bonus: 1,
  };
  // Any other result counts as not won and earns no respect, though its modifiers are still
  // returned.
  const won = ["Attacked", "Mugged", "Hospitalized"].includes(attack.result);
  // Level 1 gives 198 / 198 = 1 and level 100 gives 297 / 198 = 1.5. A defender who can't be found
  // counts as level 1.
  const base = ((world.player(attack.defender)?.level ?? 1) + 197) / 198;
  const all = Object.values(modifiers).reduce((product, modifier) => product * modifier, 1);
  // With base 1.5, fair fight 2 and a war factor of 2, an attack is worth 6, or 4.5 if the target
  // was mugged. The result is rounded to four decimals.
  const respect = won ? Math.round(base * all * (attack.result === "Mugged" ? 0.75 : 1) * 10_000) / 10_000 : 0;
  return { modifiers, respect };
}

function attacks(call: Call, list: Attack[]): Reply {
  const { world, me } = call;
  // Sorts a copy, because the list may be the world's own array. Sorting comes before cutting, so
  // the limit keeps the newest attacks.
  const latest = list.toSorted((a, b) => b.ended - a.ended).slice(0, limitOf(call));
  // Builds one side's fields with the role as prefix, such as `attacker_id`. For a hidden side all
  // four are empty texts, including the ids that are otherwise numbers. A player who can't be
  // found has an empty id too, but faction 0.
  const side = (player: Player | undefined, role: string, hidden: boolean): Reply => ({
    [`${role}_id`]: hidden ? "" : (player?.id ?? ""),
    [`${role}_name`]: hidden ? "" : (player?.name ?? ""),
    [`${role}_faction`]: hidden ? "" : (player?.faction ?? 0),
    [`${role}_factionname`]: hidden ? "" : escapeHtml(world.faction(player?.faction ?? 0)?.name ?? ""),
  });
  // A `Map` keeps the newest-first order. A plain object would put these numeric keys into
  // ascending order.
  return {
    attacks: new Map(
      latest.map((attack) => {
        const { modifiers, respect } = worth(world, attack);
        const attacker = world.player(attack.attacker);
        // A stealthed attacker stays visible to themselves and to members of their faction. The
        // defender is never hidden.
        const hidden = attack.stealthed && attacker !== me && attacker?.faction !== me.faction;
        return [
          String(attack.id),
          {
            code: (attack.id * 2_654_435_761).toString(16).padStart(16, "a"),
            timestamp_started: attack.started,
            timestamp_ended: attack.ended,
            ...side(attacker, "attacker", hidden),
            ...side(world.player(attack.defender), "defender", false),
            result: attack.result,
            stealthed: attack.stealthed ? 1 : 0,
            respect: respect,
            chain: attack.chain,
            raid: 0,
            ranked_war: attack.war ? 1 : 0,
            respect_gain: respect,
            respect_loss: Math.round(respect * 25) / 100,
            modifiers,
          },
        ];
      }),
    ),
  };
}

/** Lifetime counters, under the names that the old form gives them. */
export function counters(world: World, player: Player): Record<string, number> {
  // Most values come straight from the player, but the networth is computed at the time of the
  // call, so unlike the counts it can fall again.
  return {
    xantaken: player.used.xanax,
    statenhancersused: player.used.enhancers,
    refills: player.used.refills,
    exttaken: player.used.ecstasy,
    lsdtaken: player.used.lsd,
    networth: world.networth(player).total,
    energydrinkused: player.used.cans,
    criminaloffenses: player.crimes,
  };
}

function perks(call: Call): Reply {
  const player = own(call);
  const { world } = call;
  const company = world.company(player);
  const faction = world.faction(player.faction);
  // The education line uses the same cap of 20 as `effects`, so change both together. Stock
  // numbers start at 1 while the table starts at index 0, hence `stock - 1`. A stock's perk
  // appears once a holding reaches the number of shares in column 5, and column 4 has its text.
  return {
    job_perks: company ? [] : [`+ 5% ${player.job} pay`],
    property_perks: [`+ ${homes[world.livesIn(player)]![1]} maximum happiness`],
    stock_perks: player.shares
      .filter(({ stock, shares }) => shares >= stocks[stock - 1]![5])
      .map(({ stock }) => `+ ${stocks[stock - 1]![4]}`),
    merit_perks: ["+ 3% crime experience"],
    education_perks: player.courses.length
      ? [`+ ${Math.min(20, player.courses.length)}% battle stats`, "+ 1% gym gains"]
      : [],
    enhancer_perks: [],
    company_perks: company ? [`+ Free lunch (${escapeHtml(company.kind)})`] : [],
    faction_perks: faction ? ["+ 8% strength gym gains", "+ 5% speed gym gains", "+ 10% maximum life"] : [],
    book_perks: [],
  };
}

/**
 * The keys are the selection names that callers write in the address. `profile`, `discord` and
 * `personalstats` answer about any player; the other entries go through `own` and refuse everybody
 * but the caller.
 */
const user: Record<string, (call: Call) => Reply> = {
  profile,
  bars,
  travel,
  money: moneyOf,
  battlestats: battleStats,
  // Asks for all icons, unlike the profile's `basicicons`, which is why it has to be limited to
  // the caller.
  icons: (call) => ({ icons: icons(call.world, own(call), true) }),
  cooldowns: (call) => {
    const left = (name: "drug" | "medical" | "booster") => call.world.cooldown(own(call), name);
    return { cooldowns: { drug: left("drug"), medical: left("medical"), booster: left("booster") } };
  },
  // `parsetime` is a constant, not a measurement.
  networth: (call) => ({ networth: { ...call.world.networth(own(call)), parsetime: 0.021 } }),
  // Counts every unread message and event. The request's limit has no effect here, so the number
  // can be higher than the length of a returned list.
  notifications: (call) => ({
    notifications: {
      messages: call.world.messages(own(call)).filter(({ read }) => !read).length,
      events: call.world.events(own(call)).filter(({ read }) => !read).length,
      awards: 0,
      competition: 0,
    },
  }),
  // Without a running course, both the id and the time left are 0, so a reader can tell from the
  // id that there is none.
  education: (call) => {
    const { complete, current } = call.world.education(own(call));
    return {
      education_current: current?.id ?? 0,
      education_timeleft: current ? current.until - call.world.now() : 0,
      education_completed: complete,
    };
  },
  messages: (call) => messages(call, false),
  // Answers under the key `messages`, just as the selection of that name does. If a request has
  // both, the later one replaces the earlier. The same goes for `newevents` and `events`.
  newmessages: (call) => messages(call, true),
  events: (call) => events(call, false),
  newevents: (call) => events(call, true),
  // Players with an even id have no Discord account and get an empty text. The product exceeds
  // what a number holds exactly once ids pass about 110,000, so it is computed as `BigInt` and
  // sent as text.
  discord: (call) => {
    const { id } = asked(call);
    return { discord: { userID: id, discordID: id % 2 ? String(BigInt(id) * 81_985_529_216n) : "" } };
  },
  attacks: (call) => {
    const { id } = own(call);
    return attacks(
      call,
      call.world.state.attacks.filter(({ attacker, defender }) => attacker === id || defender === id),
    );
  },
  // Without `stat`, all counters are returned. Otherwise only the named ones are, and names that
  // don't exist are skipped without an error.
  personalstats: (call) => {
    const wanted = call.query.get("stat")?.split(",");
    const all = Object.entries(counters(call.world, asked(call)));
    return { personalstats: Object.fromEntries(all.filter(([name]) => !wanted || wanted.includes(name))) };
  },
  perks,
  stocks: (call) => {
    const { shares } = own(call);
    return {
      stocks: keyed(
        [...new Set(shares.map(({ stock }) => stock))],
        (stock) => stock,
        (stock) => {
          // Each purchase gets its position in the whole list before the list is filtered by
          // stock. Transaction ids thus stay unique across stocks: if the purchases are of stocks
          // 1, 2 and 1, stock 1 has 6000000 and 6000002, and stock 2 has 6000001.
          const bought = shares.map((held, n) => ({ ...held, n })).filter((held) => held.stock === stock);
          return {
            stock_id: stock,
            total_shares: bought.reduce((sum, held) => sum + held.shares, 0),
            transactions: keyed(
              bought,
              ({ n }) => 6_000_000 + n,
              ({ shares: count, price, at }) => ({ shares: count, bought_price: price, time_bought: at }),
            ),
          };
        },
      ),
    };
  },
};

/** The faction whom a call is about; none: there is no such faction. */
const askedFaction = ({ world, me, id }: Call) => world.faction(id ? Number(id) : me.faction);
/** For what only members with the right to it may read. */
function ownFaction(call: Call): Faction {
  const faction = askedFaction(call);
  // The faction must exist, be the caller's own and have granted the caller access. All three
  // failures give code 7, so the answer doesn't reveal which one it was.
  if (!faction || faction.id !== call.me.faction || !call.me.factionAccess) throw new GameError(7);
  return faction;
}

function factionBasic(call: Call): Reply {
  const { world } = call;
  const faction = askedFaction(call);
  // The game answers for a faction that doesn't exist too, with nothing in it.
  if (!faction) {
    // Keeps every field of a normal reply, so that readers find the same keys, just with null and
    // an empty member list.
    return {
      ID: null,
      name: null,
      tag: null,
      leader: null,
      "co-leader": null,
      respect: null,
      age: null,
      best_chain: null,
      members: {},
    };
  }
  const members = world.members(faction.id);
  // Finds the first member with exactly this position, or 0 if the post is vacant.
  const holder = (position: string) => members.find((member) => member.position === position)?.id ?? 0;
  return {
    ID: faction.id,
    name: escapeHtml(faction.name),
    tag: escapeHtml(faction.tag),
    leader: holder("Leader"),
    "co-leader": holder("Co-leader"),
    respect: faction.respect,
    age: daysSince(world, faction.founded),
    best_chain: faction.bestChain,
    members: new Map(
      members.map((member) => [
        String(member.id),
        {
          name: member.name,
          level: member.level,
          days_in_faction: daysSince(world, member.joined),
          last_action: world.lastAction(member),
          status: world.status(member),
          position: member.position,
        },
      ]),
    ),
  };
}

/**
 * The empty name serves requests with an empty `selections=`, because splitting an empty text
 * gives one empty name. The tables of the other sections have no such entry, so the same request
 * fails there with code 4.
 */
const faction: Record<string, (call: Call) => Reply> = {
  "": factionBasic,
  basic: factionBasic,
  // Any faction's chain can be read, not just the caller's. A faction that doesn't exist is
  // refused here, whereas the basic selection answers with nulls.
  chain: (call) => {
    const asks = askedFaction(call);
    if (!asks) throw new GameError(7);
    const { current, max, timeout, modifier, cooldown, start } = call.world.chain(asks);
    return { chain: { current, max, timeout, modifier: modifier, cooldown, start } };
  },
  attacks: (call) => {
    const { id } = ownFaction(call);
    // Goes by the faction that a player is in now, not at the time of the attack. Attacks by
    // somebody who joined later are listed, and those of a former member disappear unless the
    // other side belongs to the faction.
    const ours = (player: number) => call.world.player(player)?.faction === id;
    return attacks(
      call,
      call.world.state.attacks.filter(({ attacker, defender }) => ours(attacker) || ours(defender)),
    );
  },
  crimes: (call) => {
    const own = ownFaction(call);
    const { world } = call;
    // A faction that has moved to the new crimes gets an empty list, not an error.
    const list = own.newCrimes ? [] : world.oldCrimes(own);
    // A completed crime counts as successful and is dated 600 seconds after it was ready. Fields
    // about the outcome are 0 until then. The first participant is taken as planner and initiator,
    // so a crime needs at least one participant.
    return {
      crimes: new Map(
        list.map((crime) => [
          String(crime.id),
          {
            crime_id: crime.crime,
            crime_name: crime.name,
            // Who has moved on since then is still listed, without a status.
            participants: crime.participants.map(
              (member) => new Map([[String(member.id), crime.done ? null : world.status(member)]]),
            ),
            time_started: crime.started,
            time_ready: crime.ready,
            time_left: Math.max(0, crime.ready - world.now()),
            time_completed: crime.done ? crime.ready + 600 : 0,
            initiated: crime.done ? 1 : 0,
            initiated_by: crime.done ? crime.participants[0]!.id : 0,
            planned_by: crime.participants[0]!.id,
            success: crime.done ? 1 : 0,
            money_gain: crime.done ? 4_200_000 : 0,
            respect_gain: crime.done ? 24 : 0,
          },
        ]),
      ),
    };
  },
};

const company: Record<string, (call: Call) => Reply> = {
  employees: (call) => {
    const { world, me } = call;
    // Needs a job in a company but no special right: every employee can read the data of all
    // colleagues, their own entry included.
    if (!me.company) throw new GameError(7);
    const staff = world.state.players.filter((player) => player.company === me.company);
    return {
      company_employees: new Map(
        staff.map((player) => {
          // Work stats count by their square root: a sum of 10,000 gives 100 / 2 = 50, and the cap
          // of 120 is reached at 57,600. Settling in brings one point for each 10 full days, up to
          // 10 after 100 days. Addiction is the one part that lowers the total.
          const parts = {
            working_stats: Math.min(120, Math.round(Math.sqrt(player.work.manual_labor + player.work.endurance) / 2)),
            settled_in: Math.min(10, Math.floor(daysSince(world, player.hired) / 10)),
            director_education: 8,
            addiction: -between(0, 12, "addiction", player.id),
            merits: between(0, 10, "merits", player.id),
            inactivity: 0,
          };
          const { working_stats, settled_in, director_education, ...rest } = parts;
          // Sums all the parts, so a part added above is included without further changes. For
          // example, 50 + 4 + 8 - 3 + 5 + 0 gives 64.
          const total = Object.values(parts).reduce((sum, part) => sum + part, 0);
          return [
            String(player.id),
            {
              name: player.name,
              position: player.job,
              days_in_company: daysSince(world, player.hired),
              ...player.work,
              effectiveness: { working_stats, settled_in, director_education, total, ...rest },
              last_action: world.lastAction(player),
              status: world.status(player),
              wage: between(20, 200, "wage", player.id) * 1_000,
            },
          ];
        }),
      ),
    };
  },
};

export const itemPicture = (site: string, id: number) => `${site}/images/items/${id}.svg`;

/** Everything about the game itself. */
const game: Record<string, (call: Call) => Reply> = {
  items: ({ world, site }) => ({
    items: new Map(
      world.items.map((item) => [
        String(item.id),
        {
          name: item.name,
          description: item.description,
          effect: item.effect,
          requirement: item.requirement,
          type: item.type,
          weapon_type: item.weaponType,
          buy_price: item.buyPrice,
          sell_price: item.sellPrice,
          market_value: item.marketValue,
          circulation: item.circulation,
          image: itemPicture(site, item.id),
          tradeable: item.tradeable,
          coverage: item.coverage ?? undefined,
        },
      ]),
    ),
  }),
  // The id becomes the key and is taken out of the course itself.
  education: () => ({ education: new Map(courses.map(({ id, ...course }) => [String(id), course])) }),
  // A stock's id is its position in the table plus 1. Holdings refer to stocks by that number, so
  // a new stock belongs at the end: inserted earlier, it would shift the ids of those after it.
  stocks: ({ world }) => ({
    stocks: new Map(
      stocks.map(([acronym, name, , shares, description, requirement], n) => {
        const price = world.price(n + 1);
        return [
          String(n + 1),
          {
            stock_id: n + 1,
            name: escapeHtml(name),
            acronym,
            current_price: price,
            market_cap: Math.round(price * shares),
            total_shares: shares,
            benefit: { frequency: 7, requirement, description },
          },
        ];
      }),
    ),
  }),
  rankedwars: ({ world }) => ({
    rankedwars: keyed(
      world.wars(),
      ({ id }) => id,
      ({ sides, start, end, target, winner }) => ({
        factions: new Map(
          sides.map(({ faction, score, chain }) => [
            String(faction.id),
            { name: escapeHtml(faction.name), score, chain },
          ]),
        ),
        war: { start, end, target, winner },
      }),
    ),
  }),
};

/**
 * The keys are the section names in addresses, so the table `game` is reached as "zendra".
 */
const sections: Record<string, Record<string, (call: Call) => Reply>> = { user, faction, company, zendra: game };

/** Version 1: "/SECTION/ID?selections=A,B" answers with all of them in one object. */
export function answerV1(section: string, call: Call): Writable {
  const table = sections[section];
  if (!table) throw new GameError(3);
  const reply: Reply = {};
  for (const name of (call.query.get("selections") ?? "").split(",")) {
    // Looks at own properties only. Otherwise a name such as "constructor" would find a function
    // that every object inherits, and that function would be called.
    const selection = Object.hasOwn(table, name) ? table[name] : undefined;
    if (!selection) throw new GameError(4);
    // A key that two selections share keeps the value of the later one. If any selection throws,
    // the whole request fails and no partial reply is returned.
    Object.assign(reply, selection(call));
  }
  return reply;
}
