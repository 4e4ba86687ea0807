/*
 * Checks how the user's miscellaneous profile is read from both response formats and written back.
 * Each test parses JSON text with `readMisc`, and several pass the result through `readAndWrite`
 * to compare the output. The fault tests split errors in two: a block with a fallback logs its
 * error and becomes empty, while other wrong types make the read throw. Tests that provoke errors
 * first call `recordLogLines`, so that the log goes into a list of their own.
 */
import { expect, onTestFinished, test } from "vitest";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { BattleStat } from "./battle_stats.ts";
import { OwnProfileMisc, WorkStats } from "./own_profile_misc.ts";

const readMisc = (text: string) => OwnProfileMisc.fromJson(readJsonObject(text));
const readAndWrite = (profileMisc: OwnProfileMisc) => writeJson(OwnProfileMisc.toJson(profileMisc));

/**
 * Call this inside a running test and before the code that logs, because `onTestFinished`
 * registers the function returned by `redirectLogTo` with the current test. The returned list
 * keeps filling afterwards.
 */
function recordLogLines(): string[] {
  const logLines: string[] = [];
  onTestFinished(redirectLogTo(({ text }) => logLines.push(text)));
  return logLines;
}

const newFormatJson = `{
  "money":{"points":1,"wallet":1000,"company":2,"vault":5,"cayman_bank":3,"daily_networth":9,
    "city_bank":{"amount":2000000,"until":1768000000},"faction":{"money":70,"points":8}},
  "workstats":{"manual_labor":10,"intelligence":20,"endurance":30},
  "battlestats":{"total":4000,
    "strength":{"value":1000,"modifier":5,"modifiers":[
      {"effect":"+10% to strength","value":10,"type":"faction"},{"effect":"-5% to strength","value":5,"type":"drug"}]},
    "defense":{"value":999,"modifier":1,"modifiers":[{"effect":"+1%","value":1,"type":"job"}]},
    "speed":{"value":1001,"modifier":0,"modifiers":[]},
    "dexterity":{"value":1000,"modifier":0}},
  "jobpoints":{"jobs":{"army":4,"medical":null},"companies":[
    {"company":{"id":30,"name":"Florist"},"points":12},{"company":{"id":2,"name":""},"points":4}]},
  "skills":[{"slug":"hunting","name":"Hunting","level":12.5},{"slug":"racing","name":"Racing","level":0}]}`;

/**
 * Holds the traps of the old format: "+010%" must become "+10%", "fast" must give racing level 0,
 * "12.50" must equal 12.5, and the null for arson must add no skill. Company 2 has no name, which
 * is read as "".
 */
const oldFormatJson = `{
  "points":1,"money_onhand":1000,"company_funds":2,"vault_amount":5,"cayman_bank":3,"daily_networth":9,
  "city_bank":{"amount":2000000,"time_left":86400},
  "manual_labor":10,"intelligence":20,"endurance":30,
  "total":4000,"strength":1000,"strength_modifier":5,"strength_info":["+010% from the faction","-5% from drugs"],
  "defense":999,"defense_modifier":1,"defense_info":["+1% from the job"],
  "speed":1001,"speed_info":["10% or +10 count for nothing"],"dexterity":1000,
  "jobpoints":{"jobs":{"army":4,"medical":null},"companies":{"30":{"name":"Florist","jobpoints":12},"2":{"jobpoints":4}}},
  "racing":"fast","hunting":"12.50","arson":null}`;

