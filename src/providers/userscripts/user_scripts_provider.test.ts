/*
 * Exercises the userscript provider against a test platform whose data lives in a temporary
 * folder: loading, saving, recovery from the backup, import and merge, update checks,
 * notifications and the scripts sent to web pages. A typical test builds a provider, changes its
 * list, and then restarts host and provider on the same folder, so that its expectations cover
 * what was really stored. The folder, platform, sandbox, toasts and log lines are module variables
 * that the hooks set up and tear down, so the tests in this module must run one after another.
 * Saves run in the background, so a test has to wait for them before it reads stored data or
 * restarts.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { observable } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { chooseValidSource } from "../../../host/web_view/client_scripts.ts";
import { type RunningSandbox, startSandbox } from "../../../sandbox/main.ts";
import { provide, registerAndInitInstance, the } from "../../config/registry.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import type { PageScript } from "../../platform/web_views.ts";
import { prefs } from "../../services/prefs.ts";
import { currentRunInfo } from "../../utils/current_run_info.ts";
import { writeJson } from "../../utils/exact_json.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { recordToasts } from "../../utils/testing.ts";
import { Navigation } from "../navigation.ts";
import type { UserController } from "../user_controller.ts";
import { toJsonTextWithoutApiKeys } from "./script_files.ts";
import { ScriptUpdateNotifier } from "./script_update_notifier.ts";
import { startSendingScriptsToHost } from "./sync_scripts_with_host.ts";
import { UserScriptModel } from "./user_script_model.ts";
import { parseScripts, UserScriptsProvider } from "./user_scripts_provider.ts";

const backupName = "backup/userscripts_backup.json";
/**
 * Short delays keep the tests fast. Options passed to `createLoadedProvider` are spread after
 * these, so a test can lengthen the delay before the first save to look at the time before it.
 */
const delays = { retryMs: 1, firstSaveDelayMs: 0 };
/**
 * Stays the same across `restart`, which replaces the platform but not the stored data.
 */
let folder: string;
let platform: TestPlatform;
/**
 * Set only by the test that needs a game server. Otherwise undefined, which `restart` passes on
 * unchanged.
 */
let game: RunningSandbox | undefined;
let toasts: string[];
let logLines: string[];
let stopLog: () => void;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-scripts-"));
  platform = await createTestPlatform({ folder });
  logLines = [];
  stopLog = redirectLogTo(({ text }) => logLines.push(text));
  // Joins title and text without a separator, so expected toasts are written as one string.
  toasts = recordToasts(({ title = "", text }) => title + text);
});
afterEach(async () => {
  stopLog();
  // This flag is shared by the whole module graph, so it is reset here even if a test fails before
  // doing so itself.
  currentRunInfo.firstRunThisInstall = false;
  await platform.end();
  await game?.close();
  game = undefined;
  // Comes after the platform and the sandbox have ended, because both keep their data below this
  // folder.
  rmSync(folder, { recursive: true, force: true });
});

/** Restarts the host with the same data folder, and returns a new provider that has loaded the stored scripts. */
async function restart(options: { firstSaveDelayMs?: number } = {}) {
  await platform.end();
  // Hands over the running sandbox, if any, so that the new platform reaches the same game server
  // as the one before.
  platform = await createTestPlatform({ folder, localGameServer: game });
  return createLoadedProvider(options);
}
/**
 * Builds a provider on the current platform without restarting the host, like a client that
 * reloads. The script "own" plays the part of the app's own page script and comes first in the
 * lists for web pages. Navigation is provided anew, so each provider starts without open dialogs.
 */
async function createLoadedProvider(options: { firstSaveDelayMs?: number } = {}) {
  provide("Navigation", () => new Navigation());
  const scripts = new UserScriptsProvider(() => [{ name: "own", source: "", runAt: "start" }], {
    ...delays,
    ...options,
  });
  await scripts.loadPreferencesAndScripts();
  return scripts;
}

const createHeader = (name: string, rows = "") => `// ==UserScript==\n// @name ${name}\n${rows}\n// ==/UserScript==\n`;
const createScript = (name: string, rows = "// @match https://www.zendra.com/*", code = "run();") =>
  UserScriptModel.fromMetaMap(UserScriptModel.parseHeader(createHeader(name, rows) + code));
