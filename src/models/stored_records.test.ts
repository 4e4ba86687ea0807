/*
 * Tests how records are read from the game's replies and from stored text, and how they are
 * written back. Most tests send text through `readJsonObject`, the record type's `fromJson` and
 * `toJson`, and `writeJson`, then compare the result as exact text, so the order of members and
 * number forms such as `3.0` count. The profile constants are shared by several tests, so a change
 * to the reply usually needs the matching change in the stored text. The clock stands still at
 * `storedDate`, because new records contain the current time.
 */
import { observable, toJS } from "mobx";
import { afterEach, beforeEach, expect, test } from "vitest";
import { clock } from "../utils/clock.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { ChainWatcherSettings } from "./chaining/chain_watcher_settings.ts";
import { PanicTargetModel } from "./chaining/panic_target_model.ts";
import { TargetModel } from "./chaining/target_model.ts";
import { FactionModel } from "./faction/faction_model.ts";
import { FriendModel } from "./friends/friend_model.ts";
import { OwnProfileBasic, ownProfileBasicFromJson, ownProfileBasicToJson } from "./profile/own_profile_basic.ts";
import { OwnProfileExtended } from "./profile/own_profile_extended.ts";
import type { RecordType } from "./record.ts";

/**
 * Months count from 0, so 4 is May. The date is built in local time, and `storedUpdate` expects
 * local time without a zone, so the tests pass in every time zone.
 */
const storedDate = new Date(2026, 4, 6, 7, 8, 9, 10);
beforeEach(() => clock.stopAt(storedDate.getTime()));
afterEach(() => clock.reset());

const readAndWrite = <T>(kind: RecordType<T>, text: string) =>
  writeJson(kind.toJson(kind.fromJson(readJsonObject(text))));

/**
 * Has no outer braces, so that each test can add its own members. `company_name` and `faction_tag`
 * are numbers here on purpose: the records must read them as the texts "1984" and "42".
 */
const profileReply = `"rank":"Elite","level":42,"gender":"Male","property":"Castle","signup":"2019-01-14 19:38:48",
  "awards":1,"friends":2,"enemies":3,"forum_posts":4,"karma":5,"age":6,"role":"Civilian","donator":0,"player_id":7,
  "name":"Ann","property_id":8,"revivable":0,
  "life":{"current":50,"maximum":100,"increment":6,"interval":300,"ticktime":10,"fulltime":900},
  "status":{"description":"Okay","details":"","state":"Okay","color":"green","until":0},
  "job":{"job":"Company","position":"Clerk","company_id":9,"company_name":1984,"company_type":10},
  "faction":{"position":"Member","faction_id":20,"days_in_faction":11,"faction_name":"Crew","faction_tag":42},
  "married":{"spouse_id":0,"spouse_name":"None","duration":0},
  "states":{"hospital_timestamp":0,"jail_timestamp":0},
  "last_action":{"status":"Online","timestamp":1700000000,"relative":"0 minutes ago"}`;

// A JavaScript `Date` holds only whole milliseconds, so the last three digits would be lost if the
// value were kept in a `Date` alone.
test("keeps the microseconds of a date", () => {
  // Takes the text after the key, skips the opening quote and keeps 26 characters, the length of a
  // date with six decimals.
  const signup = (text: string) =>
    readAndWrite(OwnProfileExtended, `{"signup":"${text}"}`).split('"signup":')[1]?.slice(1, 27);
  expect(signup("2019-01-14 19:38:48.123456")).toBe("2019-01-14T19:38:48.123456");
  // Four decimals are filled up with zeros: `.1234` becomes `.123400`.
  expect(signup("2019-01-14 19:38:48.1234")).toBe("2019-01-14T19:38:48.123400");
});

/**
 * The stored form of `profileReply`. The date gets a "T" and milliseconds, the company name
 * becomes text, and `revivable` and `faction_tag` are dropped. It ends with a comma, so another
 * member must follow.
 */
