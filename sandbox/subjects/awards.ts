import { between, chance } from "../chance.ts";
import type { ServiceCall, ServiceReply } from "../services.ts";
import type { Player } from "../state.ts";
import type { Reply, Subject } from "../subject.ts";
import { day, daysSince } from "../times.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface Player {
    /** At the community site, which takes three. */
    pinnedAwards: string[];
  }
}

const categories = [
  ["Crimes", "Commit", "crimes"],
  ["Drugs", "Take", "pills"],
  ["Attacks", "Win", "fights"],
  ["Faction", "Make", "chain hits"],
  ["Items", "Find", "umbrellas"],
  ["Travel", "Fly", "times abroad"],
  ["Work", "Work", "days"],
  ["Gym", "Train", "times"],
  ["Money", "Save", "thousand dollars"],
  ["Competitions", "Finish", "races"],
  ["Commitment", "Live in Zendra for", "days"],
  ["Miscellaneous", "Send", "letters"],
  ["Hospital", "Spend", "hours in hospital"],
] as const;
const firsts = ["Sticky", "Frequent", "Iron", "Quiet", "Golden", "Restless", "Velvet", "Stubborn", "Lucky", "Midnight"];
const lasts = ["Fingers", "Flyer", "Pudding", "Storm"];
const all = categories.flatMap(([category, deed, things], kind) =>
  firsts.flatMap((first, n) =>
    lasts.map((last, m) => {
      const place = kind * firsts.length * lasts.length + n * lasts.length + m;
      const goal = Math.round(10 ** (1 + ((n + m) % 4)) * (1 + (place % 7)));
      const name = `${first} ${last}${kind > 0 ? ` ${kind + 1}` : ""}`;
      return { id: String(100 + place), category, isMedal: place % 3 === 1, name, goal, deed, things };
    }),
  ),
);
type Award = (typeof all)[number];

function progressOf(world: World, player: Player, { id, goal }: Award) {
  const eagerness = (player.level / 60) * 2 * chance("award", player.id, id) ** 2;
  const current = Math.min(goal, Math.floor(goal * eagerness));
  const isDone = current >= goal;
  const awarded =
    world.now() - between(1, Math.max(2, daysSince(world, player.signup)), "awarded", player.id, id) * day;
  return { current, isDone, awarded };
}

const circulationOf = ({ id, goal }: Award) => Math.max(1, Math.round((900_000 * (0.3 + chance("held", id))) / goal));

function list(world: World, player: Player): Reply {
  const groups = new Map<string, Map<string, Reply>>();
  const summary: Record<string, { nAwarded: number; nAwards: number }> = {};
  const graph: [string, number, number, number, number][] = [];
  for (const award of all) {
    const { id, category, isMedal, name, goal, deed, things } = award;
    const { current, isDone, awarded } = progressOf(world, player, award);
    const circulation = circulationOf(award);
    const rScore = Math.round((100_000 / circulation) * 1e4) / 1e4;
    for (const key of ["AllAwards", isMedal ? "AllMedals" : "AllHonors", category]) {
      summary[key] ??= { nAwarded: 0, nAwards: 0 };
      summary[key].nAwards++;
      if (isDone) summary[key].nAwarded++;
    }
    graph.push([name, circulation, Number(isDone), 0, rScore / 100]);
    const left = isDone
      ? { left: 0, awarded_time: awarded }
      : Number(id) % 4 === 0
        ? {}
        : { left: Number(id) % 9 ? goal / 90 : -1 };
    const group = groups.get(category) ?? new Map<string, Reply>();
    groups.set(category, group);
    group.set(id, {
      id: Number(id),
      name,
      category,
      awardType: isMedal ? "Medal" : "Honor",
      description: `${deed} ${goal.toLocaleString("en-US")} ${things}`,
      achieve: isDone ? 1 : current / goal,
      current: Number(id) % 2 ? current : String(current),
      goal,
      circulation,
      rarity: circulation > 50_000 ? "Common" : circulation > 2_000 ? "Limited" : "Rare",
      rScore,
      comment: Number(id) % 11 ? [] : "Counts since your first day.<br>Not all of it is shown in the game.",
      ...left,
      ...(Number(id) % 17 === 0 && { double: true }),
      ...(Number(id) % 41 === 0 && { next: true }),
    });
  }
  graph.sort((one, other) => other[1] - one[1]);
  const score = graph.reduce((sum, [, , isDone, , rarity]) => sum + isDone * rarity * 100, 0);
  return {
    graph,
    pinnedAwards: player.pinnedAwards,
    awards: groups,
    player: { awardsScor: score },
    summaryByType: summary,
  } as Reply;
}

const page: ServiceReply = { body: null, text: "<!doctype html><title>Log in</title>", type: "text/html" };

/** It knows a browser by its cookies, which only the app's own sign-in brings. */
export function answerAwards({ world, method, path, headers, body }: ServiceCall): ServiceReply | undefined {
  if (path === "/api/v1/auth/") {
    const player = world.playerWithKey(headers["api-key"] ?? "");
    if (!player || !headers.authorization?.startsWith("Basic "))
      return { status: 400, body: { error: "Who is that?" } };
    const cookies = [`csrftoken=guard-${player.id}; Path=/`, `sessionid=visit-${player.id}; Path=/; HttpOnly`];
    return { body: { status: "ok" }, headers: { "set-cookie": cookies } };
  }
  if (!path.startsWith("/awards/")) return undefined;
  const visitor = /sessionid=visit-(\d+)/.exec(headers.cookie ?? "")?.[1];
  const player = visitor ? world.player(Number(visitor)) : undefined;
  if (!player) return page;
  if (path === "/awards/") return { body: list(world, player) };
  if (path !== "/awards/pin/" || method !== "POST") return undefined;
  if (headers["x-csrftoken"] !== `guard-${player.id}`)
    return { ...page, text: "<!doctype html><title>Forbidden</title>" };
  const { awardId } = JSON.parse(body) as { awardId: string };
  if (player.pinnedAwards.includes(awardId)) player.pinnedAwards = player.pinnedAwards.filter((id) => id !== awardId);
  else if (player.pinnedAwards.length < 3) player.pinnedAwards.push(awardId);
  world.save();
  return { body: { pinnedAwards: player.pinnedAwards } };
}

export const awards: Subject = { player: { pinnedAwards: () => [] } };
