/*
 * Checks how the models turn replies into records, which replies they refuse and what they write
 * back. Each JSON text is parsed by `readJsonObject` and passed to a model's `fromJson`. Two
 * tables of cases cover accepted and refused replies, and the later tests also send records
 * through `toJson` and `writeJson` to compare the resulting text. The last test replaces the crash
 * logger with a spy, because some records report an unreadable value before they fail.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import * as crashReports from "../platform/crash_reports.ts";
import { readJsonObject, writeJson } from "../utils/exact_json.ts";
import { AppWidgetApiModel } from "./appwidget/appwidget_api_model.ts";
import { AttackModel } from "./chaining/attack_model.ts";
import { BarsStatusCooldownsModel } from "./chaining/bars_status_cooldowns_model.ts";
import { ChainModel } from "./chaining/chain_model.ts";
import { ChainWatcherSettings } from "./chaining/chain_watcher_settings.ts";
import { RankedWarsModel } from "./chaining/ranked_wars_model.ts";
import { TargetModel } from "./chaining/target_model.ts";
import { CompanyEmployees } from "./company/company_employees.ts";
import { ZendraEducationModel } from "./education/zendra_education_model.ts";
import { FactionAttacksModel } from "./faction/faction_attacks_model.ts";
import { FactionCrimesModel } from "./faction/faction_crimes_model.ts";
import { FactionModel } from "./faction/faction_model.ts";
import { BasicProfileModel } from "./profile/basic_profile_model.ts";
import { OwnPersonalStatsModel } from "./profile/own_personal_stats_model.ts";
import { OwnProfileExtended, ZendraMessage } from "./profile/own_profile_extended.ts";
import { UserPerksModel } from "./profile/user_perks_model.ts";
import type { RecordType } from "./record.ts";
import { StockMarketModel } from "./stock_market/stock_market_model.ts";
import { StockMarketUserModel } from "./stock_market/stock_market_user_model.ts";
import { TravelModel } from "./travel/travel_model.ts";

/**
 * The tables only read, so `fromJson` is enough, and models with different record types can share
 * a table.
 */
type Reader = Pick<RecordType<unknown>, "fromJson">;
/**
 * Parsing has to go through `readJsonObject` because the field types depend on how a number was
 * written: `int` accepts 10 but refuses 10.0.
 */
const readReply = (reader: Reader, text: string) => reader.fromJson(readJsonObject(text));

/**
 * Holds what the model needs to accept a reply, so that a case can break one part of it.
 * `extraFields` lands behind the last member and must therefore begin with a comma. Some cases
 * swap a part such as `"status":{}` with `replace`, which does nothing if the spelling differs, so
 * keep the spacing here.
 */
const basicProfileJson = (extraFields = "") =>
  `{"signup":"2019-01-14 19:38:48","life":{},"status":{},"job":{},"faction":{},"married":{},"basicicons":{},
  "states":{},"last_action":{}${extraFields}}`;
/**
 * The modifier in "chain" is needed: a case below removes it and expects the reply to be refused
 * at `chain.modifier`.
 */
const widgetJson = (extraFields = "") =>
  `{"signup":"2019-01-14 19:38:48","life":{},"status":{},"job":{},"faction":{},"married":{},"states":{},"last_action":{},
  "happy":{},"energy":{},"nerve":{},"chain":{"modifier":1},"cooldowns":{},"travel":{},"city_bank":{}${extraFields}}`;
/**
 * `extraFields` goes into employee "7", not to the top level, so an invalid wage is found at
 * `company_employees.7.wage`.
 */
const employeeJson = (extraFields = "") =>
  `{"company_employees":{"7":{"effectiveness":{},"last_action":{},"status":{}${extraFields}}}}`;

