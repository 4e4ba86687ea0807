/**
 * Prints what the game says about the user, requested through the app's own API client. The environment variable
 * KUVO_KEY can replace the app's API key. It isn't an option, as other accounts on this computer can read a command's
 * options.
 * Requests go to the configured game. Without one, they go to the local game of the running host, or to a new local
 * game.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { parseArgs } from "node:util";
import { startSandbox } from "../../sandbox/main.ts";
import { provide } from "../../src/config/registry.ts";
import { type Platform, setPlatform } from "../../src/platform/platform.ts";
import { ApiCallerController } from "../../src/providers/api/api_caller_controller.ts";
import { ApiCallsV1 } from "../../src/providers/api/api_calls_v1.ts";
import { ApiCallsV2 } from "../../src/providers/api/api_calls_v2.ts";
import { ApiError } from "../../src/providers/api/api_error.ts";
import { UserController } from "../../src/providers/user_controller.ts";
import { intOrUndefined, objectOrUndefined } from "../../src/utils/exact_json.ts";
import { errorText, redirectLogTo } from "../../src/utils/log.ts";
import {
  createHostConfigFromFile,
  findConfigFile,
  isRealGameConfigured,
  type LocalGameServer,
} from "../configuration.ts";
import type { HostContext } from "../context.ts";
import { readLastGamePort } from "../local_game.ts";
import { getPlayerFolder, readStoredApiKey } from "../player_folder.ts";
import { createLazyServices } from "../services.ts";

const printLine = (text = "") => process.stdout.write(`${text}\n`);

const usageText = `Prints what the game tells you: npm run ask -- [ITEM] [options]

ITEM           The id of an item whose market to read
--data FOLDER  The data folder that the app was started with
--config FILE  The configuration file that it was started with

For another key than the app's, set KUVO_KEY.
`;

/**
 * Returns only for a valid command line. Otherwise it prints the usage and ends the process, with
 * code 0 if help was asked for and 2 if not.
 */
function readOptions() {
  try {
    const { values, positionals } = parseArgs({
      allowPositionals: true,
      options: { data: { type: "string" }, config: { type: "string" }, help: { type: "boolean" } },
    });
    const [item = "1", ...otherArguments] = positionals;
    // The item must consist of digits alone, so "12a" or a second argument leads to the usage
    // text. Without an argument, item 1 is read.
    if (!values.help && /^\d+$/.test(item) && otherArguments.length === 0) return { ...values, item: Number(item) };
    process.stdout.write(usageText);
    process.exit(values.help ? 0 : 2);
  } catch (error) {
    // Keeps the first sentence of the parser's message; the usage text below takes the place of
    // further hints.
    process.stderr.write(`${errorText(error).split(". ")[0]}\n\n${usageText}`);
    process.exit(2);
  }
}

const { item: itemId, data, config: configOption } = readOptions();
const dataFolder = resolve(data ?? process.env.KUVO_DATA ?? join(homedir(), ".zendra-kuvo"));

/** Returns the local game of the host that uses this data folder, if it is running. */
async function findRunningLocalGame(): Promise<LocalGameServer | null> {
  const port = await readLastGamePort(getPlayerFolder(dataFolder, true));
  if (port === 0) return null;
  // The stored port may be out of date. A refused connection and an error status both count as no
  // running game.
  const clockResponse = await fetch(`http://127.0.0.1:${port}/control/clock`).catch(() => null);
  // The player's key isn't known here, so it has to come from KUVO_KEY or the player folder.
  return clockResponse?.ok ? { port, firstPlayerApiKey: "" } : null;
}

/** Starts a local game whose folder is deleted when it closes. */
async function startTemporaryLocalGame() {
  // A fresh folder for each run keeps this game's state apart from the app's data.
  const folder = await mkdtemp(join(tmpdir(), "kuvo-ask-"));
  const localGame = await startSandbox({ stateFolder: folder });
  return {
    ...localGame,
    // Replaces the game's own close, which must finish before the folder under it is deleted.
    async close() {
      await localGame.close();
      await rm(folder, { recursive: true, force: true });
    },
  };
}

/** Prints a heading and returns the record for the caller to print. After an error, prints it and returns null. */
function getResultOrPrintError<T>(heading: string, result: T | ApiError | null): T | null {
  printLine(`\n${heading}`);
  if (result === null) printLine("  Nothing to read");
  if (!(result instanceof ApiError)) return result;
  printLine(`  Error ${result.errorId}: ${result.zendraErrorDetails}`);
  if (result.kuvoErrorDetails) printLine(`  ${result.kuvoErrorDetails.replaceAll("\n", "\n  ")}`);
  // Sets the exit code without ending the process, so the remaining sections are still printed. A
  // null result leaves the code unchanged.
  process.exitCode = 1;
  return null;
}

