import { spawn } from "node:child_process";
import { resolve } from "node:path";
import type { PlatformEvents } from "../src/platform/platform.ts";
import { PrefsBackupService } from "../src/services/backup/prefs_backup_service.ts";
import { clock, taskTicker } from "../src/utils/clock.ts";
import { errorText, log } from "../src/utils/log.ts";
import { Access } from "./access.ts";
import { AppServer } from "./app_server.ts";
import { startBackgroundWork } from "./background.ts";
import { ClientConnections } from "./client_connections.ts";
import {
  createHostConfigFromFile,
  describeMissingSettings,
  findConfigFile,
  hashConfiguration,
  isRealGameConfigured,
  StartError,
} from "./configuration.ts";
import type { HostContext } from "./context.ts";
import {
  createDataFolder,
  openControlSocket,
  requestLinkOrLockFolder,
  type SecondStartRequest,
  tryLockDataFolder,
} from "./data_folder.ts";
import { EventEmitter } from "./events.ts";
import { waitUntilFilesWritten } from "./files/atomic_files.ts";
import { restoreAndStoreClockOffset, setAndEmitClockOffset } from "./game_clock.ts";
import { findUnreachableWebsites, followGameSiteRedirect } from "./game_site.ts";
import { storeListenOptions } from "./listen_options.ts";
import { startLocalGameInHost } from "./local_game.ts";
import { startLogFile } from "./log_file.ts";
import { openSignInLink } from "./open_in_browser.ts";
import { defaultPort, helpText, readOptions } from "./options.ts";
import { getThemeAttribute } from "./page_theme.ts";
import { createPlayerFolder } from "./player_folder.ts";
import { printQrCode } from "./qr_code.ts";
import { getLocalBaseUrl, ServerAddressAndCertificate } from "./server_address.ts";
import { getBrowserForwardedPushReceiver } from "./services/browser_pushes.ts";
import { applyTimeZoneOfLastRun } from "./services/device.ts";
import { getWebPushSender } from "./services/web_push.ts";
import { getHomeWidgetStore } from "./services/widgets.ts";
import { createLazyServices } from "./services.ts";
import { type PhoneSignInLink, type SignInLink, SignInLinkFactory } from "./sign_in_links.ts";
import { findChromium } from "./web_view/executable.ts";

const maxShutdownMs = 3000;
/** How often the computer's addresses are checked, as it may move to another network. */
const addressCheckIntervalMs = 10_000;

/**
 * Logs a failure instead of throwing. Used for steps that may fail on a full or broken disk without stopping the start.
 */
const catchAndLogRejection = <T>(what: string, work: Promise<T>) =>
  work.catch((error) => void log(`${what}: ${errorText(error)}`, "host"));

