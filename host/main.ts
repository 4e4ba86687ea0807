import { randomUUID } from "node:crypto";
import { appendFileSync, existsSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { connect } from "node:net";
import { homedir, networkInterfaces } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { startSandbox } from "../sandbox/main.ts";
import { clock, ticker } from "../src/utils/clock.ts";
import { errorText, log, onLog } from "../src/utils/log.ts";
import { Access } from "./access.ts";
import { AppServer } from "./app_server.ts";
import { ownCertificate } from "./certificate.ts";
import { hasRealGame, makeConfig, StartError } from "./configuration.ts";
import type { HostContext } from "./context.ts";
import { HostEvents } from "./events.ts";
import { makePrivateFolder, replaceFile } from "./files/atomic.ts";
import { openInBrowser } from "./open_in_browser.ts";
import { HostPageLink } from "./page_link.ts";
import { printQrCode } from "./qr_code.ts";
import { setTimeZone } from "./services/device.ts";
import { createServices } from "./services.ts";

const standardPort = 8377;
const mostLogBytes = 2_000_000;

interface Options {
  port: string | undefined;
  data: string | undefined;
  listen: string | undefined;
  cert: string | undefined;
  key: string | undefined;
  config: string | undefined;
  "no-open": boolean | undefined;
}

function readOptions(): Options {
  try {
    const text = { type: "string" } as const;
    return parseArgs({
      options: {
        port: text,
        data: text,
        listen: text,
        cert: text,
        key: text,
        config: text,
        "no-open": { type: "boolean" },
      },
      strict: true,
    }).values as Options;
  } catch (error) {
    throw new StartError(errorText(error));
  }
}

/** The log goes to a file of limited size, not to the terminal. */
function keepLog(folder: string) {
  const path = join(folder, "host.log");
  onLog(({ at, name, text }) => {
    try {
      if (existsSync(path) && statSync(path).size > mostLogBytes) renameSync(path, `${path}.old`);
      appendFileSync(path, `${new Date(at).toISOString()} ${name ? `[${name}] ` : ""}${text}\n`, { mode: 0o600 });
    } catch {
      // A full disk must not end the host.
    }
  });
}

interface Running {
  pid: number;
  url: string;
  /** A path of a local socket that hands out a fresh way in. */
  door: string;
}

/** The way into a host that already runs on this folder, or null. */
async function runningHost(folder: string): Promise<string | null> {
  try {
    const { door } = JSON.parse(readFileSync(join(folder, "running.json"), "utf8")) as Running;
    return await new Promise((done) => {
      const socket = connect(door);
      let text = "";
      socket.on("data", (part) => {
        text += part;
      });
      socket.on("end", () => done(text || null));
      socket.on("error", () => done(null));
    });
  } catch {
    return null;
  }
}

function networkAddress(): string {
  const all = Object.values(networkInterfaces()).flat();
  return all.find((one) => one?.family === "IPv4" && !one.internal)?.address ?? "localhost";
}

async function main() {
  const options = readOptions();
  const folder = resolve(options.data ?? process.env.KUVO_DATA ?? join(homedir(), ".zendra-kuvo"));
  try {
    for (const part of ["", "documents", "temporary", "host"]) makePrivateFolder(join(folder, part));
  } catch (error) {
    throw new StartError(`The data folder can't be used: ${folder} (${(error as NodeJS.ErrnoException).code})`);
  }
  const opened = await runningHost(folder);
  if (opened) {
    say(`Zendra Kuvo is running already: ${opened}`);
    if (!options["no-open"]) openInBrowser(opened);
    return;
  }
  keepLog(folder);
  process.on("unhandledRejection", (error) => log(`unhandled: ${errorText(error)}`, "host"));
  process.on("uncaughtException", (error) => log(`uncaught: ${errorText(error)}`, "host"));

  const ownConfig = join(folder, "kuvo.config.json");
  const configPath = options.config ?? (existsSync(ownConfig) ? ownConfig : undefined);
  const ends: (() => unknown)[] = [];
  const game = hasRealGame(configPath) ? null : await startSandbox({ stateFolder: join(folder, "sandbox") });
  if (game) ends.unshift(() => game.close());
  const config = makeConfig(configPath, game);

  const events = new HostEvents();
  const access = new Access(folder);
  await access.load();
  const context: HostContext = {
    folder,
    config,
    emit(topic, event) {
      events.emit(topic, event);
      link.emit(topic, event);
    },
    on: (topic, listener) => events.on(topic, listener),
    ask: (question, args, limitMs, fallback) => link.ask(question, args, limitMs, fallback),
    pageIsOpen: () => link.isOpen,
    atEnd: (end) => void ends.unshift(end),
  };
  const services = createServices(context);
  const link = new HostPageLink({ config, services, isToken: access.isToken, onTimeZone: setTimeZone });
  if (game) {
    clock.setOffset(game.clockOffset());
    game.onClock((offset) => {
      clock.setOffset(offset);
      context.emit("clock", offset);
    });
  }
  const heart = setInterval(() => ticker.beat(), 1000);

  const isPublic = options.listen !== undefined;
  const address = options.listen ?? "127.0.0.1";
  const secure = isPublic
    ? options.cert && options.key
      ? { cert: readFileSync(options.cert, "utf8"), key: readFileSync(options.key, "utf8") }
      : await ownCertificate(folder, [networkAddress(), "localhost", "127.0.0.1"])
    : undefined;
  const server = new AppServer({
    folder: resolve(import.meta.dirname, "../dist"),
    access,
    secure,
    sockets: new Map([["/link", (socket) => link.accept(socket)]]),
  });
  const wanted = options.port === undefined ? standardPort : Number(options.port);
  if (!Number.isInteger(wanted) || wanted < 0 || wanted > 65_535)
    throw new StartError(`There is no port ${options.port}`);
  const shown = isPublic ? (address === "0.0.0.0" || address === "::" ? networkAddress() : address) : "localhost";
  const port = await server
    .listen(wanted, address, ["localhost", "127.0.0.1", shown])
    .catch((error: NodeJS.ErrnoException) => {
      if (error.code === "EADDRINUSE") throw new StartError(`Port ${wanted} is taken; choose another with --port`);
      throw new StartError(`Can't listen on ${address}:${wanted} (${error.code})`);
    });
  const url = `${secure ? "https" : "http"}://${shown}:${port}/`;
  const wayIn = () => `${url}#code=${access.newCode()}`;

  const door = await openDoor(folder, wayIn, ends);
  const running: Running = { pid: process.pid, url, door };
  await replaceFile(join(folder, "running.json"), JSON.stringify(running));

  let ending = false;
  const end = async () => {
    if (ending) return;
    ending = true;
    clearInterval(heart);
    setTimeout(() => process.exit(0), 3000).unref();
    link.end();
    for (const step of ends) {
      try {
        await step();
      } catch (error) {
        log(`end: ${errorText(error)}`, "host");
      }
    }
    await server.close();
    rmSync(join(folder, "running.json"), { force: true });
    process.exit(0);
  };
  process.on("SIGINT", () => void end());
  process.on("SIGTERM", () => void end());
  process.on("SIGHUP", () => void end());

  const first = wayIn();
  say(`Zendra Kuvo is ready: ${first}`);
  if (isPublic) {
    say("On your phone, scan this (the browser will warn once, as the certificate is the host's own):");
    printQrCode(wayIn());
  }
  if (!options["no-open"]) openInBrowser(first);
}

/** A second start on the same folder comes in here and gets a fresh address. Only this account can open it. */
async function openDoor(folder: string, wayIn: () => string, ends: (() => unknown)[]): Promise<string> {
  const { createServer } = await import("node:net");
  const path = process.platform === "win32" ? `\\\\.\\pipe\\kuvo-${randomUUID()}` : join(folder, "host", "door.sock");
  rmSync(path, { force: true });
  const server = createServer((socket) => socket.end(wayIn()));
  await new Promise<void>((done, fail) => server.once("error", fail).listen(path, done));
  ends.push(() => server.close());
  return path;
}

const say = (text: string) => process.stdout.write(`${text}\n`);

main().catch((error) => {
  process.stderr.write(`${error instanceof StartError ? error.message : (error?.stack ?? error)}\n`);
  process.exit(1);
});