const getNames = (scripts: UserScriptsProvider) => scripts.userScriptList.map(({ name }) => name);
const createChange = (source: string, otherFields = {}) => ({
  name: "A",
  time: "end" as const,
  source,
  fromRemote: false,
  edited: true,
  customApiKey: "",
  customApiKeyCandidate: false,
  ...otherFields,
});
/** Waits until all changes are saved, by an empty import: saves run in order, and the import waits for its own. */
const waitUntilSaved = (scripts: UserScriptsProvider) => scripts.importScriptsFromList(false, []);
/**
 * Gives null for a file that doesn't exist, which some tests expect.
 */
const readFileText = async (name: string) => {
  const bytes = await platform.files.read("documents", name);
  return bytes && new TextDecoder().decode(bytes);
};

test("loads saved scripts unchanged, with any characters", async () => {
  const savedProvider = await createLoadedProvider();
  // The name and the code contain curly quotes, accented letters, an emoji and a line separator
  // character, so the text has to survive the encoding as UTF-8 and not just as ASCII.
  savedProvider.addUserScriptByModel(
    createScript("b “ünï”", "// @grant GM_getValue\n// @require x", 'alert("🎲\u2028");'),
  );
  savedProvider.addUserScriptByModel(createScript("A"));
  // Names are compared without case, so "a" counts as a duplicate of "A" and is refused. The list
  // below therefore has two scripts, sorted by name rather than by the time they were added.
  expect(savedProvider.addUserScriptByModel(createScript("a"))).toBe(false);
  await waitUntilSaved(savedProvider);
  expect(await prefs.getUserScriptsList()).toMatch(/^KUVO_B64:[\w+/]+=*$/);
  const restartedProvider = await restart();
  expect(getNames(restartedProvider)).toEqual(["A", "b “ünï”"]);
  expect(restartedProvider.userScriptList.map((one) => one.toJson())).toEqual(
    savedProvider.userScriptList.map((one) => one.toJson()),
  );
  // The backup holds the plain JSON text, not the encoded form in the settings.
  expect(await readFileText(backupName)).toBe(await restartedProvider.getUserScriptsAsJsonString());
});

test("saves a change made right after loading, and the last of many changes", async () => {
  // The delay outlasts the synchronous changes below, so nothing has been stored when the settings
  // are read.
  const scripts = await createLoadedProvider({ firstSaveDelayMs: 50 });
  for (const name of ["A", "B", "C"]) scripts.addUserScriptByModel(createScript(name));
  // Index 1 is "B" in the sorted list A, B, C. With the import of "D", the stored names must be A,
  // C and D.
  scripts.removeUserScript(scripts.userScriptList[1]!);
  expect(await prefs.getUserScriptsList()).toBe(null);
  await scripts.importScriptsFromList(false, [createScript("D")]);
  expect(getNames(await restart())).toEqual(["A", "C", "D"]);
});

// A refusal by the platform is expected to be explained as a list that is too large, while another
// error is shown with its own message.
test.each([
  [new PlatformError("refused", "That is too much at once"), "larger than 48 MB"],
  [new Error("The disk is gone"), "The disk is gone"],
])("shows why the scripts couldn't be saved: %s", async (error, reason) => {
  const scripts = await createLoadedProvider();
  // Lets earlier saves finish first. Otherwise one of them could use up the single rejection that
  // is meant for the save of "A".
  await waitUntilSaved(scripts);
  vi.spyOn(platform.settings, "put").mockRejectedValueOnce(error);
  scripts.addUserScriptByModel(createScript("A"));
  await vi.waitFor(() => expect(toasts).toEqual([expect.stringContaining(reason)]));
});

test("doesn't report lost scripts to a user who opened the scripts page before the examples arrived", async () => {
  // With each request failing, the example scripts can't arrive, so the list is still empty when
  // it is saved.
  vi.spyOn(platform.http, "request").mockRejectedValue(new Error("no line"));
  const firstScript = await createLoadedProvider();
  firstScript.changeScriptsFirstTime(false);
  // The save isn't awaited by the call above. Once an empty list is stored, it differs from no
  // list at all, and the next start must accept it as correctly loaded.
  await vi.waitFor(async () => expect(await prefs.getUserScriptsList()).not.toBe(null));
  expect(await restart()).toMatchObject({ scriptsLoadedCorrectly: true, userScriptList: [] });
});