async function main() {
  process.umask(0o077);
  const options = readOptions();
  if (options.help) {
    process.stdout.write(helpText);
    return;
  }
  const { folder, startRequest } = options;
  createDataFolder(folder);
  const configPath = options.config ?? findConfigFile(folder);
  const runningHostLink = tryLockDataFolder(folder) ? null : await requestLinkOrLockFolder(folder, startRequest);
  if (runningHostLink) {
    printLinkAndMaybeOpen("Zendra Kuvo is running already", runningHostLink, startRequest);
    // Explains that --listen doesn't change whether other devices can use the running host.
    if (options.listen !== undefined && (options.listen !== "off") !== runningHostLink.acceptsOtherDevices)
      printLine(
        `--listen ${options.listen} has no effect yet. Stop the app first (Ctrl+C where it runs), then start it like this again.`,
      );
    printIfConfigurationDiffers(configPath, runningHostLink);
    return;
  }
  startLogFile(folder);
  const configurationHash = hashConfiguration(configPath);
  const isLocalGame = !isRealGameConfigured(configPath);
  const playerFolder = await createPlayerFolder(folder, isLocalGame);
  const serverAddress = new ServerAddressAndCertificate(options, folder);
  await serverAddress.updateHostNamesAndCertificate().catch((error) => {
    throw new StartError(`No certificate can be made: ${errorText(error)}`);
  });

  const shutdownSteps: (() => unknown)[] = [];
  const localGame = isLocalGame
    ? await startLocalGameInHost(playerFolder).catch((error) => {
        throw new StartError(`The local game can't be started: ${errorText(error)}`);
      })
    : null;
  if (localGame) shutdownSteps.unshift(() => localGame.close());
  const config = createHostConfigFromFile(configPath, localGame);
  if (!localGame)
    await catchAndLogRejection("game's website", followGameSiteRedirect({ config, sharedFolder: folder }));

  const hostEvents = new EventEmitter<PlatformEvents>();
  const access = new Access(folder, (formerBrowserId, newBrowserId) =>
    getWebPushSender(context).addBrowserId(formerBrowserId, newBrowserId),
  );
  if (startRequest.signOut) await access.signOutAll();
  // Loads the browsers that are signed in. If that fails, every browser needs a new sign-in link.
  else await catchAndLogRejection("known browsers", access.load());
  const context: HostContext = {
    folder: playerFolder,
    sharedFolder: folder,
    config,
    emitToHostAndClient(topic, event) {
      hostEvents.emit(topic, event);
      clientConnections.emitToActiveClient(topic, event);
    },
    addHostEventListener: (topic, listener) => hostEvents.on(topic, listener),
    requestFromClient: (requestName, args, timeoutMs, fallback) =>
      clientConnections.requestFromClient(requestName, args, timeoutMs, fallback),
    isClientConnected: () => clientConnections.isActiveClientConnected,
    getBrowserOfConnectedClient: () => clientConnections.browserOfConnectedClient,
    createSignInUrl: () => signInLinks.createSharedUrl(),
    createSignInUrlIfMoved: (origin, browserId) =>
      serverAddress.isFormerOrigin(origin, port) ? signInLinks.createUrlForMovedBrowser(browserId) : undefined,
    isBrowserIdSignedIn: (browserId) => access.isBrowserIdSignedIn(browserId),
    addSocketHandler: (path, accept) => appServer.addSocketHandler(path, accept),
    onShutdown: (end) => void shutdownSteps.unshift(end),
  };
  const services = createLazyServices(context);
  const clientConnections = new ClientConnections({
    config,
    services,
    onClientTimeZone: (zone) => {
      void catchAndLogRejection("time zone", services.hostComputer.setTimeZone(zone));
    },
    onClientActivated: (clientId) => appServer.closeServiceSocketsOfOtherClients(clientId),
    importBackupIfScheduled: () => PrefsBackupService.importIfScheduled(services),
  });
  const appServer = new AppServer({
    clientFolder: resolve(import.meta.dirname, "../dist"),
    access,
    addressAndCertificate: serverAddress,
    onClientSocket: (socket, browser) => clientConnections.acceptSocket(socket, browser),
    isActiveClient: (clientId) => clientConnections.isActiveClient(clientId),
    onWidgetSocket: (socket) => getHomeWidgetStore(context).acceptSocket(socket),
    serviceWorkerHandlers: {
      "/push/incoming": (request) => getBrowserForwardedPushReceiver(context).handleWorkerPush(request),
      "/push/renewed": (request) => getWebPushSender(context).handleRenewedSubscription(request),
      "/push/renewed/cloud": (request) => getBrowserForwardedPushReceiver(context).handleRenewedSubscription(request),
    },
    getThemeAttribute: (path) => getThemeAttribute(path, services.settings, getHomeWidgetStore(context)),
    // Servers that the cloud project's own library contacts to register the browser for pushes.
    connectableOrigins: config.client.cloudPush
      ? ["https://firebaseinstallations.googleapis.com", "https://fcmregistrations.googleapis.com"]
      : [],
  });
  const requestedPort = serverAddress.listenOptions.port ?? defaultPort;
  const port = await appServer.listen(requestedPort).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "EADDRINUSE") throw new StartError(`Port ${requestedPort} is taken; choose another with --port`);
    throw new StartError(
      `Can't listen on ${serverAddress.listenAddress}, port ${requestedPort} (${error.code ?? errorText(error)})`,
    );
  });

  await catchAndLogRejection("--listen", storeListenOptions(serverAddress.listenOptions, folder));

  process.on("unhandledRejection", (error) => log(`unhandled: ${errorText(error)}`, "host"));
  process.on("uncaughtException", (error) => log(`uncaught: ${errorText(error)}`, "host"));
  await catchAndLogRejection("time zone", applyTimeZoneOfLastRun(context));
  if (localGame) {
    clock.setOffset(localGame.getClockOffsetMs());
    localGame.addClockChangeListener((offset) => setAndEmitClockOffset(context, offset));
  } else {
    await catchAndLogRejection("game's clock", restoreAndStoreClockOffset(context));
  }
  const tickTimer = setInterval(() => taskTicker.runDueTasks(), 1000);
  const signInLinks = new SignInLinkFactory(folder, access, getLocalBaseUrl(port), () =>
    serverAddress.getSharedBaseUrl(port),
  );
  shutdownSteps.unshift(() => signInLinks.deleteRedirectFiles());
  const createSignInLink = async ({ open }: SecondStartRequest): Promise<SignInLink> => {
    const link = open ? await signInLinks.createLocalWithRedirectFile() : signInLinks.createLocal();
    const { acceptsOtherDevices, unreachableReason } = serverAddress;
    return { ...link, acceptsOtherDevices, unreachableReason, configurationHash, phoneLink: createPhoneLink() };
  };
  const createPhoneLink = (): PhoneSignInLink | undefined => {
    if (!serverAddress.isReachableByOtherDevices) return undefined;
    const phoneInstructions = serverAddress.getPhoneInstructionsAndFingerprint();
    return {
      ...phoneInstructions,
      address: signInLinks.createSharedUrl(phoneInstructions.fingerprint ? "/trust" : "/"),
    };
  };
  /** Host name in the last printed link for phones. */
  let printedHostName = serverAddress.isReachableByOtherDevices ? serverAddress.linkHostName : null;
  const updateAddress = async () => {
    await serverAddress.updateHostNamesAndCertificate();
    await appServer.applyCurrentAddresses();
    const { linkHostName, isReachableByOtherDevices } = serverAddress;
    if (!isReachableByOtherDevices || linkHostName === printedHostName) return;
    printedHostName = linkHostName;
    printLine(`\nOther devices now reach the app at ${linkHostName}.`);
    printPhoneLink(createPhoneLink()!);
  };
  const addressTimer = setInterval(() => void catchAndLogRejection("address", updateAddress()), addressCheckIntervalMs);
  startBackgroundWork(context, services, async () => openSignInLink(await signInLinks.createLocalWithRedirectFile()));
  const controlSocketOpened = openControlSocket(folder, async (receivedRequest) => {
    if (receivedRequest.signOut) {
      await access.signOutAll();
      clientConnections.forgetAllSessions();
      appServer.closeAllSockets();
      await catchAndLogRejection("pushes", getWebPushSender(context).removeSignedOutSubscribers());
    }
    await catchAndLogRejection("address", updateAddress());
    return createSignInLink(receivedRequest);
  });
  const closeControlSocket = await catchAndLogRejection("control socket", controlSocketOpened);

  let isShuttingDown = false;
  const shutDown = async () => {
    if (isShuttingDown) return;
    isShuttingDown = true;
    clearInterval(tickTimer);
    clearInterval(addressTimer);
    setTimeout(() => process.exit(0), maxShutdownMs).unref();
    clientConnections.close();
    for (const step of [
      () => closeControlSocket?.(),
      () => appServer.close(),
      ...shutdownSteps,
      waitUntilFilesWritten,
    ]) {
      try {
        await step();
      } catch (error) {
        log(`end: ${errorText(error)}`, "host");
      }
    }
    process.exit(0);
  };
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => void shutDown());

  printLinkAndMaybeOpen("Zendra Kuvo is ready", await createSignInLink(startRequest), startRequest);
  for (const sentence of describeMissingSettings(config)) printLine(`In ${configPath}: ${sentence}`);
  if (configPath) void catchAndLogRejection("websites", printUnreachableWebsites(context, configPath));
  if (!config.chromiumExecutable && !findChromium("")) installChromium();
}

