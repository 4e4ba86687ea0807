import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { PrefsBackupService } from "../src/services/backup/prefs_backup_service.ts";
import { clock, ticker } from "../src/utils/clock.ts";
import { errorText, log } from "../src/utils/log.ts";
import { Access } from "./access.ts";
import { AppServer } from "./app_server.ts";
import { startBackground } from "./background.ts";
import { hasRealGame, makeConfig, StartError } from "./configuration.ts";
import type { HostContext } from "./context.ts";
import { lockFolder, openDoor, prepareFolder, type Visit, wayIntoRunning } from "./data_folder.ts";
import { HostEvents } from "./events.ts";
import { allWritten } from "./files/atomic.ts";
import { keepGameClock, setClock } from "./game_clock.ts";
import { keepLog } from "./log_file.ts";
import { openInBrowser } from "./open_in_browser.ts";
import { help, readOptions } from "./options.ts";
import { HostPageLink } from "./page_link.ts";
import { themeOfPage } from "./page_theme.ts";
import { Place } from "./place.ts";
import { printQrCode } from "./qr_code.ts";
import { browserPushesOf } from "./services/browser_pushes.ts";
import { restoreTimeZone } from "./services/device.ts";
import { webPushOf } from "./services/web_push.ts";
import { homeScreenOf } from "./services/widgets.ts";
import { createServices } from "./services.ts";
import { type PhoneSignInLink, type SignInLink, SignInLinks } from "./sign_in_links.ts";
import { startSmallGame } from "./small_game.ts";
import { findChromium } from "./web_view/executable.ts";

const longestEndMs = 3000;
/** How often the computer's addresses are checked, as it may move to another network. */
const lookMs = 10_000;

/**
 * Logs a failure instead of throwing. Used for steps that may fail on a full or broken disk without stopping the start.
 */
const tried = <T>(what: string, work: Promise<T>) =>
  work.catch((error) => void log(`${what}: ${errorText(error)}`, "host"));

