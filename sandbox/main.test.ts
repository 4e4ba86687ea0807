import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { clock } from "../src/utils/clock.ts";
import { type RunningSandbox, startSandbox } from "./main.ts";
import { pages } from "./site/pages.ts";
import { fightAddress } from "./subjects/attacks.ts";

const userApiKey = "KuvoLocalPlayer1";
let stateFolder: string;
let game: RunningSandbox;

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

async function restartGame(beforeRestart = () => {}) {
  await game.close();
  beforeRestart();
  // Waits until the HTTP client has noticed that its open connections have ended.
  await setTimeout(10);
  game = await startSandbox({ stateFolder });
}

const getUrl = (path: string) => `http://127.0.0.1:${game.port}/${path}`;
const callControl = async (call: string, sent: object) => {
  const headers = { "content-type": "application/json" };
  const response = await fetch(getUrl(`control/${call}`), { method: "POST", headers, body: JSON.stringify(sent) });
  const responseJson = await response.json();
  expect(responseJson.error).toBeUndefined();
  return responseJson;
};
const fetchUserData = async (selections: string, apiKey = userApiKey) =>
  (await fetch(getUrl(`api/user/?selections=${selections}&key=${apiKey}`))).json();

const postForm = (path: string, form: Record<string, string>, headers = {}) =>
  fetch(getUrl(`www/${path}`), { method: "POST", body: new URLSearchParams(form), redirect: "manual", headers });
/** Returns the session's cookie. */
async function logInToWebsite(email: string): Promise<string> {
  const loginResponse = await postForm("login.php", { email, password: "kuvo" });
  expect(loginResponse.headers.get("set-cookie")).toMatch(/HttpOnly/);
  return loginResponse.headers.get("set-cookie")!.split(";")[0]!;
}

test("routes requests by host name and refuses unknown hosts and foreign sites", async () => {
  const sendRequest = (host: string, path: string, more = {}) =>
    new Promise<[number | undefined, string]>((done, fail) => {
      const clientRequest = request(
        { port: game.port, host: "127.0.0.1", path, headers: { host, ...more } },
        (reply) => {
          let body = "";
          reply.on("data", (part) => (body += part)).on("end", () => done([reply.statusCode, body]));
        },
      );
      clientRequest.on("error", fail).end();
    });
  const travelPath = `/user/?selections=travel&key=${userApiKey}`;
  expect(await sendRequest(`api.zendra.localhost:${game.port}`, travelPath)).toEqual([
    200,
    expect.stringContaining("destination"),
  ]);
  expect(await sendRequest(`www.zendra.localhost:${game.port}`, "/login.php")).toEqual([
    200,
    expect.stringContaining("<h4>Login</h4>"),
  ]);
  expect(await sendRequest("services.zendra.localhost", "/loot/x")).toEqual([404, expect.stringContaining('"error"')]);
  for (const host of ["zendra.example", "localhost", `api.zendra.localhost.example:${game.port}`]) {
    expect((await sendRequest(host, `/api${travelPath}`))[0], host).toBe(421);
  }
  const controlHost = `control.zendra.localhost:${game.port}`;
  expect((await sendRequest(controlHost, "/players", { origin: `http://${controlHost}` }))[0]).toBe(200);
  for (const origin of ["http://elsewhere.example", "null", `http://localhost:${game.port}`]) {
    expect(await sendRequest(controlHost, "/players", { origin }), origin).toEqual([403, ""]);
  }
  // Checks that other sites can't show the controls in a frame, where a player could be tricked into clicking them.
  expect((await fetch(getUrl("control/"))).headers.get("x-frame-options")).toBe("DENY");
});