async function printUnreachableWebsites(context: HostContext, configPath: string) {
  const websites = await findUnreachableWebsites(context);
  if (websites.length > 0)
    printLine(
      `Can't reach ${websites.join(", ")}. If this computer is online, correct the spelling in ${configPath} ("www." may be missing), then start the app again.`,
    );
}

/** Installs Chromium for the in-app browser while the rest of the app already runs. */
function installChromium() {
  const script = resolve(import.meta.dirname, "../scripts/chromium.mjs");
  spawn(process.execPath, [script], { stdio: "inherit" }).on("error", (error) => log(errorText(error), "host"));
}

/** Prints the links for this computer and for phones. Opens the app in the browser if `open` is set. */
function printLinkAndMaybeOpen(state: string, link: SignInLink, { open, signOut }: SecondStartRequest) {
  if (signOut) printLine("All browsers are signed out. The address below signs one in again.");
  printLine(`${state}: ${link.address}`);
  if (open) {
    openSignInLink(link);
    printLine("If your browser doesn't show the app by itself, open this address in it.");
  }
  if (link.phoneLink) printPhoneLink(link.phoneLink);
  if (link.acceptsOtherDevices)
    printLine(
      "Other devices may use the app, also after later starts. To end that, stop the app and run: npm start -- --listen off",
    );
  if (link.unreachableReason)
    printLine(
      `Other devices can't reach the app yet. ${link.unreachableReason}\nOnce they can, the app prints a code for your phone.`,
    );
}

/** Explains that the running host ignores a changed configuration. Also names a mistake in the configuration file. */
function printIfConfigurationDiffers(configPath: string | undefined, { configurationHash }: SignInLink) {
  try {
    // Hosts of earlier versions don't report a hash.
    if (configurationHash === undefined || configurationHash === hashConfiguration(configPath)) return;
  } catch (error) {
    printLine(errorText(error));
  }
  printLine(
    "The running app still uses its earlier configuration. To apply the new one, stop the app (Ctrl+C where it runs), then start it again.",
  );
}

function printPhoneLink({ text, address, fingerprint }: PhoneSignInLink) {
  printLine(`\n${text}`);
  // Splits the fingerprint into lines of eight bytes, which fit beside the QR code.
  const fingerprintLines = fingerprint?.match(/(.. ?){8}/g) ?? [];
  printQrCode(address, fingerprint ? ["Fingerprint, to compare on the phone:", ...fingerprintLines] : []);
  printLine(`On another computer, open this address instead: ${address}`);
}

const printLine = (line: string) => process.stdout.write(`${line}\n`);

main().catch((error) => {
  process.stderr.write(`${error instanceof StartError ? error.message : (error?.stack ?? error)}\n`);
  process.exit(1);
});
