import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { waitUntilFilesWritten } from "../host/files/atomic_files.ts";
import { clock as sharedClock } from "../src/utils/clock.ts";
import { writeJson } from "../src/utils/exact_json.ts";
import { errorText, log } from "../src/utils/log.ts";
import { unawaited } from "../src/utils/unawaited.ts";
import { AlertServer } from "./alert_server.ts";
import { ApiServer } from "./api.ts";
import { ChatServer } from "./chat_server.ts";
import { CloudState } from "./cloud/cloud_state.ts";
import { handleCloudRequest } from "./cloud/local_cloud.ts";
import { ControlServer } from "./control.ts";
import { getNamedPlayersAndRivals } from "./population.ts";
import { handleServiceRequest } from "./services.ts";
import { getSignedInPlayer, handleSiteRequest } from "./site/site.ts";
import { styleSheet } from "./site/static.ts";
import { getCloudStocks, getStockHistory } from "./subjects/foreign_stocks.ts";
import { getCloudDataAboutBosses } from "./subjects/loot.ts";
import { type GameClock, World } from "./world.ts";

/** The local game's servers: "api" is at "api.zendra.localhost". "services" stands in for all outside services. */
const subdomains = ["api", "www", "services", "cloud", "chat", "control"] as const;
type Subdomain = (typeof subdomains)[number];
const maxBodyBytes = 4_000_000;
const defaultDomain = "zendra.localhost";

export interface SandboxOptions {
  /** The folder in which the world is stored. */
  stateFolder: string;
  /**
   * The server's port. 0 means the port of the last run, so that saved addresses stay valid, or any free port if that
   * one is taken.
   */
  port?: number;
  /**
   * Domain of the server's host names, by default "zendra.localhost". Tests use another one, without a port in the
   * addresses, to play as if this were the real game.
   */
  domain?: string;
  /** The game's clock; the program's shared clock if absent. */
  clock?: GameClock;
  /** Number of items in the catalogue. */
  catalogueItemCount?: number;
}

export interface RunningSandbox {
  port: number;
  /** API key of the first player. */
  firstPlayerApiKey: string;
  /** The server's host names, each with the address under which Node.js reaches it. */
  addressesByHostName: Record<string, string>;
  /** Ids of the app's developers. */
  developerIds: readonly number[];
  /** The API token that the chat service accepts. */
  chatToken: string;
  /** Returns how many milliseconds the game's clock is ahead of the machine's. */
  getClockOffsetMs(): number;
  /** Calls the listener after each change of the clock's offset. Returns a function that removes the listener. */
  addClockChangeListener(listener: (offset: number) => void): () => void;
  /** Stops the game. Resolves when all its files are written, so that its folder can be deleted. */
  close(): Promise<void>;
}

/**
 * Returns the requested subdomain and the path. Clients that can't use the host name "api.zendra.localhost" can request
 * "127.0.0.1/api/..." instead. Returns null for other host names.
 */
function getSubdomainAndPath(request: IncomingMessage, domain: string): { subdomain: Subdomain; path: string } | null {
  const path = request.url ?? "/";
  const hostName = (request.headers.host ?? "").replace(/:\d+$/, "").toLowerCase();
  const hostSubdomain = subdomains.find((name) => hostName === `${name}.${domain}`);
  if (hostSubdomain) return { subdomain: hostSubdomain, path };
  const [, first, rest] = /^\/(\w+)(\/.*)?$/.exec(path) ?? [];
  const subdomain = hostName === "127.0.0.1" ? subdomains.find((one) => one === first) : undefined;
  return subdomain ? { subdomain, path: rest ?? "/" } : null;
}

/** Whether the request comes from another site's web page. */
function isForeignOrigin({ headers: { origin, host = "" } }: IncomingMessage, domain: string): boolean {
  const port = /:\d+$/.exec(host)?.[0] ?? "";
  return origin !== undefined && !subdomains.some((name) => origin === `http://${name}.${domain}${port}`);
}

async function readBodyWithinLimit(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  let receivedBytes = 0;
  for await (const part of request) {
    receivedBytes += part.length;
    if (receivedBytes > maxBodyBytes) throw new Error("the request is too large");
    chunks.push(part);
  }
  return Buffer.concat(chunks).toString("utf8");
}

