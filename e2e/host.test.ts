import { spawnSync } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, readlinkSync, rmSync, statSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { request } from "node:http";
import { type AddressInfo, connect, createServer } from "node:net";
import { networkInterfaces, tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { afterAll, beforeAll, expect, inject, onTestFinished, test } from "vitest";
import { WebSocket } from "ws";
import { type App, startApp } from "./app.ts";
import { createContext } from "./browser.ts";
import { finishedTourIds } from "./player.ts";
import { maxWaitMs } from "./timeouts.ts";

const projectRoot = resolve(import.meta.dirname, "..");
let app: App;

beforeAll(async () => {
  app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
});
afterAll(() => app.end());

const getAppInUseDialog = (page = app.page) => page.getByRole("alertdialog", { name: "Zendra Kuvo" });

interface RequestOptions {
  path?: string;
  method?: string;
  body?: string;
  headers?: Record<string, string>;
}

/** Sends a request. Returns the status and the text of the response. */
function sendRequest({ path = "/", method = "GET", body, headers }: RequestOptions): Promise<[number, string]> {
  return new Promise((done, fail) => {
    const { port } = new URL(app.url);
    const clientRequest = request({
      host: "127.0.0.1",
      port,
      path,
      method,
      headers: { host: `localhost:${port}`, ...headers },
    });
    clientRequest.on("response", async (reply) => {
      let text = "";
      for await (const part of reply) text += part;
      done([reply.statusCode ?? 0, text]);
    });
    clientRequest.on("error", fail);
    clientRequest.end(body);
  });
}

/** Runs the host program until it ends by itself, as it does after an error or if the host runs already. */
const runHost = (folder: string, ...args: string[]) =>
  spawnSync(
    join(projectRoot, "node_modules/.bin/node"),
    [join(projectRoot, "host/main.ts"), "--no-open", "--port", "0", "--data", folder, ...args],
    { encoding: "utf8", timeout: maxWaitMs },
  );

/** Returns the HTTP status with which the host refuses a WebSocket, or undefined if the WebSocket opens. */
function getSocketRefusalStatus(path: string, headers: Record<string, string>, protocols: string[] = []) {
  return new Promise<unknown>((done) => {
    const socket = new WebSocket(new URL(path, app.url.replace("http", "ws")), protocols, { headers });
    socket.on("unexpected-response", (_, reply) => done(reply.statusCode));
    socket.on("open", () => done(socket.terminate()));
    socket.on("error", () => undefined);
  });
}

test("refuses every request without a valid token or code", async () => {
  const origin = new URL(app.url).origin;
  const refusedRequests: [RequestOptions, number][] = [
    [{ headers: { host: "evil.test" } }, 421],
    [{ headers: { origin: "http://evil.test" } }, 403],
    [{ headers: { origin: origin.replace("localhost", "127.0.0.1") } }, 403],
    [{ path: "/../package.json" }, 404],
    [{ path: "/%2e%2e/package.json" }, 404],
    [{ path: "/%" }, 404],
    [{ path: "/.built" }, 404],
    [{ path: "/session", method: "POST", body: "guessed", headers: { origin } }, 403],
  ];
  for (const [refusedRequest, status] of refusedRequests) {
    expect(await sendRequest(refusedRequest), JSON.stringify(refusedRequest)).toEqual([status, ""]);
  }
  expect(await getSocketRefusalStatus("/link", {})).toBe(403);
  expect(await getSocketRefusalStatus("/link", { origin: "http://evil.test" })).toBe(403);
  expect(await getSocketRefusalStatus("/link", { origin })).toBe(403);
  expect(await getSocketRefusalStatus("/link", { origin }, ["guessed", "page"])).toBe(403);
  expect(await getSocketRefusalStatus("/pictures", { origin }, ["guessed", "page"])).toBe(403);
  expect(await getSocketRefusalStatus("/widgets", { origin }, ["guessed"])).toBe(403);
  // Expects a refusal despite a valid token, because only the active client gets pictures.
  const token = await app.page.evaluate(() => localStorage.getItem("kuvo_token") ?? "");
  expect(await getSocketRefusalStatus("/pictures", { origin }, [token, "page"])).toBe(403);

  // Expects that a one-time code works only once, and not without an origin, as in a request from outside the app.
  const code = (await app.createSignInUrl()).split("#code=")[1]!;
  const codeExchange = { path: "/session", method: "POST", body: code };
  expect(await sendRequest(codeExchange)).toEqual([403, ""]);
  const [status, newToken] = await sendRequest({ ...codeExchange, headers: { origin } });
  expect(status).toBe(200);
  expect(await getSocketRefusalStatus("/link", { origin }, [newToken])).toBe(undefined);
  expect(await sendRequest({ ...codeExchange, headers: { origin } })).toEqual([403, ""]);
});

test("says what to allow in a browser that blocks cookies and site data", async () => {
  const context = await createContext(app.context.browser()!);
  onTestFinished(() => context.close());
  await context.addInitScript(() => {
    const get = () => {
      throw new DOMException("Access is denied for this document.", "SecurityError");
    };
    for (const storageName of ["localStorage", "sessionStorage"]) Object.defineProperty(window, storageName, { get });
  });
  const page = await context.newPage();
  await page.goto(app.url);
  await page.getByText("Allow cookies and site data for this address").waitFor();
});

test("signs a browser in although its first response was lost, and signs all browsers out on request", async () => {
  const context = await createContext(app.context.browser()!);
  const page = await context.newPage();
  let requestCount = 0;
  await page.route("**/session", (route) => (requestCount++ === 0 ? route.abort() : route.continue()));
  await page.goto(await app.createSignInUrl());
  await page.waitForURL(app.url);

  const { stdout } = runHost(app.sharedFolder, "--sign-out");
  const newSignInUrl = /^All browsers are signed out.*\n.*(http:\S+)/.exec(stdout)![1]!;
  for (const openPage of [page, app.page]) {
    await openPage.reload();
    await getAppInUseDialog(openPage).getByText("This browser isn't let in").waitFor();
  }
  await context.close();
  // Opens the new sign-in address in the tab that has just been signed out.
  await app.page.goto(newSignInUrl);
  await app.page.getByRole("button").first().waitFor();
});

test("accepts a sign-in address in the installed app, which has no address bar", async () => {
  const { page, context } = app;
  await context.grantPermissions(["clipboard-read", "clipboard-write"]);
  const installedAppContext = await createContext(context.browser()!);
  const installedAppPage = await installedAppContext.newPage();
  await installedAppPage.goto(app.url);
  const addressField = installedAppPage.getByRole("textbox", { name: "Address or code" });
  const letInButton = installedAppPage.getByRole("button", { name: "Let me in" });
  await addressField.fill(`${app.url}#code=incomplete`);
  await letInButton.click();
  await installedAppPage.getByRole("alert").getByText("This address or code doesn't work").waitFor();

  await page.getByRole("button", { name: "Copy address" }).click();
  await page.getByText("on this computer only").waitFor();
  const signInUrl = await page.evaluate(() => navigator.clipboard.readText());
  await addressField.fill(`Zendra Kuvo is ready: ${signInUrl}\n`);
  await letInButton.click();
  await installedAppPage.getByRole("button", { name: "Copy address" }).waitFor();
  await installedAppContext.close();

  const laterContext = await createContext(context.browser()!);
  const laterPage = await laterContext.newPage();
  await laterPage.goto(app.url);
  await laterPage.getByRole("textbox", { name: "Address or code" }).fill(signInUrl);
  await laterPage.getByRole("button", { name: "Let me in" }).click();
  await laterPage.getByRole("alert").getByText("This address or code doesn't work").waitFor();
  await laterContext.close();
  await getAppInUseDialog().getByRole("button", { name: "Use it here" }).click();
  await page.getByRole("button", { name: "Copy address" }).waitFor();
});

test("reports in the first page that the app is in use in a second one, and takes it back after a click", async () => {
  const secondPage = await app.context.newPage();
  await secondPage.goto(app.url);
  await getAppInUseDialog().getByText("Last used elsewhere").waitFor();
  await secondPage.reload();
  await secondPage.getByRole("button").first().waitFor();
  expect(await getAppInUseDialog(secondPage).count()).toBe(0);
  const pageLoad = app.page.waitForEvent("load");
  await getAppInUseDialog().click({ position: { x: 20, y: 20 } });
  await pageLoad;
  await getAppInUseDialog(secondPage).getByText("Last used elsewhere").waitFor();
  await secondPage.close();
});

test("keeps all data when the host is killed, and reconnects the client", async () => {
  // Lists the data files that other users of the computer could read. `find` also prints errors for files that Chromium
  // deletes meanwhile, which don't matter.
  const findReadableFiles = () =>
    spawnSync("find", [app.sharedFolder, "-perm", "/077", "-not", "-type", "l"], { encoding: "utf8" });
  await app.page.getByRole("button").first().waitFor();
  await app.killHost("SIGKILL");
  await app.page.getByText("Connecting to your computer again").waitFor();
  await Promise.all([app.page.waitForEvent("load"), app.startHostAgain()]);
  await app.page.getByRole("button").first().waitFor();
  expect(findReadableFiles().stdout).toBe("");
});

test("reconnects this computer's page when the host starts again with --listen, and closes silent connections", async () => {
  const { page, url } = app;
  const restartHost = async (...options: string[]) => {
    await app.killHost("SIGTERM");
    await Promise.all([page.waitForEvent("load"), app.startHostAgain(...options)]);
    await page.getByRole("button").first().waitFor();
  };
  await restartHost("--listen", "0.0.0.0");
  expect(page.url()).toBe(url);
  // Expects that a later start without the option still lets the user's phone in.
  await restartHost();
  expect(runHost(app.sharedFolder).stdout).toContain("Other devices may use the app");
  const silentSocket = connect({ port: Number(new URL(url).port), host: "127.0.0.1" }).resume();
  await new Promise((done) => silentSocket.once("close", done));
  await restartHost("--listen", "off");
});

test("ends a hanging browser engine together with the host", async () => {
  const app = await startApp({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_showCases: finishedTourIds },
  });
  await app.page.getByRole("button", { name: "Browser", exact: true }).click();
  await app.page.locator(".k-picture canvas").first().waitFor();
  const engineProcessId = Number(
    readlinkSync(join(app.dataFolder, "browser", "SingletonLock"))
      .split("-")
      .at(-1),
  );
  process.kill(engineProcessId, "SIGSTOP");
  await app.killHost("SIGTERM");
  await expect.poll(() => spawnSync("kill", ["-0", `${engineProcessId}`]).status, { timeout: maxWaitMs }).toBe(1);
  await app.end();
});

