import { expect, test } from "vitest";
import { OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { DataForEventTimes } from "../../services/event_times.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { getEventTime, type ProfileNotification } from "./profile_notifications.ts";

const now = 1_700_000_000;

function createEventData(profile: object, chosenReminderLevels = { energy: 0, nerve: 0 }): DataForEventTimes {
  const statusData = OwnProfileExtended.fromJson(readJsonObject(JSON.stringify({ server_time: now, ...profile })));
  return { profile: statusData, miscProfile: null, virus: undefined, rankedWar: null, chosenReminderLevels };
}
const createEnergyBar = (current: number, fulltime: number) => ({
  energy: { current, maximum: 150, increment: 5, interval: 600, ticktime: 100, fulltime },
});
const createRaceIcon = (text: string) => ({ icons: { icon17: `Racing - ${text}` } });

test.each<[string, ProfileNotification, DataForEventTimes, number | null | undefined]>([
  ["a full bar", "energy", createEventData(createEnergyBar(85, 7300)), 7300],
  ["a level chosen by the user", "energy", createEventData(createEnergyBar(85, 7300), { energy: 100, nerve: 0 }), 1300],
  ["a level between two steps", "energy", createEventData(createEnergyBar(85, 7300), { energy: 101, nerve: 0 }), 1900],
  [
    "a level already reached waits for the full bar",
    "energy",
    createEventData(createEnergyBar(85, 7300), { energy: 50, nerve: 0 }),
    7300,
  ],
  ["a level above the bar", "energy", createEventData(createEnergyBar(85, 7300), { energy: 200, nerve: 0 }), 7300],
  ["energy above the maximum", "energy", createEventData(createEnergyBar(900, 0)), null],
  ["a cooldown", "drugs", createEventData({ cooldowns: { drug: 30, medical: 0, booster: 0 } }), 30],
  ["no cooldown", "medical", createEventData({ cooldowns: { drug: 30, medical: 0, booster: 0 } }), null],
  ["a landing", "travel", createEventData({ travel: { destination: "UAE", timestamp: now + 9, time_left: 9 } }), 9],
  ["a landing missing in the response", "travel", createEventData({}), undefined],
  ["a jail state missing in the response", "jail", createEventData({ energy: null }), undefined],
  ["a player who isn't in jail", "jail", createEventData({ status: { state: "Okay" } }), null],
  [
    "a past landing",
    "travel",
    createEventData({ travel: { destination: "UAE", timestamp: now - 9, time_left: 0 } }),
    null,
  ],
  [
    "an upcoming race",
    "raceStart",
    createEventData(createRaceIcon("Waiting for a race to start - 0 days, 1 hour, 2 minutes and 3 seconds")),
    3723,
  ],
  [
    "a running race",
    "raceStart",
    createEventData(createRaceIcon("Currently racing - 0 days, 0 hours, 2 minutes and 3 seconds")),
    null,
  ],
  ["no war", "rankedWar", createEventData({}), null],
  ["a virus that hasn't been fetched yet", "virus", createEventData({}), undefined],
])("calculates when an event happens: %s", (_, event, eventData, seconds) => {
  const eventTime = getEventTime(event, eventData);
  expect(eventTime && eventTime / 1000 - now).toBe(seconds);
});
