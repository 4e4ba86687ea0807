import { expect, test } from "vitest";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { FactionModel } from "../../models/faction/faction_model.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { defaultSettings, playerSettings } from "../prefs_table.ts";
import {
  countStartedScripts,
  getBackupFileName,
  hasKnownSettings,
  inspectBackup,
  readBackup,
  writeBackup,
} from "./backup_format.ts";

const createScript = (name: string) => ({
  name,
  enabled: true,
  source: "alert('“ä”')",
  customApiKey: "SecretOfScript",
});
const encodeList = (list: unknown) => `KUVO_B64:${Buffer.from(JSON.stringify(list)).toString("base64")}`;
const decodeList = (text: unknown) => JSON.parse(Buffer.from(String(text).slice(9), "base64").toString("utf8"));

const stored = new Map<string, unknown>([
  ["kuvo_theme", "dark"],
  ["kuvo_highlightColor", 0xff009628],
  ["kuvo_statsFirstLoginTimestamp", 12345678901234567890n],
  ["kuvo_targetsList", ['{"playerId":7}', "ü"]],
  ["kuvo_appVersion", "12"],
  ["fromAnotherVersion", true],
  ["kuvo_userScriptsList", encodeList([createScript("One")])],
  ["kuvo_ownDetails", '{"userApiKey":"SecretOfPlayer"}'],
  ["kuvo_webViewSessionCookie", "SecretCookie"],
  ["kuvo_webViewTabs", "SecretTabs"],
  ["kuvo_alternativeZSCKey", "SecretOld"],
  ["kuvo_vaultShareCurrent", "SecretVault"],
  ...Object.keys(playerSettings).map((key) => [key, `Secret ${key}`] as const),
]);

test("writes a private backup as base64 of its JSON, with each byte XORed with the key's", () => {
  const file = writeBackup(stored, " Schlüssel ", "private", 5);
  const key = Buffer.from("Schlüssel");
  const plain = Buffer.from(file, "base64").map((byte, index) => byte ^ key[index % key.length]!);
  expect(JSON.parse(Buffer.from(plain).toString("utf8"))).toMatchObject({
    kuvo_theme: "dark",
    kuvo_targetsList: ['{"playerId":7}', "ü"],
    kuvo_webViewSessionCookie: "SecretCookie",
    _backup_timestamp: 5,
    _backup_protection: "xor",
    _backup_scope: "private",
  });
  expect(inspectBackup(file)).toEqual({ isProtected: true, mode: "private" });
  const { settings: restored, entryCount: count, isUnencrypted } = readBackup(file, "Schlüssel  ");
  const expectedSettings = new Map<string, unknown>([...Object.entries(defaultSettings), ...stored]);
  expect(count).toBe(expectedSettings.size + 4);
  expectedSettings.delete("kuvo_appVersion");
  // Values whose type doesn't match their setting aren't restored.
  for (const [key, start] of Object.entries(playerSettings))
    if (typeof start !== "string") expectedSettings.delete(key);
  expect([restored, isUnencrypted]).toEqual([expectedSettings, false]);
  for (const wrong of ["", "Schlussel", "x"]) expect(() => readBackup(file, wrong)).toThrow();
  expect(() => writeBackup(stored, "  ", "private", 5)).toThrow("An encryption key is required for private backups");
});

test("keeps the device's theme after a restore if the user never chose one", () => {
  const file = writeBackup(new Map([["kuvo_defaultTimeFormat", "12"]]), "key", "private", 5);
  const { settings: taken } = readBackup(file, "key");
  expect([taken.get("kuvo_defaultTimeZone"), taken.get("kuvo_theme")]).toEqual(["local", undefined]);
});

test("leaves all secrets out of a shareable backup", () => {
  const file = writeBackup(stored, "not used", "shareable", 5);
  expect(inspectBackup(file)).toEqual({ isProtected: false, mode: "shareable" });
  const document = JSON.parse(file);
  const { kuvo_userScriptsList: scripts, ...others } = document;
  expect(JSON.stringify([others, decodeList(scripts)])).not.toContain("Secret");
  expect(others).toMatchObject({ kuvo_theme: "dark", fromAnotherVersion: true, _backup_protection: "none" });
  expect(decodeList(scripts)).toEqual([{ ...createScript("One"), customApiKey: "" }]);
  const damaged = new Map([...stored, ["kuvo_userScriptsList", '[{"customApiKey":"Secret"']] as [string, unknown][]);
  expect(writeBackup(damaged, "", "shareable", 5)).not.toMatch(/Secret|userScripts/);
});

