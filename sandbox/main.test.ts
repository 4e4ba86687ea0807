import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { clock } from "../src/utils/clock.ts";
import { type SandboxInfo, startSandbox } from "./main.ts";
import { pages } from "./site/pages.ts";

const key = "KuvoLocalPlayer1";
let stateFolder: string;
let game: SandboxInfo;

beforeEach(async () => {
  clock.stopAt(Date.UTC(2026, 4, 4, 12, 0, 0));
  stateFolder = mkdtempSync(join(tmpdir(), "kuvo-sandbox-"));
  game = await startSandbox({ stateFolder });
});
afterEach(async () => {
  await game.close();
  clock.reset();
  rmSync(stateFolder, { recursive: true, force: true });
});

async function restart(beforeRestart = () => {}) {
  await game.close();
  beforeRestart();
  // Gives the HTTP client time to notice that its open connections have ended.
  await setTimeout(10);
  game = await startSandbox({ stateFolder });
}

const getUrl = (path: string) => `http://127.0.0.1:${game.port}/${path}`;
const callControl = async (call: string, sent: object) => {
  const headers = { "content-type": "application/json" };
  const reply = await fetch(getUrl(`control/${call}`), { method: "POST", headers, body: JSON.stringify(sent) });
  const answer = await reply.json();
  expect(answer.error).toBeUndefined();
  return answer;
};
const fetchUserData = async (selections: string, apiKey = key) =>
  (await fetch(getUrl(`api/user/?selections=${selections}&key=${apiKey}`))).json();

test("routes requests by host name and refuses unknown hosts and foreign sites", async () => {
  const ask = (host: string, path: string, more = {}) =>
    new Promise<[number | undefined, string]>((done, fail) => {
      const sent = request({ port: game.port, host: "127.0.0.1", path, headers: { host, ...more } }, (reply) => {
        let body = "";
        reply.on("data", (part) => (body += part)).on("end", () => done([reply.statusCode, body]));
      });
      sent.on("error", fail).end();
    });
  const travel = `/user/?selections=travel&key=${key}`;
  expect(await ask(`api.zendra.localhost:${game.port}`, travel)).toEqual([200, expect.stringContaining("destination")]);
  expect(await ask(`www.zendra.localhost:${game.port}`, "/")).toEqual([200, expect.stringContaining("<h4>Login</h4>")]);
  expect(await ask("services.zendra.localhost", "/loot/x")).toEqual([404, expect.stringContaining('"error"')]);
  for (const host of ["zendra.example", "localhost", `api.zendra.localhost.example:${game.port}`]) {
    expect((await ask(host, `/api${travel}`))[0], host).toBe(421);
  }
  const control = `control.zendra.localhost:${game.port}`;
  expect((await ask(control, "/players", { origin: `http://${control}` }))[0]).toBe(200);
  for (const origin of ["http://elsewhere.example", "null", `http://localhost:${game.port}`]) {
    expect(await ask(control, "/players", { origin }), origin).toEqual([403, ""]);
  }
  // Other sites must not show the controls in a frame, where a player could be tricked into clicking them.
  expect((await fetch(getUrl("control/"))).headers.get("x-frame-options")).toBe("DENY");
});

