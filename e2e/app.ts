import { type ChildProcess, execFile } from "node:child_process";
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { promisify } from "node:util";
import { type Browser, type BrowserContext, chromium, type Page } from "playwright-core";
import { JsonFileStore } from "../host/files/json_file_store.ts";
import { getPlayerFolder } from "../host/player_folder.ts";
import { createSettingsStore } from "../host/services/settings_file.ts";
import { startHost } from "../scripts/set_up.mjs";
import type { SettingValue } from "../src/platform/stores.ts";
import { createContext } from "./browser.ts";
import type { RealGameStandIn } from "./real_game.ts";

export const phoneSize = { width: 412, height: 915 };
export const desktopSize = { width: 1280, height: 800 };

/** The host, and a browser page in which its client is open. */
export interface App {
  page: Page;
  context: BrowserContext;
  /** The folder with the player's data: settings, secrets and the in-app browser's profile. */
  readonly dataFolder: string;
  /** The folder with which the host starts. It also has what doesn't depend on the game, such as sign-ins. */
  sharedFolder: string;
  /** Returns the process id of the host, which changes at each start. */
  getHostPid(): number;
  /** Address of the client, without a one-time code. */
  url: string;
  /**
   * Returns an address with a new one-time code, which signs in another browser. Starts the host program a second time
   * for that, with these options.
   */
  createSignInUrl(...options: string[]): Promise<string>;
  /** Sends the host a signal, SIGKILL by default, and waits until its process has ended. */
  killHost(signal?: NodeJS.Signals): Promise<void>;
  /** Starts the host after `killHost`, with the same folder and port, and with these additional options. */
  startHostAgain(...options: string[]): Promise<void>;
  /** Restarts the host with this game in place of the present one. Undefined: the local game. */
  restartWithGame(realGame: RealGameStandIn | undefined): Promise<void>;
  /** Ends page and host, and deletes the shared folder unless the test has given one. */
  end(): Promise<void>;
}

interface AppOptions {
  /** A browser, or the WebSocket address of one. */
  browserOrWebSocketUrl: string | Browser;
  /** Size of the page in pixels. Below a width of 800, the browser acts as a phone. */
  size?: { width: number; height: number };
  /** The folder with which the host starts. By default, a new temporary one. */
  dataFolder?: string;
  /** Additional command line options for the host. */
  hostArgs?: string[];
  /** Settings that the user has changed before the test. */
  settings?: Record<string, SettingValue>;
  /** Uses a local game as if it were the real one (see `startRealGameStandIn`). */
  realGame?: RealGameStandIn;
}

/**
 * Keeps the browser engine from starting together with the app, which would take a tenth of the processor time of all
 * tests. Stores the switch as if the app had already received it from its server.
 */
async function disableEnginePrewarm(folder: string) {
  const remoteConfigStore = new JsonFileStore(join(folder, "host", "remote_config.json"));
  const values = { browser_engine_prewarm_allowed: "false" };
  await remoteConfigStore.updateValues((all) =>
    all.set("kuvo-local", { values, etag: "*", version: "0", fetchedAt: Date.now() }),
  );
}

/**
 * Finds a port that stays free while a test restarts the host. The system chooses the ports of outgoing connections from
 * 32768 on, so a connection of another test could take the host's port there.
 */
async function findFreePort(): Promise<string> {
  const port = randomInt(11_000, 32_768);
  const server = createServer().listen(port);
  const isFree = await once(server, "listening").then(
    () => true,
    () => false,
  );
  server.close();
  return isFree ? String(port) : findFreePort();
}

