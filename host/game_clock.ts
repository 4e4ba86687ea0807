import { clock } from "../src/utils/clock.ts";
import type { HostContext } from "./context.ts";

/** The game may hand out an answer that it made a while ago. */
const keptMs = 30_000;
/** The game tells whole seconds. */
const secondMs = 1000;

/**
 * Keeps the clock with the game's, however wrong this machine's is: what the game plans happens by its own. `reply` has
 * just come from the game. The small game runs on this clock already.
 */
export function followGame({ config, emit }: HostContext, reply: Uint8Array) {
  if (config.page.localGame) return;
  const told = /"server_time":\s*(\d+)/.exec(
    Buffer.from(reply.buffer, reply.byteOffset, reply.length).toString("latin1"),
  );
  if (!told) return;
  const machine = clock.now() - clock.offset;
  const least = Number(told[1]) * 1000 - machine;
  if (clock.offset >= least - secondMs && clock.offset <= least + keptMs) return;
  clock.setOffset(least);
  emit("clock", least);
}
