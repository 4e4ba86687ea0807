/*
 * Builds a fixed catalogue of awards from a word table and answers an awards site's requests about
 * it. Sign-in exchanges an API key for two cookies, and later requests are matched to a player
 * through the session cookie. The award list is computed afresh for each request from the player's
 * level, signup time and seeded random numbers, so the pinned ids are the only award data stored
 * with the player. Pinning changes that list and saves the world.
 */
import { getSeededRandomNumber } from "../seeded_random.ts";
import type { ServiceCall, ServiceResponse } from "../services.ts";
import type { Player } from "../state.ts";
import type { ApiResponse, Subject } from "../subject.ts";
import { daySeconds, getDaysSince } from "../times.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface Player {
    /** Ids of the awards that the player has pinned on the awards site, at most three. */
    pinnedAwards: string[];
  }
}

/** Category, what players do for its awards, and the awards' names. */
const awardCategories = [
  [
    "Crimes",
    "Commit",
    "crimes",
    "Quiet Shoes, Spare Key, Loose Change, Nobody Saw, Borrowed Crown, Crooked Halo, Second-Storey Guest, Moonlit Ladder, Unlocked Window, Harbour Shadow",
  ],
  [
    "Drugs",
    "Take",
    "pills",
    "Sugar Coated, Slow Tuesday, Cotton Head, Purple Clouds, Talking Teapot, Rainbow Breakfast, Second Helping, Three Moons, Wobbly Stairs, Doctor's Despair",
  ],
  [
    "Attacks",
    "Win",
    "fights",
    "Wet Towel, Bad Neighbour, Loud Entrance, Iron Umbrella, Pillow Fighter, Thunder Left, Rolled-up Sleeves, Sore Loser's Friend, Broken Fence, Last One Upright",
  ],
  [
    "Faction",
    "Make",
    "chain hits",
    "Linked Arms, One More Hit, Banner Bearer, All Together, War Drum, Midnight Muster, Rattling Gate, Heavy Anchor, Shared Soup, Shoulder to Shoulder",
  ],
  [
    "Items",
    "Find",
    "umbrellas",
    "Under the Sofa, Attic Full, Magpie's Nest, Lost Property, Umbrella Stand, Tidy Hoard, Curio Cabinet, Coat with Ten Pockets, Dusty Shelf, Bottomless Bag",
  ],
  [
    "Travel",
    "Fly",
    "times abroad",
    "Aisle Seat, Two Time Zones, Missing Suitcase, Stamped Passport, Tailwind, Sand in the Shoes, Postcard Home, Extra Blanket, Cold Noodles at Noon, Own Runway",
  ],
  [
    "Work",
    "Work",
    "days",
    "Early Tram, Coffee Ring, Ink Stains, Spotless Apron, Punch Card, Sunday Shift, Steady Hands, Corner Desk, Own Mug, Brass Nameplate",
  ],
  [
    "Gym",
    "Train",
    "times",
    "Sore Legs, Chalk Dust, Skipping Rope, Sixth Set, Iron Breakfast, Broken Treadmill, Spring Heels, Creaking Bench, Granite Back, Bent Barbell",
  ],
  [
    "Money",
    "Save",
    "thousand dollars",
    "Full Jar, Buttoned Pocket, Copper Spoon, Mattress Money, Round Sum, Counted Twice, Velvet Purse, Second Safe, Gold Doorknob, Own Mint",
  ],
  [
    "Competitions",
    "Finish",
    "races",
    "By a Nose, Amber Light, Burnt Rubber, Muddy Goggles, Hairpin, Slipstream, Wrong Gear, Dented Cup, Harbour Lap, Flag Collector",
  ],
  [
    "Commitment",
    "Live in Zendra for",
    "days",
    "New Keys, Known at the Bakery, Deep Roots, Still Here, Own Bench in the Park, Old Cobbles, Lamplighter, Harbour Child, Part of the Furniture, Street Named After You",
  ],
  [
    "Miscellaneous",
    "Send",
    "letters",
    "Kind Regards, Paper Cut, Wax Seal, Second Draft, Folded Corner, Postman's Joy, Lost in the Post, Long P.S., Tired Pigeon, Town Crier",
  ],
  [
    "Hospital",
    "Spend",
    "hours in hospital",
    "Warm Soup, Wrong Ward, Loose Stitch, Visiting Hours, Bed by the Window, Signed Plaster, Borrowed Crutches, Night Nurse's Friend, Ninth Bandage, Own Pillow",
  ],
] as const;
/**
 * The four levels in which players can earn each award: suffix of the name, and goal of the category's easiest award.
 */