/**
 * Prints the sections one after the other, so each heading stands above its own lines. A failed
 * section doesn't stop the next; only the faction depends on the profile, which supplies its id.
 */
async function printGameData(itemId: number) {
  const player = getResultOrPrintError("Own profile", await ApiCallsV1.getOwnProfileBasic());
  if (player) {
    printLine(
      `  ${player.name} [${player.playerId}], level ${player.level}, ${player.rank}: ${player.status?.description}`,
    );
    for (const bar of ["energy", "nerve", "happy", "life"] as const) {
      printLine(`  ${bar.padEnd(6)} ${player[bar]?.current} of ${player[bar]?.maximum}`);
    }
  }

  const factionId = player?.faction?.factionId;
  if (factionId) {
    const faction = getResultOrPrintError("Faction", await ApiCallsV1.getFaction(String(factionId)));
    if (faction) {
      printLine(`  ${faction.name} [${faction.ID}], respect ${faction.respect}, ${faction.members.size} members`);
      for (const [id, { name, level, status }] of faction.members)
        printLine(`  ${name} [${id}], ${level}: ${status.description}`);
    }
  }

  const market = getResultOrPrintError(
    `Market of item ${itemId}`,
    await ApiCallsV2.getMarketItemApi_v2({ id: itemId }),
  );
  if (market) {
    const { item: sold, listings } = market.itemmarket;
    printLine(`  ${sold.name}, ${sold.type}, $${sold.averagePrice} on average`);
    // Shows at most the first five listings, in the order of the reply.
    for (const listing of listings.slice(0, 5)) {
      printLine(
        `  ${intOrUndefined(objectOrUndefined(listing)?.get("amount"))} at $${intOrUndefined(objectOrUndefined(listing)?.get("price"))}`,
      );
    }
  }

  const calendar = getResultOrPrintError("Calendar", await ApiCallsV2.getZendraCalendar_v2());
  // Competitions come before events, without sorting by date. After an error both lists are empty
  // and nothing is printed.
  for (const { title, start } of [...(calendar?.calendar.competitions ?? []), ...(calendar?.calendar.events ?? [])]) {
    // The start is in seconds, whereas Date expects milliseconds. The output is in UTC: 86400
    // gives "1970-01-02 00:00".
    printLine(`  ${new Date(start * 1000).toISOString().slice(0, 16).replace("T", " ")} ${title}`);
  }
}

// Ends quietly when the reader of the output goes away, for example when it is piped to a program
// that stops early.
process.stdout.on("error", () => process.exit());
// Prints only the first line of log entries, without stack traces.
redirectLogTo(({ text }) => process.stderr.write(`${text.split("\n")[0]}\n`));
try {
  const configPath = configOption ?? findConfigFile(dataFolder);
  const isLocalGame = !isRealGameConfigured(configPath);
  const runningLocalGame = isLocalGame ? await findRunningLocalGame() : null;
  // Starts a game only if the configuration names no real one and none is running, so at most one
  // of the two variables is set.
  const newLocalGame = isLocalGame && !runningLocalGame ? await startTemporaryLocalGame() : null;
  const config = createHostConfigFromFile(configPath, runningLocalGame ?? newLocalGame);
  // The context holds nothing but these two members. A service that reads another one gets
  // undefined, which the cast hides from the type checker.
  const context = { config, emitToHostAndClient: () => undefined } as Partial<HostContext> as HostContext;
  setPlatform(Object.assign(createLazyServices(context), { config: config.client }) as unknown as Platform);
  // KUVO_KEY takes precedence, then the stored key, then the first player of a newly started game.
  // An empty stored key counts as none because of the "||".
  const apiKey =
    process.env.KUVO_KEY ??
    ((await readStoredApiKey(getPlayerFolder(dataFolder, isLocalGame))) || newLocalGame?.firstPlayerApiKey);
  if (!apiKey) throw new Error("The app has no key yet; set KUVO_KEY");
  provide("ApiCallerController", () => new ApiCallerController());
  provide("UserController", () => Object.assign(new UserController(), { apiKey }));
  try {
    await printGameData(itemId);
  } finally {
    // Runs also when printing throws; otherwise the temporary game would keep running and its
    // folder would stay behind.
    await newLocalGame?.close();
  }
} catch (error) {
  printLine(errorText(error));
  process.exitCode = 1;
}
