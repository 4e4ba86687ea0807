import { readLocalGamePort } from "../host/local_game.ts";
import type { LoggedRequest } from "../sandbox/control.ts";

const getControlUrl = async (folder: string, call: string) =>
  `http://127.0.0.1:${await readLocalGamePort(folder)}/control/${call}`;

/** Changes the local game of an app with this folder: `await controlGame(folder, "clock", { step: 60 })`. */
export async function controlGame(folder: string, call: string, body: unknown): Promise<unknown> {
  const response = await fetch(await getControlUrl(folder, call), {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  });
  if (!response.ok) throw new Error(`control/${call}: ${response.status} ${await response.text()}`);
  return response.json();
}

/** Returns all requests that the local game has received, from the app and from web pages. */
export async function getGameRequests(folder: string): Promise<LoggedRequest[]> {
  const { visits } = await (await fetch(await getControlUrl(folder, "log"))).json();
  return visits;
}
