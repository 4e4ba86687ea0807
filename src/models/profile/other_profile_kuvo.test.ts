import { expect, test } from "vitest";
import { readJsonObject } from "../../utils/exact_json.ts";
import { OtherProfileAdapter, OtherProfileKuvo } from "./other_profile_kuvo.ts";

const readProfile = (text: string) => OtherProfileAdapter.fromJson(readJsonObject(text));

const sharedFieldsJson = `"bazaar":[{"ID":1,"name":"Teacup","type":"Other","quantity":2,"price":9,"market_price":10,"UID":5},{}],
  "personalstats":{"drugs":{"xanax":1,"lsd":3},"items":{"used":{"stat_enhancers":4,"energy_drinks":5}},
  "other":{"refills":{"energy":6}},"networth":{"total":7},"crimes":{"offenses":{"total":8}}}`;
const statusJson = '"status":{"description":"In hospital","state":"Hospital","color":"red","until":99}';
const lastActionJson = '"last_action":{"status":"Idle","timestamp":1,"relative":"5 minutes ago"}';

test("reads the same profile from the old and the new format", () => {
  const newFormatProfile =
    readProfile(`{"profile":{"id":7,"name":"Ann","level":42,"rank":"Elite","title":"Captain","gender":"Female",
    "age":100,"awards":5,"life":{"current":50,"maximum":100},"spouse":{"id":8},${statusJson},${lastActionJson}},
    "faction":{"id":20,"name":"Crew","position":"Member"},"job":{"id":30},
    "icons":["x",{"id":12},{"id":13,"description":"Bounty: $5"},{"id":13,"description":"other"}],${sharedFieldsJson}}`);
  const oldFormatProfile =
    readProfile(`{"player_id":"7","name":"Ann","level":"42","rank":"Elite Captain","gender":"Female","age":100,
    "awards":5,"life":{"current":50,"maximum":100},"married":{"spouse_id":8},${statusJson},${lastActionJson},
    "faction":{"faction_id":20,"faction_name":"Crew","position":"Member"},"job":{"company_id":30},
    "basicicons":{"icon13":"Bounty: $5"},${sharedFieldsJson}}`);
  expect(oldFormatProfile).toEqual(newFormatProfile);
  expect(newFormatProfile).toMatchObject({
    playerId: 7,
    rank: "Elite Captain",
    factionId: 20,
    companyId: 30,
    hasBounty: true,
    bountyText: "Bounty: $5",
    statusUntil: 99,
    personalStats: { xanax: 1, ecstasy: 0, lsd: 3, energyRefills: 6, criminalOffenses: 8 },
    bazaar: [
      { quantity: 2, marketPrice: 10, uid: 5 },
      { quantity: 0, marketPrice: 0, uid: null },
    ],
  });
  expect(OtherProfileKuvo.isInMyFaction(newFormatProfile, 20)).toBe(true);
  expect(OtherProfileKuvo.isMySpouse(newFormatProfile, 7)).toBe(false);
});

test("reads a profile with almost no data, without a faction or spouse in common", () => {
  const oldFormatProfile = readProfile('{"player_id":-5,"level":"0","basicicons":[]}');
  const newFormatProfile = readProfile('{"profile":{"title":"Captain"},"faction":[],"icons":[{"id":13}]}');
  expect(oldFormatProfile).toMatchObject({
    playerId: 0,
    level: 1,
    statusDescription: null,
    personalStats: null,
    bazaar: null,
  });
  expect(newFormatProfile).toEqual({
    ...oldFormatProfile,
    statusDescription: "",
    statusState: "",
    statusColor: "",
    lastActionStatus: "",
  });
  for (const profile of [oldFormatProfile, newFormatProfile]) {
    expect(OtherProfileKuvo.isInMyFaction(profile, 0)).toBe(false);
    expect(OtherProfileKuvo.isMySpouse(profile, 0)).toBe(false);
  }
});

test.each([
  '{"status":"Okay"}',
  '{"status":{"state":5}}',
  '{"profile":{"rank":5}}',
  '{"profile":{"life":[1]}}',
  '{"profile":{},"icons":{}}',
  '{"personalstats":{"drugs":{"xanax":"1"}}}',
  '{"bazaar":[{"price":"9"}]}',
])("refuses the profile %s", (reply) => {
  expect(() => readProfile(reply)).toThrow();
});
