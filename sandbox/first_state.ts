/*
 * Builds a complete starting world from a moment and a list of items. Hand-written accounts come
 * first, then generated players fill the factions to their sizes, and only then come marriages,
 * attacks, events and messages, because these need the ids of finished players. Every time is an
 * offset from the given moment, some of them in the future. Random values are drawn with a label
 * and an id or index as key, so each value has its own draw. Attacks, events and messages take
 * their ids from one shared counter in the state.
 */
import type { Item } from "./items.ts";
import {
  between,
  chance,
  companies,
  companyTypes,
  courses,
  day,
  firstNames,
  home,
  hour,
  lastNames,
  minute,
  pick,
  starterJobs,
  titles,
} from "./tables.ts";
import { escapeHtml } from "./texts.ts";
import type { Attack, Faction, Player, State } from "./world.ts";

/** A stored world of another version is not read. */
export const stateVersion = 1;

/**
 * The number beside each faction is how many members it is filled up to. The first two must stay
 * in front, since the accounts take their factions from these places. The size 50 also picks the
 * one faction that starts with a running chain.
 */
const factions: [Omit<Faction, "founded" | "chain">, number][] = [
  [{ id: 41_207, name: "Harbour Lanterns", tag: "GLOW", respect: 2_418_330, bestChain: 1_000, newCrimes: true }, 50],
  [{ id: 9_533, name: "Fox & Thistle", tag: "F&T", respect: 1_906_712, bestChain: 500, newCrimes: false }, 48],
  [{ id: 27_010, name: "The Late Shift", tag: "LATE", respect: 18_450, bestChain: 50, newCrimes: true }, 4],
  [{ id: 50_118, name: "Umbrella Society", tag: "", respect: 9_120, bestChain: 25, newCrimes: false }, 4],
];

