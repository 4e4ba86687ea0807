import { lastGamePort } from "../host/small_game.ts";

/** Changes the small game of an app that runs on this folder: `await game(folder, "clock", { step: 60 })`. */
export async function game(folder: string, call: string, body: unknown): Promise<unknown> {
  const reply = await fetch(`http://127.0.0.1:${await lastGamePort(folder)}/control/${call}`, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  });
  if (!reply.ok) throw new Error(`control/${call}: ${reply.status} ${await reply.text()}`);
  return reply.json();
}
