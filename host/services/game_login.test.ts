/*
 * Tests the login to the game with a new app and a local game server for each test. Requests below
 * "control/" steer that server: they change players, plan faults and return its log, while "www"
 * stands for the game's website. The tests follow a login from the password through storage to the
 * login URL, and check when it is kept, refused, cancelled or deleted. The last one checks where
 * its secrets end up.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestApp, type TestApp } from "../../src/testing.ts";
import { log, redirectLogTo } from "../../src/utils/log.ts";
import { getPrivateFileSecretStore } from "./secure_store.ts";

let app: TestApp;
let maraId: number;
let pietId: number;
const email = "Mara+quill&co@quill.example";

/**
 * Reads the port at call time, as each test has its own server.
 */
const getGameUrl = (path: string) => `http://127.0.0.1:${app.game.port}/${path}`;
const postJson = (path: string, sent: object) =>
  fetch(getGameUrl(path), {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(sent),
  });
const changePlayer = (sent: object) => postJson("control/player", { player: maraId, ...sent });
/**
 * By default the fault hits one request only, so each call that should fail needs its own fault.
 */
const setGameFault = (sent: object) => postJson("control/fault", { on: "ZendraMobileApp", times: 1, ...sent });

beforeEach(async () => {
  app = await createTestApp({ withLocalGame: true });
  const { players } = await (await fetch(getGameUrl("control/players"))).json();
  // Takes the ids of the first and the fourth player and skips the two between.
  [maraId, , , pietId] = players.map(({ id }: { id: number }) => id);
  // The address contains "+", "&" and capital letters, which go wrong in a URL if they aren't
  // encoded or normalized.
  await changePlayer({ email });
});
afterEach(() => app.end());

/** Opens the page with a login URL, as the browser does. Returns the status and the redirect. */
async function openWithLogin(link: string | null, page: string) {
  // The prefix ends where the page's address belongs, so the encoded page is simply appended. A
  // null prefix makes `new URL` throw, which fails the test.
  const { href } = new URL(`${link}${encodeURIComponent(page)}`);
  // Sends the request to the local server instead of the website. Without "manual", `fetch` would
  // follow the redirect and hide the 303 and its target.
  const reply = await fetch(href.replace(/^http:\/\/www[^/]*/, getGameUrl("www")), { redirect: "manual" });
  return [reply.status, reply.headers.get("location")];
}

test("creates working login URLs for any e-mail address, but only for the player who logged in", async () => {
  const { gameLogin } = app;
  expect(await gameLogin.logInWithPassword(maraId, email, "kuvo")).toEqual({ email, method: "password" });
  // The query and the fragment contain characters that would end or change the parameter if the
  // page weren't encoded.
  const page = `${app.config.gameSite}/item.php?sort=a&b=c+d#top`;
  expect(await openWithLogin(await gameLogin.createLoginUrlPrefix(maraId), page)).toEqual([
    303,
    "item.php?sort=a&b=c+d#top",
  ]);
  // An address on another site comes back as a relative path, so the redirect stays on the game's
  // site.
  expect(
    await openWithLogin(await gameLogin.createLoginUrlPrefix(maraId), "https://elsewhere.example//else.example/"),
  ).toEqual([303, "else.example/"]);
  expect([await gameLogin.getStoredLogin(pietId), await gameLogin.createLoginUrlPrefix(pietId)]).toEqual([null, null]);
  // Makes the game refuse the stored login. The login isn't deleted, but is marked with
  // `isRefused`, as the check below shows.
  await changePlayer({ newLogin: true });
  expect(await gameLogin.createLoginUrlPrefix(maraId)).toBeNull();
  // Keeps the login of the player with this id. After an interrupted change of players, the call is repeated, and the
  // new player may have logged in by then.
  await gameLogin.deleteStoredLogin(maraId);
  expect(await gameLogin.getStoredLogin(maraId)).toEqual({ email, method: "password", isRefused: true });
  // With another player's id, the stored login no longer belongs to the player to keep, so it
  // goes.
  await gameLogin.deleteStoredLogin(pietId);
  expect(await gameLogin.getStoredLogin(maraId)).toBeNull();
});

