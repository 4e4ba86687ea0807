import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { clock } from "../src/utils/clock.ts";
import { unawaited } from "../src/utils/unawaited.ts";
import type { HostContext } from "./context.ts";
import { replaceFileOrRetryLater } from "./files/atomic_files.ts";

/**
 * Maximum age of replies that the game sends from its cache. If the clock is ahead of all replies for this long, it is
 * wrong, because the game has renewed its cached replies since.
 */
const maxCachedReplyAgeMs = 120_000;
/** The game reports its time in whole seconds. */
const serverTimePrecisionMs = 1000;

/**
 * Restores the clock's offset from the last run and stores each later change. Scheduled notifications rely on it until
 * the first reply of the game corrects the clock.
 */
export async function restoreAndStoreClockOffset({ folder, addHostEventListener }: HostContext) {
  const path = join(folder, "host", "clock");
  const offset = Number(await readFile(path, "utf8").catch(() => "0"));
  if (Number.isFinite(offset)) clock.setOffset(offset);
  addHostEventListener("clock", (change) =>
    unawaited(replaceFileOrRetryLater(path, String(change.offset)), "game's clock"),
  );
}

/** Sets the clock of the host and of the connected client. `offset`: ms by which it is ahead of this computer. */
export function setAndEmitClockOffset({ emitToHostAndClient }: HostContext, offset: number) {
  clock.setOffset(offset);
  emitToHostAndClient("clock", { offset, now: Date.now() });
}

/**
 * Replies since the last one that confirmed the clock, if the clock is ahead of them. `latestStartTime`: the time of the
 * game when this program started, by the reply that gives the latest time for it. `firstReceivedAt`: when the first of
 * the replies arrived, in milliseconds since this program started. Neither changes if this computer's clock is set.
 */
let contradictingReplies: { latestStartTime: number; firstReceivedAt: number } | null = null;

/**
 * Corrects the clock by the server time in a reply from the game, as this computer's clock may be wrong. `durationMs`:
 * how long the request took. The local game already uses this clock.
 */
export function correctClockByReplyBody(context: HostContext, reply: Uint8Array, durationMs: number) {
  if (context.config.client.usesLocalGame) return;
  const serverTime = /"server_time":\s*(\d+)/.exec(
    Buffer.from(reply.buffer, reply.byteOffset, reply.length).toString("latin1"),
  );
  if (!serverTime) return;
  const computerTime = clock.now() - clock.offsetMs;
  // The reply may be old, so the right offset can only be higher.
  const minOffset = Number(serverTime[1]) * 1000 - computerTime;
  const clockLeadMs = clock.offsetMs - minOffset;
  if (clockLeadMs >= -serverTimePrecisionMs && clockLeadMs <= serverTimePrecisionMs + durationMs) {
    contradictingReplies = null;
    return;
  }
  let newOffset = minOffset;
  if (clockLeadMs > 0 && clockLeadMs <= maxCachedReplyAgeMs + durationMs) {
    const runTimeMs = performance.now();
    const startTime = Number(serverTime[1]) * 1000 - runTimeMs;
    contradictingReplies ??= { latestStartTime: startTime, firstReceivedAt: runTimeMs };
    contradictingReplies.latestStartTime = Math.max(contradictingReplies.latestStartTime, startTime);
    if (runTimeMs - contradictingReplies.firstReceivedAt < maxCachedReplyAgeMs) return;
    newOffset = contradictingReplies.latestStartTime + runTimeMs - computerTime;
  }
  contradictingReplies = null;
  setAndEmitClockOffset(context, newOffset);
}
