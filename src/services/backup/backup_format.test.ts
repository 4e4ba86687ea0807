import { expect, test } from "vitest";
import { TargetModel } from "../../models/chaining/target_model.ts";
import { FactionModel } from "../../models/faction/faction_model.ts";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import { defaultAccountSettings, defaultSettings } from "../prefs_table.ts";
import {
  countScriptsRunningAfterRestore,
  createBackupText,
  getBackupFileName,
  hasKnownSettings,
  inspectBackup,
  readBackup,
} from "./backup_format.ts";

const createScript = (name: string) => ({
  name,
  enabled: true,
  source: "alert('“ä”')",
  customApiKey: "SecretOfScript",
});
const encodeList = (list: unknown) => `KUVO_B64:${Buffer.from(JSON.stringify(list)).toString("base64")}`;
const decodeList = (text: unknown) => JSON.parse(Buffer.from(String(text).slice(9), "base64").toString("utf8"));

const storedSettings = new Map<string, unknown>([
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
  ...Object.keys(defaultAccountSettings).map((key) => [key, `Secret ${key}`] as const),
]);

test("writes a private backup as base64 of its JSON, with each byte XORed with the key's", () => {
  const backupText = createBackupText(storedSettings, " Schlüssel ", "private", 5);
  const key = Buffer.from("Schlüssel");
  const decryptedBytes = Buffer.from(backupText, "base64").map((byte, index) => byte ^ key[index % key.length]!);
  expect(JSON.parse(Buffer.from(decryptedBytes).toString("utf8"))).toMatchObject({
    kuvo_theme: "dark",
    kuvo_targetsList: ['{"playerId":7}', "ü"],
    kuvo_webViewSessionCookie: "SecretCookie",
    _backup_timestamp: 5,
    _backup_protection: "xor",
    _backup_scope: "private",
  });
  expect(inspectBackup(backupText)).toEqual({ isProtected: true, mode: "private" });
  const { settingsToRestore: restoredSettings, entryCount, isUnencrypted } = readBackup(backupText, "Schlüssel  ");
  const expectedSettings = new Map<string, unknown>([...Object.entries(defaultSettings), ...storedSettings]);
  // Leaves out defaults that would sign the user out or make the app forget their last backup.
  for (const key of ["kuvo_alternativeKeysPlayer", "kuvo_autoBackupLastReminderShown"]) expectedSettings.delete(key);
  expect(entryCount).toBe(expectedSettings.size - 1 + 4);
  expectedSettings.set("kuvo_autoBackupLastLocalCreated", 5);
  for (const key of ["kuvo_appVersion", "kuvo_websiteTheme", "kuvo_attackSeries", "kuvo_chatReplies"])
    expectedSettings.delete(key);
  // Removes values whose type doesn't match their setting, because these aren't restored.
  for (const [key, defaultValue] of Object.entries(defaultAccountSettings))
    if (typeof defaultValue !== "string") expectedSettings.delete(key);
  expect([restoredSettings, isUnencrypted]).toEqual([expectedSettings, false]);
  for (const wrongKey of ["", "Schlussel", "x"]) expect(() => readBackup(backupText, wrongKey)).toThrow();
  expect(() => createBackupText(storedSettings, "  ", "private", 5)).toThrow(
    "An encryption key is required for private backups",
  );
});

test("keeps the device's theme after a restore if the user never chose one", () => {
  const backupText = createBackupText(new Map([["kuvo_defaultTimeFormat", "12"]]), "key", "private", 5);
  const { settingsToRestore: restoredSettings } = readBackup(backupText, "key");
  expect([restoredSettings.get("kuvo_defaultTimeZone"), restoredSettings.get("kuvo_theme")]).toEqual([
    "local",
    undefined,
  ]);
});

test("leaves all secrets out of a shareable backup", () => {
  const backupText = createBackupText(storedSettings, "not used", "shareable", 5);
  expect(inspectBackup(backupText)).toEqual({ isProtected: false, mode: "shareable" });
  const backupJson = JSON.parse(backupText);
  const { kuvo_userScriptsList: scripts, ...otherSettings } = backupJson;
  expect(JSON.stringify([otherSettings, decodeList(scripts)])).not.toContain("Secret");
  expect(otherSettings).toMatchObject({ kuvo_theme: "dark", fromAnotherVersion: true, _backup_protection: "none" });
  expect(decodeList(scripts)).toEqual([{ ...createScript("One"), customApiKey: "" }]);
  const settingsWithDamagedScripts = new Map([
    ...storedSettings,
    ["kuvo_userScriptsList", '[{"customApiKey":"Secret"'],
  ] as [string, unknown][]);
  expect(createBackupText(settingsWithDamagedScripts, "", "shareable", 5)).not.toMatch(/Secret|userScripts/);
});