// Many cases fix what an empty list means where an object is expected, which depends on the field:
// `"icons":[]` becomes a record of nulls, `"competition":[]` becomes null and `"attacks":[]` an
// empty map. Others fix conversions: in an own attack, the modifier "2.5" is read as 2.5 but
// "none" as 1, and an employee's "1234" becomes 1234 but 5.5 becomes 0. The expected signup date
// is built from local time parts because the reply gives no time zone, so it holds in every zone.
test.each<[string, Reader, string, object]>([
  [
    "the player's state",
    OwnProfileExtended,
    `{"signup":"2019-01-14 19:38:48","money_onhand":null,"icons":[],"networth":{"total":1500,"bank":-0.5},
    "chain":{"modifier":1},"faction":{"position":1,"faction_id":7,"faction_name":1984},"job":{"company_name":12},"status":{"until":"x","state":"Okay"}}`,
    {
      signup: new Date(2019, 0, 14, 19, 38, 48),
      moneyOnhand: 0,
      icons: { icon3: null, icon86: null },
      networth: new Map([
        ["total", 1500],
        ["bank", -0.5],
      ]),
      chain: { modifier: 1 },
      faction: { position: "1", factionId: 7, factionName: "1984", factionTag: "" },
      job: { companyName: "12" },
      status: { until: null, state: "Okay" },
      travel: null,
    },
  ],
  [
    "a message of a player whose name is a number",
    ZendraMessage,
    '{"timestamp":1,"ID":2,"name":1984,"type":"User message","title":7,"seen":0,"read":0}',
    { name: "1984" },
  ],
  ["another player", BasicProfileModel, basicProfileJson(',"revivable":1'), { revivable: 1, life: { current: null } }],
  [
    "another player without icons",
    BasicProfileModel,
    basicProfileJson().replace('"basicicons":{}', '"basicicons":[]'),
    { basicicons: { icon27: null } },
  ],
  ["a target without icons", TargetModel, '{"basicicons":[]}', { basicicons: { icon13: null } }],
  ["a target without a part in the competition", TargetModel, '{"competition":[]}', { competition: null }],
  [
    "the widget's player",
    AppWidgetApiModel,
    widgetJson(),
    { chain: { modifier: 1 }, icons: null, travel: { method: null } },
  ],
  [
    "bars without icons",
    BarsStatusCooldownsModel,
    '{"icons":[],"cooldowns":{"drug":5}}',
    { icons: { icon17: null }, cooldowns: { drug: 5 }, status: null },
  ],
  [
    "bars during a competition",
    BarsStatusCooldownsModel,
    '{"competition":{"name":"Hunt","status":3},"cooldowns":{"drug":5}}',
    { competition: { name: "Hunt", status: null }, cooldowns: { drug: 5 } },
  ],
  [
    "bars without a part in the competition",
    BarsStatusCooldownsModel,
    '{"competition":[],"cooldowns":{"drug":5}}',
    { competition: null, cooldowns: { drug: 5 } },
  ],
  ["a chain", ChainModel, '{"chain":{"current":10,"max":25,"modifier":1}}', { chain: { max: 25, modifier: 1 } }],
  ["no ranked wars", RankedWarsModel, '{"rankedwars":[]}', { rankedwars: new Map() }],
  ["no ranked wars at all", RankedWarsModel, "{}", { rankedwars: null }],
  ["no shares", StockMarketUserModel, '{"stocks":[]}', { stocks: new Map() }],
  ["no attacks yet", AttackModel, '{"attacks":[]}', { attacks: new Map() }],
  ["a faction at peace", FactionAttacksModel, '{"attacks":[]}', { attacks: new Map() }],
  ["a company without staff", CompanyEmployees, '{"company_employees":[]}', { companyEmployees: new Map() }],
  ["a faction that doesn't exist", FactionModel, '{"ID":null,"members":[]}', { ID: null, members: new Map() }],
  [
    "a listed company",
    StockMarketModel,
    '{"stocks":{"1":{"stock_id":1,"current_price":512}}}',
    { stocks: new Map([["1", expect.objectContaining({ stockId: 1, currentPrice: 512, owned: 0, gain: null })]]) },
  ],
  [
    "an own attack: texts for numbers, an unknown outcome",
    AttackModel,
    `{"attacks":{"9":{"code":5,"attacker_id":"","attacker_factionname":300,"respect_gain":"2.5","result":"Won",
    "modifiers":{"fair_fight":"2.5","war":"none","retaliation":3,"overseas":null}}}}`,
    {
      attacks: new Map([
        [
          "9",
          expect.objectContaining({
            code: "5",
            attackerId: "",
            attackerFactionname: "300",
            respectGain: "2.5",
            result: null,
            modifiers: expect.objectContaining({
              fairFight: 2.5,
              war: 1,
              retaliation: 3,
              overseas: 1,
              warlordBonus: 1,
            }),
          }),
        ],
      ]),
    },
  ],
  [
    "a faction attack with texts instead of numbers",
    FactionAttacksModel,
    '{"attacks":{"9":{"code":5,"attacker_id":7,"respect":3,"respect_gain":"3.00","modifiers":{"war":"2"}}}}',
    { attacks: new Map([["9", expect.objectContaining({ code: "5", attackerId: 7, respect: 3 })]]) },
  ],
  [
    "an employee: stats as numbers, texts and neither",
    CompanyEmployees,
    employeeJson(',"manual_labor":"1234","intelligence":"a lot","endurance":5.5'),
    {
      companyEmployees: new Map([["7", expect.objectContaining({ manualLabor: 1234, intelligence: 0, endurance: 0 })]]),
    },
  ],
  [
    "counters",
    OwnPersonalStatsModel,
    '{"personalstats":{"xantaken":5}}',
    { personalstats: { xantaken: 5, refills: null } },
  ],
])("reads %s", (_, reader, text, expected) => {
  // Fields that a case doesn't name are ignored. This doesn't extend to the entries of a map,
  // which is why those are wrapped in `expect.objectContaining`.
  expect(readReply(reader, text)).toMatchObject(expected);
});