test("starts the app although none of its files can be read or written", async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), "kuvo-broken-"));
  const blockedFiles = [
    "certificate.json",
    "door.json",
    "game_port",
    "sessions.json",
    "time_zone",
    "../sandbox/world.json",
  ];
  for (const name of blockedFiles) mkdirSync(join(dataFolder, "host", name), { recursive: true });
  const appWithoutFiles = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), dataFolder });
  await appWithoutFiles.page.getByRole("button").first().waitFor();
  expect(await appWithoutFiles.createSignInUrl()).toContain("#code=");
  await appWithoutFiles.end();
  await rm(dataFolder, { recursive: true, maxRetries: 20 });
});

test("says at a second start with --listen that the running app accepts no other devices", () => {
  expect(runHost(app.sharedFolder).stdout).not.toContain("--listen");
  expect(runHost(app.sharedFolder, "--listen", "0.0.0.0").stdout).toMatch(
    /running already: http:.*\n.*Stop the app first/,
  );
});

test("says at a second start that the running app ignores a changed or broken configuration", () => {
  const configFile = join(app.sharedFolder, "kuvo.config.json");
  onTestFinished(() => rmSync(configFile));
  const secondStartMessages = ["{}", '{"makers":[5]}', '{"makers":5}'].map((text) => {
    writeFileSync(configFile, text);
    return runHost(app.sharedFolder).stdout.split("\n").slice(1).join("\n");
  });
  expect(secondStartMessages).toEqual([
    "",
    expect.stringMatching(/^The running app still uses its earlier configuration. .*stop the app/),
    expect.stringMatching(/makers must be a list.*\n.*stop the app/),
  ]);
});