export async function startSandbox(options: SandboxOptions): Promise<RunningSandbox> {
  const { stateFolder, port = 0, domain = defaultDomain, clock = sharedClock, catalogueItemCount } = options;
  const world = new World({ clock, file: join(stateFolder, "world.json"), items: catalogueItemCount });
  const api = new ApiServer(world);
  const control = new ControlServer(world);
  const cloud = new CloudState({
    folder: stateFolder,
    findKeyOwner: (key) => world.getPlayerByKey(key),
    serverData: {
      getRealtimeDatabase: () => ({
        loot: getCloudDataAboutBosses(world),
        stocks: { restocks: getCloudStocks(world) },
      }),
      findDocumentFields: (path) =>
        path.startsWith("stocks-main/") ? getStockHistory(world, path.slice(12)) : undefined,
    },
  });
  const alerts = new AlertServer(world, cloud);
  const chatToken = await cloud.getOrCreateSecret("chat");
  const chat = new ChatServer(world, cloud, chatToken);
  let siteAddress = "";

  /** Returns the address for the log, with players' names instead of API keys, and "***" instead of other secrets. */
  function redactAddress(address: string) {
    let redactedAddress = address;
    for (const { key, name } of world.state.players) if (key) redactedAddress = redactedAddress.replaceAll(key, name);
    return redactedAddress
      .replace(/([?&](?:key|auth|token)=)[^&]*/g, "$1***")
      .replace(/(?![a-z]+\b)[\w-]{16,}/g, "***");
  }

  async function handleRequest(
    subdomain: Subdomain,
    path: string,
    request: IncomingMessage,
    response: ServerResponse,
    setLoggedForm: (form: string) => void,
  ) {
    const { method = "GET", headers } = request;
    const url = new URL(path, "http://game");
    const sendResponse = (
      status: number,
      type: string,
      body: string | Buffer,
      extraHeaders: Record<string, string | string[]> = {},
    ) => {
      response
        .writeHead(status, { "content-type": type, "x-content-type-options": "nosniff", ...extraHeaders })
        .end(body);
    };
    const faultToApply = subdomain === "control" ? undefined : control.takeFaultDelayAndResponse(`${subdomain}${path}`);
    if (faultToApply?.seconds) await new Promise((done) => setTimeout(done, faultToApply.seconds * 1000));
    if (faultToApply?.reply === null) return void request.socket.destroy();
    if (faultToApply?.reply)
      return sendResponse(faultToApply.reply.status, faultToApply.reply.type, faultToApply.reply.body);
    if (subdomain === "cloud") return handleCloudRequest(request, response, cloud);

    const body = method === "GET" || method === "HEAD" ? "" : await readBodyWithinLimit(request);
    if (subdomain === "api") {
      return sendResponse(
        200,
        "application/json; charset=utf-8",
        api.handleRequest(url.pathname, url.searchParams, headers.authorization, siteAddress),
        { date: new Date(clock.now()).toUTCString() },
      );
    }
    if (subdomain === "chat") {
      const reply = chat.handleRequest(method, url.pathname, headers["api-token"], body);
      return sendResponse(reply.status, "application/json; charset=utf-8", JSON.stringify(reply.body));
    }
    if (subdomain === "services") {
      const requestHeaders = headers as Record<string, string | undefined>;
      const serviceCall = {
        world,
        method,
        path: url.pathname,
        query: url.searchParams,
        headers: requestHeaders,
        bodyText: body,
      };
      const reply = handleServiceRequest(serviceCall);
      if (reply.text !== undefined)
        return sendResponse(200, reply.type ?? "text/javascript; charset=utf-8", reply.text);
      return sendResponse(reply.status ?? 200, "application/json; charset=utf-8", writeJson(reply.body), reply.headers);
    }
    if (subdomain === "control") {
      if (url.pathname === "/style.css") return sendResponse(200, "text/css", styleSheet);
      const reply = control.handleRequest(method, url.pathname, body, headers["content-type"] ?? "");
      // Prevents clickjacking by other sites.
      return sendResponse(reply.status, reply.type, reply.body, { "x-frame-options": "DENY" });
    }
    if (method === "POST" && headers.origin !== undefined && headers.origin !== `http://${headers.host}`)
      return sendResponse(403, "text/plain", "Forms are sent from the game's own pages only.");
    const containsPassword = url.pathname === "/login.php" || url.searchParams.get("sid") === "ZendraMobileApp";
    if (!containsPassword) setLoggedForm(body);
    const reply = await handleSiteRequest(world, {
      domain,
      method,
      path: url.pathname.slice(1),
      query: url.searchParams,
      cookieHeader: headers.cookie ?? "",
      cachedFileEtag: headers["if-none-match"],
      form: new URLSearchParams(body),
      bodyText: body,
    });
    response.writeHead(reply.status, { "x-content-type-options": "nosniff", ...reply.headers }).end(reply.body);
  }

  const server = createServer((request, response) => {
    // Redirects the domain itself to the website, as websites usually do.
    if (request.headers.host?.replace(/:\d+$/, "") === domain)
      return void response.writeHead(301, { location: siteAddress + request.url }).end();
    const subdomainAndPath = getSubdomainAndPath(request, domain);
    if (!subdomainAndPath)
      return void response
        .writeHead(421, { "content-type": "text/plain" })
        .end("This server only responds to the local game's host names.\n");
    if (isForeignOrigin(request, domain)) return void response.writeHead(403).end();
    const { subdomain, path } = subdomainAndPath;
    const startedAt = Date.now();
    let loggedForm = "";
    const { authorization = "", cookie = "" } = request.headers;
    const player = world.state.players.find(({ key }) => key && (path.includes(key) || authorization.includes(key)));
    const sender = player ?? (subdomain === "www" ? getSignedInPlayer(world, cookie) : undefined);
    response.on("close", () => {
      if (subdomain === "control") return;
      const status = response.writableFinished ? response.statusCode : 0;
      const { method = "GET" } = request;
      const ms = Date.now() - startedAt;
      control.logRequest({
        at: startedAt,
        ms,
        name: subdomain,
        method,
        path: redactAddress(path),
        form: loggedForm,
        player: sender?.name ?? null,
        status,
      });
    });
    const setLoggedForm = (sentData: string) => {
      loggedForm = sentData;
    };
    handleRequest(subdomain, path, request, response, setLoggedForm).catch((error) => {
      log(`${subdomain}: ${errorText(error)}`, "sandbox");
      if (response.headersSent) response.destroy();
      else response.writeHead(500, { "content-type": "text/plain" }).end("The local game had an error.\n");
    });
  });
  const listenOnPort = (listenPort: number) =>
    new Promise<void>((done, fail) => server.once("error", fail).listen(listenPort, "127.0.0.1", done));
  await listenOnPort(port || world.state.port).catch((error) => (port ? Promise.reject(error) : listenOnPort(0)));
  const serverPort = (server.address() as AddressInfo).port;
  world.state.port = serverPort;
  world.save();
  siteAddress = `http://www.${domain}${domain === defaultDomain ? `:${serverPort}` : ""}`;

  let lastOffset = clock.offsetMs;
  const clockListeners = new Set<(offset: number) => void>();
  const stopWatchingClock = clock.addAdjustmentListener(() => {
    if (clock.offsetMs === lastOffset) return;
    unawaited(alerts.sendAlertsForChanges(), "alert server");
    lastOffset = clock.offsetMs;
    world.save();
    for (const listener of clockListeners) listener(lastOffset);
  });
  const { odette, ines } = getNamedPlayersAndRivals(world);
  return {
    port: serverPort,
    firstPlayerApiKey: world.state.players[0]!.key,
    addressesByHostName: Object.fromEntries(
      [domain, ...subdomains.map((name) => `${name}.${domain}`)].map((host) => [host, `127.0.0.1:${serverPort}`]),
    ),
    developerIds: [odette.id, ines.id],
    chatToken,
    getClockOffsetMs: () => clock.offsetMs,
    addClockChangeListener(listener) {
      clockListeners.add(listener);
      return () => clockListeners.delete(listener);
    },
    async close() {
      stopWatchingClock();
      alerts.stopChecks();
      const serverClosed = new Promise((done) => server.close(done));
      server.closeAllConnections();
      await serverClosed;
      await waitUntilFilesWritten();
    },
  };
}

if (import.meta.main) {
  const textOption = { type: "string" } as const;
  const { values } = parseArgs({ options: { port: textOption, folder: textOption, domain: textOption } });
  const { port = "8090", folder = ".data/sandbox", domain } = values;
  const game = await startSandbox({ port: Number(port), stateFolder: folder, domain });
  console.log(`The local game's controls: http://127.0.0.1:${game.port}/control/`);
  console.log(`A key to play with: ${game.firstPlayerApiKey}`);
  if (domain) {
    const config = { game: { api: `http://api.${domain}`, site: `http://www.${domain}` } };
    console.log(
      "To play as if this were the real game, start the app with this environment variable and configuration:",
    );
    console.log(`KUVO_TEST_HOSTS='${JSON.stringify(game.addressesByHostName)}'\n${JSON.stringify(config)}`);
  } else console.log(`Its website: http://www.${defaultDomain}:${game.port}`);
}