// The first column is the path at which reading must fail. Its colon and space matter: "chain: "
// can't match an error at `chain.modifier`. A record stops at its first invalid field, so a case
// must be valid up to the one it tests; `BasicProfileModel` already fails at `signup` for "{}". An
// empty list isn't accepted everywhere: `StockMarketModel` refuses `"stocks":[]`, while
// `StockMarketUserModel` reads it as no shares. For `"company_employees":null` the message is a
// fixed line instead of a path.
test.each<[string, Reader, string]>([
  ["level: ", OwnProfileExtended, '{"level":10.0}'],
  ["signup: ", OwnProfileExtended, '{"signup":"14/01/2019"}'],
  ["networth: ", OwnProfileExtended, '{"networth":{"total":null}}'],
  ["chain.modifier: ", OwnProfileExtended, '{"chain":{"modifier":"1.1"}}'],
  ["faction.faction_id: ", OwnProfileExtended, '{"faction":{"faction_id":"7"}}'],
  ["type: ", ZendraMessage, '{"timestamp":1,"ID":2,"seen":0,"read":0}'],
  ["signup: ", BasicProfileModel, "{}"],
  ["status.until: ", BasicProfileModel, basicProfileJson().replace('"status":{}', '"status":{"until":"x"}')],
  ["basicicons: ", BasicProfileModel, basicProfileJson().replace('"basicicons":{},', "")],
  ["chain.modifier: ", AppWidgetApiModel, widgetJson().replace('"modifier":1', "")],
  ["cooldowns: ", BarsStatusCooldownsModel, "{}"],
  ["chain: ", ChainModel, '{"chain":[]}'],
  ["red1Max: ", ChainWatcherSettings, '{"red1Max":"60"}'],
  ["rankedwars.5.factions: ", RankedWarsModel, '{"rankedwars":{"5":{"factions":[]}}}'],
  ["rankedwars.5.factions.7.score: ", RankedWarsModel, '{"rankedwars":{"5":{"factions":{"7":{"score":12.5}}}}}'],
  ["stocks: ", StockMarketModel, '{"stocks":[]}'],
  ["stocks.1.stock_id: ", StockMarketUserModel, '{"stocks":{"1":{"stock_id":"1"}}}'],
  ["attacks: ", AttackModel, '{"attacks":[5]}'],
  ["attacks.9.respect: ", FactionAttacksModel, '{"attacks":{"9":{"respect":"3"}}}'],
  ["Kuvo Error at company employees!", CompanyEmployees, '{"company_employees":null}'],
  ["company_employees.7.wage: ", CompanyEmployees, employeeJson(',"wage":"5"')],
  ["personalstats.xantaken: ", OwnPersonalStatsModel, '{"personalstats":{"xantaken":12.0}}'],
  ["job_perks: ", UserPerksModel, '{"job_perks":["a",5]}'],
  ["education: ", ZendraEducationModel, "{}"],
  ["travel.timestamp: ", TravelModel, '{"travel":{"destination":"Japan"}}'],
])("refuses a response with an invalid value at %s", (errorPath, reader, text) => {
  // A string passed to `toThrow` only has to occur in the message, so the wording behind the path
  // is free to change.
  expect(() => readReply(reader, text)).toThrow(errorPath);
});

