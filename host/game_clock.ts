import { readFile } from "node:fs/promises";
import type { IncomingHttpHeaders } from "node:http";
import { join } from "node:path";
import { clock } from "../src/utils/clock.ts";
import { unawaited } from "../src/utils/unawaited.ts";
import type { HostContext } from "./context.ts";
import { replaceFileOrRetryLater } from "./files/atomic_files.ts";

/** Servers report their time in whole seconds. */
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
 * Returns when the game sent the reply, in epoch milliseconds. The time in the body is only used if the header is
 * missing, as the game may have taken the body from its cache. Null: the reply contains no time or comes from an HTTP
 * cache.
 */
function getSendTime({ date, age }: IncomingHttpHeaders, body: Uint8Array): number | null {
  if (Number(age) > 0) return null;
  const dateHeaderTime = Date.parse(date ?? "");
  if (Number.isFinite(dateHeaderTime)) return dateHeaderTime;
  const text = Buffer.from(body.buffer, body.byteOffset, body.length).toString("latin1");
  const [, seconds] = /"server_time":\s*(\d+)/.exec(text) ?? [];
  return seconds === undefined ? null : Number(seconds) * 1000;
}

/**
 * Corrects the clock by a reply from the game, as this computer's clock may be wrong. `durationMs`: how long the request
 * took. The local game already uses this clock.
 */
export function correctClockByReply(
  context: HostContext,
  headers: IncomingHttpHeaders,
  body: Uint8Array,
  durationMs: number,
) {
  if (context.config.client.usesLocalGame) return;
  const sentAt = getSendTime(headers, body);
  if (sentAt === null) return;
  const clockLeadMs = clock.now() - sentAt;
  if (clockLeadMs < -serverTimePrecisionMs || clockLeadMs > serverTimePrecisionMs + durationMs)
    setAndEmitClockOffset(context, clock.offsetMs - clockLeadMs);
}