test("continues a chain while the faction hits, and then lets it run out and cool down", async () => {
  const now = vi.spyOn(Date, "now").mockReturnValue(Date.now());
  onTestFinished(() => now.mockRestore());
  const chain = async () => (await (await fetch(getUrl(`api/faction/?selections=chain&key=${key}`))).json()).chain;
  const first = await chain();
  expect(first).toMatchObject({ current: 27, max: 50, cooldown: 0 });
  // The chain continues from the moment when the world was created.
  expect(first.timeout).toBeGreaterThan(200);
  await callControl("clock", { step: 3 * 3600 + 100 });
  const last = await chain();
  expect(last).toMatchObject({ current: 27 + 108, max: 250, cooldown: 0 });
  await callControl("clock", { step: last.timeout });
  expect(await chain()).toMatchObject({ current: 135, timeout: 0, cooldown: 135 * 6 });
  await callControl("clock", { step: 135 * 6 });
  expect(await chain()).toMatchObject({ current: 0, timeout: 0, cooldown: 0 });

  const changeChain = (change: unknown) => callControl("player", { player: "MaraQuill", chain: change });
  await changeChain({ hits: 49, timeout: 100 });
  expect(await chain()).toMatchObject({ current: 49, max: 50, timeout: 100 });
  await changeChain("hit");
  expect(await chain()).toMatchObject({ current: 50, max: 100, timeout: 300 });
  await changeChain({ hits: 50, cooldown: 200 });
  expect(await chain()).toMatchObject({ current: 50, timeout: 0, cooldown: 200 });
});

test("changes the world with the clock: bars fill, flights land, hospital stays end, and a war begins", async () => {
  await callControl("player", {
    player: "MaraQuill",
    energy: 10,
    drug: 60,
    hospital: 90,
    travel: { to: "Mexico", seconds: 300 },
  });
  const first = await fetchUserData("bars,cooldowns,profile,travel");
  expect(first).toMatchObject({
    energy: { current: 10, maximum: 150, fulltime: 28 * 600 },
    cooldowns: { drug: 60 },
    status: { state: "Hospital", description: "In hospital for 2 mins" },
    travel: { destination: "Mexico", time_left: 300 },
  });

  await callControl("clock", { step: 100 });
  expect(await fetchUserData("profile,cooldowns")).toMatchObject({
    status: { description: "Traveling to Mexico" },
    cooldowns: { drug: 0 },
  });
  await callControl("clock", { step: 1100 });
  expect(await fetchUserData("profile,bars")).toMatchObject({
    status: { description: "In Mexico", state: "Abroad" },
    energy: { current: 20 },
  });
  clock.step(first.energy.fulltime * 1000);
  expect((await fetchUserData("bars")).energy).toMatchObject({ current: 150, fulltime: 0 });

  const war = async () => {
    const reply = await (await fetch(getUrl(`api/zendra/?selections=rankedwars&key=${key}`))).json();
    const wars = Object.values(reply.rankedwars) as {
      factions: Record<string, { score: number }>;
      war: { start: number; end: number };
    }[];
    return wars.filter(({ factions }) => "41207" in factions).sort((a, b) => b.war.start - a.war.start)[0]!;
  };
  const nextWar = await war();
  expect(nextWar.war.start).toBeGreaterThan(clock.seconds());
  expect(nextWar.factions["41207"]!.score).toBe(0);
  await callControl("clock", { set: nextWar.war.start + 3600 });
  expect((await war()).factions["41207"]!.score).toBeGreaterThan(100);
});

test("changes the status of members of both factions at war, and can put a player into hospital", async () => {
  const rivals = async () => {
    const reply = await (await fetch(getUrl(`api/faction/9533?selections=&key=${key}`))).json();
    return reply.members as Record<string, { name: string; status: { state: string; until: number } }>;
  };
  const states = async () => Object.values(await rivals()).map(({ status: { state } }) => state);
  await callControl("player", { player: "MaraQuill", war: 0 });
  const before = await states();
  expect([before.length, new Set(before).size]).toEqual([100, 4]);
  await callControl("clock", { step: 300 });
  expect((await states()).filter((state, n) => state !== before[n]).length).toBeGreaterThan(5);

  const [id, { name }] = Object.entries(await rivals()).find(([, { status }]) => status.state === "Okay")!;
  await callControl("player", { player: name, hit: { by: "MaraQuill", seconds: 90 } });
  expect((await rivals())[id]!.status).toMatchObject({ state: "Hospital", until: clock.seconds() + 90 });
  const { attacks } = await (await fetch(getUrl(`api/faction/?selections=attacks&key=${key}`))).json();
  expect(Object.values(attacks).at(-1)).toMatchObject({
    defender_name: name,
    attacker_name: "MaraQuill",
    ranked_war: 1,
  });
});