const levelSuffixesAndBaseGoals = [
  ["", 10],
  [" II", 50],
  [" III", 250],
  [" IV", 1000],
] as const;
/**
 * Expands the tables in order: category, title, level. The order matters, because ids come from
 * the position, and `getProgressAndAwardTime` takes the last award with a title as its highest
 * level. Titles must therefore be unique across categories, and base goals must ascend.
 */
const allAwards = awardCategories.flatMap(([category, activityVerb, activityObject, names], kind) =>
  names.split(", ").flatMap((title, n) =>
    levelSuffixesAndBaseGoals.map(([levelSuffix, baseGoal], m) => {
      // The factor 10 relies on ten names per category; with more, ids would collide. For example,
      // kind 1, n 2 and m 3 give index (10 + 2) * 4 + 3 = 51, so the id is "151" and the goal 1000
      // * 3 = 3000.
      const awardIndex = (kind * 10 + n) * levelSuffixesAndBaseGoals.length + m;
      const goal = baseGoal * (1 + n);
      const isMedal = awardIndex % 3 === 1;
      return {
        id: String(100 + awardIndex),
        category,
        isMedal,
        title,
        name: title + levelSuffix,
        goal,
        activityVerb,
        activityObject,
      };
    }),
  ),
);
type Award = (typeof allAwards)[number];

function getProgressAndAwardTime(world: World, player: Player, { title, goal }: Award) {
  // Goal of the award's highest level. All levels share one counter, which is calculated from this goal.
  const highestGoal = allAwards.findLast((award) => award.title === title)!.goal;
  // The seed holds the title but not the level, so that a title's levels agree on one count. With
  // a highest goal of 1000, level 30 and a random number of 0.5, the count is floor(1000 * 30 *
  // 0.0625 / 30) = 62: goals 10 and 50 are reached, 250 is not.
  const activityCount = Math.floor(
    (highestGoal * player.level * getSeededRandomNumber("award", player.id, title) ** 4) / 30,
  );
  // Assumes steady activity since signup, so lower levels were reached earlier. With 62 actions in
  // 100 days, goal 10 was reached 84 days ago and goal 50 19 days ago. The result has a meaning
  // only if the goal is reached; a count of 0 makes it infinite.
  const daysSinceAward = Math.round(getDaysSince(world, player.signup) * (1 - goal / activityCount));
  return {
    current: Math.min(goal, activityCount),
    isDone: activityCount >= goal,
    awardedAt: world.nowSeconds() - daysSinceAward * daySeconds,
  };
}

/**
 * Higher goals make awards rarer: a random number of 0.5 gives 72,000 holders for goal 10 and 72
 * for goal 10,000. The minimum of 1 keeps the division for `rScore` finite.
 */
const getCirculation = ({ id, goal }: Award) =>
  Math.max(1, Math.round((900_000 * (0.3 + getSeededRandomNumber("held", id))) / goal));