test("continues a chain while the faction hits, and then lets it run out and cool down", async () => {
  const dateNowSpy = vi.spyOn(Date, "now").mockReturnValue(Date.now());
  onTestFinished(() => dateNowSpy.mockRestore());
  const fetchChain = async () =>
    (await (await fetch(getUrl(`api/faction/?selections=chain&key=${userApiKey}`))).json()).chain;
  const firstChain = await fetchChain();
  expect(firstChain).toMatchObject({ current: 27, max: 50, cooldown: 0 });
  // Checks that the chain continues from the moment when the world was created.
  expect(firstChain.timeout).toBeGreaterThan(200);
  await callControl("clock", { step: 3 * 3600 + 100 });
  const lastChain = await fetchChain();
  expect(lastChain).toMatchObject({ current: 27 + 108, max: 250, cooldown: 0 });
  await callControl("clock", { step: lastChain.timeout });
  expect(await fetchChain()).toMatchObject({ current: 135, timeout: 0, cooldown: 135 * 6 });
  await callControl("clock", { step: 135 * 6 });
  expect(await fetchChain()).toMatchObject({ current: 0, timeout: 0, cooldown: 0 });

  const changeChain = (change: unknown) => callControl("player", { player: "MaraQuill", chain: change });
  await changeChain({ hits: 49, timeout: 100 });
  expect(await fetchChain()).toMatchObject({ current: 49, max: 50, timeout: 100 });
  await changeChain("hit");
  expect(await fetchChain()).toMatchObject({ current: 50, max: 100, timeout: 300 });
  await changeChain({ hits: 50, cooldown: 200 });
  expect(await fetchChain()).toMatchObject({ current: 50, timeout: 0, cooldown: 200 });
});

