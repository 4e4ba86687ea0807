import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { registerFeatures } from "../src/config/features.ts";
import { clearPages } from "../src/config/pages.ts";
import { clearRegistry } from "../src/config/registry.ts";
import type { ClientDevice } from "../src/platform/client_device.ts";
import { type Platform, type PlatformEvents, setPlatform } from "../src/platform/platform.ts";
import { clock, taskTicker } from "../src/utils/clock.ts";
import { createHostConfigFromFile, type LocalGameServer } from "./configuration.ts";
import type { HostContext, SignedInBrowser } from "./context.ts";
import { EventEmitter } from "./events.ts";
import { waitUntilFilesWritten } from "./files/atomic_files.ts";
import type { HostConfig } from "./host_config.ts";
import { createLazyServices } from "./services.ts";

/** Calls that the tested code made to the simulated client device. */
export interface DeviceCalls {
  copiedTexts: string[];
  playedSounds: string[];
  openedUrls: string[];
  sharedTextsAndFileNames: string[];
  vibrationPatterns: number[][];
  savedFiles: { name: string; content: string | Uint8Array }[];
}

export interface TestPlatform extends Platform {
  folder: string;
  context: HostContext;
  deviceCalls: DeviceCalls;
  /** Handlers of additional client sockets, by path. */
  socketHandlers: Map<string, Parameters<HostContext["addSocketHandler"]>[1]>;
  /** The browser of the connected client. A client counts as connected once the test has set a request handler. */
  browserOfConnectedClient: SignedInBrowser;
  signedInBrowserIds: Set<string>;
  /** Calls the client's handler for this request, or returns the fallback if there is none. */
  callClientRequestHandler: HostContext["requestFromClient"];
  end(): Promise<void>;
}

export interface TestOptions {
  /** Data folder of an earlier test platform, to simulate a restart. */
  folder?: string;
  /** The local game's server, if the test has started one. */
  localGameServer?: LocalGameServer;
  changeConfig?: (config: HostConfig) => HostConfig;
  colorScheme?: "light" | "dark";
}

/**
 * Creates the real host services in this process, with a data folder of their own, and sets them as the platform.
 * Resets the registry, the clock and the ticker.
 */
export async function createTestPlatform(options: TestOptions = {}): Promise<TestPlatform> {
  clearRegistry();
  clearPages();
  registerFeatures([]);
  clock.reset();
  taskTicker.removeAllCallbacks();
  const folder = options.folder ?? mkdtempSync(join(tmpdir(), "kuvo-test-"));
  const defaultConfig = createHostConfigFromFile(
    undefined,
    options.localGameServer ?? { port: 9, firstPlayerApiKey: "KuvoLocalPlayer1" },
  );
  const config = options.changeConfig?.(defaultConfig) ?? defaultConfig;
  const events = new EventEmitter<PlatformEvents>();
  const shutdownSteps: (() => unknown)[] = [];
  const requestHandlers = new Map<string, (...args: never[]) => unknown>();
  const socketHandlers: TestPlatform["socketHandlers"] = new Map();
  const clientBrowser = { id: "browser", isOnHostComputer: true };
  const signedInBrowserIds = new Set([clientBrowser.id]);
  const deviceCalls: DeviceCalls = {
    copiedTexts: [],
    playedSounds: [],
    openedUrls: [],
    sharedTextsAndFileNames: [],
    vibrationPatterns: [],
    savedFiles: [],
  };

  const context: HostContext = {
    folder,
    sharedFolder: folder,
    config,
    emitToHostAndClient: (topic, event) => events.emit(topic, event),
    addHostEventListener: (topic, listener) => events.on(topic, listener),
    requestFromClient: async (requestName, args, _limitMs, fallback) => {
      const handler = requestHandlers.get(requestName);
      return (handler ? await handler(...(args as unknown as never[])) : fallback) as never;
    },
    isClientConnected: () => requestHandlers.size > 0,
    getBrowserOfConnectedClient: () => (requestHandlers.size > 0 ? clientBrowser : undefined),
    createSignInUrl: () => "http://localhost:9/#code=onceonceonceonceonceonceonceonce",
    createSignInUrlIfMoved: () => undefined,
    isBrowserIdSignedIn: (browserId) => signedInBrowserIds.has(browserId),
    addSocketHandler: (path, accept) => void socketHandlers.set(path, accept),
    onShutdown: (end) => void shutdownSteps.unshift(end),
  };
  const clientDevice: ClientDevice = {
    copyText: async (text) => void deviceCalls.copiedTexts.push(await text),
    readClipboard: async () => deviceCalls.copiedTexts.at(-1) ?? null,
    playSound: (asset) => void deviceCalls.playedSounds.push(asset),
    preloadSoundsForOffline: async () => undefined,
    canPlaySound: () => true,
    canVibrate: () => true,
    vibrate: (pattern) => void deviceCalls.vibrationPatterns.push(pattern),
    keepScreenOn: async (on) => on,
    isUrlSafeToOpen: (url) => /^(https?|mailto|tel):/.test(url),
    openUrlExternally: (url) => deviceCalls.openedUrls.push(url) > 0,
    shareText: async (text) => {
      deviceCalls.sharedTextsAndFileNames.push(text);
      return "success";
    },
    shareFile: async (name) => {
      deviceCalls.sharedTextsAndFileNames.push(name);
      return "success";
    },
    saveFile: async (name, content) => void deviceCalls.savedFiles.push({ name, content }),
    pickFiles: async () => [],
    getColorScheme: () => options.colorScheme ?? "light",
    closeKeyboard: () => undefined,
    setRotationAllowed: async () => undefined,
    setFullScreenOnPhone: () => undefined,
    requestHighRefreshRate: async () => true,
    getRefreshRateInfo: async () => ({ currentRefreshRate: 60 }),
  };
  const platform = Object.assign(createLazyServices(context), {
    folder,
    context,
    deviceCalls,
    socketHandlers,
    browserOfConnectedClient: clientBrowser,
    signedInBrowserIds,
    clientDevice,
    getHostWebSocketArgs: (path: string) => ({ url: `ws://localhost:9${path}`, protocols: [] }),
    config: config.client,
    on: context.addHostEventListener,
    callClientRequestHandler: context.requestFromClient,
    setRequestHandler: (requestName: string, handler: (...args: never[]) => unknown) => {
      requestHandlers.set(requestName, handler);
      return () => void requestHandlers.delete(requestName);
    },
    async end() {
      for (const end of shutdownSteps) await end();
      await waitUntilFilesWritten();
      setPlatform(undefined);
      if (!options.folder) await rm(folder, { recursive: true, force: true, maxRetries: 20 });
    },
  }) as unknown as TestPlatform;
  setPlatform(platform);
  return platform;
}
