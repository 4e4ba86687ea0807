/*
 * Runs a table of profiles through `getEventTime` and compares the result with the seconds
 * expected from a fixed `now`. The builders above the table produce the game's JSON, which `known`
 * parses into the model as a real reply would be. Null stands for an event that isn't coming,
 * undefined for one whose time isn't known, and the table keeps the two apart.
 */
import { expect, test } from "vitest";
import { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { getEventTime, type OwnEventData } from "./event_times.ts";
import type { ProfileNotification } from "./profile_notification.ts";

const now = 1_700_000_000;

function known(profile: object, alertLevels = { energy: 0, nerve: 0 }): OwnEventData {
  // `server_time` equals `now`, so durations such as cooldowns count from the same moment as the
  // expected seconds.
  const read = OwnProfileExtended.fromJson(readJsonObject(JSON.stringify({ server_time: now, ...profile })));
  return { profile: read, misc: null, virus: undefined, rankedWar: null, alertLevels };
}
/**
 * With 85 of 150, 13 steps of 5 are missing: 100 s to the first and 12 more of 600 s give the 7300
 * s used as `fulltime`. Level 100 needs 3 steps, so 100 + 2 * 600 = 1300; level 101 needs a
 * fourth, so 1900.
 */
const energy = (current: number, fulltime: number) => ({
  energy: { current, maximum: 150, increment: 5, interval: 600, ticktime: 100, fulltime },
});
const race = (text: string) => ({ icons: { icon17: `Racing - ${text}` } });

test.each<[string, ProfileNotification, OwnEventData, number | null | undefined]>([
  ["a full bar", "energy", known(energy(85, 7300)), 7300],
  ["the player's level", "energy", known(energy(85, 7300), { energy: 100, nerve: 0 }), 1300],
  ["a level between two steps", "energy", known(energy(85, 7300), { energy: 101, nerve: 0 }), 1900],
  ["a level already reached waits for the full bar", "energy", known(energy(85, 7300), { energy: 50, nerve: 0 }), 7300],
  ["a level above the bar", "energy", known(energy(85, 7300), { energy: 200, nerve: 0 }), 7300],
  ["above the maximum", "energy", known(energy(900, 0)), null],
  ["a cooldown", "drugs", known({ cooldowns: { drug: 30, medical: 0, booster: 0 } }), 30],
  ["no cooldown", "medical", known({ cooldowns: { drug: 30, medical: 0, booster: 0 } }), null],
  ["a landing", "travel", known({ travel: { destination: "UAE", timestamp: now + 9, time_left: 9 } }), 9],
  ["a landing that the game doesn't tell", "travel", known({}), undefined],
  ["a state that the game doesn't tell", "jail", known({ energy: null }), undefined],
  ["at large", "jail", known({ status: { state: "Okay" } }), null],
  ["a past landing", "travel", known({ travel: { destination: "UAE", timestamp: now - 9, time_left: 0 } }), null],
  [
    "a race to come",
    "raceStart",
    known(race("Waiting for a race to start - 0 days, 1 hour, 2 minutes and 3 seconds")),
    3723,
  ],
  ["a running race", "raceStart", known(race("Currently racing - 0 days, 0 hours, 2 minutes and 3 seconds")), null],
  ["no war", "rankedWar", known({}), null],
  ["not asked yet", "virus", known({}), undefined],
])("calculates when an event happens: %s", (_, event, what, seconds) => {
  const due = getEventTime(event, what, now * 1000);
  // Null and undefined pass through `&&` unchanged, and `toBe` tells them apart.
  expect(due && due / 1000 - now).toBe(seconds);
});
