import { spawnSync } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, readlinkSync, statSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createServer as createHttpServer, request } from "node:http";
import { type AddressInfo, createServer } from "node:net";
import { networkInterfaces, tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { afterAll, beforeAll, expect, inject, test } from "vitest";
import { WebSocket } from "ws";
import { type App, startApp } from "./app.ts";
import { finishedTours } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

const root = resolve(import.meta.dirname, "..");
let app: App;

beforeAll(async () => {
  app = await startApp({ browser: inject("browser"), settings: { kuvo_showCases: finishedTours } });
});
afterAll(() => app.end());

const getInUseDialog = (page = app.page) => page.getByRole("alertdialog", { name: "Zendra Kuvo" });

interface Ask {
  path?: string;
  method?: string;
  body?: string;
  headers?: Record<string, string>;
}

/** Sends a request. Returns the status and the text of the response. */
function sendRequest({ path = "/", method = "GET", body, headers }: Ask): Promise<[number, string]> {
  return new Promise((done, fail) => {
    const { port } = new URL(app.url);
    const call = request({ host: "127.0.0.1", port, path, method, headers: { host: `localhost:${port}`, ...headers } });
    call.on("response", async (reply) => {
      let text = "";
      for await (const part of reply) text += part;
      done([reply.statusCode ?? 0, text]);
    });
    call.on("error", fail);
    call.end(body);
  });
}

/** Runs a start that ends by itself. */
const runHost = (folder: string, ...args: string[]) =>
  spawnSync(
    join(root, "node_modules/.bin/node"),
    [join(root, "host/main.ts"), "--no-open", "--port", "0", "--data", folder, ...args],
    { encoding: "utf8", timeout: maxWaitMs },
  );

/** Returns the status with which the host refuses a WebSocket, or nothing if it opens. */
function getSocketRefusal(path: string, headers: Record<string, string>, protocols: string[] = []) {
  return new Promise<unknown>((done) => {
    const socket = new WebSocket(new URL(path, app.url.replace("http", "ws")), protocols, { headers });
    socket.on("unexpected-response", (_, reply) => done(reply.statusCode));
    socket.on("open", () => done(socket.terminate()));
    socket.on("error", () => undefined);
  });
}

test("refuses every request without a valid token or code", async () => {
  const origin = new URL(app.url).origin;
  const strangers: [Ask, number][] = [
    [{ headers: { host: "evil.test" } }, 421],
    [{ headers: { origin: "http://evil.test" } }, 403],
    [{ headers: { origin: origin.replace("localhost", "127.0.0.1") } }, 403],
    [{ path: "/../package.json" }, 404],
    [{ path: "/%2e%2e/package.json" }, 404],
    [{ path: "/%" }, 404],
    [{ path: "/.built" }, 404],
    [{ path: "/session", method: "POST", body: "guessed", headers: { origin } }, 403],
  ];
  for (const [stranger, status] of strangers) {
    expect(await sendRequest(stranger), JSON.stringify(stranger)).toEqual([status, ""]);
  }
  expect(await getSocketRefusal("/link", {})).toBe(403);
  expect(await getSocketRefusal("/link", { origin: "http://evil.test" })).toBe(403);
  expect(await getSocketRefusal("/link", { origin })).toBe(403);
  expect(await getSocketRefusal("/link", { origin }, ["guessed", "page"])).toBe(403);
  expect(await getSocketRefusal("/pictures", { origin }, ["guessed", "page"])).toBe(403);
  expect(await getSocketRefusal("/widgets", { origin }, ["guessed"])).toBe(403);
  // The token alone isn't enough: only the page that shows the app gets pictures.
  const token = await app.page.evaluate(() => localStorage.getItem("kuvo_token") ?? "");
  expect(await getSocketRefusal("/pictures", { origin }, [token, "page"])).toBe(403);

  // The code works once, and not from a form of another website.
  const code = (await app.createAccessUrl()).split("#code=")[1]!;
  const swap = { path: "/session", method: "POST", body: code };
  expect(await sendRequest(swap)).toEqual([403, ""]);
  const [status, fresh] = await sendRequest({ ...swap, headers: { origin } });
  expect(status).toBe(200);
  expect(await getSocketRefusal("/link", { origin }, [fresh])).toBe(undefined);
  expect(await sendRequest({ ...swap, headers: { origin } })).toEqual([403, ""]);
});

test("lets a browser in although its first response was lost, and logs all browsers out on request", async () => {
  const context = await app.context.browser()!.newContext();
  const page = await context.newPage();
  let lost = 0;
  await page.route("**/session", (route) => (lost++ === 0 ? route.abort() : route.continue()));
  await page.goto(await app.createAccessUrl());
  await getInUseDialog(page).getByRole("button", { name: "Use it here" }).click();
  await page.getByRole("button").first().waitFor();
  expect(page.url()).toBe(app.url);

  const way = await app.createAccessUrl("--sign-out");
  for (const one of [page, app.page]) {
    await one.reload();
    await getInUseDialog(one).getByText("This browser isn't let in").waitFor();
  }
  await context.close();
  // Opens the new address in the same tab that asks for it.
  await app.page.goto(way);
  await app.page.getByRole("button").first().waitFor();
});

test("accepts an access address in the installed app, which has no address bar", async () => {
  const { page, context } = app;
  await context.grantPermissions(["clipboard-read", "clipboard-write"]);
  await page.getByRole("button", { name: "Copy address" }).click();
  await page.getByText("Copied. It works once").waitFor();
  const way = await page.evaluate(() => navigator.clipboard.readText());

  const other = await context.browser()!.newContext();
  const home = await other.newPage();
  await home.goto(app.url);
  const field = home.getByRole("textbox", { name: "Address or code" });
  const letIn = home.getByRole("button", { name: "Let me in" });
  await field.fill(way.slice(0, -1));
  await letIn.click();
  await home.getByRole("alert").getByText("This address or code doesn't work").waitFor();
  await field.fill(`Zendra Kuvo is ready: ${way}\n`);
  await letIn.click();
  await getInUseDialog(home).getByRole("button", { name: "Use it here" }).click();
  await home.getByRole("button", { name: "Copy address" }).waitFor();
  await other.close();
  await getInUseDialog().getByRole("button", { name: "Use it here" }).click();
  await page.getByRole("button", { name: "Copy address" }).waitFor();

  const late = await context.browser()!.newContext();
  const stranger = await late.newPage();
  await stranger.goto(app.url);
  await stranger.getByRole("textbox", { name: "Address or code" }).fill(way);
  await stranger.getByRole("button", { name: "Let me in" }).click();
  await stranger.getByRole("alert").getByText("This address or code doesn't work").waitFor();
  await late.close();
});

test("reports in a second page that the app is in use, and takes over on request", async () => {
  const second = await app.context.newPage();
  await second.goto(app.url);
  await getInUseDialog(second).getByRole("button", { name: "Use it here" }).click();
  await getInUseDialog().waitFor();
  await second.reload();
  await second.getByRole("button").first().waitFor();
  expect(await getInUseDialog(second).count()).toBe(0);
  await second.close();
  const loaded = app.page.waitForEvent("load");
  await getInUseDialog().getByRole("button").click();
  await loaded;
});

test("keeps all data when the host is killed, and reconnects the client", async () => {
  // Lists the files that other users could read. `find` reports errors for files of Chromium that disappear meanwhile,
  // which don't matter.
  const findReadableFiles = () =>
    spawnSync("find", [app.folder, "-perm", "/077", "-not", "-type", "l"], { encoding: "utf8" });
  await app.page.getByRole("button").first().waitFor();
  await app.killHost("SIGKILL");
  await app.page.getByText("Connecting to your computer again").waitFor();
  const loaded = app.page.waitForEvent("load");
  await app.restartHost();
  await loaded;
  await app.page.getByRole("button").first().waitFor();
  expect(findReadableFiles().stdout).toBe("");
});

test("never sends the token to another program on the port of the stopped host, and keeps the browser logged in", async () => {
  const { page, context, url } = app;
  await page.getByRole("button", { name: "Browser", exact: true }).click();
  await page.locator(".k-picture canvas").first().waitFor();
  const reply = context.waitForEvent("response", (response) => response.url().endsWith("/session"));
  const widget = await context.newPage();
  await widget.goto(`${url}widgets`);
  const formerProof = await (await reply).text();
  const token = await page.evaluate(() => localStorage.getItem("kuvo_token") ?? "");
  expect(token).toHaveLength(43);

  await app.killHost("SIGKILL");
  const heard: string[] = [];
  const sockets: unknown[] = [];
  const listener = createHttpServer(async (request, response) => {
    let text = "";
    for await (const part of request) text += part;
    heard.push(`${request.url} ${JSON.stringify(request.headers)} ${text}`);
    response.end(request.method === "POST" ? formerProof : "");
  });
  listener.on("upgrade", (request, socket) => {
    sockets.push(request.headers);
    socket.destroy();
  });
  await new Promise<void>((done) => listener.listen(Number(new URL(url).port), "127.0.0.1", done));
  // By then, the client, its picture connection and the widget have all tried to reconnect.
  await expect.poll(() => heard.length, { timeout: maxWaitMs }).toBeGreaterThan(8);
  expect(sockets).toEqual([]);
  expect(heard.join("\n")).not.toContain(token);
  listener.closeAllConnections();
  await new Promise((done) => listener.close(done));

  const loaded = page.waitForEvent("load");
  await app.restartHost();
  await loaded;
  await page.locator(".k-picture canvas").first().waitFor();
  await widget.getByText("Refresh").or(widget.locator(".reload")).first().waitFor();
  await widget.close();
});

test("ends a hanging browser engine together with the host", async () => {
  const app = await startApp({ browser: inject("browser"), settings: { kuvo_showCases: finishedTours } });
  await app.page.getByRole("button", { name: "Browser", exact: true }).click();
  await app.page.locator(".k-picture canvas").first().waitFor();
  const engine = Number(
    readlinkSync(join(app.folder, "browser", "SingletonLock"))
      .split("-")
      .at(-1),
  );
  process.kill(engine, "SIGSTOP");
  await app.killHost("SIGTERM");
  await expect.poll(() => spawnSync("kill", ["-0", `${engine}`]).status, { timeout: maxWaitMs }).toBe(1);
  await app.end();
});

test("starts the app although none of its files can be read or written", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-broken-"));
  const files = ["certificate.json", "door.json", "game_port", "sessions.json", "time_zone", "../sandbox/world.json"];
  for (const name of files) mkdirSync(join(folder, "host", name), { recursive: true });
  const broken = await startApp({ browser: inject("browser"), folder });
  await broken.page.getByRole("button").first().waitFor();
  expect(await broken.createAccessUrl()).toContain("#code=");
  await broken.end();
  await rm(folder, { recursive: true, maxRetries: 20 });
});