test("explains a failed start in one line and changes no data", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-start-"));
  let configCount = 0;
  const writeConfig = (text: string) => {
    const path = join(folder, `config${configCount++}.json`);
    writeFileSync(path, text);
    return ["--config", path];
  };
  const sharedFolder = join(folder, "shared");
  mkdirSync(sharedFolder);
  chmodSync(sharedFolder, 0o1777);
  const ownAddresses = Object.values(networkInterfaces()).flatMap((all = []) => all.map(({ address }) => address));
  // Takes one port on each local address. Not every computer has the IPv6 address, which browsers try first.
  const serversOnPorts = ["127.0.0.1", "::1"]
    .filter((address) => ownAddresses.includes(address))
    .map((address) => createServer().listen(0, address));
  await Promise.all(serversOnPorts.map((server) => new Promise((done) => server.once("listening", done))));
  const argsAndErrors: [string[], RegExp][] = [
    ...serversOnPorts.map((server): [string[], RegExp] => [
      ["--port", String((server.address() as AddressInfo).port)],
      /Port \d+ is taken; choose another with --port/,
    ]),
    [["--port", "x"], /There is no port x/],
    [["--prot", "1"], /Unknown option '--prot'\. .*npm start -- --help/],
    [["--data", "/dev/null/kuvo"], /The data folder can't be used: \/dev\/null\/kuvo \(ENOTDIR\)/],
    [["--data", "/proc/1/kuvo"], /The data folder can't be used: \/proc\/1\/kuvo \(nothing lasts there\)/],
    [["--data", sharedFolder], /The data folder can't be used: .* \(everybody else uses it too\)/],
    [["--cert", "a.pem"], /--cert and --key go together/],
    [["--listen", "127.0.0.1", "--cert", "a.pem", "--key", "b.pem"], /The certificate can't be used: .*/],
    [["--config", "/nowhere.json"], /The configuration file can't be read: \/nowhere.json \(ENOENT\)/],
    [writeConfig("{"), /The configuration file isn't valid JSON: .*, line 1/],
    [writeConfig('{"gaem":{}}'), /The configuration file .* has a mistake: there is no setting named gaem/],
  ];
  for (const [args, expectedError] of argsAndErrors) {
    const { status, stdout, stderr } = runHost(join(folder, "data"), ...args);
    expect(stderr.trimEnd(), args.join(" ")).toMatch(new RegExp(`^${expectedError.source}$`));
    expect([status, stdout], args.join(" ")).toEqual([1, ""]);
  }
  expect(statSync(sharedFolder).mode & 0o777).toBe(0o777);
  for (const server of serversOnPorts) server.close();
  await rm(folder, { recursive: true, force: true });
});
