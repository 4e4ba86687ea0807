import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { clock } from "../src/utils/clock.ts";
import { firstState, stateVersion } from "./first_state.ts";
import { type Item, makeItems } from "./items.ts";
import {
  between,
  chance,
  companies,
  companyTypes,
  countries,
  courses,
  day,
  home,
  homes,
  hour,
  minute,
  pick,
  rankSteps,
  ranks,
  stocks,
} from "./tables.ts";
import { agoText, escapeHtml, iconSpan, money, spanText } from "./texts.ts";

export type GameClock = typeof clock;
export type BarName = "energy" | "nerve" | "happy" | "life";
export type CooldownName = "drug" | "medical" | "booster";

/** All times are seconds since the epoch. What has a time in it needs no ticking: the world is read off the clock. */
export interface Plight {
  hospital?: { until: number; place: string; details: string };
  jail?: { until: number; details: string };
  /** The last flight, also after its landing: it says where the player is. */
  flight?: { from: string; to: string; departed: number; arrives: number };
  /** Ends with the hospital stay; then the player's own routine goes on. */
  passing?: boolean;
}

export interface Player {
  id: number;
  name: string;
  /** Empty: nobody plays this one. */
  key: string;
  level: number;
  gender: string;
  title: string;
  signup: number;
  donator: boolean;
  faction: number;
  position: string;
  joined: number;
  /** May its key read the faction's attacks and crimes? */
  factionAccess: boolean;
  company: number;
  /** Position in the company, or the starter job when there is no company. */
  job: string;
  hired: number;
  spouse: number;
  wedded: number;
  crimes: number;
  money: {
    wallet: number;
    vault: number;
    cayman: number;
    points: number;
    faction: number;
    bank: number;
    bankUntil: number;
  };
  strength: number;
  defense: number;
  speed: number;
  dexterity: number;
  work: { manual_labor: number; intelligence: number; endurance: number };
  used: { xanax: number; ecstasy: number; lsd: number; enhancers: number; cans: number; refills: number };
  bars: Record<BarName, { value: number; at: number }>;
  /** When each ends. */
  cooldowns: Record<CooldownName, number>;
  /** Null: what somebody that nobody plays does all day, see `routine`. */
  plight: Plight | null;
  seen: number;
  home: number;
  /** Another player's home that this one rents, and until when. */
  rents: { kind: number; from: number; until: number } | null;
  items: Record<string, number>;
  bazaar: { item: number; quantity: number; price: number }[];
  listings: { id: number; item: number; amount: number; price: number; hidden: boolean }[];
  shares: { stock: number; shares: number; price: number; at: number }[];
  courses: number[];
  course: { id: number; until: number } | null;
  virus: { item: number; until: number } | null;
  race: { track: string; starts: number; ends: number; place: number } | null;
  bounty: { amount: number; reason: string } | null;
  targets: number[];
}

export interface Faction {
  id: number;
  name: string;
  tag: string;
  founded: number;
  respect: number;
  bestChain: number;
  /** New crimes have slots that members join; old ones have a planner. */
  newCrimes: boolean;
  /** With a pace, the members add a hit every so many seconds until the end of their party. */
  chain: { hits: number; start: number; last: number; pace: number; partyEnds: number } | null;
}

export interface Attack {
  id: number;
  started: number;
  ended: number;
  attacker: number;
  defender: number;
  result: string;
  stealthed: boolean;
  chain: number;
  war: boolean;
  fairFight: number;
  abroad: boolean;
}

export interface State {
  version: number;
  born: number;
  /** How far the game's clock ran ahead of the machine's, in milliseconds. */
  clockOffset: number;
  /** Where the server listened last; 0: never yet. */
  port: number;
  nextId: number;
  players: Player[];
  factions: Faction[];
  attacks: Attack[];
  /** An event with a later time is told when that time comes. */
  events: { id: number; to: number; at: number; html: string; read: boolean }[];
  messages: {
    id: number;
    to: number;
    /** 0: the game itself. */
    from: number;
    at: number;
    type: string;
    title: string | number;
    text: string;
    seen: boolean;
    read: boolean;
  }[];
  /** Token of a website login → player. */
  sessions: Record<string, number>;
}

export type Status = {
  description: string;
  details: string;
  state: string;
  color: string;
  until: number;
};