// Each function turns the stored text into a damaged one. The first puts "#", which isn't a Base64
// character, at index 40 and keeps the length. The third and fourth are valid JSON without the
// encoding, so they get past decoding and fail only as a list or as a script, the latter because
// required fields such as "enabled" are absent.
test.each([
  ["base64", (text: string) => `${text.slice(0, 40)}#${text.slice(41)}`],
  ["cut short", (text: string) => text.slice(0, text.length / 2)],
  ["not a list", () => '{"oops": 1}'],
  ["a damaged script", () => '[{"name": "A"}]'],
  ["gone", () => ""],
])("restores a damaged list from the backup file: %s", async (_, damageText) => {
  const first = await createLoadedProvider();
  first.addUserScriptByModel(createScript("A"));
  first.addUserScriptByModel(createScript("B"));
  await waitUntilSaved(first);
  const damagedText = damageText((await prefs.getUserScriptsList())!);
  // Damages only the settings. The backup file still has A and B from the save before.
  await prefs.setUserScriptsList(damagedText);

  const restartedProvider = await restart();
  expect(getNames(restartedProvider)).toEqual(["A", "B"]);
  expect(restartedProvider.scriptsLoadedCorrectly).toBe(true);
  expect(toasts).toEqual(["Scripts were recovered from backup after unsuccessful DB load!"]);
  // The damaged text is kept in a file of its own before the recovered list replaces it. If there
  // was no text, no such file is expected.
  expect(await readFileText("backup/userscripts_unreadable_list.txt")).toBe(damagedText || null);
  toasts = [];
  expect(getNames(await restart())).toEqual(["A", "B"]);
  expect(toasts).toEqual([]);
});

test("loads the scripts when the settings respond only to the fifth request", async () => {
  const first = await createLoadedProvider();
  first.addUserScriptByModel(createScript("A"));
  await waitUntilSaved(first);
  // Without the backup file, the list can come only from the settings, so the test can't pass by a
  // recovery.
  await platform.files.delete("documents", backupName);
  const getStoredList = vi.spyOn(prefs, "getUserScriptsList");
  // Four requests get null. After these the spy calls the real function, so the fifth attempt
  // finds the stored list.
  for (let n = 0; n < 4; n++) getStoredList.mockResolvedValueOnce(null);
  expect(getNames(await createLoadedProvider())).toEqual(["A"]);
  expect(logLines).toContain("📜 Load succeeded on attempt 5");
  getStoredList.mockRestore();
});

test("overwrites nothing without a readable copy, until the user decides", async () => {
  await prefs.setUserScriptsSectionNeverVisited();
  // Neither this text nor the one in the backup file is valid JSON, so there is nothing to recover
  // from.
  await prefs.setUserScriptsList("[broken");
  await platform.files.write("documents", backupName, "[broken too");
  const scripts = await createLoadedProvider();
  expect(scripts.scriptsLoadedCorrectly).toBe(false);
  const getOpenDialogs = () => the("Navigation").dialogs.map(({ name, props }) => [name, props]);
  // The dialog first tells of the failed load. The kind "locked" follows only when a change can't
  // be saved because saving is disabled.
  expect(getOpenDialogs()).toEqual([["UserScriptsLoadErrorDialog", { problemKind: "load" }]]);
  scripts.addUserScriptByModel(createScript("A"));
  await vi.waitFor(() =>
    expect(getOpenDialogs()).toContainEqual(["UserScriptsLoadErrorDialog", { problemKind: "locked" }]),
  );
  // The added script exists only in memory. The unreadable text must stay, as it may be the user's
  // only copy.
  expect(await prefs.getUserScriptsList()).toBe("[broken");

  // Expects the restore of an invalid backup to fail, and saving to stay disabled.
  await expect(scripts.restoreScriptsFromServerSave(true, "{}")).rejects.toThrow("JSON is not a list");
  // The list as such is valid here, but its only entry is not. A restore without a single usable
  // script counts as failed.
  await expect(scripts.restoreScriptsFromServerSave(true, '[{"name":1}]')).rejects.toThrow("None of the scripts");
  expect(scripts.scriptsLoadedCorrectly).toBe(false);

  // Replacing the list is the user's decision that permits saving again. "A" is gone afterwards,
  // as it was part of the replaced list.
  await scripts.importScriptsFromList(true, [createScript("B")]);
  expect(getNames(await restart())).toEqual(["B"]);
  // Both unreadable texts are kept in separate files, although the list and its backup have been
  // overwritten.
  expect(await readFileText("backup/userscripts_unreadable_list.txt")).toBe("[broken");
  expect(await readFileText("backup/userscripts_unreadable_backup.txt")).toBe("[broken too");
});