test("reads the same values from the old and the new format", () => {
  const [first, second] = [readMisc(newFormatJson), readMisc(oldFormatJson)];
  // Expects less from the old format: the bank's remaining seconds, no faction money, and no texts for the modifiers.
  expect(second).toEqual({
    ...first,
    money: { ...first.money, cityBank: { amount: 2_000_000, until: 86_400 }, faction: null },
    battlestats: expect.objectContaining({
      strength: {
        value: 1000,
        modifier: 5,
        modifiers: [
          { effect: "+10%", value: 10, type: "legacy" },
          { effect: "-5%", value: 5, type: "legacy" },
        ],
      },
      speed: { value: 1001, modifier: 0, modifiers: null },
      effectiveTotal: first.battlestats.effectiveTotal,
    }),
    cityBank: { amount: 2_000_000, timeLeft: 86_400 },
    strengthInfo: ["+010% from the faction", "-5% from drugs"],
    defenseInfo: ["+1% from the job"],
    speedInfo: ["10% or +10 count for nothing"],
  });
  // Strength has the modifiers +10 and -5, so 1000 becomes 1050 at 5 percent; defense gives 999 *
  // 1.01 = 1008.99.
  expect(first).toMatchObject({
    money: { wallet: 1000, faction: { money: 70 } },
    effectiveStrength: 1050,
    effectiveDefense: 1008.99,
    effectiveSpeed: 1001,
    effectiveTotal: 1050 + 1008.99 + 1001 + 1000,
    strengthModifierPercent: 5,
    dexterityModifierPercent: 0,
  });
  expect(WorkStats.total(first.workstats)).toBe(60);
  // The order of the response must survive. As keys of a plain JavaScript object, the old format's
  // ids would be sorted to 2, 30.
  expect(first.jobpoints.companies!.map(({ company }) => company.id)).toEqual([30, 2]);
  // Writing uses the new format even for a profile read from the old one, so this also shows that
  // nothing is lost in that conversion.
  for (const profileMisc of [first, second]) expect(readMisc(readAndWrite(profileMisc))).toEqual(profileMisc);
});

test("reads an empty response as an empty record and writes every key", () => {
  const profileMisc = readMisc("{}");
  expect(profileMisc).toMatchObject({
    education: { complete: [], current: null },
    money: { wallet: 0, cityBank: { amount: 0, until: 0 }, faction: null },
    battlestats: { strength: null, total: null },
    skills: [],
    effectiveTotal: 0,
  });
  // An empty `money` object and no `money` at all take different paths in `Money.fromJson`, but
  // must give the same zeros.
  expect(readMisc('{"money":{}}')).toEqual(profileMisc);
  // Compares the exact text, so the order of the record's fields matters too. The companies are
  // null in memory here but written as [], and the effective stats are left out.
  expect(readAndWrite(profileMisc)).toBe(
    '{"education":{"complete":[],"current":null},"properties":[],' +
      '"workstats":{"manual_labor":0,"intelligence":0,"endurance":0},' +
      '"battlestats":{"strength":null,"defense":null,"speed":null,"dexterity":null,"total":null},' +
      '"jobpoints":{"jobs":null,"companies":[]},"money":{"points":0,"wallet":0,"company":0,"vault":0,"cayman_bank":0,' +
      '"city_bank":{"amount":0,"until":0},"faction":null,"daily_networth":0},"skills":[],"player_id":null,' +
      '"city_bank":null,"strength_info":[],"defense_info":[],"speed_info":[],"dexterity_info":[],"bazaar":[],' +
      '"itemmarket":[],"_metadata":null}',
  );
});

test("writes market listings and properties unchanged", () => {
  // The 1.0 and the key order "20", "3" would both change if `stats` went through ordinary
  // JavaScript numbers and objects. The last brace closes the whole response, which works because
  // `_metadata` is written last.
  const bazaarJson =
    '"bazaar":[{"ID":1,"name":"Teacup","type":"Other","quantity":2,"price":3,"market_price":4,"UID":null}],' +
    '"itemmarket":[{"id":1,"price":2,"average_price":3,"amount":4,"is_anonymous":true,"available":5,"item":{"id":6,' +
    '"name":"Sword","type":"Melee","uid":7,"stats":{"20":1.0,"3":[]},"rarity":"rare","bonuses":[null,{"a":1}]}}],' +
    '"_metadata":{"links":{"prev":null,"next":"/user?offset=1"}}}';
  // Unlike a bazaar item with its null `UID`, a property is written without its null fields, so
  // the empty one stays {}.
  const propertiesJson =
    '"properties":[{"id":1,"modifications":[],"staff":[{"type":"Maid","amount":1}],"status":"rented","rented_by":{"id":7}},{}]';
  const writtenText = readAndWrite(readMisc(`{${propertiesJson},${bazaarJson}`));
  expect(writtenText).toContain(propertiesJson);
  expect(writtenText).toContain(bazaarJson);
});