async function main() {
  process.umask(0o077);
  const options = readOptions();
  if (options.help) {
    process.stdout.write(help);
    return;
  }
  const { folder, visit } = options;
  prepareFolder(folder);
  const running = lockFolder(folder) ? null : await wayIntoRunning(folder, visit);
  if (running) {
    show("Zendra Kuvo is running already", running, visit);
    // With --listen, the user expects a link for other devices, which the running host can't offer.
    if (options.listen !== undefined && running.address.startsWith("http:"))
      say("It lets no other device in. Stop it first (Ctrl+C where it runs), then start it with --listen.");
    return;
  }
  keepLog(folder);
  const ownConfig = join(folder, "kuvo.config.json");
  const configPath = options.config ?? (existsSync(ownConfig) ? ownConfig : undefined);
  const isLocal = !hasRealGame(configPath);
  const place = new Place(options, folder);
  await place.look().catch((error) => {
    throw new StartError(`No certificate can be made: ${errorText(error)}`);
  });

  const ends: (() => unknown)[] = [];
  const game = isLocal
    ? await startSmallGame(folder).catch((error) => {
        throw new StartError(`The small game can't be started: ${errorText(error)}`);
      })
    : null;
  if (game) ends.unshift(() => game.close());
  const config = makeConfig(configPath, game);

  const events = new HostEvents();
  const access = new Access(folder);
  if (visit.signOut) await access.signOutAll();
  // If loading fails, every browser needs a new sign-in link.
  else await tried("known browsers", access.load());
  const context: HostContext = {
    folder,
    config,
    emit(topic, event) {
      events.emit(topic, event);
      link.emit(topic, event);
    },
    on: (topic, listener) => events.on(topic, listener),
    requestFromClient: (question, args, limitMs, fallback) => link.ask(question, args, limitMs, fallback),
    isClientConnected: () => link.isOpen,
    getClientBrowser: () => link.browser,
    createSignInUrl: () => ways.create().address,
    isSignedIn: (browserId) => access.isSignedIn(browserId),
    addSocketHandler: (path, accept) => server.addSocket(path, accept),
    onShutdown: (end) => void ends.unshift(end),
  };
  const services = createServices(context);
  const link = new HostPageLink({
    config,
    services,
    onTimeZone: (zone) => {
      void tried("time zone", services.device.setTimeZone(zone));
    },
    onPage: (page) => server.giveTo(page),
    beforePage: () => PrefsBackupService.importIfScheduled(services),
  });
  const server = new AppServer({
    folder: resolve(import.meta.dirname, "../dist"),
    access,
    place,
    onLink: (socket, browser) => link.accept(socket, browser),
    isActivePage: (page) => link.isActivePage(page),
    onWidget: (socket) => homeScreenOf(context).show(socket),
    fromWorker: {
      "/push/incoming": (key, text) => browserPushesOf(context).incoming(key, text),
      "/push/renewed": (key, text) => webPushOf(context).renew(key, text),
      "/push/renewed/cloud": (key, text) => browserPushesOf(context).renew(key, text),
    },
    themeOf: (path) => themeOfPage(path, services.settings, homeScreenOf(context)),
    // Servers that the cloud project's own library contacts to register the browser for pushes.
    reached: config.page.cloudPush
      ? ["https://firebaseinstallations.googleapis.com", "https://fcmregistrations.googleapis.com"]
      : [],
  });
  const port = await server.listen(options.port).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "EADDRINUSE") throw new StartError(`Port ${options.port} is taken; choose another with --port`);
    throw new StartError(`Can't listen on ${place.address}, port ${options.port} (${error.code ?? errorText(error)})`);
  });

  process.on("unhandledRejection", (error) => log(`unhandled: ${errorText(error)}`, "host"));
  process.on("uncaughtException", (error) => log(`uncaught: ${errorText(error)}`, "host"));
  await tried("time zone", restoreTimeZone(context));
  if (game) {
    clock.setOffset(game.clockOffset());
    game.onClock((offset) => setClock(context, offset));
  } else {
    await tried("game's clock", keepGameClock(context));
  }
  const heart = setInterval(() => ticker.tick(), 1000);
  const ways = new SignInLinks(folder, access, () => place.urlWith(port));
  ends.unshift(() => access.cancelCodes());
  const wayIn = async ({ open }: Visit): Promise<SignInLink> => {
    const way = open ? await ways.createWithRedirectFile() : ways.create();
    // Without a network, no phone can reach the host.
    if (!place.secure || place.shown === "localhost") return way;
    const advice = place.adviceForPhones();
    return { ...way, phone: { ...advice, address: ways.create(advice.fingerprint ? "/trust" : "/").address } };
  };
  const look = async () => {
    await place.look();
    server.settle();
  };
  const looking = setInterval(() => void tried("address", look()), lookMs);
  startBackground(context, services, async () => openInBrowser(await ways.createWithRedirectFile()));
  const door = openDoor(folder, async (visit) => {
    if (visit.signOut) {
      await access.signOutAll();
      link.signOut();
      server.cutLines();
      await tried("pushes", webPushOf(context).forgetSignedOut());
    }
    await tried("address", look());
    return wayIn(visit);
  });
  const closeDoor = await tried("door", door);

  let ending = false;
  const end = async () => {
    if (ending) return;
    ending = true;
    clearInterval(heart);
    clearInterval(looking);
    setTimeout(() => process.exit(0), longestEndMs).unref();
    link.end();
    for (const step of [() => closeDoor?.(), () => server.close(), ...ends, allWritten]) {
      try {
        await step();
      } catch (error) {
        log(`end: ${errorText(error)}`, "host");
      }
    }
    process.exit(0);
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => void end());

  show("Zendra Kuvo is ready", await wayIn(visit), visit);
  if (!config.chromium && !findChromium("")) bringChromium();
}

/** Installs Chromium for the in-app browser while the rest of the app already runs. */
function bringChromium() {
  const script = resolve(import.meta.dirname, "../scripts/chromium.mjs");
  spawn(process.execPath, [script], { stdio: "inherit" }).on("error", (error) => log(errorText(error), "host"));
}

function show(state: string, way: SignInLink, { open }: Visit) {
  say(`${state}: ${way.address}`);
  if (open) {
    openInBrowser(way);
    say("If your browser doesn't show the app by itself, open this address in it.");
  }
  if (way.phone) showToPhone(way.phone);
}

function showToPhone({ text, address, fingerprint }: PhoneSignInLink) {
  say(`\n${text}`);
  // Eight byte pairs a line fit beside the QR code.
  const pairs = fingerprint?.match(/(.. ?){8}/g) ?? [];
  printQrCode(address, fingerprint ? ["Fingerprint, to compare on the phone:", ...pairs] : []);
}

const say = (line: string) => process.stdout.write(`${line}\n`);

main().catch((error) => {
  process.stderr.write(`${error instanceof StartError ? error.message : (error?.stack ?? error)}\n`);
  process.exit(1);
});