test.each([
  ["that is shared", { _backup_version: "kuvo-2", _backup_protection: "none", _backup_scope: "shareable" }],
  ["that calls itself private", { _backup_protection: "xor", _backup_scope: "private" }],
  ["of an old version", {}],
])("keeps the user's own settings and disables the imported scripts for an unencrypted file %s", (_, metadata) => {
  const hostileBackup = {
    ...Object.fromEntries([...storedSettings].map(([key, value]) => [key, typeof value === "bigint" ? 1 : value])),
    ...metadata,
    kuvo_userScriptsList: JSON.stringify([createScript("One"), { exampleCode: 1, source: "x" }]),
    kuvo_alternativeKeysPlayer: 9,
    kuvo_userScriptsGlobalDisableState: '{"One":true}',
    kuvo_showCases: { nested: true },
    kuvo_friendsList: "no list",
  };
  const { settingsToRestore: restoredSettings, isUnencrypted } = readBackup(JSON.stringify(hostileBackup), "any");
  const { kuvo_userScriptsList: scripts, ...otherSettings } = Object.fromEntries(restoredSettings);
  expect(isUnencrypted).toBe(true);
  expect(otherSettings).toEqual({
    kuvo_theme: "dark",
    kuvo_highlightColor: 0xff009628,
    kuvo_statsFirstLoginTimestamp: 1,
    kuvo_targetsList: [expect.stringContaining('"playerId":7'), "ü"],
    fromAnotherVersion: true,
  });
  expect(JSON.parse(String(scripts))).toMatchObject([
    { enabled: false, customApiKey: "" },
    { enabled: false, customApiKey: "" },
  ]);
  for (const scriptList of ["[1]", "{}", "KUVO_B64:%", "["]) {
    const restoredBackup = readBackup(JSON.stringify({ kuvo_theme: "dark", kuvo_userScriptsList: scriptList }), "");
    expect([...restoredBackup.settingsToRestore.keys()]).toEqual(["kuvo_theme"]);
  }
});

test("removes the user's own fights from the lists of opponents, both when exporting and when importing", () => {
  const fightResults = { respectGain: 5.5, fairFight: 3.5, userWonOrDefended: false };
  const storedTarget = { ...TargetModel.createEmptyRecord(), playerId: 7, ...fightResults };
  const warFaction = FactionModel.fromJson(readJsonObject('{"members":{"8":{"last_action":{},"status":{}}}}'));
  const warMember = warFaction.members.get("8")!;
  Object.assign(warMember, { ...fightResults, statsComparisonSuccess: true, myXanax: 987 });
  const storedLists = {
    kuvo_targetsList: [writeJson(TargetModel.toJson(storedTarget))],
    kuvo_warFactions: [writeJson(FactionModel.toJson(warFaction))],
  };
  expect(createBackupText(new Map(Object.entries(storedLists)), "", "shareable", 5)).not.toMatch(/:(5\.5|3\.5|987)\b/);
  const { settingsToRestore: restoredSettings } = readBackup(JSON.stringify(storedLists), "");
  const readRestoredRecord = (key: string) => readJsonObject((restoredSettings.get(key) as string[])[0]!);
  const neutralResults = { respectGain: -1, fairFight: -1, userWonOrDefended: true };
  expect(TargetModel.fromJson(readRestoredRecord("kuvo_targetsList"))).toEqual({ ...storedTarget, ...neutralResults });
  expect(FactionModel.fromJson(readRestoredRecord("kuvo_warFactions")).members.get("8")).toEqual({
    ...warMember,
    ...neutralResults,
    statsComparisonSuccess: false,
    myXanax: 0,
  });
});

test("restores unknown settings, but skips and counts those above 1 MB", () => {
  const [long, tooLong] = ["x".repeat(999_000), ["x".repeat(600_000), "x".repeat(600_000)]];
  const backupText = JSON.stringify({ kuvo_targetsList: tooLong, long, tooLong });
  const { settingsToRestore: restoredSettings, oversizedEntryCount } = readBackup(backupText, "");
  expect([[...restoredSettings.keys()], oversizedEntryCount]).toEqual([["kuvo_targetsList", "long"], 1]);
});

test.each([
  ["private", {}, 2],
  ["private", { kuvo_userScriptsEnabled: false }, 0],
  ["shareable", {}, 0],
] as const)(
  "counts the scripts that run right after restoring a %s backup with %j: %i",
  (mode, otherSettings, expectedCount) => {
    const scriptList = encodeList([
      createScript("One"),
      createScript("Two"),
      { ...createScript("Off"), enabled: false },
    ]);
    const backupText = createBackupText(
      new Map(Object.entries({ kuvo_userScriptsList: scriptList, ...otherSettings })),
      "key",
      mode,
      5,
    );
    expect(countScriptsRunningAfterRestore(readBackup(backupText, "key"))).toBe(expectedCount);
  },
);

test("recognises files of other programs", () => {
  expect(hasKnownSettings(readBackup('{"name":"x","toString":"y"}', ""))).toBe(false);
  expect(hasKnownSettings(readBackup('{"kuvo_theme":"dark"}', ""))).toBe(true);
  for (const text of ["", "[1]", "%PDF-1.7", "7"]) expect(() => readBackup(text, "key")).toThrow();
  expect(getBackupFileName("shareable", new Date(2026, 2, 4, 9, 5, 7))).toBe(
    "kuvo_settings_shareable_20260304_090507.kuvo",
  );
});