/** The players that somebody plays, and what is special about them. The first one is the one that the app offers. */
function accounts(now: number, typed: (type: string, n?: number) => number): Partial<Player>[] {
  // An entry names only what differs from a generated player. The merge is shallow, so a nested
  // object such as money or cooldowns must be given whole. In the first entry's items the position
  // n sets both the item and the count: Drug gets the first of its type once, Medical the second
  // three times, Candy the third five times, and Energy Drink starts again at the first with
  // seven.
  const [lanterns, thistle] = factions.map(([faction]) => faction.id);
  return [
    {
      name: "MaraQuill",
      key: "KuvoLocalPlayer1",
      level: 38,
      gender: "Female",
      title: "Safecracker",
      donator: true,
      faction: lanterns,
      position: "Co-leader",
      joined: now - 1_400 * day,
      company: 2_101,
      job: "Head Cook",
      crimes: 6_210,
      money: {
        wallet: 184_250,
        vault: 42_000_000,
        cayman: 0,
        points: 312,
        faction: 5_000_000,
        bank: 50_000_000,
        bankUntil: now + 9 * day,
      },
      bars: {
        energy: { value: 85, at: now },
        nerve: { value: 12, at: now },
        happy: { value: 900, at: now },
        life: { value: 1_050, at: now },
      },
      cooldowns: { drug: now + 95 * minute, medical: 0, booster: now + 7 * hour },
      home: 3,
      items: Object.fromEntries(
        ["Drug", "Medical", "Candy", "Energy Drink", "Melee", "Temporary", "Flower", "Plushie", "Book"].map(
          (type, n) => [typed(type, n % 3), n * 2 + 1],
        ),
      ),
      bazaar: [
        { item: typed("Plushie", 1), quantity: 12, price: 61_500 },
        { item: typed("Flower", 2), quantity: 3, price: 43_000 },
      ],
      listings: [
        { id: 880_231, item: typed("Plushie", 4), amount: 5, price: 58_900, hidden: false },
        { id: 880_977, item: typed("Primary", 0), amount: 1, price: 3_450_000, hidden: true },
      ],
      shares: [
        { stock: 1, shares: 500_000, price: 301.22, at: now - 90 * day },
        { stock: 8, shares: 2_000, price: 21.5, at: now - 30 * day },
        { stock: 8, shares: 1_000, price: 18, at: now - 12 * day },
      ],
      courses: [1, 2, 4, 10, 11, 16],
      course: { id: 3, until: now + 3 * day + 5 * hour },
      virus: { item: typed("Tool", 6), until: now + 30 * hour },
      race: { track: "Harbour Run", starts: now + 12 * minute, ends: now + 21 * minute, place: 3 },
    },
    {
      name: "TobiasFenn",
      key: "KuvoLocalPlayer2",
      level: 61,
      gender: "Male",
      title: "Courier",
      faction: thistle,
      position: "Planner",
      joined: now - 1_100 * day,
      company: 2_103,
      job: "Vault Expert",
      crimes: 14_800,
      plight: { flight: { from: home, to: "Japan", departed: now - 40 * minute, arrives: now + 118 * minute } },
      home: 4,
      bounty: { amount: 250_000, reason: "Ate my sandwich" },
    },
    {
      name: "OdetteMarsh",
      key: "KuvoLocalPlayer3",
      level: 17,
      gender: "Female",
      title: "Lookout",
      faction: lanterns,
      position: "Recruit",
      factionAccess: false,
      company: 0,
      job: "grocer",
      crimes: 420,
      plight: { hospital: { until: now + 47 * minute, place: home, details: "" } },
      cooldowns: { drug: 0, medical: now + 3 * hour, booster: 0 },
      home: 2,
    },
    {
      name: "PietNovice",
      key: "KuvoLocalPlayer4",
      level: 1,
      gender: "Enby",
      title: "Lookout",
      signup: now - 2 * hour,
      donator: false,
      faction: 0,
      position: "",
      factionAccess: false,
      company: 0,
      job: "none",
      crimes: 0,
      money: { wallet: 750, vault: 0, cayman: 0, points: 0, faction: 0, bank: 0, bankUntil: 0 },
      strength: 10,
      defense: 10,
      speed: 10,
      dexterity: 10,
      work: { manual_labor: 5, intelligence: 5, endurance: 5 },
      used: { xanax: 0, ecstasy: 0, lsd: 0, enhancers: 0, cans: 0, refills: 0 },
      home: 1,
      courses: [],
      targets: [],
    },
    {
      name: "InesCalloway",
      key: "KuvoLocalPlayer5",
      level: 84,
      gender: "Female",
      title: "Ringleader",
      faction: lanterns,
      position: "Leader",
      joined: now - 1_500 * day,
      company: 2_104,
      job: "Pilot",
      crimes: 41_000,
      money: {
        wallet: 12_000_000,
        vault: 900_000_000,
        cayman: 2_000_000_000,
        points: 25_000,
        faction: 0,
        bank: 2_000_000_000,
        bankUntil: now - hour,
      },
      plight: { flight: { from: home, to: "Switzerland", departed: now - 3 * hour, arrives: now - 57 * minute } },
      home: 5,
    },
  ];
}

/**
 * Everything follows from n and the special fields. The id steps by 7,919 and wraps at 99,991, so
 * n = 1 gives 2,407,919, n = 13 gives 2,402,956, and no id repeats within the first 99,990
 * players. The last name moves on after each full round of first names: with ten of them, n = 13
 * takes the entries at index 3 and 1.
 */