test("treats an undecodable list as damaged, not as a first start", async () => {
  // `loadJsonText` resolves to null for this text, just as it does if nothing is stored. The
  // provider has to tell the two cases apart, or it would start afresh and overwrite the list.
  await prefs.setUserScriptsList("KUVO_B64:%");
  const scripts = await createLoadedProvider();
  expect(scripts).toMatchObject({ scriptsFirstTime: true, scriptsLoadedCorrectly: false, userScriptList: [] });
  expect(await prefs.getUserScriptsList()).toBe("KUVO_B64:%");
});

test("stores a script's last known status when the list is saved during a check for updates", async () => {
  const scripts = await createLoadedProvider();
  scripts.addUserScriptByModel(
    Object.assign(createScript("A"), { url: "https://a.test/a", updateStatus: "updateAvailable" }),
  );
  // A promise that never settles keeps the check running for the rest of the test.
  vi.spyOn(platform.http, "request").mockReturnValue(new Promise(() => undefined));
  void scripts.checkForUpdates();
  await vi.waitFor(() => expect(scripts.userScriptList[0]!.updateStatus).toBe("updating"));
  // Any change causes a save. As the status is "updating" at this moment, `toJson` writes the
  // status from before the check instead.
  scripts.changeUserScriptEnabled(scripts.userScriptList[0]!, false);
  await waitUntilSaved(scripts);
  expect((await restart()).userScriptList[0]).toMatchObject({ enabled: false, updateStatus: "updateAvailable" });
});

test("loads scripts in old formats", async () => {
  // `exampleCode` makes `fromJson` read the old format. A code above 0 marks an example, and
  // "urls" takes precedence over the patterns in the header. No address is found for this example,
  // so its status becomes "noRemote".
  const oldScript = {
    name: "Old",
    exampleCode: 2,
    source: createHeader("Old", "// @version 3.1.4"),
    urls: ["https://a.test/*"],
  };
  // With code 0 this is no example. The missing name becomes "Unknown", and the address from the
  // header leads to the status "upToDate".
  const scriptWithoutName = {
    exampleCode: 0,
    source: createHeader("x", "// @downloadURL https://a.test/x.user.js"),
    time: "start",
  };
  // Older versions stored the status of a check that was interrupted by the end of the app.
  const scriptDuringCheck = { ...scriptWithoutName, name: "Checked", updateStatus: "updating" };
  // Stored as plain JSON, without the encoding of newer lists. "OLD" equals "Old" when case is
  // ignored, so three of the four scripts remain, sorted by name.
  await prefs.setUserScriptsList(
    JSON.stringify([oldScript, scriptWithoutName, { ...oldScript, name: "OLD" }, scriptDuringCheck]),
  );
  const scripts = await createLoadedProvider();
  expect(scripts.userScriptList.map((one) => one.toJson())).toMatchObject([
    { name: "Checked", updateStatus: "error" },
    { name: "Old", version: "3.1.4", isExample: true, url: null, updateStatus: "noRemote", time: "end", enabled: true },
    { name: "Unknown", isExample: false, url: "https://a.test/x.user.js", updateStatus: "upToDate", time: "start" },
  ]);
  expect(scripts.userScriptList[1]?.matches).toEqual(["https://a.test/*"]);
});

test("takes all fields from an edited or updated source, but never another script's name", async () => {
  const scripts = await createLoadedProvider();
  const a = createScript("A", "// @version 1\n// @grant old");
  scripts.addUserScriptByModel(a);
  scripts.addUserScriptByModel(createScript("B"));
  a.updateStatus = "updateAvailable";

  // The source is unchanged, so a new run time must not hide that an update is available.
  scripts.updateUserScript(a, createChange(a.source, { time: "start", edited: false }));
  expect(a).toMatchObject({ time: "start", updateStatus: "updateAvailable" });
  // An edit by the user is refused if another script has the name, here "B", so that they can
  // choose a different one.
  expect(scripts.updateUserScript(a, createChange(a.source, { name: "b" }))).toBe(false);
  scripts.updateUserScript(a, createChange(createHeader("A", "// @version 2\n// @grant new\n// @match x.test/*")));
  expect(a).toMatchObject({ name: "A", version: "2", updateStatus: "localModified", edited: true });
  expect([...a.grants, ...a.matches]).toEqual(["new", "x.test/*"]);
  // An update can't ask the user for another name, so a taken name gets a number: "b" becomes "b
  // (1)". Being from the script's URL, it also resets `edited` and the status.
  scripts.updateUserScript(a, createChange(createHeader("b"), { name: "b", fromRemote: true, edited: false }));
  expect(a).toMatchObject({ name: "b (1)", updateStatus: "upToDate", edited: false });
  await waitUntilSaved(scripts);
  expect(getNames(await restart())).toEqual(["B", "b (1)"]);
});