test.each([
  ["that is shared", { _backup_version: "kuvo-2", _backup_protection: "none", _backup_scope: "shareable" }],
  ["that calls itself private", { _backup_protection: "xor", _backup_scope: "private" }],
  ["of an old version", {}],
])("keeps the user's own settings and disables the imported scripts for an unencrypted file %s", (_, metadata) => {
  const hostileBackup = {
    ...Object.fromEntries([...stored].map(([key, value]) => [key, typeof value === "bigint" ? 1 : value])),
    ...metadata,
    kuvo_userScriptsList: JSON.stringify([createScript("One"), { exampleCode: 1, source: "x" }]),
    kuvo_alternativeKeysPlayer: 9,
    kuvo_userScriptsGlobalDisableState: '{"One":true}',
    kuvo_showCases: { nested: true },
    kuvo_friendsList: "no list",
  };
  const { settings: taken, isUnencrypted } = readBackup(JSON.stringify(hostileBackup), "any");
  const { kuvo_userScriptsList: scripts, ...others } = Object.fromEntries(taken);
  expect(isUnencrypted).toBe(true);
  expect(others).toEqual({
    kuvo_theme: "dark",
    kuvo_highlightColor: 0xff009628,
    kuvo_statsFirstLoginTimestamp: 1,
    kuvo_targetsList: [expect.stringContaining('"playerId":7'), "ü"],
    fromAnotherVersion: true,
    kuvo_userScriptsGlobalDisableState: "",
  });
  expect(JSON.parse(String(scripts))).toMatchObject([
    { enabled: false, customApiKey: "" },
    { enabled: false, customApiKey: "" },
  ]);
  for (const list of ["[1]", "{}", "KUVO_B64:%", "["]) {
    const broken = readBackup(JSON.stringify({ kuvo_theme: "dark", kuvo_userScriptsList: list }), "");
    expect([...broken.settings.keys()]).toEqual(["kuvo_theme"]);
  }
});

test("removes the user's own fights from the lists of opponents, both when exporting and when importing", () => {
  const fights = { respectGain: 5.5, fairFight: 3.5, userWonOrDefended: false };
  const target = { ...TargetModel.empty(), playerId: 7, ...fights };
  const faction = FactionModel.fromJson(readJsonObject('{"members":{"8":{"last_action":{},"status":{}}}}'));
  const member = faction.members.get("8")!;
  Object.assign(member, { ...fights, statsComparisonSuccess: true, myXanax: 987 });
  const lists = {
    kuvo_targetsList: [writeJson(TargetModel.toJson(target))],
    kuvo_warFactions: [writeJson(FactionModel.toJson(faction))],
  };
  expect(writeBackup(new Map(Object.entries(lists)), "", "shareable", 5)).not.toMatch(/5\.5|3\.5|987/);
  const { settings: taken } = readBackup(JSON.stringify(lists), "");
  const read = (key: string) => readJsonObject((taken.get(key) as string[])[0]!);
  const none = { respectGain: -1, fairFight: -1, userWonOrDefended: true };
  expect(TargetModel.fromJson(read("kuvo_targetsList"))).toEqual({ ...target, ...none });
  expect(FactionModel.fromJson(read("kuvo_warFactions")).members.get("8")).toEqual({
    ...member,
    ...none,
    statsComparisonSuccess: false,
    myXanax: 0,
  });
});

test("restores unknown settings, but skips and counts those above 1 MB", () => {
  const [long, tooLong] = ["x".repeat(999_000), ["x".repeat(600_000), "x".repeat(600_000)]];
  const file = JSON.stringify({ kuvo_targetsList: tooLong, long, tooLong });
  const { settings: taken, skippedCount: count } = readBackup(file, "");
  expect([[...taken.keys()], count]).toEqual([["kuvo_targetsList", "long"], 1]);
});

test.each([
  ["private", {}, 2],
  ["private", { kuvo_userScriptsEnabled: false }, 0],
  ["shareable", {}, 0],
] as const)("counts the scripts that run right after restoring a %s backup with %j: %i", (mode, more, count) => {
  const list = encodeList([createScript("One"), createScript("Two"), { ...createScript("Off"), enabled: false }]);
  const file = writeBackup(new Map(Object.entries({ kuvo_userScriptsList: list, ...more })), "key", mode, 5);
  expect(countStartedScripts(readBackup(file, "key"))).toBe(count);
});

test("recognises files of other programs", () => {
  expect(hasKnownSettings(readBackup('{"name":"x","toString":"y"}', ""))).toBe(false);
  expect(hasKnownSettings(readBackup('{"kuvo_theme":"dark"}', ""))).toBe(true);
  for (const text of ["", "[1]", "%PDF-1.7", "7"]) expect(() => readBackup(text, "key")).toThrow();
  expect(getBackupFileName("shareable", new Date(2026, 2, 4, 9, 5, 7))).toBe(
    "kuvo_settings_shareable_20260304_090507.kuvo",
  );
});