function makePlayer(n: number, now: number, special: Partial<Player>): Player {
  // Ids are not in the order of anything else, as in a grown game.
  const id = 2_400_000 + ((n * 7_919) % 99_991);
  // Settled before the rest, because stats, money, crimes, home and courses are worked out from
  // it. An account's own level therefore shapes the fields it leaves out.
  const level = special.level ?? between(5, 95, "level", id);
  // Stats double every five levels, times a factor from 0.6 up to 1.6. At level 40 a draw of 0.4
  // gives 2 ** 14 * 1 * 10 = 163,840. The field's name is part of the key, so the four stats
  // differ.
  const stat = (name: string) => Math.round(2 ** (6 + level / 5) * (0.6 + chance(name, id)) * 10);
  // The added 0 stands for having no company. It finds no type below, so the job then comes from
  // the starter jobs. The job follows this drawn company and not a special one, so an account that
  // sets its company must set its job too.
  const company = pick([...companies.map((one) => one.id), 0], "company", id);
  const type = companies.find((one) => one.id === company)?.type;
  // The special fields are spread last and win over everything generated. Life starts far too high
  // on purpose and is cut to the level's maximum in firstState. The home rises by one every 20
  // levels up to 5, so level 45 gets 3. Each course is kept if its draw is below level / 120,
  // which is about half of them at level 60.
  return {
    id,
    name: firstNames[n % firstNames.length]! + lastNames[Math.floor(n / firstNames.length) % lastNames.length]!,
    key: "",
    level,
    gender: pick(["Male", "Female", "Enby"], "gender", id),
    title: pick(titles, "title", id),
    signup: now - between(1_000, 2_500, "age", id) * day,
    donator: chance("donator", id) < 0.7,
    faction: 0,
    position: "Member",
    joined: now - between(20, 990, "joined", id) * day,
    factionAccess: true,
    company,
    job: type ? pick(companyTypes[type]!.slice(1), "job", id) : pick(starterJobs, "job", id),
    hired: now - between(5, 400, "hired", id) * day,
    spouse: 0,
    wedded: 0,
    crimes: Math.round(level ** 2 * (1 + chance("crimes", id) * 4)),
    money: {
      wallet: between(0, 2_000_000, "wallet", id),
      vault: Math.round(level ** 3 * 300 * chance("vault", id)),
      cayman: 0,
      points: between(0, 400, "points", id),
      faction: 0,
      bank: 0,
      bankUntil: 0,
    },
    strength: stat("strength"),
    defense: stat("defense"),
    speed: stat("speed"),
    dexterity: stat("dexterity"),
    work: {
      manual_labor: between(500, 90_000, "manual", id),
      intelligence: between(500, 90_000, "wits", id),
      endurance: between(500, 90_000, "endurance", id),
    },
    used: {
      xanax: level * between(2, 30, "x", id),
      ecstasy: between(0, 90, "e", id),
      lsd: between(0, 40, "l", id),
      enhancers: between(0, level, "s", id),
      cans: level * between(0, 12, "c", id),
      refills: level * between(0, 10, "r", id),
    },
    bars: {
      energy: { value: 50, at: now },
      nerve: { value: 8, at: now },
      happy: { value: 100, at: now },
      life: { value: 100_000, at: now },
    },
    cooldowns: { drug: 0, medical: 0, booster: 0 },
    plight: special.key ? {} : null,
    seen: now - between(0, 3 * hour, "seen", id),
    home: Math.min(5, 1 + Math.floor(level / 20)),
    rents: null,
    items: {},
    bazaar: [],
    listings: [],
    shares: [],
    courses: courses.filter((course) => chance("course", id, course.id) < level / 120).map((course) => course.id),
    course: null,
    virus: null,
    race: null,
    bounty: null,
    targets: [],
    ...special,
  };
}

/**
 * The steps depend on their order: later ones find players by their place in the list and use ids
 * that makePlayer has given.
 */