const storedProfile =
  '"rank":"Elite","level":42,"gender":"Male","property":"Castle","signup":"2019-01-14T19:38:48.000",' +
  '"awards":1,"friends":2,"enemies":3,"forum_posts":4,"karma":5,"age":6,"role":"Civilian","donator":0,"player_id":7,' +
  '"name":"Ann","property_id":8,' +
  '"life":{"current":50,"maximum":100,"increment":6,"interval":300,"ticktime":10,"fulltime":900},' +
  '"status":{"description":"Okay","details":"","state":"Okay","color":"green","until":0},' +
  '"job":{"job":"Company","position":"Clerk","company_id":9,"company_name":"1984","company_type":10},' +
  '"faction":{"position":"Member","faction_id":20,"days_in_faction":11,"faction_name":"Crew"},' +
  '"married":{"spouse_id":0,"spouse_name":"None","duration":0},' +
  '"states":{"hospital_timestamp":0,"jail_timestamp":0},' +
  '"last_action":{"status":"Online","timestamp":1700000000,"relative":"0 minutes ago"},';

const storedNotes = '"personalNote":"","personalNoteColor":"","noteBackup":null,"colorBackup":null,';
/**
 * Here the time is a date text, while faction members store it as epoch milliseconds, as in
 * `storedMember`.
 */
const storedUpdate = '"lastUpdated":"2026-05-06T07:08:09.010","hasFaction":false,';

/**
 * Each case has a title, the record type, the game's reply and the exact text to be stored. The
 * replies also cover conversions: a score of 5 is stored as `5.0`, the position 3 as "3", and the
 * unreadable `until` "soon" as null. Member "300" must stay before "7", although a plain
 * JavaScript object would list the key 7 first.
 */
const recordCases: [string, RecordType<unknown>, string, string][] = [
  [
    "a target",
    TargetModel as RecordType<unknown>,
    `{${profileReply},"discord":{"userID":7,"discordID":"123"},"competition":{"score":5,"team":null,"position":3}}`,
    `{"respectGain":-1.0,"fairFight":-1.0,"userWonOrDefended":false,${storedNotes}${storedUpdate}"hospitalSort":0,` +
      `"timeAdded":0,${storedProfile}"discord":{"userID":7,"discordID":"123"},"competition":{"attacks":null,` +
      '"image":null,"name":null,"score":5.0,"team":null,"text":null,"total":null,"treats_collected_total":null,' +
      '"votes":null,"position":"3"},"basicicons":null,"bountyAmount":null}',
  ],
  [
    "a friend",
    FriendModel as RecordType<unknown>,
    `{${profileReply}}`,
    `{${storedNotes}${storedUpdate}${storedProfile}"discord":null,"competition":null}`,
  ],
  [
    "a faction, its members in the order of the reply",
    FactionModel as RecordType<unknown>,
    `{"ID":20,"name":"Crew","tag":42,"leader":7,"co-leader":0,"respect":1000,"age":5,"best_chain":100,"members":{
      "300":{"name":"Bob","level":3,"days_in_faction":4,"position":"Leader",
        "last_action":{"status":"Offline","timestamp":5,"relative":"1 day ago"},
        "status":{"description":"Okay","details":"","state":"Okay","color":"green","until":"soon"}},
      "7":{"last_action":{},"status":{}}}}`,
    '{"hidden":false,"ID":20,"name":"Crew","tag":42,"leader":7,"co-leader":0,"respect":1000,"age":5,"best_chain":100,' +
      `"members":{"300":${storedMember()}"name":"Bob","level":3,"days_in_faction":4,` +
      '"last_action":{"status":"Offline","timestamp":5,"relative":"1 day ago"},' +
      '"status":{"description":"Okay","details":"","state":"Okay","color":"green","until":null},"position":"Leader"},' +
      `"7":${storedMember()}"name":null,"level":null,"days_in_faction":null,` +
      '"last_action":{"status":null,"timestamp":null,"relative":null},' +
      '"status":{"description":null,"details":null,"state":null,"color":null,"until":null},"position":null}}}',
  ],
  [
    "the chain watcher's settings",
    ChainWatcherSettings as RecordType<unknown>,
    "{}",
    '{"green2Enabled":true,"green2Max":150.0,"green2Min":120.0,"orange1Enabled":true,"orange1Max":120.0,' +
      '"orange1Min":90.0,"orange2Enabled":true,"orange2Max":90.0,"orange2Min":60.0,"red1Enabled":true,"red1Max":60.0,' +
      '"red1Min":30.0,"red2Enabled":true,"red2Max":30.0,"red2Min":0.0,"panicEnabled":true,"panicValue":40.0,' +
      '"apiFailureAlert":true,"apiFailurePanic":true}',
  ],
  [
    "a panic target",
    PanicTargetModel as RecordType<unknown>,
    '{"factionName":"Crew","id":7}',
    '{"name":null,"id":7,"level":null,"factionName":"Crew"}',
  ],
];