const barRules: Record<BarName, { interval: number; increment: (maximum: number) => number }> = {
  energy: { interval: 600, increment: () => 5 },
  nerve: { interval: 300, increment: () => 1 },
  happy: { interval: 900, increment: () => 5 },
  life: { interval: 300, increment: (maximum) => Math.round(maximum * 0.06) },
};
const milestones = [10, 25, 50, 100, 250, 500, 1_000, 2_500, 5_000, 10_000, 25_000, 50_000, 100_000];

export class World {
  readonly clock: GameClock;
  readonly items: Item[];
  state: State;
  /** Selections that version 2 gives in their old form when a request doesn't say; see `answerV2`. */
  legacy = "";
  private readonly _file: string;

  constructor(options: { clock: GameClock; file: string; items?: number }) {
    this.clock = options.clock;
    this.items = makeItems(options.items);
    this._file = options.file;
    const kept = this._read();
    if (kept?.clockOffset) this.clock.setOffset(kept.clockOffset);
    this.state = kept ?? firstState(this.now(), this.items);
    if (!kept) this.save();
  }

  private _read(): State | null {
    try {
      const state = JSON.parse(readFileSync(this._file, "utf8")) as State;
      return state.version === stateVersion ? state : null;
    } catch {
      // No file yet, or one that can't be read: a new world begins.
      return null;
    }
  }

  /** Call it after every change. */
  save() {
    this.state.clockOffset = this.clock.offset;
    mkdirSync(dirname(this._file), { recursive: true, mode: 0o700 });
    writeFileSync(`${this._file}.new`, JSON.stringify(this.state), { mode: 0o600 });
    renameSync(`${this._file}.new`, this._file);
  }
  startAgain() {
    this.state = { ...firstState(this.now(), this.items), port: this.state.port };
    this.save();
  }

  now() {
    return this.clock.seconds();
  }
  newId() {
    return this.state.nextId++;
  }

  player(id: number) {
    return this.state.players.find((player) => player.id === id);
  }
  playerWithKey(key: string) {
    return key ? this.state.players.find((player) => player.key === key) : undefined;
  }
  faction(id: number) {
    return this.state.factions.find((faction) => faction.id === id);
  }
  /** The leader first, then as they joined. */
  members(faction: number) {
    return this.state.players.filter((player) => player.faction === faction).sort((a, b) => a.joined - b.joined);
  }
  item(id: number) {
    return this.items[id - 1];
  }

  // ---- one player

  /** Kind of home. */
  livesIn({ rents, home }: Player) {
    return rents && rents.until > this.now() ? rents.kind : home;
  }

  bar(player: Player, name: BarName) {
    const now = this.now();
    const maximum = {
      energy: player.donator ? 150 : 100,
      nerve: 10 + Math.floor(player.level / 2),
      happy: homes[this.livesIn(player)]![1],
      life: 100 + player.level * 25,
    }[name];
    const { interval, increment } = barRules[name];
    const step = increment(maximum);
    const { value, at } = player.bars[name];
    const ticks = Math.max(0, Math.floor(now / interval) - Math.floor(at / interval));
    const current = value >= maximum ? value : Math.min(maximum, value + ticks * step);
    const ticktime = interval - (now % interval);
    const fulltime = current >= maximum ? 0 : ticktime + (Math.ceil((maximum - current) / step) - 1) * interval;
    return { current, maximum, increment: step, interval, ticktime, fulltime };
  }
  setBar(player: Player, name: BarName, value: number) {
    player.bars[name] = { value: Math.max(0, Math.round(value)), at: this.now() };
  }
  cooldown(player: Player, name: CooldownName) {
    return Math.max(0, player.cooldowns[name] - this.now());
  }

  plight(player: Player): Plight {
    const { plight } = player;
    const isOver = plight?.passing && (plight.hospital?.until ?? 0) <= this.now();
    return plight && !isOver ? plight : this._routine(player);
  }

  /** A day in shifts of eight hours: some of them bring a hospital bed, a cell or a journey there and back. */
  private _routine(player: Player): Plight {
    const shift = 8 * hour;
    const offset = between(0, shift, "offset", player.id);
    const n = Math.floor((this.now() + offset) / shift);
    const begins = n * shift - offset;
    const what = chance("shift", player.id, n);
    const from = begins + between(0, 50 * minute, "from", player.id, n);
    if (this.now() < from) return {};
    if (what < 0.22) {
      const foe = pick(this.state.players, "foe", player.id, n);
      return {
        hospital: {
          until: from + between(20, 400, "stay", player.id, n) * minute,
          place: home,
          details: `Hospitalized by <a href="/profiles.php?XID=${foe.id}">${escapeHtml(foe.name)}</a>`,
        },
      };
    }
    if (what < 0.3) {
      return {
        jail: {
          until: from + between(10, 240, "term", player.id, n) * minute,
          details: "Caught with a map and a ladder",
        },
      };
    }
    if (what > 0.62) return {};
    const [to, , minutes] = pick(countries, "to", player.id, n);
    const lands = from + minutes * minute;
    const leaves = lands + 10 * minute;
    return this.now() < leaves
      ? { flight: { from: home, to, departed: from, arrives: lands } }
      : { flight: { from: to, to: home, departed: leaves, arrives: leaves + minutes * minute } };
  }

