import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startSandbox } from "../sandbox/main.ts";

const domain = "zendra.test";

export interface RealGameStandIn {
  /** API key of the game's first player. */
  apiKey: string;
  /** Base URL of the page that controls the game: `fetch(controlUrl + "clock", ...)`. */
  controlUrl: string;
  /** Content of the app's configuration file: only the game's two addresses, as most players have it. */
  config: { game: { api: string; site: string } };
  /** Environment variables with which the host finds the game. */
  hostEnvironment: Record<string, string>;
  close(): Promise<void>;
}

/**
 * Starts a local game for `startApp({ realGame })`, which the app takes for the real one: it has other host names, and
 * nothing else is configured, so all other services are off. Unlike the real game, its addresses are http.
 */
export async function startRealGameStandIn(): Promise<RealGameStandIn> {
  const stateFolder = mkdtempSync(join(tmpdir(), "kuvo-real-game-"));
  const game = await startSandbox({ stateFolder, domain });
  return {
    apiKey: game.firstPlayerApiKey,
    controlUrl: `http://127.0.0.1:${game.port}/control/`,
    config: { game: { api: `http://api.${domain}`, site: `http://www.${domain}` } },
    hostEnvironment: { KUVO_TEST_HOSTS: JSON.stringify(game.addressesByHostName) },
    async close() {
      await game.close();
      await rm(stateFolder, { recursive: true, force: true, maxRetries: 20 });
    },
  };
}