/**
 * The start of a stored faction member, with the default values of fields that the reply lacks. It
 * must remain a function declaration, because `recordCases` calls it further up while the module
 * loads.
 */
function storedMember() {
  return (
    '{"memberId":0,"isUpdating":false,"factionName":"","factionLeader":0,"factionColeader":0,"lifeCurrent":-1,' +
    `"lifeMaximum":-1,"lastUpdated":${storedDate.getTime()},"respectGain":-1.0,"fairFight":-1.0,"userWonOrDefended":false,` +
    '"personalNotes":"","personalNoteColor":"","hidden":false,"pinned":false,"statsEstimated":"","bounty":null,' +
    '"bountyAmount":null,"spiesSource":"ovik","statsExactTotal":-1,"statsExactTotalUpdated":null,' +
    '"statsExactTotalKnown":-1,"statsExactUpdated":0,"statsStr":-1,"statsStrUpdated":null,"statsSpd":-1,' +
    '"statsSpdUpdated":null,"statsDef":-1,"statsDefUpdated":null,"statsDex":-1,"statsDexUpdated":null,"statsSort":0,' +
    '"hospitalSort":0,"overrideEasyLife":false,"statsComparisonSuccess":false,"memberXanax":0,"myXanax":0,' +
    '"memberRefill":0,"myRefill":0,"memberEnhancement":0,"myEnhancement":0,"memberEcstasy":0,"memberLsd":0,' +
    '"memberCans":0,"myCans":0,'
  );
}

test.each(recordCases)(
  "stores %s in its own format, and writes the same again after reading",
  (_, kind, reply, stored) => {
    expect(readAndWrite(kind, reply)).toBe(stored);
    // Moves the clock on, so that the next check fails if reading replaces the stored
    // `lastUpdated` with the current time.
    clock.step(60_000);
    expect(readAndWrite(kind, stored)).toBe(stored);
  },
);

test("keeps the user's own data about targets and faction members", () => {
  const target = TargetModel.fromJson(readJsonObject(`{${profileReply}}`));
  target.fairFight = 3;
  target.basicicons = { icon13: "Bounty: $5" };
  const text = writeJson(TargetModel.toJson(target));
  // A whole number in this field is written with a decimal point. The last test shows that a
  // faction member with `"fairFight":3` is refused.
  expect(text).toContain('"fairFight":3.0');
  expect(TargetModel.fromJson(readJsonObject(text))).toEqual(target);

  // Wraps the record in MobX, like the records in the war roster.
  const warFaction = observable(
    FactionModel.fromJson(readJsonObject('{"tag":{"3":1.0},"members":{"7":{"last_action":{},"status":{}}}}')),
  );
  const warMember = warFaction.members.get("7")!;
  Object.assign(warMember, { spiesSource: "zendraStats", respectGain: 2.5, justUpdatedWithSuccess: true });
  const rereadFaction = FactionModel.fromJson(readJsonObject(writeJson(FactionModel.toJson(warFaction))));
  // `justUpdatedWithSuccess` isn't stored, so it's false again after reading. `toJS` turns the
  // observable member into plain data for the comparison.
  expect(rereadFaction.members.get("7")).toEqual({ ...toJS(warMember), justUpdatedWithSuccess: false });
  // The tag may also be an object. Its `1.0` must survive, whereas `JSON.parse` and
  // `JSON.stringify` would turn it into `1`.
  expect(writeJson(rereadFaction.tag)).toBe('{"3":1.0}');
});