test.each([
  ["https://b.test/A", "https://b.test/A"],
  ["http://b.test/A", "https://a.test/A"],
  ["none", "https://a.test/A"],
])("takes the update address %s from a new version: the next check uses %s", async (headerUrl, expectedUrl) => {
  const scripts = await createLoadedProvider();
  const a = createScript("A");
  scripts.addUserScriptByModel(a);
  const remoteChange = { fromRemote: true, edited: false, url: "https://a.test/A" };
  scripts.updateUserScript(a, createChange(createHeader("A", `// @downloadURL ${headerUrl}`), remoteChange));
  expect(a.url).toBe(expectedUrl);
  await waitUntilSaved(scripts);
});

test("disables all scripts and enables them again, unless one was changed in between", async () => {
  const scripts = await createLoadedProvider();
  for (const name of ["1", "B"]) scripts.addUserScriptByModel(createScript(name));
  // "B" is off before everything is disabled, so enabling all again must leave it off.
  scripts.changeUserScriptEnabled(scripts.userScriptList[1]!, false);
  const getEnabledStates = (list: UserScriptsProvider) =>
    list.userScriptList.map(({ name, enabled }) => `${name}:${enabled}`);

  scripts.toggleGlobalDisable();
  expect(getEnabledStates(scripts)).toEqual(["1:false", "B:false"]);
  expect(scripts.addUserScriptByModel(createScript("b"))).toBe(false);
  // Arrives while everything is disabled and is renamed to "b (1)". It is expected to be on after
  // the next toggle, like "1".
  await scripts.importScriptsFromList(false, [createScript("b")]);
  // The toggle back happens in a new provider, so the remembered states must have been stored.
  const restartedProvider = await restart();
  restartedProvider.toggleGlobalDisable();
  expect(getEnabledStates(restartedProvider)).toEqual(["1:true", "B:false", "b (1):true"]);

  restartedProvider.toggleGlobalDisable();
  // A manual change discards the remembered states. Only "B" is switched on, and "1" and "b (1)"
  // stay off, as there is nothing left to return to.
  restartedProvider.changeUserScriptEnabled(restartedProvider.userScriptList[1]!, true);
  expect(toasts).toEqual(["Global disable reset due to manual changes"]);
  expect(getEnabledStates(restartedProvider)).toEqual(["1:false", "B:true", "b (1):false"]);
  await waitUntilSaved(restartedProvider);
  expect((await restart()).globalDisableState).toBe(null);
});

test("exports scripts without API keys, and imports them beside or instead of the existing ones", async () => {
  const scripts = await createLoadedProvider();
  const scriptWithKey = createScript("Foo", "", 'use("###KUVO-APIKEY###");');
  scriptWithKey.customApiKey = "SecretKey1234567";
  scripts.addUserScriptByModel(scriptWithKey);
  const exportText = toJsonTextWithoutApiKeys(scripts.userScriptList);
  expect(exportText).not.toContain("SecretKey");
  // The same script twice, beside the existing "Foo": each one gets the next free number.
  await scripts.importScriptsFromList(false, [...parseScripts(exportText), ...parseScripts(exportText)]);
  expect(getNames(scripts)).toEqual(["Foo", "Foo (1)", "Foo (2)"]);
  // The flag was false in the exported script, so it must have been derived from the placeholder
  // in the source.
  expect(scripts.userScriptList[1]).toMatchObject({ customApiKey: "", customApiKeyCandidate: true });
  // When the list is replaced, a repeated name is dropped instead of numbered, so one "Foo"
  // remains.
  await scripts.importScriptsFromList(true, [...parseScripts(exportText), ...parseScripts(exportText)]);
  expect(getNames(scripts)).toEqual(["Foo"]);
  // Removing the outer brackets allows a broken entry to be appended after the good one. One
  // broken script makes the whole import fail, and the error names "enabled", the first required
  // field that `fromJson` reads.
  expect(() => parseScripts(`[${exportText.slice(1, -1)},{"name":"bad"}]`)).toThrow("enabled");
  expect(() => parseScripts("{}")).toThrow("JSON is not a list");
});