test("says at a second start for the phone that the running app accepts no other devices", () => {
  expect(runHost(app.folder).stdout).not.toContain("--listen");
  expect(runHost(app.folder, "--listen", "0.0.0.0").stdout).toMatch(/running already: http:.*\n.*Stop it first/);
});

test("explains a failed start in one line and changes no data", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-start-"));
  let count = 0;
  const config = (text: string) => {
    const path = join(folder, `config${count++}.json`);
    writeFileSync(path, text);
    return ["--config", path];
  };
  const shared = join(folder, "shared");
  mkdirSync(shared);
  chmodSync(shared, 0o1777);
  const own = Object.values(networkInterfaces()).flatMap((all = []) => all.map(({ address }) => address));
  // Includes the IPv6 address if this computer has one, as browsers try it first.
  const taken = ["127.0.0.1", "::1"]
    .filter((address) => own.includes(address))
    .map((address) => createServer().listen(0, address));
  await Promise.all(taken.map((server) => new Promise((done) => server.once("listening", done))));
  const mistakes: [string[], RegExp][] = [
    ...taken.map((server): [string[], RegExp] => [
      ["--port", String((server.address() as AddressInfo).port)],
      /Port \d+ is taken; choose another with --port/,
    ]),
    [["--port", "x"], /There is no port x/],
    [["--prot", "1"], /Unknown option '--prot'; --help lists all options/],
    [["--data", "/dev/null/kuvo"], /The data folder can't be used: \/dev\/null\/kuvo \(ENOTDIR\)/],
    [["--data", "/proc/1/kuvo"], /The data folder can't be used: \/proc\/1\/kuvo \(nothing lasts there\)/],
    [["--data", shared], /The data folder can't be used: .* \(everybody else uses it too\)/],
    [["--cert", "a.pem"], /--cert and --key go together/],
    [["--listen", "127.0.0.1", "--cert", "a.pem", "--key", "b.pem"], /The certificate can't be used: .*/],
    [["--config", "/nowhere.json"], /The configuration file can't be read: \/nowhere.json \(ENOENT\)/],
    [config("{"), /The configuration file isn't valid JSON: .*/],
    [config('{"gaem":{}}'), /The configuration file .* has a mistake: there is no setting named gaem/],
    [config('{"game":{"api":"https://a.test"}}'), /.* has a mistake: game.site is missing/],
    [config('{"services":{"ovik":"ftp://a"}}'), /.* has a mistake: services.ovik must be an http or https address/],
  ];
  for (const [args, line] of mistakes) {
    const { status, stdout, stderr } = runHost(join(folder, "data"), ...args);
    expect(stderr.trimEnd(), args.join(" ")).toMatch(new RegExp(`^${line.source}$`));
    expect([status, stdout], args.join(" ")).toEqual([1, ""]);
  }
  expect(statSync(shared).mode & 0o777).toBe(0o777);
  for (const server of taken) server.close();
  await rm(folder, { recursive: true, force: true });
});