test("writes responses in their original order", () => {
  // The written text must equal this one exactly, so it contains every key that the model writes,
  // in the model's order. The 1.0 checks that untyped JSON keeps its fraction.
  const courseJson = (id: number) =>
    `"${id}":{"name":"A","description":"B","code":"C","money_cost":1,"tier":2,"duration":3,"prerequisites":["x",{"y":1.0}]}`;
  // Course 20 comes before 3 on purpose. A plain object would list such numeric keys in ascending
  // order, so the test fails if the courses aren't kept in a map.
  const educationJson = `{"education":{${courseJson(20)},${courseJson(3)}}}`;
  expect(writeJson(ZendraEducationModel.toJson(ZendraEducationModel.fromJson(readJsonObject(educationJson))))).toBe(
    educationJson,
  );

  // Wars 30 and 4 and factions 9 and 8 are in descending order for the same reason. The nulls must
  // be written as null and not left out.
  const warsJson =
    '{"rankedwars":{"30":{"factions":{"9":{"name":"A","score":1,"chain":0},"8":{"name":"B","score":null,"chain":2}},' +
    '"war":{"start":1,"end":0,"target":100,"winner":0}},"4":{"factions":null,"war":null}}}';
  expect(writeJson(RankedWarsModel.toJson(RankedWarsModel.fromJson(readJsonObject(warsJson))))).toBe(warsJson);

  const attackModel = FactionAttacksModel.fromJson(
    readJsonObject('{"attacks":{"9":{"attacker_id":"","result":"Mugged","respect":3,"modifiers":{"war":1}}}}'),
  );
  // The result is held in capitals but must be written as it came, "Mugged".
  expect(attackModel.attacks?.get("9")?.result).toBe("MUGGED");
  const writtenJson = writeJson(FactionAttacksModel.toJson(attackModel));
  // Compares only parts of the text, because keys that the reply lacked are added as null. The
  // respect of 3 comes back as 3.0.
  expect(writtenJson).toContain('"attacker_id":"","attacker_name":null');
  expect(writtenJson).toContain('"result":"Mugged","stealthed":null,"respect":3.0');

  // Icons are read from "icons" but written under "basicicons", where those that the reply lacks
  // are null.
  const barsModel = BarsStatusCooldownsModel.fromJson(readJsonObject('{"icons":{"icon17":"Racing"},"cooldowns":{}}'));
  expect(BarsStatusCooldownsModel.toJson(barsModel).get("basicicons")).toEqual(
    new Map(Object.entries(basicicons("Racing"))),
  );
});