test("merges a backup without changing existing scripts", async () => {
  const scripts = await createLoadedProvider();
  scripts.addUserScriptByModel(createScript("A"));
  const text = toJsonTextWithoutApiKeys([createScript("a"), createScript("B", "// @grant x")]);
  // Builds a list with a broken entry in front by dropping the opening bracket of `text`. Unlike
  // `parseScripts`, a restore skips that entry. "a" is left out because "A" exists, and "B" is
  // added but disabled, although its JSON says that it is enabled.
  await scripts.restoreScriptsFromServerSave(false, `[{"broken":1},${text.slice(1)}`, true);
  expect(scripts.userScriptList.map(({ name, enabled }) => [name, enabled])).toEqual([
    ["A", true],
    ["B", false],
  ]);
  expect(scripts.userScriptList[1]?.grants.slice()).toEqual(["x"]);
});

test("sends only changed scripts to the host when a client starts, and all after a restart of the host", async () => {
  /** Starts a client, and returns the names of the scripts that it sends and the number of files that it writes. */
  const startClient = async () => {
    const setScripts = vi.spyOn(platform.webViews, "setScriptsOfAllTabs");
    const writeFile = vi.spyOn(platform.files, "write");
    registerAndInitInstance("UserController", observable({ apiKey: "AppKey" }) as UserController);
    registerAndInitInstance("UserScriptsProvider", await createLoadedProvider());
    await startSendingScriptsToHost();
    // A fixed wait, because some cases expect that nothing is sent or written, for which there is
    // no event to wait for.
    await new Promise((done) => setTimeout(done, 50));
    // Undefined if the client has sent nothing.
    const sentNames = setScripts.mock.lastCall?.[0].map(({ name }) => name);
    const writtenFileCount = writeFile.mock.calls.length;
    // Removes the spies after their results have been read, so the next client counts from zero.
    vi.restoreAllMocks();
    return [sentNames, writtenFileCount];
  };
  // Writes to the settings directly, past the provider. The backup file is therefore out of date,
  // and the next client has to write it once.
  const saveList = (...names: string[]) =>
    prefs.setUserScriptsList(writeJson(names.map((name) => createScript(name).toJson())));
  await saveList("“ünï”");
  expect(await startClient()).toEqual([["own", "“ünï”", "installed scripts"], 1]);
  // Host and backup file already have matching checksums, so a reloaded client neither sends nor
  // writes.
  expect(await startClient()).toEqual([undefined, 0]);
  // The new host has no scripts yet, so all are sent, while the backup file in the folder is still
  // current.
  await restart();
  expect(await startClient()).toEqual([["own", "“ünï”", "installed scripts"], 0]);
  // Changes the list as another device would.
  await saveList("B", "“ünï”");
  expect(await startClient()).toEqual([["own", "B", "“ünï”", "installed scripts"], 1]);
});

test("gives web pages the enabled scripts, each in its own function, with the current API key", async () => {
  const scripts = await createLoadedProvider();
  const setScripts = vi.fn(async (_: PageScript[]) => undefined);
  vi.spyOn(platform.webViews, "setScriptsOfAllTabs").mockImplementation(setScripts);
  provide("UserScriptsProvider", () => scripts);
  const user = observable({ apiKey: "AppKey" });
  registerAndInitInstance("UserController", user as UserController);
  // Difficult on purpose: the second placeholder stands in typographic quotes, which aren't valid
  // JavaScript, and the code ends with a line comment that would swallow anything appended to the
  // same line.
  const code = 'key = "###KUVO-APIKEY###" + ‘###KUVO-APIKEY###’; // end';
  scripts.addUserScriptByModel(createScript("Own", "// @match *.zendra.com/*", code));
  scripts.addUserScriptByModel(createScript("Start", "// @match *\n// @run-at document-start"));
  await startSendingScriptsToHost();
  const getSentScripts = () => setScripts.mock.lastCall![0];
  // Runs the source sent last. Index 0 is the app's own script, so index 1 is the user's script
  // "Own", which assigns to the `key` declared around it.
  const runAndGetKey = (): unknown => new Function(`let key; ${getSentScripts()[1]!.source}\n return key;`)();
  expect(getSentScripts()).toMatchObject([
    { name: "own" },
    { name: "Own", runAt: "end", matches: ["*.zendra.com/*"] },
    { name: "Start", runAt: "start", matches: ["*"] },
    { name: "installed scripts", runAt: "start" },
  ]);
  expect(runAndGetKey()).toBe("AppKeyAppKey");
  // The last script sent tells web pages which userscripts are installed. It runs here with an
  // empty object as its window.
  const siteFunctions = new Function("window", `${getSentScripts()[3]!.source} return window.external.Violentmonkey;`)(
    {},
  );
  expect(await Promise.all(["Own", "own"].map(siteFunctions.isInstalled))).toEqual(["0.0.0", undefined]);
  // MobX reruns the `autorun` synchronously, so the next line already sees the source with the new
  // key.
  user.apiKey = "Next";
  expect(runAndGetKey()).toBe("NextNext");
  // The script's own key takes precedence over the app's. It contains "$&", which a plain string
  // replacement would turn into the matched placeholder, so this key must be inserted literally.
  scripts.updateUserScript(scripts.userScriptList[0]!, { ...createChange(code), name: "Own", customApiKey: "$&own" });
  expect(runAndGetKey()).toBe("$&own$&own");

  scripts.changeUserScriptEnabled(scripts.userScriptList[0]!, false);
  expect(getSentScripts().map(({ name }) => name)).toEqual(["own", "Start", "installed scripts"]);
  // Switching userscripts off withholds the app's own script and the list of installed scripts
  // too.
  scripts.setUserScriptsEnabled(false);
  expect(getSentScripts()).toEqual([]);
  expect(scripts.getActiveScriptsForUrl("https://www.zendra.com/")).toEqual([]);
});