test("reads all valid parts of the user's profile", () => {
  // Mixes valid members with faulty ones that cost only themselves: 1.5 and "many" become null,
  // the 5 is left out of the list of texts, and the text "none" in place of a list gives null. An
  // empty list for `basicicons` counts as a record without icons.
  const text = `{"userApiKey":"k","userApiKeyValid":true,${profileReply},"strength":1.5,"total":"many",
    "competition":{"20":1,"3":[2.0]},"basicicons":[],"strength_info":["a",5,"b"],"speed_info":"none",
    "happy":{"current":1}}`;
  const ownProfile = OwnProfileBasic.fromJson(readJsonObject(text));
  expect(ownProfile).toMatchObject({
    userApiKey: "k",
    playerId: 7,
    strength: null,
    total: null,
    signup: "2019-01-14 19:38:48",
    faction: { factionTag: "42" },
    basicicons: { icon6: null, icon81: null },
    states: { hospitalTimestamp: 0 },
    strengthInfo: ["a", "b"],
    speedInfo: null,
    happy: { current: 1, maximum: null },
    life: { fulltime: 900 },
    energy: null,
  });
  const storedText = ownProfileBasicToJson(ownProfile);
  // `competition` is kept as it came, including the `2.0`.
  expect(storedText).toContain('"competition":{"20":1,"3":[2.0]},"strength":null');
  expect(ownProfileBasicToJson(ownProfileBasicFromJson(storedText))).toBe(storedText);
});

test("returns an empty profile for invalid data, and throws if the text isn't a JSON object", () => {
  const emptyProfile = OwnProfileBasic.createEmptyRecord();
  expect(emptyProfile).toMatchObject({ userApiKey: "", userApiKeyValid: false, playerId: null });
  // Unlike the faults in the previous test, each of these discards the whole profile, even the
  // valid `player_id`.
  for (const fault of ['"happy":{"current":"1"}', '"status":"Okay"', '"userApiKey":5', '"basicicons":"x"']) {
    expect(OwnProfileBasic.fromJson(readJsonObject(`{"player_id":7,${fault}}`)), fault).toEqual(emptyProfile);
  }
  // The first two texts are valid JSON but not objects; the last two aren't valid JSON.
  for (const text of ["null", "[]", "", "{"]) expect(() => ownProfileBasicFromJson(text), text).toThrow();
});

// Each case pairs a fault with the path that the error must name. `last_action` may be empty but
// not absent.
test.each([
  ['"members":null', "members"],
  ['"members":{"7":{"status":{}}}', "members.7.last_action"],
  ['"members":{"7":{"status":{},"last_action":{"timestamp":"5"}}}', "members.7.last_action.timestamp"],
  ['"members":{"7":{"status":{},"last_action":{},"fairFight":3}}', "members.7.fairFight"],
  ['"members":{},"ID":"20"', "ID"],
])("refuses a faction with %s", (fault, errorPath) => {
  // The colon marks the end of the path, so an error about `members.7.last_action.timestamp`
  // wouldn't pass for one about `members.7.last_action`.
  expect(() => FactionModel.fromJson(readJsonObject(`{${fault}}`))).toThrow(`${errorPath}: `);
});