// Each row has the faulty JSON, the name in the log line and the expected result. The innermost
// block with a fallback absorbs the fault: a bad bank amount inside `money` keeps the wallet of 5,
// but a listing without a company loses its 3 points as well.
test.each([
  ['"money":{"wallet":"many"}', "Money", { money: { wallet: null, cityBank: null } }],
  ['"city_bank":{"amount":"1"}', "CityBank", { money: { wallet: null }, cityBank: { amount: null, timeLeft: null } }],
  ['"money":{"wallet":5,"city_bank":{"amount":1.5}}', "CityBankV2", { money: { wallet: 5, cityBank: { amount: 0 } } }],
  ['"intelligence":[]', "WorkStats", { workstats: { manualLabor: null, intelligence: null } }],
  ['"jobpoints":{"companies":{"x1":{}}}', "jobpoints", { jobpoints: { jobs: null, companies: null } }],
  ['"jobpoints":{"companies":[{"points":3}]}', "CompanyJobpoints", { jobpoints: { companies: [{ points: 0 }] } }],
  ['"skills":[{"level":"5"}]', "Skill", { skills: [{ slug: "", name: "", level: 0 }] }],
  ['"skills":["hunting"]', "Skills", { skills: null }],
  ['"education":{"complete":["5"]}', "EducationV2", { education: { complete: [], current: null } }],
  ['"bazaar":[{"price":1.5},{"price":1}]', "Bazaar", { bazaar: [{ price: null }, { price: 1 }] }],
  ['"itemmarket":[{"id":1,"item":{"name":5}}]', "Item", { itemmarket: [{ id: 1, item: { name: null, bonuses: [] } }] }],
  ['"properties":[{"happy":100.5,"id":1},{"id":2}]', "PropertyV2", { properties: [{ id: null }, { id: 2 }] }],
  ['"_metadata":{"links":"next"}', "Metadata", { metadata: { links: null } }],
  ['"strength":"1000"', "BattleStats", { battlestats: { strength: null, total: null } }],
  [
    '"battlestats":{"speed":{"value":5},"total":7}',
    "BattleStat",
    { battlestats: { speed: { value: 0, modifiers: null }, total: 7 } },
  ],
])("logs %s and returns an empty block for it", (fault, name, expected) => {
  const logLines = recordLogLines();
  expect(readMisc(`{"player_id":7,${fault}}`)).toMatchObject({ playerId: 7, ...expected });
  // The colon keeps "CityBank" from matching "CityBankV2". Other blocks may log too, as `Money`
  // does for the old `city_bank`.
  expect(logLines.filter((line) => line.startsWith(`Error parsing ${name}: `))).toHaveLength(1);
});

// These faults lie outside the blocks' own fallbacks, for example where a list element isn't an
// object at all.
test.each([
  '"education":[]',
  '"player_id":"7"',
  '"city_bank":5',
  '"bazaar":{}',
  '"itemmarket":[5]',
  '"properties":[1]',
])("refuses the whole response because of %s", (fault) => {
  recordLogLines();
  expect(() => readMisc(`{${fault}}`)).toThrow();
});

test("adds up all percentages in an effect's text, and ignores those beyond the integer range", () => {
  // 5 - 2 = 3; the huge percentage adds nothing.
  expect(BattleStat.totalModifierPercent(BattleStat.legacy(1, 0, ["+5% and -2%", "+99999999999999999999%"]))).toBe(3);
});