/**
 * An icon missing here or added by the model makes the comparison fail, since maps must have the
 * same keys. The constant may stand below the test that uses it, as test bodies run after the
 * module has been evaluated.
 */
const basicicons = (icon17: string) => ({
  icon6: null,
  icon4: null,
  icon10: null,
  icon8: null,
  icon27: null,
  icon9: null,
  icon35: null,
  icon17,
  icon18: null,
});

// Of these cases, only arrival in Zendra with no time left counts as not abroad; with 60 seconds
// left the player is still travelling.
test.each([
  ["Zendra", 0, false],
  ["Zendra", 60, true],
  ["Japan", 0, true],
])("reads the travel state to %s with %i seconds left as abroad: %s", (destination, timeLeft, abroad) => {
  // The timestamp is in seconds, so 1700000000 must become a `Date` of 1700000000000 milliseconds.
  // The values are nested in "travel" but expected directly on the model.
  const travelJson = `{"destination":"${destination}","timestamp":1700000000,"departed":1,"time_left":${timeLeft}}`;
  const model = TravelModel.fromJson(readJsonObject(`{"money_onhand":5,"travel":${travelJson}}`));
  expect(model).toMatchObject({ abroad, timeLeft, timeArrival: new Date(1_700_000_000_000) });
});

test("reports unreadable faction crimes and returns none", () => {
  const reportSpy = vi.spyOn(crashReports, "logErrorToCrashlytics").mockReturnValue();
  // Restores the logger even if an expectation fails, so that the spy can't affect other tests.
  onTestFinished(() => reportSpy.mockRestore());
  // Covers unusual but valid input: a participant that is null and a crime without any members.
  // Neither may cause a report.
  const crimesModel = '{"crimes":{"12":{"crime_id":12,"participants":[{"7":{"state":"Okay"}},{"8":null}]},"3":{}}}';
  const model = FactionCrimesModel.fromJson(readJsonObject(crimesModel));
  expect([...model.crimes!.keys()]).toEqual(["12", "3"]);
  expect(model.crimes!.get("12")!.participants![1]).toEqual(new Map([["8", null]]));
  expect(writeJson(FactionCrimesModel.toJson(model))).toContain(
    '"participants":[{"7":{"description":null,"details":null,"state":"Okay","color":null,"until":null}},{"8":null}]',
  );
  expect(reportSpy).not.toHaveBeenCalled();

  // In the last text, crime "1" is readable but "2" has an object where a list belongs. One such
  // crime discards them all, and the caller gets null instead of an error. The second argument of
  // `expect` shows the failing text.
  for (const none of ["{}", '{"crimes":null}', '{"crimes":{"1":{},"2":{"participants":{}}}}']) {
    expect(FactionCrimesModel.fromJson(readJsonObject(none)), none).toEqual({ crimes: null });
  }
  // Drops the calls recorded so far, so that the next check sees only the reports of its own
  // reply.
  reportSpy.mockClear();
  // One invalid date leads to two reports, from the inside out: the participant reports and throws
  // its line, then the crime around it catches that error and reports it with its own line.
  FactionCrimesModel.fromJson(readJsonObject('{"crimes":{"1":{"participants":[{"7":{"until":"x"}}]}}}'));
  expect(reportSpy.mock.calls.map(([line]) => line)).toEqual([
    "Kuvo Crash at Faction Crimes Model [Participant]",
    "Kuvo Crash at Faction Crimes Model [Crime]",
  ]);
  reportSpy.mockClear();
  // Here the failure does reach the caller, unlike with crimes, and the error carries the reported
  // line instead of the path of `votes`.
  expect(() => TargetModel.fromJson(readJsonObject('{"competition":{"votes":"5"}}'))).toThrow(
    "Kuvo Crash at Competition model",
  );
  expect(reportSpy).toHaveBeenCalledOnce();
});