test("sends a beaten boss to hospital, raises the loot level afterwards, and schedules joint attacks", async () => {
  const fetchBossStatus = async () =>
    (await (await fetch(getUrl(`api/user/15?selections=profile&key=${key}`))).json()).status;
  const fetchLootData = async () => (await fetch(getUrl("services/loot/loot"))).json();
  await callControl("player", { player: "Nanny Thistle", hit: { by: "MaraQuill", seconds: 20_000 } });
  const until = clock.seconds() + 20_000;
  expect(await fetchBossStatus()).toMatchObject({ state: "Hospital", until });
  expect((await fetchLootData()).npcs[15]).toMatchObject({ hosp_out: until });
  const plan = async () => (await fetchLootData()).time;
  await callControl("clock", { set: until + 2 });
  expect(await fetchBossStatus()).toMatchObject({ state: "Okay", details: "Loot level I" });
  await callControl("clock", { set: until + 1_802 });
  expect(await fetchBossStatus()).toMatchObject({ state: "Okay", details: "Loot level II" });

  while ((await plan()).clear === 0) await callControl("clock", { step: 600 });
  const { clear } = await plan();
  await callControl("clock", { set: clear });
  expect(await plan()).toMatchObject({ clear: 0, attack: true });
  await callControl("clock", { step: 600 });
  expect(await plan()).toMatchObject({ clear: 0, attack: false, reason: expect.any(String) });
  expect((await fetchBossStatus()).state).toBe("Hospital");
});

test("restores the same world and time after a restart, and creates a new world after a reset", async () => {
  clock.reset();
  const reportedOffsets: number[] = [];
  game.onClock((offset) => reportedOffsets.push(offset));
  await callControl("clock", { step: 7200 });
  await callControl("player", { player: "MaraQuill", wallet: 77, event: "A gull left" });
  expect(reportedOffsets).toEqual([7_200_000]);
  const before = await fetchUserData("events");
  const { port } = game;
  await restart(() => clock.reset());
  // Saved addresses and open tabs must stay valid.
  expect(game.port).toBe(port);
  expect(game.clockOffset()).toBe(7_200_000);
  expect((await fetchUserData("money")).money_onhand).toBe(77);
  expect(await fetchUserData("events")).toEqual(before);
  await callControl("reset", {});
  expect([game.clockOffset(), (await fetchUserData("money")).money_onhand]).toEqual([0, 184_250]);
});

test("adds missing data to a world that an earlier version saved", async () => {
  await callControl("player", { player: "MaraQuill", wallet: 77 });
  const [before, attacks] = [await fetchUserData("money,stocks"), await fetchUserData("attacks")];
  await restart(() => {
    const file = join(stateFolder, "world.json");
    const { attacks: _, ...state } = JSON.parse(readFileSync(file, "utf8"));
    for (const player of state.players) delete player.shares;
    writeFileSync(file, JSON.stringify(state));
  });
  expect(await fetchUserData("money,stocks")).toEqual(before);
  expect(Object.keys((await fetchUserData("attacks")).attacks)).toHaveLength(Object.keys(attacks.attacks).length);
});

