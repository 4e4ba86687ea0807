import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { clock } from "../src/utils/clock.ts";
import { unawaited } from "../src/utils/unawaited.ts";
import type { HostContext } from "./context.ts";
import { replaceFile } from "./files/atomic.ts";

/** The game may hand out an answer that it made half a minute ago. */
const keptMs = 35_000;
/** The game tells whole seconds. */
const secondMs = 1000;

/** Until the game has answered, alerts go by what it told the last run: with no page open nobody asks it. */
export async function keepGameClock({ folder, on }: HostContext) {
  const path = join(folder, "host", "clock");
  const offset = Number(await readFile(path, "utf8").catch(() => "0"));
  if (Number.isFinite(offset)) clock.setOffset(offset);
  on("clock", (told) => unawaited(replaceFile(path, String(told.offset)), "game's clock"));
}

export function setClock({ emit }: HostContext, offset: number) {
  clock.setOffset(offset);
  emit("clock", { offset, now: Date.now() });
}

/**
 * Keeps the clock with the game's, however wrong this machine's is: what the game plans happens by its own. `reply` has
 * just come from the game, `tookMs` after it was asked for. The small game runs on this clock already.
 */
export function followGame(context: HostContext, reply: Uint8Array, tookMs: number) {
  if (context.config.page.localGame) return;
  const told = /"server_time":\s*(\d+)/.exec(
    Buffer.from(reply.buffer, reply.byteOffset, reply.length).toString("latin1"),
  );
  if (!told) return;
  const machine = clock.now() - clock.offset;
  const least = Number(told[1]) * 1000 - machine;
  if (clock.offset >= least - secondMs && clock.offset <= least + keptMs + tookMs) return;
  setClock(context, least);
}