test("changes the world with the clock: bars fill, flights land, hospital stays end, and a war begins", async () => {
  await callControl("player", {
    player: "MaraQuill",
    energy: 10,
    drug: 60,
    hospital: 90,
    travel: { to: "Mexico", seconds: 300 },
  });
  const firstUserData = await fetchUserData("bars,cooldowns,profile,travel");
  expect(firstUserData).toMatchObject({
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
  clock.step(firstUserData.energy.fulltime * 1000);
  expect((await fetchUserData("bars")).energy).toMatchObject({ current: 150, fulltime: 0 });

  const fetchLatestWar = async () => {
    const reply = await (await fetch(getUrl(`api/zendra/?selections=rankedwars&key=${userApiKey}`))).json();
    const wars = Object.values(reply.rankedwars) as {
      factions: Record<string, { score: number }>;
      war: { start: number; end: number };
    }[];
    return wars.filter(({ factions }) => "41207" in factions).sort((a, b) => b.war.start - a.war.start)[0]!;
  };
  const nextWar = await fetchLatestWar();
  expect(nextWar.war.start).toBeGreaterThan(clock.getEpochSeconds());
  expect(nextWar.factions["41207"]!.score).toBe(0);
  await callControl("clock", { set: nextWar.war.start + 3600 });
  expect((await fetchLatestWar()).factions["41207"]!.score).toBeGreaterThan(100);
});

test("changes the status of members of both factions at war, and can put a player into hospital", async () => {
  const fetchRivals = async () => {
    const reply = await (await fetch(getUrl(`api/faction/9533?selections=&key=${userApiKey}`))).json();
    return reply.members as Record<string, { name: string; status: { state: string; until: number } }>;
  };
  const fetchRivalStates = async () => Object.values(await fetchRivals()).map(({ status: { state } }) => state);
  await callControl("player", { player: "MaraQuill", war: 0 });
  const previousStates = await fetchRivalStates();
  expect([previousStates.length, new Set(previousStates).size]).toEqual([100, 4]);
  await callControl("clock", { step: 300 });
  expect((await fetchRivalStates()).filter((state, n) => state !== previousStates[n]).length).toBeGreaterThan(5);

  const [id, { name }] = Object.entries(await fetchRivals()).find(([, { status }]) => status.state === "Okay")!;
  await callControl("player", { player: name, hit: { by: "MaraQuill", seconds: 90 } });
  expect((await fetchRivals())[id]!.status).toMatchObject({ state: "Hospital", until: clock.getEpochSeconds() + 90 });
  const { attacks } = await (await fetch(getUrl(`api/faction/?selections=attacks&key=${userApiKey}`))).json();
  expect(Object.values(attacks).at(-1)).toMatchObject({
    defender_name: name,
    attacker_name: "MaraQuill",
    ranked_war: 1,
  });
});

test("sends a beaten boss to hospital, raises the loot level afterwards, and schedules joint attacks", async () => {
  const fetchBossStatus = async () =>
    (await (await fetch(getUrl(`api/user/15?selections=profile&key=${userApiKey}`))).json()).status;
  const fetchLootData = async () => (await fetch(getUrl("services/loot/loot"))).json();
  await callControl("player", { player: "Nanny Thistle", hit: { by: "MaraQuill", seconds: 20_000 } });
  const hospitalUntil = clock.getEpochSeconds() + 20_000;
  expect(await fetchBossStatus()).toMatchObject({ state: "Hospital", until: hospitalUntil });
  expect((await fetchLootData()).npcs[15]).toMatchObject({ hosp_out: hospitalUntil });
  const fetchAttackSchedule = async () => (await fetchLootData()).time;
  await callControl("clock", { set: hospitalUntil + 2 });
  expect(await fetchBossStatus()).toMatchObject({ state: "Okay", details: "Loot level I" });
  await callControl("clock", { set: hospitalUntil + 1_802 });
  expect(await fetchBossStatus()).toMatchObject({ state: "Okay", details: "Loot level II" });

  while ((await fetchAttackSchedule()).clear === 0) await callControl("clock", { step: 600 });
  const { clear } = await fetchAttackSchedule();
  await callControl("clock", { set: clear });
  expect(await fetchAttackSchedule()).toMatchObject({ clear: 0, attack: true });
  await callControl("clock", { step: 600 });
  expect(await fetchAttackSchedule()).toMatchObject({ clear: 0, attack: false, reason: expect.any(String) });
  expect((await fetchBossStatus()).state).toBe("Hospital");
});

test("restores the same world and time after a restart, and creates a new world after a reset", async () => {
  clock.reset();
  const reportedOffsets: number[] = [];
  game.addClockChangeListener((offset) => reportedOffsets.push(offset));
  await callControl("clock", { step: 7200 });
  await callControl("player", { player: "MaraQuill", wallet: 77, event: "A gull left" });
  expect(reportedOffsets).toEqual([7_200_000]);
  const previousEvents = await fetchUserData("events");
  const { port } = game;
  await restartGame(() => clock.reset());
  // Checks that the port stays the same, so that saved addresses and open tabs remain valid.
  expect(game.port).toBe(port);
  expect(game.getClockOffsetMs()).toBe(7_200_000);
  expect((await fetchUserData("money")).money_onhand).toBe(77);
  expect(await fetchUserData("events")).toEqual(previousEvents);
  await callControl("reset", {});
  expect([game.getClockOffsetMs(), (await fetchUserData("money")).money_onhand]).toEqual([0, 184_250]);
});

test("adds missing data to a world that an earlier version saved, and reads renamed fields", async () => {
  await callControl("player", { player: "MaraQuill", wallet: 77, travel: "Japan" });
  const [previousData, attacks] = [await fetchUserData("money,stocks"), await fetchUserData("attacks")];
  await restartGame(() => {
    const file = join(stateFolder, "world.json");
    const { attacks: _, ...state } = JSON.parse(readFileSync(file, "utf8"));
    for (const player of state.players) {
      delete player.sharePurchases;
      player.plight = player.storedStatusCauses;
      delete player.storedStatusCauses;
    }
    writeFileSync(file, JSON.stringify(state));
  });
  expect(await fetchUserData("money,stocks")).toEqual(previousData);
  expect((await fetchUserData("travel")).travel.destination).toBe("Japan");
  expect(Object.keys((await fetchUserData("attacks")).attacks)).toHaveLength(Object.keys(attacks.attacks).length);
});

test("applies each fault as often as requested, and only to matching requests", async () => {
  const faultyTexts: [object, number, string][] = [
    [{ answer: "html" }, 200, "<!DOCTYPE html>"],
    [{ answer: "502" }, 502, "Bad Gateway"],
    [{ answer: "empty" }, 200, "{}"],
    [{ answer: "nonsense" }, 200, '{"bars"'],
    [{ answer: "error", code: 9 }, 200, '{"error":{"code":9,"error":"API disabled"}}'],
    [{ answer: "error", code: 17, status: 502 }, 502, '"code":17'],
  ];
  for (const [fault, status, text] of faultyTexts) {
    await callControl("fault", { on: "selections=travel", times: 2, ...fault });
    for (let n = 0; n < 2; n++) {
      const reply = await fetch(getUrl(`api/user/?selections=travel&key=${userApiKey}`));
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
  const startedAt = performance.now();
  expect(await fetchUserData("travel")).toHaveProperty("travel");
  expect(performance.now() - startedAt).toBeGreaterThan(190);
});

test("logs players' names instead of their keys", async () => {
  await fetchUserData("travel");
  await fetchUserData("travel", "aRealKeyByHabit1");
  await fetch(getUrl(`services/zendrastats/api/v1/${userApiKey}/faction/spies`));
  await fetch(getUrl("services/zendrastats/api/v1/aRealKeyByHabit1/faction/spies"));
  await fetch(getUrl("api/v2/user/virus"), { headers: { authorization: `ApiKey ${userApiKey}` } });
  const logText = await (await fetch(getUrl("control/log"))).text();
  const { visits } = JSON.parse(logText);
  expect(visits.map(({ player }: { player: string }) => player)).toEqual([
    "MaraQuill",
    null,
    "MaraQuill",
    null,
    "MaraQuill",
  ]);
  expect(logText).not.toContain(userApiKey);
  expect(logText).not.toContain("aRealKey");
  expect(visits[0].path).toContain("selections=travel");
});

test("keeps a website login over a restart and shows every page", async () => {
  const { players } = await (await fetch(getUrl("control/players"))).json();
  const [mara, tobias] = players;
  expect((await postForm("login.php", { email: mara.email, password: "wrong" })).status).toBe(403);
  const sessionCookie = await logInToWebsite(mara.email);
  await restartGame();

  for (const { path, queryPatterns } of pages) {
    const sid = queryPatterns?.sid?.source.replace(/\W/g, "");
    const pageAddress = `${path}?${sid ? `sid=${sid}&user2ID` : "XID"}=${tobias.id}`;
    const reply = await fetch(getUrl(`www/${pageAddress}`), { headers: { cookie: sessionCookie } });
    const pageText = await reply.text();
    expect(reply.status, pageAddress).toBe(200);
    expect(pageText, pageAddress).toMatch(/<div class="content-title"><h4>(?!Login)[^<]+<\/h4>/);
    expect(pageText, pageAddress).not.toMatch(/undefined|NaN|\[object/);
  }

  const hostileText = '"><img src=x onerror=alert(1)>';
  await postForm("messages.php", { to: "MaraQuill", title: hostileText, text: hostileText }, { cookie: sessionCookie });
  const inboxText = await (await fetch(getUrl("www/messages.php"), { headers: { cookie: sessionCookie } })).text();
  expect(inboxText).toContain("&lt;img src=x");
  expect(inboxText).not.toContain("<img src=x");

  const fetchEnergy = async () => (await fetchUserData("bars")).energy.current;
  expect(await fetchEnergy()).toBeGreaterThan(5);
  expect(
    (await postForm("gym.php", { train: "speed" }, { cookie: sessionCookie, origin: "http://elsewhere.example" }))
      .status,
  ).toBe(403);
  expect(await fetchEnergy()).toBeGreaterThan(5);
  await postForm("gym.php", { train: "speed" }, { cookie: sessionCookie });
  expect(await fetchEnergy()).toBeLessThan(5);
});

test("carries out an attack when it answers the fight's last click", async () => {
  const { players } = await (await fetch(getUrl("control/players"))).json();
  const cookie = await logInToWebsite(players[0].email);
  const pietId = players.find(({ name }: { name: string }) => name === "PietNovice").id;
  const fetchPietState = async () =>
    (await (await fetch(getUrl(`api/user/${pietId}?selections=profile&key=${userApiKey}`))).json()).status.state;
  const click = async (hits: string) =>
    (await postForm(`${fightAddress}&user2ID=${pietId}`, { hits }, { cookie })).text();
  expect(await click("0")).toContain("Attack");
  expect(await click("1")).toContain("Attack");
  await callControl("fault", { on: fightAddress, seconds: 0.3 });
  const lastClick = click("2");
  await setTimeout(100);
  expect(await fetchPietState()).toBe("Okay");
  expect(await lastClick).toContain("You won");
  expect(await fetchPietState()).toBe("Hospital");
});

test("accepts amounts with commas", async () => {
  const { players } = await (await fetch(getUrl("control/players"))).json();
  const cookie = await logInToWebsite(players[0].email);
  await postForm("properties.php", { amount: "5,000", direction: "-1" }, { cookie });
  expect((await fetchUserData("money")).money_onhand).toBe(players[0].wallet + 5000);
});

test("lets browsers use a cached script only after the site has confirmed that it is still current", async () => {
  const fetchScript = (cachedFileEtag: string) =>
    fetch(getUrl("www/site.js"), { headers: { "if-none-match": cachedFileEtag } });
  const response = await fetchScript('"of an earlier version"');
  expect([response.status, response.headers.get("cache-control")]).toEqual([200, "no-cache"]);
  expect((await fetchScript(response.headers.get("etag")!)).status).toBe(304);
});
