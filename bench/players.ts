/*
 * Times reading and using data about other players in this process, without a browser. The test
 * platform's settings are filled first, then the controllers are registered, since loading the
 * stored data is itself measured. The rows are awaited one after another in the order written, so
 * the strength and search rows run when spies and notes have been loaded.
 */
import { createTestPlatform } from "../host/testing.ts";
import { registerAndInitInstance } from "../src/config/registry.ts";
import { FFScouterCacheController } from "../src/providers/ffscouter/ffscouter_cache_controller.ts";
import { PlayerNotesController } from "../src/providers/notes/player_notes_controller.ts";
import { SettingsProvider } from "../src/providers/settings_provider.ts";
import { SpiesController } from "../src/providers/spies/spies_controller.ts";
import { getOwnStatsAndPreferences, getPlayerStrength } from "../src/providers/strength/strength.ts";
import { UserController } from "../src/providers/user_controller.ts";
import { SpiesSearch } from "../src/widgets/spies/spies_search.ts";

export const benchmarkTitle = "What is known of other players: 2,000 spies, 500 notes";

const createIds = (count: number) => Array.from({ length: count }, (_, n) => n + 1);
/**
 * Derives all values from the id, so that reports differ: id 10 gets 10, 20, 30 and 40, and 50 as
 * the total.
 */
const createSpyReport = (id: number) => ({
  ...Object.fromEntries(["strength", "speed", "defense", "dexterity", "total"].map((stat, n) => [stat, id * (n + 1)])),
  update: 1_700_000_000,
  target_name: `Velvet Otter ${id}`,
  target_id: String(id),
});

/**
 * Awaits each run before the next starts. An action may return a plain value or a promise.
 */
async function measureMedianActionDurationText(times: number, run: () => unknown) {
  const durations: number[] = [];
  for (let n = 0; n < times; n++) {
    const start = performance.now();
    await run();
    durations.push(performance.now() - start);
  }
  // With 5 runs this takes index 2, the middle. With 50 it takes index 25, the upper of the two
  // middle values. At least one run is needed.
  return `${durations.sort((one, other) => one - other)[Math.floor(times / 2)]!.toFixed(2)} ms`;
}

export async function runBenchmarkAndGetResults() {
  const platform = await createTestPlatform();
  const notes = createIds(500).map((id) => ({ playerId: String(id), note: `Met at the gym, ${id}`, color: "red" }));
  // Spies are stored as a list with one JSON text each, notes as a single JSON text for the whole
  // list.
  await platform.settings.putAll([
    ["kuvo_ovikSpies", createIds(2_000).map((id) => JSON.stringify(createSpyReport(id)))],
    ["kuvo_playerNotes", JSON.stringify(notes)],
  ]);
  registerAndInitInstance("SettingsProvider", new SettingsProvider()).preferFFScouterOverEstimated = true;
  registerAndInitInstance("UserController", new UserController());
  registerAndInitInstance("FFScouterCacheController", new FFScouterCacheController());
  const rows = [
    {
      what: "Spies read at the start",
      value: await measureMedianActionDurationText(
        5,
        () => registerAndInitInstance("SpiesController", new SpiesController()).whenLoaded,
      ),
      aim: "",
    },
    {
      what: "Notes read at the start",
      value: await measureMedianActionDurationText(
        5,
        () => registerAndInitInstance("PlayerNotesController", new PlayerNotesController()).whenLoaded,
      ),
      aim: "",
    },
    {
      what: "Strength of 300 members, with colours",
      value: await measureMedianActionDurationText(50, () => {
        // Created once per run and shared by the 300 calls, but within the measured time.
        const strengthContext = getOwnStatsAndPreferences();
        // The ids go from 9 to 2,700 in steps of 9. The first 222 (up to 1,998) have a spy report,
        // the other 78 have none.
        return createIds(300).map((n) => getPlayerStrength({ playerId: n * 9, estimate: "2M - 25M" }, strengthContext));
      }),
      aim: "under 5 ms",
    },
    {
      what: "A key in the spies' search",
      value: await measureMedianActionDurationText(50, () => {
        // A new search for each run, so no run can reuse the matches of an earlier search object.
        const search = new SpiesSearch();
        // Of the 2,000 names, 111 contain this text apart from its case: 19, 190 to 199 and 1900
        // to 1999.
        search.setQuery("otter 19");
        return search.matchingSpies;
      }),
      aim: "under 16 ms",
    },
  ];
  await platform.end();
  return rows;
}
