import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type TestApp, testApp } from "../../src/testing.ts";
import { log, onLog } from "../../src/utils/log.ts";
import { createSecure } from "./secure_file.ts";

let app: TestApp;
let mara: number;
let piet: number;
const email = "Mara+quill&co@quill.example";

const at = (path: string) => `http://127.0.0.1:${app.game.port}/${path}`;
const post = (path: string, sent: object) =>
  fetch(at(path), { method: "POST", headers: { "content-type": "application/json" }, body: JSON.stringify(sent) });
const control = (sent: object) => post("control/player", { player: mara, ...sent });
const fault = (sent: object) => post("control/fault", { on: "ZendraMobileApp", times: 1, ...sent });

beforeEach(async () => {
  app = await testApp({ plays: true });
  const { players } = await (await fetch(at("control/players"))).json();
  [mara, , , piet] = players.map(({ id }: { id: number }) => id);
  await control({ email });
});
afterEach(() => app.end());

/** Opens the page by the address, as the browser does. */
async function follow(link: string | null, page: string) {
  const { href } = new URL(`${link}${encodeURIComponent(page)}`);
  const reply = await fetch(href.replace(/^http:\/\/www[^/]*/, at("www")), { redirect: "manual" });
  return [reply.status, reply.headers.get("location")];
}

test("a login gives addresses that log in, whatever the e-mail holds, and only to its player", async () => {
  const { gameLogin } = app;
  expect(await gameLogin.logIn(mara, email, "kuvo")).toEqual({ email, method: "password" });
  const page = `${app.config.gameSite}/item.php?sort=a&b=c+d#top`;
  expect(await follow(await gameLogin.renew(mara), page)).toEqual([303, "item.php?sort=a&b=c+d#top"]);
  expect(await follow(await gameLogin.renew(mara), "https://elsewhere.example//else.example/")).toEqual([
    303,
    "else.example/",
  ]);
  expect([await gameLogin.known(piet), await gameLogin.renew(piet)]).toEqual([null, null]);
  await control({ newLogin: true });
  expect(await gameLogin.renew(mara)).toBeNull();
  // Another player's sign-in is told once more when it was cut short: by then they may have logged in themselves.
  await gameLogin.forget(mara);
  expect(await gameLogin.known(mara)).toEqual({ email, method: "password", isRefused: true });
  await gameLogin.forget(piet);
  expect(await gameLogin.known(mara)).toBeNull();
});

test("what the game refuses or garbles leaves the login that there is", async () => {
  const { gameLogin } = app;
  await gameLogin.logIn(mara, email, "kuvo");
  const wrong = { refusal: "Password check is failed", captchaRequired: false };
  expect(await gameLogin.logIn(mara, email, "wrong")).toEqual(wrong);
  expect(await gameLogin.logIn(mara, email, "wrong")).toEqual(wrong);
  expect(await gameLogin.logIn(mara, email, "wrong")).toEqual({ ...wrong, captchaRequired: true });
  expect(await gameLogin.logIn(mara, email, "kuvo")).toMatchObject({ captchaRequired: true });
  const solve = (answer: string) =>
    fetch(at(`www/mobileCaptcha.php?email=${encodeURIComponent(email)}`), {
      method: "POST",
      body: new URLSearchParams({ answer }),
    }).then((reply) => reply.text());
  expect([await solve("8"), await solve("7")]).toEqual([expect.not.stringContaining('"success"'), '{"success":true}']);
  expect(await gameLogin.logIn(piet, email, "kuvo")).toMatchObject({ captchaRequired: false });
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
    await fault(answer!);
    await expect(gameLogin.logIn(mara, email, "kuvo")).rejects.toMatchObject(failure!);
    await fault(answer!);
    await expect(gameLogin.renew(mara)).rejects.toMatchObject(failure!);
  }
  expect(await gameLogin.known(mara)).toEqual({ email, method: "password" });
});

test("a login that is still under way reaches a page that is loaded anew, but isn't kept once the player leaves", async () => {
  const { gameLogin } = app;
  await fault({ seconds: 0.3 });
  const login = gameLogin.logIn(mara, email, "kuvo");
  await gameLogin.forget(piet);
  await expect(login).rejects.toMatchObject({ kind: "cancelled" });
  expect(await gameLogin.known(mara)).toBeNull();
  await fault({ seconds: 0.3 });
  void gameLogin.logIn(mara, email, "kuvo");
  expect(await gameLogin.known(mara)).toEqual({ email, method: "password" });
});

test("the account of another site logs in, too", async () => {
  expect(await app.gameLogin.logInWithGoogle(mara)).toEqual({ email, method: "google" });
  expect(await app.gameLogin.renew(mara)).toContain("username=mara%2Bquill%26co%40quill.example&");
});

test("the login's secrets lie in the host's secret store and nowhere else", async () => {
  const lines: string[] = [];
  const stop = onLog(({ text }) => lines.push(text));
  const secure = createSecure(app.context);
  await app.gameLogin.logIn(mara, email, "kuvo");
  const [hash, token] = [await secure.get("kuvo_nativePasswordHash"), await secure.get("kuvo_nativeSToken")];
  expect(Buffer.from(token!, "base64").toString()).toMatch(/^\$2b\$10\$.{53}$/);
  const link = await app.gameLogin.renew(mara);
  log(`${hash} ${token} ${link} ${Buffer.from("kuvo").toString("base64")}`);
  stop();
  const secrets = [hash!, token!, new URL(link!).searchParams.get("hashutp")!, "a3V2bw=="];
  const visits = await (await fetch(at("control/log"))).text();
  for (const secret of secrets) expect(`${lines} ${visits}`).not.toContain(secret);
  const files = readdirSync(app.folder, { recursive: true, withFileTypes: true }).filter((file) => file.isFile());
  const holders = files.filter(({ parentPath, name }) => readFileSync(join(parentPath, name), "utf8").includes(hash!));
  expect(holders.map(({ name }) => name)).toEqual(["secrets.json"]);
  expect(Object.keys(app)).not.toContain("secure");
});
