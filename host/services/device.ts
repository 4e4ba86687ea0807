import { readFile } from "node:fs/promises";
import { connect } from "node:net";
import { freemem, totalmem } from "node:os";
import type { Device, Reachability } from "../../src/platform/device.ts";
import type { HostContext } from "../context.ts";
import { resolvePlace } from "./addresses.ts";

const pingCount = 4;
const pingLimitMs = 2000;
const lookMs = 10_000;

/** Milliseconds until the API's host accepts a connection, or null: echo requests would need the right to send them. */
async function reach({ config }: HostContext): Promise<number | null> {
  const url = new URL(config.game.api);
  const started = performance.now();
  try {
    const port = Number(url.port) || (url.protocol === "https:" ? 443 : 80);
    const place = await resolvePlace(url.hostname, port, config.localNames, true);
    return await new Promise((done) => {
      const socket = connect({ host: place.address, port: place.port, timeout: pingLimitMs });
      const end = (ms: number | null) => {
        socket.destroy();
        done(ms);
      };
      socket.on("connect", () => end(Math.round(performance.now() - started)));
      socket.on("timeout", () => end(null));
      socket.on("error", () => end(null));
    });
  } catch {
    return null;
  }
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
      setTimeZone(zone);
    },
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

/** Background work means the player's local time, not that of the machine. */
export function setTimeZone(zone: string) {
  try {
    new Intl.DateTimeFormat("en", { timeZone: zone });
    process.env.TZ = zone;
  } catch {
    // A zone that this Node.js doesn't know: the machine's own stays.
  }
}

/** Looks only while somebody asked for it once. */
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
      timer ??= setInterval(() => void look(), lookMs).unref();
      return look();
    },
  };
}