test("keeps the stored login after a refusal or an invalid response of the game", async () => {
  const { gameLogin } = app;
  await gameLogin.logInWithPassword(maraId, email, "kuvo");
  const expectedRefusal = { refusalMessage: "Password check is failed", captchaRequired: false };
  expect(await gameLogin.logInWithPassword(maraId, email, "wrong")).toEqual(expectedRefusal);
  expect(await gameLogin.logInWithPassword(maraId, email, "wrong")).toEqual(expectedRefusal);
  // The third wrong password in a row makes the game ask for a captcha. From then on, even the
  // right password is refused until the captcha is solved.
  expect(await gameLogin.logInWithPassword(maraId, email, "wrong")).toEqual({
    ...expectedRefusal,
    captchaRequired: true,
  });
  expect(await gameLogin.logInWithPassword(maraId, email, "kuvo")).toMatchObject({ captchaRequired: true });
  const solveCaptcha = (answer: string) =>
    fetch(getGameUrl(`www/mobileCaptcha.php?email=${encodeURIComponent(email)}`), {
      method: "POST",
      body: new URLSearchParams({ answer }),
    }).then((reply) => reply.text());
  // The calls run in this order: the wrong answer must not succeed, and the right one lifts the
  // block.
  expect([await solveCaptcha("8"), await solveCaptcha("7")]).toEqual([
    expect.not.stringContaining('"success"'),
    '{"success":true}',
  ]);
  // The password is right, but the account belongs to another player than the given id, so this is
  // a refusal without a captcha.
  expect(await gameLogin.logInWithPassword(pietId, email, "kuvo")).toMatchObject({ captchaRequired: false });
  // Pairs each fault with the expected error. Statuses 503 and 429 count as network trouble, as do
  // a refused connection and an unreadable answer, but 404 doesn't.
  for (const [answer, failure] of [
    [{ answer: "refuse" }, { kind: "network" }],
    [{ answer: "nonsense" }, { kind: "network" }],
    [
      { answer: "html", status: 503 },
      { kind: "network", code: 503 },
    ],
    [
      { answer: "html", status: 429 },
      { kind: "network", code: 429 },
    ],
    [
      { answer: "html", status: 404 },
      { kind: "other", code: 404 },
    ],
  ]) {
    await setGameFault(answer!);
    await expect(gameLogin.logInWithPassword(maraId, email, "kuvo")).rejects.toMatchObject(failure!);
    // The login attempt has used up the first fault, so the creation of the URL needs another.
    await setGameFault(answer!);
    await expect(gameLogin.createLoginUrlPrefix(maraId)).rejects.toMatchObject(failure!);
  }
  // The login from the start of the test has survived the refusals and all ten failed calls.
  expect(await gameLogin.getStoredLogin(maraId)).toEqual({ email, method: "password" });
});

test("reports a login in progress to a reloaded client, but discards it when the player changes", async () => {
  const { gameLogin } = app;
  // Delays the answer by 0.3 s, so that the next call arrives while the login is still running.
  await setGameFault({ seconds: 0.3 });
  const login = gameLogin.logInWithPassword(maraId, email, "kuvo");
  // The id differs from that of the login in progress, so the login is cancelled and nothing is
  // stored afterwards.
  await gameLogin.deleteStoredLogin(pietId);
  await expect(login).rejects.toMatchObject({ kind: "cancelled" });
  expect(await gameLogin.getStoredLogin(maraId)).toBeNull();
  await setGameFault({ seconds: 0.3 });
  // Drops the promise, as a reloaded client would. The question for the stored login must still
  // wait for the running login and report its result.
  void gameLogin.logInWithPassword(maraId, email, "kuvo");
  expect(await gameLogin.getStoredLogin(maraId)).toEqual({ email, method: "password" });
});

test("logs in with an account of another website", async () => {
  expect(await app.gameLogin.logInWithGoogle(maraId)).toEqual({ email, method: "google" });
  // The address appears in lower case, with "+", "&" and "@" encoded, so that it stays one
  // parameter.
  expect(await app.gameLogin.createLoginUrlPrefix(maraId)).toContain("username=mara%2Bquill%26co%40quill.example&");
});

test("stores the login's secrets only in the host's secret store", async () => {
  const logLines: string[] = [];
  const removeLogListener = redirectLogTo(({ text }) => logLines.push(text));
  const secretStore = getPrivateFileSecretStore(app.context);
  await app.gameLogin.logInWithPassword(maraId, email, "kuvo");
  const [hash, token] = [await secretStore.get("kuvo_nativePasswordHash"), await secretStore.get("kuvo_nativeSToken")];
  // The decoded token has the form of a bcrypt hash: a prefix of 7 characters and 53 more, 60 in
  // all.
  expect(Buffer.from(token!, "base64").toString()).toMatch(/^\$2b\$10\$.{53}$/);
  const link = await app.gameLogin.createLoginUrlPrefix(maraId);
  // Writes the secrets to the log on purpose, so that the check below proves that the log masks
  // them.
  log(`${hash} ${token} ${link} ${Buffer.from("kuvo").toString("base64")}`);
  removeLogListener();
  const secrets = [hash!, token!, new URL(link!).searchParams.get("hashutp")!, "a3V2bw=="];
  // The game server's own log is checked as well, so secrets must not show up in what it records
  // about requests.
  const gameLog = await (await fetch(getGameUrl("control/log"))).text();
  for (const secret of secrets) expect(`${logLines} ${gameLog}`).not.toContain(secret);
  // Searches all files below the app's folder, so that a copy of the hash in another file would be
  // found too.
  const files = readdirSync(app.folder, { recursive: true, withFileTypes: true }).filter((file) => file.isFile());
  const filesWithHash = files.filter(({ parentPath, name }) =>
    readFileSync(join(parentPath, name), "utf8").includes(hash!),
  );
  expect(filesWithHash.map(({ name }) => name)).toEqual(["secrets.json"]);
  // The app object must not offer the secret store under this name.
  expect(Object.keys(app)).not.toContain("secure");
});