// Typographic quotes become straight ones if the result is valid code. In the second row this
// would end the string after "don", so the source stays as written. In the third row both forms
// are valid, and the one with straight quotes is used.
test.each([
  ["“don't”", "don't"],
  ["'don’t'", "don’t"],
  ['"it’s"', "it's"],
])("runs a script with typographic quotes: %s", async (code, expectedText) => {
  const scripts = await createLoadedProvider();
  scripts.addUserScriptByModel(createScript("Says", "", `said = ${code};`));
  const [, script] = scripts.getAppAndEnabledUserScripts("AppKey");
  expect(new Function(`let said; ${chooseValidSource(script!)}\n return said;`)()).toBe(expectedText);
  await waitUntilSaved(scripts);
});

test("loads the examples at the first start, finds updates, and keeps scripts whose download fails", async () => {
  // The platform from `beforeEach` has no game server, so it is replaced by one that is connected
  // to the sandbox.
  await platform.end();
  game = await startSandbox({ stateFolder: join(folder, "game") });
  platform = await createTestPlatform({ folder, localGameServer: game });
  currentRunInfo.firstRunThisInstall = true;
  // Simulates a first start at which the app closes before the examples are loaded.
  await createLoadedProvider({ firstSaveDelayMs: 60_000 });
  currentRunInfo.firstRunThisInstall = false;
  const scripts = await restart();
  await vi.waitFor(() => expect(scripts.userScriptList).toHaveLength(5));
  await waitUntilSaved(scripts);
  expect(getNames(await restart())).toEqual(getNames(scripts));

  const [first, secondScript] = scripts.userScriptList;
  // Makes the sandbox's version the newer one. The second script gets an http address outside the
  // configuration, which is refused before any request, so the check returns 1 update and one
  // status "error".
  first!.version = "0.9.0";
  secondScript!.url = "http://elsewhere.test/x.user.js";
  expect(await scripts.checkForUpdates()).toBe(1);
  expect(scripts.userScriptList.map(({ updateStatus }) => updateStatus)).toEqual([
    "updateAvailable",
    "error",
    "upToDate",
    "upToDate",
    "upToDate",
  ]);
  scripts.removeUserScript(secondScript!);
  // Only the removed example is absent, so one is added. With `true`, all five are replaced.
  expect(await scripts.addDefaultScripts()).toEqual({ added: 1, failed: 0, removed: 0 });
  expect(await scripts.addDefaultScripts(true)).toEqual({ added: 5, failed: 0, removed: 5 });
  await game.close();
  // The downloads fail now, so the existing scripts must not be removed.
  expect(await scripts.addDefaultScripts(true)).toEqual({ added: 0, failed: 5, removed: 0 });
  // Without configured services there are no example addresses, so there is nothing to add and
  // nothing to fail.
  platform.config.serviceUrls = {};
  expect(await scripts.addDefaultScripts(true)).toEqual({ added: 0, failed: 0, removed: 0 });
  expect(scripts.userScriptList).toHaveLength(5);
});

