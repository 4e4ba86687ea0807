/*
 * Times the war roster's controller in this process, with made-up replies in place of the game's
 * API. The replies are put in place before the controller exists, then three factions are added
 * and sorted. A MobX observer reads the filtered list throughout, so an action that changes the
 * list also pays for computing it again. The rows run in the order written and share one
 * controller, so each starts from the state that the previous one left.
 */
import { autorun } from "mobx";
import { createTestPlatform } from "../host/testing.ts";
import { registerAndInitInstance } from "../src/config/registry.ts";
import { AttackModel } from "../src/models/chaining/attack_model.ts";
import { FactionModel } from "../src/models/faction/faction_model.ts";
import { ApiCallsV1 } from "../src/providers/api/api_calls_v1.ts";
import { ApiError } from "../src/providers/api/api_error.ts";
import { SettingsProvider } from "../src/providers/settings_provider.ts";
import { UserController } from "../src/providers/user_controller.ts";
import { WarController } from "../src/providers/war/war_controller.ts";
import { clock, taskTicker } from "../src/utils/clock.ts";
import { readJsonObject } from "../src/utils/exact_json.ts";

export const benchmarkTitle = "The war roster: three factions of 100";

const memberStates = ["Okay", "Hospital", "Traveling", "Jail"];
/**
 * Spreads states and times by id. Member 5 has 5 % 4 = 1, so is in hospital for another 35
 * seconds, and was last active 5 seconds ago, now offline.
 */
const createMember = (id: number) => {
  const state = memberStates[id % 4]!;
  const until = state === "Okay" ? 0 : clock.getEpochSeconds() + id * 7;
  return {
    name: `Velvet Otter ${id}`,
    level: id % 100,
    days_in_faction: 9,
    last_action: { status: id % 3 ? "Offline" : "Online", timestamp: clock.getEpochSeconds() - id, relative: "now" },
    status: {
      description: state === "Traveling" ? "Traveling to Japan" : state,
      details: "",
      state,
      color: state === "Okay" ? "green" : "red",
      until,
    },
    position: "Member",
  };
};
const createFactionJsonText = (id: number) => {
  // Ids of different factions don't overlap: faction 2 has 2000 to 2099. The members' data depends
  // only on n and the clock.
  const members = Array.from({ length: 100 }, (_, n) => [String(id * 1000 + n), createMember(n)]);
  return JSON.stringify({ ID: id, name: "Fox & Thistle", members: Object.fromEntries(members) });
};
/**
 * The 100 attacks hit ids 1000 to 1099, which are exactly the members of faction 1.
 */
const createAttack = (id: number) => ({
  attacker_id: 7,
  defender_id: 1000 + id,
  result: "Hospitalized",
  respect_gain: 2.5,
  modifiers: { fair_fight: 2 },
});

/** Returns the median duration of several runs. */
async function measureMedianActionDurationText(times: number, run: (turn: number) => unknown) {
  const durations: number[] = [];
  for (let turn = 0; turn < times; turn++) {
    const start = performance.now();
    await run(turn);
    durations.push(performance.now() - start);
  }
  // For 20 runs this is index 10 and for 60 runs index 30, the upper of the two middle values.
  return `${durations.sort((one, other) => one - other)[Math.floor(times / 2)]!.toFixed(2)} ms`;
}

export async function runBenchmarkAndGetResults() {
  const platform = await createTestPlatform();
  registerAndInitInstance("SettingsProvider", new SettingsProvider());
  registerAndInitInstance("UserController", new UserController());
  const attacks = readJsonObject(
    JSON.stringify({ attacks: Object.fromEntries(Array.from({ length: 100 }, (_, n) => [`a${n}`, createAttack(n)])) }),
  );
  // Resolves with an error object and doesn't reject, so callers get it as a value.
  const failRequest = async () => new ApiError();
  Object.assign(ApiCallsV1, {
    getAttacks: async () => AttackModel.fromJson(attacks),
    getOwnPersonalStats: failRequest,
    getOwnProfileBasic: failRequest,
    // Builds and parses the text at each call, so its times follow the clock, and both steps count
    // towards a measured update.
    getFaction: async (id: string) => FactionModel.fromJson(readJsonObject(createFactionJsonText(Number(id)))),
  });
  const war = registerAndInitInstance("WarController", new WarController());
  for (const id of ["1", "2", "3"]) await war.addFaction(id);
  war.changeSettings({ weightLevel: 0.5, weightHospitalTime: -0.5 });
  war.sortTargets("smartScore");
  let shownCount = 0;
  // Runs once immediately and again whenever something it has read changes, before the changing
  // action returns to its caller.
  const stopObserving = autorun(() => {
    shownCount = war.filteredMembers.length;
  });
  const rows = [
    {
      what: "A quick update, from the game's answers to the list in its order",
      value: await measureMedianActionDurationText(20, () => war.memberUpdater.updateAllQuickly()),
      aim: "under 100 ms",
    },
    {
      what: "A switch above the roster",
      value: await measureMedianActionDurationText(60, (turn) => war.setOnlineFilter((turn % 3) as 0 | 1 | 2)),
      aim: "under 50 ms",
    },
    {
      what: "One member's news",
      value: await measureMedianActionDurationText(60, (turn) => war.pinMember(war.members[turn]!.memberId, true)),
      aim: "under 16 ms",
    },
    {
      what: "A minute later",
      value: await measureMedianActionDurationText(60, () => {
        // The clock has to move before the tasks run, as it decides which are due. The members'
        // times end at most 99 * 7 = 693 seconds after their reply was made, so 12 steps pass them
        // all.
        clock.step(60_000);
        taskTicker.runDueTasks();
      }),
      aim: "under 4 ms",
    },
  ];
  // Guards against measuring an empty list, which would make the times meaningless.
  if (shownCount === 0) throw new Error("nobody was shown");
  stopObserving();
  await platform.end();
  return rows;
}
