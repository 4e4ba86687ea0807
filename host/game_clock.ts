import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { clock } from "../src/utils/clock.ts";
import { unawaited } from "../src/utils/unawaited.ts";
import type { HostContext } from "./context.ts";
import { replaceFile } from "./files/atomic_files.ts";

/** Maximum age of a cached reply from the game. */
const maxCachedReplyAgeMs = 35_000;
/** The game reports its time in whole seconds. */
const serverTimePrecisionMs = 1000;

/**
 * Restores the clock offset of the last run and stores each later change. Notifications rely on the stored offset until
 * the game has been asked for its time.
 */
export async function restoreGameClock({ folder, on }: HostContext) {
  const path = join(folder, "host", "clock");
  const offset = Number(await readFile(path, "utf8").catch(() => "0"));
  if (Number.isFinite(offset)) clock.setOffset(offset);
  on("clock", (change) => unawaited(replaceFile(path, String(change.offset)), "game's clock"));
}

export function setClockOffset({ emit }: HostContext, offset: number) {
  clock.setOffset(offset);
  emit("clock", { offset, now: Date.now() });
}

/**
 * Corrects the clock by the server time in a reply from the game, as this computer's clock may be wrong. `durationMs`:
 * how long the request took. The local game already uses this clock.
 */
export function syncClockWithGame(context: HostContext, reply: Uint8Array, durationMs: number) {
  if (context.config.client.usesLocalGame) return;
  const serverTime = /"server_time":\s*(\d+)/.exec(
    Buffer.from(reply.buffer, reply.byteOffset, reply.length).toString("latin1"),
  );
  if (!serverTime) return;
  const computerTime = clock.now() - clock.offsetMs;
  const minOffset = Number(serverTime[1]) * 1000 - computerTime;
  if (
    clock.offsetMs >= minOffset - serverTimePrecisionMs &&
    clock.offsetMs <= minOffset + maxCachedReplyAgeMs + durationMs
  )
    return;
  setClockOffset(context, minOffset);
}
