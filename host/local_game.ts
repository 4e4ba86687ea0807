import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { type RunningSandbox, startSandbox } from "../sandbox/main.ts";
import { errorText, log } from "../src/utils/log.ts";
import { makePrivateFolder, replaceFileOrRetryLater } from "./files/atomic_files.ts";

const getPortFilePath = (folder: string) => join(folder, "host", "game_port");

/** Returns the port that this data folder's local game uses or last used. 0: it has never run. */
export const readLastGamePort = async (folder: string) =>
  Number(await readFile(getPortFilePath(folder), "utf8").catch(() => "0"));

/** Starts the local game in this process, on its former port if that is free, so that stored addresses stay valid. */
export async function startLocalGameInHost(folder: string): Promise<RunningSandbox> {
  const stateFolder = join(folder, "sandbox");
  makePrivateFolder(stateFolder);
  const lastPort = await readLastGamePort(folder);
  const game = await startSandbox({ stateFolder, port: lastPort }).catch((error) => {
    if (lastPort === 0) throw error;
    return startSandbox({ stateFolder, port: 0 });
  });
  if (game.port !== lastPort) {
    const portWritten = replaceFileOrRetryLater(getPortFilePath(folder), String(game.port));
    await portWritten.catch((error) => log(`The game's port can't be kept: ${errorText(error)}`, "host"));
  }
  return game;
}