  /** The country that the player stands in or is flying to. */
  place(player: Player) {
    return this.plight(player).flight?.to ?? home;
  }
  isFlying(player: Player) {
    return (this.plight(player).flight?.arrives ?? 0) > this.now();
  }

  status(player: Player): Status {
    const now = this.now();
    const { hospital, jail, flight } = this.plight(player);
    if (hospital && hospital.until > now) {
      const country = countries.find(([name]) => name === hospital.place)?.[1];
      const where = country ? `In ${/^[AE]/.test(country) ? "an" : "a"} ${country} hospital` : "In hospital";
      return {
        description: `${where} for ${spanText(hospital.until - now)}`,
        details: hospital.details,
        state: "Hospital",
        color: "red",
        until: hospital.until,
      };
    }
    if (jail && jail.until > now) {
      const description = `In jail for ${spanText(jail.until - now)}`;
      return { description, details: jail.details, state: "Jail", color: "red", until: jail.until };
    }
    const away = { details: "", color: "blue", until: 0 };
    if (flight && flight.arrives > now) {
      const description = flight.to === home ? `Returning to ${home} from ${flight.from}` : `Traveling to ${flight.to}`;
      return { ...away, description, state: "Traveling" };
    }
    if (flight && flight.to !== home) return { ...away, description: `In ${flight.to}`, state: "Abroad" };
    return { description: "Okay", details: "", state: "Okay", color: "green", until: 0 };
  }

  lastAction(player: Player) {
    const now = this.now();
    let timestamp = player.seen;
    if (!player.key) {
      const slot = 20 * minute;
      let n = Math.floor(now / slot);
      while (chance("awake", player.id, n) > 0.3) n--;
      timestamp = Math.min(now, n * slot + between(0, slot, "act", player.id, n));
    }
    const ago = Math.max(0, now - timestamp);
    const status = ago < 5 * minute ? "Online" : ago < 15 * minute ? "Idle" : "Offline";
    return { status, timestamp, relative: agoText(ago) };
  }

  total(player: Player) {
    return player.strength + player.defense + player.speed + player.dexterity;
  }
  rank(player: Player) {
    const reached = (value: number, steps: number[]) => steps.filter((step) => value >= step).length;
    return ranks[
      Math.min(
        ranks.length - 1,
        reached(player.level, rankSteps.level) +
          reached(player.crimes, rankSteps.crimes) +
          reached(this.networth(player).total, rankSteps.networth) +
          reached(this.total(player), rankSteps.strength),
      )
    ]!;
  }
  networth(player: Player) {
    const worth = (list: { item: number; count: number }[]) =>
      list.reduce((sum, { item, count }) => sum + count * (this.item(item)?.marketValue ?? 0), 0);
    const parts = {
      wallet: player.money.wallet,
      bank: player.money.bank,
      points: player.money.points * 30_000,
      cayman: player.money.cayman,
      vault: player.money.vault,
      items: worth(Object.entries(player.items).map(([item, count]) => ({ item: Number(item), count }))),
      bazaar: worth(player.bazaar.map(({ item, quantity }) => ({ item, count: quantity }))),
      itemmarket: worth(player.listings.map(({ item, amount }) => ({ item, count: amount }))),
      properties: homes[player.home]![2],
      stockmarket: Math.round(player.shares.reduce((sum, held) => sum + held.shares * this.price(held.stock), 0)),
      unpaidfees: player.donator ? 0 : -1_500,
    };
    return { ...parts, total: Object.values(parts).reduce((sum, part) => sum + part, 0) };
  }
  education(player: Player) {
    const { course } = player;
    if (!course || course.until > this.now()) return { complete: player.courses, current: course };
    return { complete: [...player.courses, course.id], current: null };
  }
  company(player: Player) {
    const company = companies.find(({ id }) => id === player.company);
    return company && { ...company, kind: companyTypes[company.type]![0] };
  }

