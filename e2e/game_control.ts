import { readLastGamePort } from "../host/local_game.ts";
import type { LoggedRequest } from "../sandbox/control.ts";

const getControlUrl = async (dataFolder: string, command: string) =>
  `http://127.0.0.1:${await readLastGamePort(dataFolder)}/control/${command}`;

/** Changes the local game of the app with this data folder: `await controlGame(dataFolder, "clock", { step: 60 })`. */
export async function controlGame(dataFolder: string, command: string, body: unknown): Promise<unknown> {
  const response = await fetch(await getControlUrl(dataFolder, command), {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  });
  if (!response.ok) throw new Error(`control/${command}: ${response.status} ${await response.text()}`);
  return response.json();
}

/** Returns all requests that the local game has received, from the app and from web pages. */
export async function getGameRequests(dataFolder: string): Promise<LoggedRequest[]> {
  const { visits } = await (await fetch(await getControlUrl(dataFolder, "log"))).json();
  return visits;
}