export function firstState(now: number, items: Item[]): State {
  // Counts from zero within one type, so 4 means the fifth plushie. If the type has fewer items,
  // the id 1 is used.
  const typed = (type: string, n = 0) => items.filter((item) => item.type === type)[n]?.id ?? 1;
  // Runs on through accounts and generated members, since a repeated number would give the same id
  // and name twice.
  let made = 0;
  const players = accounts(now, typed).map((special) => makePlayer(++made, now, special));
  // The names follow the order of the accounts. The fourth is left out here and used below as
  // players[3].
  const [mara, tobias, odette, , ines] = players as [Player, Player, Player, Player, Player];
  for (const [faction, size] of factions) {
    // An account may already lead its faction, as ines does in the first one.
    const leaderless = !players.some((player) => player.faction === faction.id && player.position === "Leader");
    // Accounts count towards the size: the first faction has three and gets 47 more, the second
    // has one and also gets 47. With the two small factions and the player without one, this makes
    // 107 players.
    for (let n = players.filter((player) => player.faction === faction.id).length; n < size; n++) {
      // Looked up again for each new member, so that the first one becomes leader and the next
      // ones find the place taken.
      const leads =
        leaderless && !players.some((player) => player.faction === faction.id && player.position === "Leader");
      players.push(
        makePlayer(++made, now, {
          faction: faction.id,
          ...(leads ? { position: "Leader", joined: now - 1_300 * day } : {}),
        }),
      );
    }
  }

  // The counter starts above every player id, as these stay below 2,500,000. The three lists start
  // empty because filling them needs this counter.
  const state: State = {
    version: stateVersion,
    born: now,
    clockOffset: 0,
    port: 0,
    nextId: 5_000_000,
    players,
    factions: factions.map(([faction, size]) => ({
      ...faction,
      founded: now - 1_500 * day,
      chain: size === 50 ? { hits: 27, start: now - hour, last: now - 20, pace: 100, partyEnds: now + 3 * hour } : null,
    })),
    attacks: [],
    events: [],
    messages: [],
    sessions: {},
  };
  // The maximum is 100 plus 25 per level: 225 at level 5, and 1,050 at level 38, which is just
  // what mara's account sets.
  for (const player of players) player.bars.life.value = Math.min(player.bars.life.value, 100 + player.level * 25);
  // Set here and not in the accounts, because the ids of the other two exist only now.
  Object.assign(mara, {
    spouse: tobias.id,
    wedded: now - 212 * day,
    rents: { kind: 4, from: ines.id, until: now + 6 * day },
  });
  // Comes after mara's own change, since it copies her wedding time so that both sides agree.
  Object.assign(tobias, { spouse: mara.id, wedded: mara.wedded });
  // Takes in everybody outside her faction, including the player who has none: 107 - 50 = 57 ids.
  mara.targets = players.filter((player) => player.faction !== mara.faction).map((player) => player.id);

  // Two days of quarrels, the latest just now.
  const rivals = players.filter((player) => player.faction === tobias.faction);
  // Both groups keep the order of the players, so accounts come first: tobias is rivals[0], and
  // rivals[3] is a generated member.
  const friends = players.filter((player) => player.faction === mara.faction);
  // Being listed twice gives Hospitalized two of the eight places in the draw.
  const results = ["Attacked", "Mugged", "Hospitalized", "Hospitalized", "Lost", "Stalemate", "Escape", "Assist"];
  for (let n = 0; n < 90; n++) {
    const ours = chance("ours", n) < 0.55;
    // Every fourth attack involves mara and every ninth the same rival, so both have a history
    // worth showing. At n = 0, 36 and 72 they meet for certain.
    const [own, other] = [
      n % 4 === 0 ? mara : pick(friends, "own", n),
      n % 9 === 0 ? rivals[3]! : pick(rivals, "other", n),
    ];
    // The attacks end 31 minutes apart, oldest first: n = 0 ended 2,764 minutes ago, about 46
    // hours, and n = 89 ended 5 minutes ago. The list is thus in order of time, and later attacks
    // can be added at its end.
    const ended = now - 5 * minute - (89 - n) * 31 * minute;
    // The draw for ours only swaps the two sides. Attacks by the own side carry a chain number
    // that runs from 1 to 30 and starts again, while those of rivals have 0 and may be stealthed.
    const attack: Attack = {
      id: state.nextId++,
      started: ended - between(8, 90, "fight", n),
      ended,
      attacker: ours ? own.id : other.id,
      defender: ours ? other.id : own.id,
      result: pick(results, "result", n),
      stealthed: !ours && chance("stealth", n) < 0.3,
      chain: ours ? (n % 30) + 1 : 0,
      war: false,
      fairFight: between(100, 300, "fair", n) / 100,
      abroad: chance("abroad", n) < 0.1,
    };
    state.attacks.push(attack);
  }

  // Gives HTML for an event, so the name is escaped. The texts around it are written as HTML
  // already.
  const link = (player: Player) => `<a href="/profiles.php?XID=${player.id}">${escapeHtml(player.name)}</a>`;
  // A negative ago puts the event in the future. Events count as read unless the call says
  // otherwise.
  const tell = (to: Player, ago: number, html: string, read = true) =>
    state.events.push({ id: state.nextId++, to: to.id, at: now - ago, html, read });
  // The rival of every ninth attack, so that the events name somebody who is also in the attack
  // log.
  const foe = rivals[3]!;
  // Replaces the hospital stay from the account, with the same end, because its details name a
  // player who did not exist at that point.
  odette.plight = {
    hospital: {
      until: now + 47 * minute,
      place: home,
      details: `Hospitalized by <a href="/profiles.php?XID=${foe.id}">${escapeHtml(foe.name)}</a>`,
    },
  };
  tell(
    odette,
    8 * minute,
    `${link(foe)} attacked and hospitalized you [<a href="/loader.php?sid=attackLog&ID=1">view</a>]`,
    false,
  );
  tell(tobias, 12 * hour, `You have been selected by ${link(foe)} to take part in a crime in 21 hours`);
  tell(players[3]!, 2 * hour, "Welcome to the city. The <b>harbour master</b> left $750 for you", false);
  tell(
    ines,
    hour,
    `Your bank investment has ended. <a href="/bank.php">Please click here to collect your funds.</a>`,
    false,
  );
  // Newest first, so ids rise while times go back. The order in time is therefore found in at, not
  // in the id or the place in the list.
  const told: [number, string][] = [
    [3 * minute, `${link(foe)} attacked you and lost`],
    [25 * minute, `You were sent 3x Toffee Anchor from ${link(odette)} with the message: for the road`],
    [2 * hour, `${link(ines)} has given you access to the faction vault`],
    [5 * hour, `Someone bought 4x Plush Turtle from your bazaar for $246,000`],
    [9 * hour, "You came 3rd in the Harbour Run race. <br />Your best lap was 01:12"],
    [14 * hour, "Your faction's next ranked war has been announced"],
    [20 * hour, "You upgraded your level to 38. Congratulations!"],
    [27 * hour, `${link(foe)} mugged you and stole $12,400`],
    [31 * hour, "The education course you were taking has ended: <b>Introduction to Law</b>"],
    [50 * hour, "You can begin programming a new virus"],
    [53 * hour, `The director of <b>Mara&#39;s Noodle Bar</b> has changed your wage to $85,000`],
    [70 * hour, `${link(tobias)} has accepted your proposal, you are now engaged`],
  ];
  // Only the first two, from 3 and 25 minutes ago, are unread.
  for (const [n, [ago, html]] of told.entries()) tell(mara, ago, html, n > 1);
  // Adds a long tail of older events, from 75 to 348 hours ago, all behind the oldest one above.
  for (let n = 0; n < 40; n++) {
    tell(mara, (75 + n * 7) * hour, `You found ${between(2, 9, "coins", n)} coins behind the clock tower`);
  }
  // Told when their time comes.
  tell(mara, -(3 * day + 5 * hour), "The education course you were taking has ended: <b>Advanced Locks</b>", false);
  // Falls on the same moment as bankUntil in mara's account, as the event before it does with the
  // end of her course. A change to one needs the same change to the other.
  tell(mara, -9 * day, 'Your bank investment has ended [<a href="/bank.php">view</a>]', false);

  // A null sender is stored as 0. One flag sets both seen and read, so no message starts as seen
  // but unread.
  const write = (
    to: Player,
    from: Player | null,
    ago: number,
    type: string,
    title: string | number,
    text: string,
    read = true,
  ) =>
    state.messages.push({
      id: state.nextId++,
      to: to.id,
      from: from?.id ?? 0,
      at: now - ago,
      type,
      title,
      text,
      seen: read,
      read,
    });
  write(mara, tobias, 14 * minute, "User message", "Dinner?", "I land at eight. Soup?", false);
  write(mara, ines, 6 * hour, "Faction newsletter", "Saturday: the war", "Be fed, be rested, be there.", false);
  // The title is a number on purpose, as the type allows, so readers of messages must not expect
  // text there.
  write(mara, odette, 26 * hour, "User message", 12_345, "That is the code. Eat this message.");
  write(mara, ines, 60 * hour, "Company newsletter", "New menu", "No more turnips.");
  write(mara, null, 100 * hour, "Announcement", "Lantern Week", "The harbour glows again next month.");
  // Goes to the newest account, whose signup is also two hours ago.
  write(players[3]!, null, 2 * hour, "Announcement", "Welcome", "Start in the gym.", false);
  return state;
}