  /** The small pictures beside a name; `own` adds those that only the player sees. `until` 0: no end. */
  icons(player: Player, own: boolean) {
    const now = this.now();
    const list: { id: number; title: string; description: string; until: number }[] = [];
    const add = (id: number, title: string, description = "", until = 0) =>
      list.push({ id, title, description, until });
    const status = this.status(player);
    if (player.donator) add(4, "Subscriber");
    if (player.gender !== "Enby") add(player.gender === "Male" ? 6 : 7, player.gender);
    if (player.spouse) add(8, "Married", `To ${this.player(player.spouse)?.name}`);
    const faction = this.faction(player.faction);
    if (faction) add(9, "Faction", `${player.position} of ${faction.name}`);
    const company = this.company(player);
    if (company) add(27, "Company", `${player.job} of ${company.name} (${company.kind})`);
    if (player.bounty)
      add(13, "Bounty", `On this person's head for ${money(player.bounty.amount)} : "${player.bounty.reason}"`);
    if (status.state === "Hospital") add(15, "Hospital", status.details.replace(/<[^>]*>/g, ""), status.until);
    if (status.state === "Jail") add(16, "Jail", status.details, status.until);
    if (!own) return list;

    const life = this.bar(player, "life");
    if (life.current <= life.maximum / 4) add(12, "Low Life", "You should see a doctor");
    const { race, money: purse } = player;
    if (race && race.starts > now)
      add(17, "Racing", `Waiting for a race to start - ${iconSpan(race.starts - now)}`, race.starts);
    else if (race && race.ends > now) add(17, "Racing", `Currently racing - ${iconSpan(race.ends - now)}`, race.ends);
    else if (race) add(18, "Racing", `You finished number ${race.place} in the ${race.track} race`);
    if (player.course && player.course.until <= now) {
      add(20, "Education", `You have completed ${courses.find(({ id }) => id === player.course?.id)?.name}`);
    }
    if (purse.bank && purse.bankUntil > now) {
      add(29, "Investment", `${money(purse.bank)} in the bank - ${iconSpan(purse.bankUntil - now)}`, purse.bankUntil);
    } else if (purse.bank) add(30, "Investment Complete", `${money(purse.bank)} waits in the bank`);
    if (purse.cayman) add(31, "Cayman Islands Bank", money(purse.cayman));
    if (purse.vault) add(32, "Property Vault", money(purse.vault));
    const bands: [CooldownName, string, number, number[]][] = [
      ["booster", "Booster Cooldown", 39, [6 * hour, 12 * hour, 18 * hour, day]],
      ["medical", "Medical Cooldown", 44, [90 * minute, 3 * hour, 270 * minute, 6 * hour]],
      ["drug", "Drug Cooldown", 49, [10 * minute, hour, 2 * hour, 5 * hour]],
    ];
    for (const [name, title, first, steps] of bands) {
      const left = this.cooldown(player, name);
      if (left) add(first + steps.filter((step) => left >= step).length, title, iconSpan(left), now + left);
    }
    const crime = faction?.newCrimes ? this.newCrime(faction) : null;
    if (crime?.slots.some(({ user }) => user === player.id)) {
      if (crime.ready > now) add(85, "Organized Crime", `${crime.name} - ${iconSpan(crime.ready - now)}`, crime.ready);
      else add(86, "Organized Crime", `${crime.name} is ready`);
    }
    return list;
  }

  /** What the game tells the player; `at` may lie ahead. Links lead to pages of the website. */
  tell(player: Player, html: string, at = this.now()) {
    this.state.events.push({ id: this.newId(), to: player.id, at, html, read: false });
  }
  /** Newest first. */
  events(player: Player) {
    const now = this.now();
    return this.state.events
      .filter(({ to, at }) => to === player.id && at <= now)
      .sort((a, b) => b.at - a.at || b.id - a.id);
  }
  messages(player: Player) {
    const now = this.now();
    return this.state.messages
      .filter(({ to, at }) => to === player.id && at <= now)
      .sort((a, b) => b.at - a.at || b.id - a.id);
  }

  // ---- factions