/** Starts the real host as a process of its own, opens the client in a browser, and waits until it is signed in. */
export async function startApp({
  browserOrWebSocketUrl,
  size = phoneSize,
  dataFolder: givenFolder,
  hostArgs = [],
  settings,
  realGame,
}: AppOptions): Promise<App> {
  const sharedFolder = givenFolder ?? mkdtempSync(join(tmpdir(), "kuvo-app-"));
  /** The stand-in for the real game that the app uses. Undefined: it uses its local game. */
  let currentRealGame: RealGameStandIn | undefined;
  const setGame = (game: RealGameStandIn | undefined) => {
    currentRealGame = game;
    const configFile = join(sharedFolder, "kuvo.config.json");
    if (game) writeFileSync(configFile, JSON.stringify(game.config));
    else rmSync(configFile);
  };
  if (realGame) setGame(realGame);
  const getDataFolder = () => getPlayerFolder(sharedFolder, !currentRealGame);
  if (settings) await createSettingsStore({ folder: getDataFolder() }).putAll(Object.entries(settings));
  if (!givenFolder) await disableEnginePrewarm(getDataFolder());
  let host: ChildProcess | undefined;
  const port = await findFreePort();

  const startHostProcess = (...extraArgs: string[]): Promise<string> =>
    new Promise((done, fail) => {
      const child = startHost(
        ["--no-open", "--port", port, "--data", sharedFolder, ...hostArgs, ...extraArgs],
        ["pipe", "pipe", "pipe"],
        ["--import", new URL("ends_with_run.mjs", import.meta.url).href],
        currentRealGame?.hostEnvironment,
      );
      host = child;
      let output = "";
      const readOutput = (part: Buffer) => {
        output += part;
        const address = /(https?:\/\/\S+#code=\S+)/.exec(output)?.[1];
        if (address) done(address);
      };
      child.stdout?.on("data", readOutput);
      child.stderr?.on("data", readOutput);
      child.on("exit", (code) => fail(new Error(`The host ended with ${code}: ${output}`)));
    });

  const firstSignInUrl = await startHostProcess();
  const connectedBrowser =
    typeof browserOrWebSocketUrl === "string" ? await chromium.connect(browserOrWebSocketUrl) : browserOrWebSocketUrl;
  const isPhone = size.width < 800;
  const context = await createContext(connectedBrowser, {
    viewport: size,
    hasTouch: isPhone,
    isMobile: isPhone,
    deviceScaleFactor: isPhone ? 2 : 1,
    // Accepts the host's own certificate, which browsers don't know.
    ignoreHTTPSErrors: true,
  });
  const page = await context.newPage();
  const app: App = {
    page,
    context,
    get dataFolder() {
      return getDataFolder();
    },
    sharedFolder,
    getHostPid: () => host?.pid ?? 0,
    url: new URL("/", firstSignInUrl).href,
    // Starts the host program again, which prints a new address and ends.
    createSignInUrl: async (...options) => {
      const runningHost = host;
      const address = await startHostProcess(...options);
      host = runningHost;
      return address;
    },
    killHost: (signal = "SIGKILL") =>
      new Promise((done) => {
        const endingHost = host;
        if (!endingHost || endingHost.exitCode !== null || endingHost.signalCode !== null) return done();
        endingHost.on("exit", () => done());
        endingHost.kill(signal);
      }),
    startHostAgain: async (...options) => void (await startHostProcess(...options)),
    async restartWithGame(game) {
      await app.killHost("SIGTERM");
      setGame(game);
      await startHostProcess();
    },
    async end() {
      await context.close();
      await app.killHost("SIGTERM");
      process.off("exit", killHostOnExit);
      // Retries the removal, because the host's Chromium may still write for a moment.
      if (!givenFolder) await rm(sharedFolder, { recursive: true, force: true, maxRetries: 20 });
    },
  };
  // Ends the host if the test process exits early.
  const killHostOnExit = () => void host?.kill("SIGKILL");
  process.on("exit", killHostOnExit);
  try {
    await page.goto(firstSignInUrl);
    // The client removes the code from its address once it has stored its token.
    await page.waitForURL(app.url);
  } catch (error) {
    await app.end();
    throw error;
  }
  return app;
}

/** Lets the running app with this data folder show an alert, as the cloud would. */
export const pushAlert = (sharedFolder: string, channel: string, title: string, text: string) =>
  promisify(execFile)(
    process.execPath,
    ["host/commands/push.ts", channel, text, "--title", title, "--data", sharedFolder],
    { cwd: resolve(import.meta.dirname, "..") },
  );
