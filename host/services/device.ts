import { readFile } from "node:fs/promises";
import { connect, type Socket } from "node:net";
import { freemem, totalmem } from "node:os";
import { join } from "node:path";
import type { GameApiReachabilityService, HostComputerService } from "../../src/platform/device.ts";
import type { HostContext } from "../context.ts";
import { readFileBytesIfExists, replaceFileOrRetryLater } from "../files/atomic_files.ts";
import { createFixedLookup, resolveHost } from "./resolve_host.ts";

const pingCount = 4;
const pingTimeoutMs = 2000;
const reachabilityCheckIntervalMs = 10_000;

/**
 * Returns the ms until the game's API host accepts a connection, or null if it doesn't. A real ping would need special
 * rights.
 */
async function measureApiConnectMs({ config }: HostContext): Promise<number | null> {
  const url = new URL(config.game.api);
  const port = Number(url.port) || (url.protocol === "https:" ? 443 : 80);
  return new Promise((done) => {
    let socket: Socket | undefined;
    const finish = (ms: number | null) => {
      clearTimeout(timeout);
      socket?.destroy();
      done(ms);
    };
    // Limits the whole measurement, as a DNS request may take very long without a network.
    const timeout = setTimeout(() => finish(null), pingTimeoutMs);
    resolveHost(url.hostname, port, config.addressesByHostName, true)
      .then((resolvedAddress) => {
        const startedAt = performance.now();
        socket = connect({
          host: url.hostname,
          port: resolvedAddress.port,
          lookup: createFixedLookup(resolvedAddress),
        });
        socket.on("connect", () => finish(Math.round(performance.now() - startedAt)));
        socket.on("error", () => finish(null));
      })
      .catch(() => finish(null));
  });
}

export function createHostComputerService(context: HostContext): HostComputerService {
  const { brand, model, buildId, apiLevel } = context.config.simulatedPhone;
  return {
    getSimulatedPhone: async () => ({ apiLevel, brand, model, buildId }),
    async getHostProcessMemory() {
      const memory = process.memoryUsage();
      return {
        dalvikPss: memory.heapUsed,
        nativePss: memory.external + memory.arrayBuffers,
        otherPss: Math.max(0, memory.rss - memory.heapUsed - memory.external - memory.arrayBuffers),
        totalPss: memory.rss,
      };
    },
    async getHostComputerMemory() {
      const availableKb = /MemAvailable:\s+(\d+)/.exec(await readFile("/proc/meminfo", "utf8").catch(() => ""))?.[1];
      return { totalMem: totalmem(), availMem: availableKb ? Number(availableKb) * 1024 : freemem() };
    },
    async setTimeZone(zone) {
      if (zone === process.env.TZ || !trySetHostTimeZone(zone)) return;
      await replaceFileOrRetryLater(getSavedTimeZoneFilePath(context), zone);
    },
    createSignInUrl: async () => context.createSignInUrl(),
    async measureApiPings() {
      const roundTripsMs: (number | null)[] = [];
      for (let i = 0; i < pingCount; i++) {
        if (i > 0) await new Promise((next) => setTimeout(next, 1000));
        roundTripsMs.push(await measureApiConnectMs(context));
      }
      return roundTripsMs;
    },
  };
}

const getSavedTimeZoneFilePath = ({ sharedFolder }: HostContext) => join(sharedFolder, "host", "time_zone");

/** Sets the time zone of this process. Returns false if Node.js doesn't know the zone. */
function trySetHostTimeZone(zone: string): boolean {
  try {
    new Intl.DateTimeFormat("en", { timeZone: zone });
    process.env.TZ = zone;
    return true;
  } catch {
    return false;
  }
}

/**
 * Restores the user's time zone from the last run, so that background work uses local times before a client connects.
 */
export async function applyTimeZoneOfLastRun(context: HostContext) {
  const storedTimeZone = await readFileBytesIfExists(getSavedTimeZoneFilePath(context));
  if (storedTimeZone) trySetHostTimeZone(Buffer.from(storedTimeZone).toString());
}

/**
 * Checks whether the internet is reachable. After the first call, the check is repeated regularly while a client is
 * connected.
 */
export function createGameApiReachabilityService(context: HostContext): GameApiReachabilityService {
  let wasOnline: boolean | undefined;
  let timer: NodeJS.Timeout | undefined;
  const checkOnline = async () => {
    const isReachable = (await measureApiConnectMs(context)) !== null;
    if (wasOnline !== undefined && isReachable !== wasOnline)
      context.emitToHostAndClient("gameReachability", isReachable);
    wasOnline = isReachable;
    return isReachable;
  };
  context.onShutdown(() => clearInterval(timer));
  return {
    isGameReachable() {
      timer ??= setInterval(
        () => void (context.isClientConnected() && checkOnline()),
        reachabilityCheckIntervalMs,
      ).unref();
      return checkOnline();
    },
  };
}