  chain(faction: Faction) {
    const now = this.now();
    const none = { current: 0, max: 10, timeout: 0, modifier: 1, cooldown: 0, start: 0 };
    if (!faction.chain) return none;
    const { hits, start, last, pace, partyEnds } = faction.chain;
    const more = pace ? Math.max(0, Math.floor((Math.min(now, partyEnds) - last) / pace)) : 0;
    const current = hits + more;
    const ends = last + more * pace + 5 * minute;
    const chain = {
      current,
      max: milestones.find((milestone) => milestone > current) ?? current,
      modifier: 1 + milestones.filter((milestone) => milestone <= current).length * 0.125,
      start,
    };
    if (ends > now) return { ...none, ...chain, timeout: Math.min(5 * minute, ends - now) };
    const cooldown = current < 10 ? 0 : ends + current * 6 - now;
    return cooldown > 0 ? { ...none, ...chain, cooldown } : none;
  }

  /** The wars of each pair, one a week, newest first. One is known three days before it starts. */
  wars() {
    const { born, factions } = this.state;
    const now = this.now();
    const list = [];
    for (let pair = 0; pair + 1 < factions.length; pair += 2) {
      const first = born + (pair === 0 ? 26 * hour : -5 * hour);
      for (let week = -2; first + week * 7 * day <= now + 3 * day; week++) {
        const start = first + week * 7 * day;
        const pace = [0, 1].map(
          (side) => between(300, 420, "pace", pair, week, side) + (side === (week & 1) ? 0 : 150),
        );
        const target = 3_000;
        const end = start + Math.ceil((target / Math.abs(pace[0]! - pace[1]!)) * hour);
        const lasted = Math.max(0, Math.min(now, end) - start);
        const sides = [factions[pair]!, factions[pair + 1]!].map((faction, side) => ({
          faction,
          score: Math.floor((lasted / hour) * pace[side]!),
          chain: start <= now && now < end ? this.chain(faction).current : 0,
        }));
        const over = now >= end;
        const winner = over ? sides[pace[0]! > pace[1]! ? 0 : 1]!.faction.id : 0;
        list.push({ id: 9_000 + pair * 100 + week, sides, start, end: over ? end : 0, target, winner });
      }
    }
    return list.sort((a, b) => b.start - a.start);
  }

  /** Old and new crimes alike are ready every 30 hours, first 9 hours after the world began. */
  private _crimeRound() {
    const round = Math.floor((this.now() - this.state.born) / (30 * hour));
    const begins = this.state.born + round * 30 * hour;
    return { round, begins, ready: begins + 9 * hour };
  }
  newCrime(faction: Faction) {
    const { round, begins, ready } = this._crimeRound();
    const members = this.members(faction.id);
    const slots = ["Lookout", "Locksmith", "Driver", "Muscle"].map((position, n) => ({
      position,
      passRate: between(55, 90, "pass", round, n),
      user: members[n * 2 + 1]?.id ?? null,
      item:
        position === "Locksmith"
          ? { id: this.items.find(({ type }) => type === "Tool")?.id ?? 1, there: round % 2 === 0 }
          : null,
    }));
    return {
      id: 700_000 + round,
      name: pick(["The Tram Job", "Museum at Midnight", "A Very Long Ladder"], round),
      begins,
      ready,
      slots,
    };
  }
  oldCrimes(faction: Faction) {
    const { round, begins, ready } = this._crimeRound();
    const members = this.members(faction.id);
    return [round, round - 1].map((n) => ({
      id: 8_000_000 + n,
      crime: 3,
      name: "Borrow the Harbour Crane",
      started: begins - (round - n) * 30 * hour,
      ready: ready - (round - n) * 30 * hour,
      done: n < round,
      participants: members.slice(0, 4),
    }));
  }

  // ---- markets

  /** In dollars; it swings by the hour. */
  price(stock: number) {
    const base = stocks[stock - 1]![2];
    const hours = this.now() / hour;
    const swing = 0.06 * Math.sin(hours / 17 + stock) + 0.02 * Math.sin(hours / 3 + stock * 2);
    return Math.round(base * (1 + swing) * 100) / 100;
  }
  /** Everybody's offers of one item, cheapest first. */
  offers(item: Item) {
    const round = Math.floor(this.now() / (10 * minute));
    const strangers = Array.from({ length: between(3, 140, "offers", item.id) }, (_, n) => ({
      price: Math.max(1, Math.round(item.marketValue * (0.97 + chance("offer", item.id, round, n) * 0.4))),
      amount: between(1, 30, "amount", item.id, round, n),
    }));
    const known = this.state.players.flatMap(({ listings }) => listings.filter((offer) => offer.item === item.id));
    return [...strangers, ...known.map(({ price, amount }) => ({ price, amount }))].sort((a, b) => a.price - b.price);
  }
}
