import { readFile } from "node:fs/promises";
import { connect, type Socket } from "node:net";
import { freemem, totalmem } from "node:os";
import { join } from "node:path";
import type { Device, Reachability } from "../../src/platform/device.ts";
import type { HostContext } from "../context.ts";
import { readIfThere, replaceFile } from "../files/atomic.ts";
import { lookupOf, resolvePlace } from "./addresses.ts";

const pingCount = 4;
const pingLimitMs = 2000;
const lookMs = 10_000;

/** Milliseconds until the API's host accepts a connection, or null: echo requests would need the right to send them. */
async function reach({ config }: HostContext): Promise<number | null> {
  const url = new URL(config.game.api);
  const port = Number(url.port) || (url.protocol === "https:" ? 443 : 80);
  return new Promise((done) => {
    let socket: Socket | undefined;
    const end = (ms: number | null) => {
      clearTimeout(limit);
      socket?.destroy();
      done(ms);
    };
    // Without a network the name service may be silent for long.
    const limit = setTimeout(() => end(null), pingLimitMs);
    resolvePlace(url.hostname, port, config.localNames, true)
      .then((place) => {
        const started = performance.now();
        socket = connect({ host: url.hostname, port: place.port, lookup: lookupOf(place) });
        socket.on("connect", () => end(Math.round(performance.now() - started)));
        socket.on("error", () => end(null));
      })
      .catch(() => end(null));
  });
}

export function createDevice(context: HostContext): Device {
  const { brand, model, buildId, apiLevel } = context.config.device;
  return {
    info: async () => ({ apiLevel, brand, model, buildId }),
    async appMemory() {
      const memory = process.memoryUsage();
      return {
        dalvikPss: memory.heapUsed,
        nativePss: memory.external + memory.arrayBuffers,
        otherPss: Math.max(0, memory.rss - memory.heapUsed - memory.external - memory.arrayBuffers),
        totalPss: memory.rss,
      };
    },
    async deviceMemory() {
      const available = /MemAvailable:\s+(\d+)/.exec(await readFile("/proc/meminfo", "utf8").catch(() => ""))?.[1];
      return { totalMem: totalmem(), availMem: available ? Number(available) * 1024 : freemem() };
    },
    async setTimeZone(zone) {
      if (zone === process.env.TZ || !takeTimeZone(zone)) return;
      await replaceFile(zoneFile(context), zone);
    },
    newWayIn: async () => context.newWayIn(),
    async ping() {
      const trips: (number | null)[] = [];
      for (let i = 0; i < pingCount; i++) {
        if (i > 0) await new Promise((next) => setTimeout(next, 1000));
        trips.push(await reach(context));
      }
      return trips;
    },
  };
}

const zoneFile = ({ folder }: HostContext) => join(folder, "host", "time_zone");

/** False: this Node.js doesn't know the zone, and the one in use stays. */
function takeTimeZone(zone: string): boolean {
  try {
    new Intl.DateTimeFormat("en", { timeZone: zone });
    process.env.TZ = zone;
    return true;
  } catch {
    return false;
  }
}

/** Background work means the player's local time, not that of the machine, also before a page says it again. */
export async function restoreTimeZone(context: HostContext) {
  const stored = await readIfThere(zoneFile(context));
  if (stored) takeTimeZone(Buffer.from(stored).toString());
}

/** Looks from the first question on, as long as a page is there to be told. */
export function createReachability(context: HostContext): Reachability {
  let last: boolean | undefined;
  let timer: NodeJS.Timeout | undefined;
  const look = async () => {
    const online = (await reach(context)) !== null;
    if (last !== undefined && online !== last) context.emit("reachability", online);
    last = online;
    return online;
  };
  context.atEnd(() => clearInterval(timer));
  return {
    isOnline() {
      timer ??= setInterval(() => void (context.pageIsOpen() && look()), lookMs).unref();
      return look();
    },
  };
}
