import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { type SandboxInfo, startSandbox } from "../sandbox/main.ts";
import { errorText, log } from "../src/utils/log.ts";
import { makePrivateFolder, replaceFile } from "./files/atomic.ts";

const portFileIn = (folder: string) => join(folder, "host", "game_port");

/** Where the small game of this folder's host listens, or did last; 0: it never ran. */
export const lastGamePort = async (folder: string) =>
  Number(await readFile(portFileIn(folder), "utf8").catch(() => "0"));

/** The small game on the port that it had last time, if that is free: addresses that the player stored go on working. */
export async function startSmallGame(folder: string): Promise<SandboxInfo> {
  const stateFolder = join(folder, "sandbox");
  makePrivateFolder(stateFolder);
  const last = await lastGamePort(folder);
  const game = await startSandbox({ stateFolder, port: last }).catch((error) => {
    if (last === 0) throw error;
    return startSandbox({ stateFolder, port: 0 });
  });
  if (game.port !== last) {
    const kept = replaceFile(portFileIn(folder), String(game.port));
    await kept.catch((error) => log(`The game's port can't be kept: ${errorText(error)}`, "host"));
  }
  return game;
}
