import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { type SandboxInfo, startSandbox } from "../sandbox/main.ts";
import { makePrivateFolder, replaceFile } from "./files/atomic.ts";

/** The small game on the port that it had last time, if that is free: addresses that the player stored go on working. */
export async function startSmallGame(folder: string): Promise<SandboxInfo> {
  const stateFolder = join(folder, "sandbox");
  makePrivateFolder(stateFolder);
  const portFile = join(folder, "host", "game_port");
  const last = Number(await readFile(portFile, "utf8").catch(() => "0"));
  const game = await startSandbox({ stateFolder, port: last }).catch((error) => {
    if (last === 0) throw error;
    return startSandbox({ stateFolder, port: 0 });
  });
  if (game.port !== last) await replaceFile(portFile, String(game.port));
  return game;
}
