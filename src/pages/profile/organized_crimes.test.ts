import { expect, test } from "vitest";
import { FactionCrimesModel } from "../../models/faction/faction_crimes_model.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { advisoryOfCrimes, crimeOfEvents } from "./organized_crimes.ts";

const now = 1_700_000_000;
const crime = (ready: number, states: string[], initiated = 0) => {
  const participants = states.map((state, place) => ({ [place + 1]: { state } }));
  const crimes = { 8: { crime_name: "Heist", initiated, time_ready: now + ready, participants } };
  return FactionCrimesModel.fromJson(readJsonObject(JSON.stringify({ crimes }))).crimes!.values();
};

test.each([
  ["OC will be ready @ then", crime(60, ["Okay", "Hospital"])],
  ["OC and all participants are ready!", crime(-60, ["Okay", "Okay"])],
  ["OC is ready, but 1 participant is not!", crime(-60, ["Okay", "Jail"])],
  ["OC is ready, but 2 participants are not!", crime(-60, ["Okay", "Jail", "Traveling"])],
  [undefined, crime(-60, ["Okay"], 1)],
])("%s", (text, crimes) => {
  expect(advisoryOfCrimes(crimes, 1, now * 1000, () => "then")?.ocStatusText).toBe(text);
});

test.each([
  [["You have been selected by X to take part in a crime in 21 hours"], { due: (now + 21 * 3600) * 1000 }],
  [["X canceled the crime", "You have been selected by X to take part in a crime in 21 hours"], "over"],
  [["You and your team robbed a bank", "You have been selected ... in 21 hours"], "over"],
  [["Somebody attacked you"], null],
])("what events tell, newest first: %s", (texts, outcome) => {
  expect(crimeOfEvents(texts.map((event) => ({ event, timestamp: now })))).toEqual(outcome);
});