test("applies each fault as often as requested, and only to matching requests", async () => {
  const texts: [object, number, string][] = [
    [{ answer: "html" }, 200, "<!DOCTYPE html>"],
    [{ answer: "502" }, 502, "Bad Gateway"],
    [{ answer: "empty" }, 200, "{}"],
    [{ answer: "nonsense" }, 200, '{"bars"'],
    [{ answer: "error", code: 9 }, 200, '{"error":{"code":9,"error":"API disabled"}}'],
    [{ answer: "error", code: 17, status: 502 }, 502, '"code":17'],
  ];
  for (const [fault, status, text] of texts) {
    await callControl("fault", { on: "selections=travel", times: 2, ...fault });
    for (let n = 0; n < 2; n++) {
      const reply = await fetch(getUrl(`api/user/?selections=travel&key=${key}`));
      expect([reply.status, await reply.text()]).toEqual([status, expect.stringContaining(text)]);
    }
    expect(await fetchUserData("money")).toHaveProperty("points");
    expect(await fetchUserData("travel")).toHaveProperty("travel");
  }
  await callControl("fault", { on: "selections=travel", after: 2, answer: "empty" });
  const replies = [
    await fetchUserData("travel"),
    await fetchUserData("travel"),
    await fetchUserData("travel"),
    await fetchUserData("travel"),
  ];
  expect(replies.map((reply) => "travel" in reply)).toEqual([true, true, false, true]);
  await callControl("fault", { answer: "refuse" });
  await expect(fetchUserData("travel")).rejects.toThrow();
  await callControl("fault", { seconds: 0.2 });
  const started = performance.now();
  expect(await fetchUserData("travel")).toHaveProperty("travel");
  expect(performance.now() - started).toBeGreaterThan(190);
});

test("logs players' names instead of their keys", async () => {
  await fetchUserData("travel");
  await fetchUserData("travel", "aRealKeyByHabit1");
  await fetch(getUrl(`services/zendrastats/api/v1/${key}/faction/spies`));
  await fetch(getUrl("services/zendrastats/api/v1/aRealKeyByHabit1/faction/spies"));
  await fetch(getUrl("api/v2/user/virus"), { headers: { authorization: `ApiKey ${key}` } });
  const text = await (await fetch(getUrl("control/log"))).text();
  const { visits } = JSON.parse(text);
  expect(visits.map(({ player }: { player: string }) => player)).toEqual([
    "MaraQuill",
    null,
    "MaraQuill",
    null,
    "MaraQuill",
  ]);
  expect(text).not.toContain(key);
  expect(text).not.toContain("aRealKey");
  expect(visits[0].path).toContain("selections=travel");
});

test("keeps a website login over a restart and shows every page", async () => {
  const { players } = await (await fetch(getUrl("control/players"))).json();
  const [mara, tobias] = players;
  const post = (path: string, form: Record<string, string>, headers = {}) =>
    fetch(getUrl(`www/${path}`), { method: "POST", body: new URLSearchParams(form), redirect: "manual", headers });
  expect((await post("login.php", { player: mara.id, password: "wrong" })).status).toBe(403);
  const login = await post("login.php", { player: mara.id, password: "kuvo" });
  expect(login.headers.get("set-cookie")).toMatch(/HttpOnly/);
  const cookie = login.headers.get("set-cookie")!.split(";")[0]!;
  await restart();

  for (const { path, query } of pages) {
    const sid = query?.sid?.source.replace(/\W/g, "");
    const address = `${path}?${sid ? `sid=${sid}&user2ID` : "XID"}=${tobias.id}`;
    const reply = await fetch(getUrl(`www/${address}`), { headers: { cookie } });
    const text = await reply.text();
    expect(reply.status, address).toBe(200);
    expect(text, address).toMatch(/<div class="content-title"><h4>(?!Login)[^<]+<\/h4>/);
    expect(text, address).not.toMatch(/undefined|NaN|\[object/);
  }

  const hostile = '"><img src=x onerror=alert(1)>';
  await post("messages.php", { to: "MaraQuill", title: hostile, text: hostile }, { cookie });
  const inbox = await (await fetch(getUrl("www/messages.php"), { headers: { cookie } })).text();
  expect(inbox).toContain("&lt;img src=x");
  expect(inbox).not.toContain("<img src=x");

  const energy = async () => (await fetchUserData("bars")).energy.current;
  expect(await energy()).toBeGreaterThan(5);
  expect((await post("gym.php", { train: "speed" }, { cookie, origin: "http://elsewhere.example" })).status).toBe(403);
  expect(await energy()).toBeGreaterThan(5);
  await post("gym.php", { train: "speed" }, { cookie });
  expect(await energy()).toBeLessThan(5);
});
