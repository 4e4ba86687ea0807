/*
 * Times how long it takes to turn the JSON text of a reply into a model. Both texts are built once
 * when the module loads, so creating them isn't measured. Each run parses its text again from the
 * start, which makes the result the cost of parsing and of building the model together.
 */
import { FactionModel } from "../src/models/faction/faction_model.ts";
import { ItemsModel } from "../src/models/items/items_model.ts";
import { readJsonObject } from "../src/utils/exact_json.ts";

export const benchmarkTitle = "Reading replies of the game";

/**
 * Keys count up from the first id, while the callback gets n from 0. With a first id of 1, the
 * record under key 1 is made with n = 0.
 */
const createRecordsById = (count: number, firstId: number, createRecord: (n: number) => object) =>
  Object.fromEntries(Array.from({ length: count }, (_, n) => [firstId + n, createRecord(n)]));

/**
 * The leader and co-leader have the ids of the first two members, 2000000 and 2000001, so both can
 * be found in the list.
 */
const factionJsonText = JSON.stringify({
  ID: 8501,
  name: "The Lamplighters",
  tag: "LAMP",
  leader: 2000000,
  "co-leader": 2000001,
  respect: 4_800_000,
  age: 3100,
  best_chain: 25_000,
  members: createRecordsById(100, 2_000_000, (n) => ({
    name: `Velvet Otter ${n}`,
    level: n + 1,
    days_in_faction: n * 11,
    last_action: { status: "Offline", timestamp: 1_768_000_000 - n, relative: `${n} minutes ago` },
    status: {
      description: "In hospital for 12 minutes",
      details: "Lost a duel",
      state: "Hospital",
      color: "red",
      until: 1,
    },
    position: "Lantern Bearer",
  })),
});

/**
 * Prices grow with n: item 1 costs 0 to buy, item 1300 costs 1,299 * 100 = 129,900.
 */
const itemsJsonText = JSON.stringify({
  items: createRecordsById(1300, 1, (n) => ({
    name: `Left-handed Teacup, series ${n}`,
    description: "A teacup that only some hands can hold. ".repeat(3),
    effect: "",
    requirement: "",
    type: "Defensive",
    weapon_type: null,
    buy_price: n * 100,
    sell_price: n * 70,
    market_value: n * 93,
    circulation: 120_000 + n,
    image: `https://www.zendra.com/images/items/${n}/large.png`,
    coverage: { "Full Body Coverage": 11.5, "Heart Coverage": 100, "Head Coverage": 0 },
    tradeable: true,
  })),
});

/** Returns the median duration of many runs, as the app reads such replies again and again. */
function measureMedianActionDurationText(readRecord: () => unknown): string {
  // Runs are synchronous. A promise returned by the action would not be awaited, and only its
  // creation would be timed.
  const times = Array.from({ length: 41 }, () => {
    const start = performance.now();
    readRecord();
    return performance.now() - start;
  }).sort((a, b) => a - b);
  // Index 20 is the middle of 41 sorted times, with 20 on either side, so it has to change with
  // the number of runs.
  return `${times[20]!.toFixed(1)} ms`;
}

export async function runBenchmarkAndGetResults() {
  return [
    {
      what: "A faction of 100 members",
      value: measureMedianActionDurationText(() => FactionModel.fromJson(readJsonObject(factionJsonText))),
      aim: "5 ms",
    },
    {
      what: "A catalogue of 1,300 items",
      value: measureMedianActionDurationText(() => ItemsModel.fromJson(readJsonObject(itemsJsonText))),
      aim: "40 ms",
    },
  ];
}