test("notifies once about a new version, also after a restart, and shares a running check", async () => {
  const checkForUpdates = async (scripts: UserScriptsProvider, status = 200) => {
    const body = new TextEncoder().encode(createHeader("A", "// @version 2"));
    // `restart` creates a new platform, so the mock has to be installed again for each check.
    vi.spyOn(platform.http, "request").mockResolvedValue({
      status,
      reason: "",
      headers: {},
      setCookieHeaders: [],
      body,
    });
    provide("UserScriptsProvider", () => scripts);
    // Both checks run at the same time and must share their requests and result. The notifier is
    // new each time and remembers nothing, so what it knows after a restart comes from the stored
    // status of the scripts.
    const [updateCount] = await Promise.all([scripts.checkForUpdates(), new ScriptUpdateNotifier().checkForUpdates()]);
    const shown = await platform.notifications.getShownNotifications();
    await platform.notifications.cancelShownExceptOngoing();
    return [updateCount, shown.map(({ body }) => body)];
  };
  const scripts = await createLoadedProvider();
  const old = UserScriptModel.parseHeader(createHeader("A", "// @version 1"));
  scripts.addUserScriptByModel(UserScriptModel.fromMetaMap(old, { url: "https://a.test/a", updateStatus: "upToDate" }));
  expect(await checkForUpdates(scripts)).toEqual([1, ["One of your scripts has a newer version"]]);
  // A failed check returns "error" for the script, yet the update found earlier still counts and
  // causes no second notification.
  expect(await checkForUpdates(await restart(), 503)).toEqual([1, []]);
  expect(await checkForUpdates(await restart())).toEqual([1, []]);
});

test("notifies about a new version right after the user has updated another script", async () => {
  const scripts = await createLoadedProvider();
  provide("UserScriptsProvider", () => scripts);
  const versions: Record<string, number> = { A: 2, B: 1 };
  // Reads `versions` at the time of each request, so the test can publish a new version later by
  // changing the object. The last character of the URL is the script's name.
  vi.spyOn(platform.http, "request").mockImplementation(async ({ url }) => {
    const name = url.slice(-1);
    const body = new TextEncoder().encode(createHeader(name, `// @version ${versions[name]}`));
    return { status: 200, reason: "", headers: {}, setCookieHeaders: [], body };
  });
  for (const name of ["A", "B"]) {
    const old = UserScriptModel.parseHeader(createHeader(name, "// @version 1"));
    const options = { url: `https://a.test/${name}`, updateStatus: "upToDate" } as const;
    scripts.addUserScriptByModel(UserScriptModel.fromMetaMap(old, options));
  }
  // The same notifier is used throughout, because this test is about what it remembers between
  // checks.
  const updateNotifier = new ScriptUpdateNotifier();
  const countNewNotifications = async () => {
    await updateNotifier.checkForUpdates();
    const shown = await platform.notifications.getShownNotifications();
    await platform.notifications.cancelShownExceptOngoing();
    return shown.length;
  };
  // The first check finds "A 1" outdated, as 2 is newer than 1. The second finds the same text in
  // the known set and stays silent.
  expect([await countNewNotifications(), await countNewNotifications()]).toEqual([1, 0]);
  const updateToVersion2 = createChange(createHeader("A", "// @version 2"), { fromRemote: true, edited: false });
  scripts.updateUserScript(scripts.userScriptList[0]!, updateToVersion2);
  // The number of outdated scripts stays at one, but it is now "B 1" instead of "A 1". Comparing
  // only the count would miss this new version.
  versions.B = 2;
  expect([await countNewNotifications(), await countNewNotifications()]).toEqual([1, 0]);
});

test("loads scripts only from safe URLs, and returns the reason for a failure", async () => {
  const httpRequest = vi.spyOn(platform.http, "request");
  // Plain http to an unconfigured host, two other protocols and a text that isn't a URL:
  // `isSafeScriptUrl` rejects all four before a request is made.
  for (const url of ["http://a.test/x.user.js", "file:///x", "javascript:1", "nonsense"]) {
    expect((await UserScriptModel.fromURL(url)).message).toContain("Error: ");
  }
  expect(httpRequest).not.toHaveBeenCalled();
  // The address passes the check in the client because it is https. The refusal comes from the
  // platform, as the spy still calls the real function here.
  expect((await UserScriptModel.fromURL("https://127.0.0.1/x.user.js")).message).toContain("Local addresses");
  const notFoundResponse = { status: 404, reason: "", headers: {}, setCookieHeaders: [], body: new Uint8Array() };
  httpRequest.mockResolvedValueOnce(notFoundResponse);
  expect(await UserScriptModel.fromURL("https://a.test/x")).toEqual({
    message: "Server responded with error code: 404",
    script: null,
    success: false,
  });
  // A successful response without a userscript header is also reported as a message rather than a
  // rejection.
  httpRequest.mockResolvedValueOnce({ ...notFoundResponse, status: 200 });
  expect((await UserScriptModel.fromURL("https://a.test/x")).message).toBe("Error: No header found in userscript.");
});