function createOvikAwardsResponse(world: World, player: Player): ApiResponse {
  const awardsByCategory = new Map<string, Map<string, ApiResponse>>();
  const awardCounts: Record<string, { nAwarded: number; nAwards: number }> = {};
  // Columns: name, circulation, 1 or 0 for achieved, a constant 0, and a hundredth of `rScore`.
  // The sorting and the total below read them by position.
  const graphRows: [string, number, number, number, number][] = [];
  for (const award of allAwards) {
    const { id, category, isMedal, name, goal, activityVerb, activityObject } = award;
    const { current, isDone: isAchieved, awardedAt } = getProgressAndAwardTime(world, player, award);
    const circulation = getCirculation(award);
    const rScore = Math.round((100_000 / circulation) * 1e4) / 1e4;
    // An award counts under three keys: the total, its kind and its category.
    for (const key of ["AllAwards", isMedal ? "AllMedals" : "AllHonors", category]) {
      awardCounts[key] ??= { nAwarded: 0, nAwards: 0 };
      awardCounts[key].nAwards++;
      if (isAchieved) awardCounts[key].nAwarded++;
    }
    graphRows.push([name, circulation, Number(isAchieved), 0, rScore / 100]);
    // An unachieved award has no time fields if its id is divisible by 4. Otherwise `left` is a
    // ninetieth of the goal, or -1 for multiples of 9. So 152 gets nothing, 153 gets -1, and 151
    // with its goal of 3000 gets about 33.3.
    const timeFields = isAchieved
      ? { left: 0, awarded_time: awardedAt }
      : Number(id) % 4 === 0
        ? {}
        : { left: Number(id) % 9 ? goal / 90 : -1 };
    const categoryAwards = awardsByCategory.get(category) ?? new Map<string, ApiResponse>();
    awardsByCategory.set(category, categoryAwards);
    // The field types vary with the id: `current` is a number for odd ids and a string for even
    // ones, and `comment` is an empty array or, for multiples of 11, a string. `double` and `next`
    // are absent unless true.
    categoryAwards.set(id, {
      id: Number(id),
      name,
      category,
      awardType: isMedal ? "Medal" : "Honor",
      description: `${activityVerb} ${goal.toLocaleString("en-US")} ${activityObject}`,
      achieve: isAchieved ? 1 : current / goal,
      current: Number(id) % 2 ? current : String(current),
      goal,
      circulation,
      rarity: circulation > 50_000 ? "Common" : circulation > 2_000 ? "Limited" : "Rare",
      rScore,
      comment: Number(id) % 11 ? [] : "Counts since your first day.<br>Not all of it is shown in the game.",
      ...timeFields,
      ...(Number(id) % 17 === 0 && { double: true }),
      ...(Number(id) % 41 === 0 && { next: true }),
    });
  }
  graphRows.sort((one, other) => other[1] - one[1]);
  // Multiplying by the 1 or 0 in the third column leaves out unachieved awards, and the 100 undoes
  // the division made for the graph.
  const totalScore = graphRows.reduce((sum, [, , isDone, , rarity]) => sum + isDone * rarity * 100, 0);
  return {
    graph: graphRows,
    pinnedAwards: player.pinnedAwards,
    awards: awardsByCategory,
    player: { awardsScor: totalScore },
    summaryByType: awardCounts,
  } as ApiResponse;
}

const ovikLoginPageResponse: ServiceResponse = {
  body: null,
  text: "<!doctype html><title>Log in</title>",
  type: "text/html",
};

/** The awards site. It identifies a browser by its cookies, which only the app's sign-in sets. */
export function handleOvikAwardsRequest({
  world,
  method,
  path,
  headers,
  bodyText,
}: ServiceCall): ServiceResponse | undefined {
  if (path === "/api/v1/auth/") {
    const player = world.getPlayerByKey(headers["api-key"] ?? "");
    if (!player || !headers.authorization?.startsWith("Basic "))
      return { status: 400, body: { error: "Who is that?" } };
    // Player 7 gets "guard-7" and "visit-7". Only the session cookie is HttpOnly: page scripts
    // must be able to read the other one to repeat it in the x-csrftoken header when pinning.
    const sessionCookies = [`csrftoken=guard-${player.id}; Path=/`, `sessionid=visit-${player.id}; Path=/; HttpOnly`];
    return { body: { status: "ok" }, headers: { "set-cookie": sessionCookies } };
  }
  if (!path.startsWith("/awards/")) return undefined;
  const signedInPlayerId = /sessionid=visit-(\d+)/.exec(headers.cookie ?? "")?.[1];
  const player = signedInPlayerId ? world.getPlayer(Number(signedInPlayerId)) : undefined;
  // Comes before the path checks, so without a session any address under /awards/ yields the login
  // page.
  if (!player) return ovikLoginPageResponse;
  if (path === "/awards/") return { body: createOvikAwardsResponse(world, player) };
  if (path !== "/awards/pin/" || method !== "POST") return undefined;
  if (headers["x-csrftoken"] !== `guard-${player.id}`)
    return { ...ovikLoginPageResponse, text: "<!doctype html><title>Forbidden</title>" };
  const { awardId } = JSON.parse(bodyText) as { awardId: string };
  // Sending a pinned id again unpins it. A fourth id is ignored without an error, and the response
  // then shows the unchanged list.
  if (player.pinnedAwards.includes(awardId)) player.pinnedAwards = player.pinnedAwards.filter((id) => id !== awardId);
  else if (player.pinnedAwards.length < 3) player.pinnedAwards.push(awardId);
  world.save();
  return { body: { pinnedAwards: player.pinnedAwards } };
}

/**
 * The getter makes a new array on each call, because pinning pushes into the player's array in
 * place.
 */
export const pinnedAwardsSubject: Subject = { initialPlayerValueGetters: { pinnedAwards: () => [] } };
