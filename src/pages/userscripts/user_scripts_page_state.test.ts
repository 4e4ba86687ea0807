/*
 * Tests the page state without rendering anything, against a real scripts provider on a test
 * platform. HTTP requests, the file picker, file sharing and toasts are replaced where a test
 * needs them, so parsing, renaming and update checks run for real. Each test starts with a newly
 * loaded provider, adds scripts through the helpers, calls actions on a page state, and then
 * checks the opened dialog, the toasts or the script list.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { provide, the } from "../../config/registry.ts";
import { UserScriptModel } from "../../providers/userscripts/user_script_model.ts";
import { UserScriptsProvider } from "../../providers/userscripts/user_scripts_provider.ts";
import { recordToasts } from "../../utils/testing.ts";
import { UserScriptsPageState } from "./user_scripts_page_state.ts";

let platform: TestPlatform;
/**
 * Toast texts in the order they were shown, so a test can compare the whole sequence and notice an
 * unexpected extra toast.
 */
let toasts: string[];
let scriptsProvider: UserScriptsProvider;
/**
 * Shared by all tests, so its calls are cleared before each one. Otherwise the expected count of
 * one call would depend on the tests that ran earlier.
 */
const leavePage = vi.fn();

beforeEach(async () => {
  platform = await createTestPlatform();
  // Registered under the name that the page state looks up, so both work on the same provider. The
  // short delays keep retries and the first save from slowing the tests down.
  provide("UserScriptsProvider", () => new UserScriptsProvider(() => [], { retryMs: 1, firstSaveDelayMs: 0 }));
  scriptsProvider = the("UserScriptsProvider");
  await scriptsProvider.loadPreferencesAndScripts();
  toasts = recordToasts(({ text }) => text);
  leavePage.mockClear();
});
afterEach(async () => {
  // Waits for all saves of the test: saves run in order, and this one is the last.
  await scriptsProvider.importScriptsFromList(false, []);
  // Comes after the last save, which still needs the platform.
  await platform.end();
});

const getScriptNames = () => scriptsProvider.userScriptList.map(({ name }) => name);
/**
 * Builds a script from a minimal header that has a name but no version. The options set the fields
 * a header can't supply here, such as the API key, the URL or the update status.
 */
function addScript(name: string, options: object = {}) {
  const scriptSource = `// ==UserScript==\n// @name ${name}\n// ==/UserScript==`;
  scriptsProvider.addUserScriptByModel(UserScriptModel.fromMetaMap(UserScriptModel.parseHeader(scriptSource), options));
}
/**
 * Clears the first-time flag before creating the state, because the constructor reads it. The
 * state then starts without an opened dialog instead of with the caution.
 */
function createStateAfterCaution() {
  scriptsProvider.changeScriptsFirstTime(false);
  return new UserScriptsPageState(leavePage);
}
/**
 * Narrows the dialog type to the two kinds that carry a selection. Throwing makes a test fail here
 * if, for example, the import ended in the invalid file dialog.
 */
function getSelection({ openedDialog }: UserScriptsPageState) {
  if (openedDialog?.is !== "export" && openedDialog?.is !== "import")
    throw new Error("There is nothing to choose from");
  return openedDialog.selection;
}
const mockPickedFile = (text: string) =>
  vi
    .spyOn(platform.clientDevice, "pickFiles")
    .mockResolvedValue([{ name: "a.json", bytes: new TextEncoder().encode(text) }]);

/** Makes every script URL return a script with this version, named after the last part of the URL. */
const mockScriptVersion = (version: string) =>
  vi.spyOn(platform.http, "request").mockImplementation(async ({ url }) => {
    const text = `// ==UserScript==\n// @name ${url.split("/").at(-1)}\n// @version ${version}\n// ==/UserScript==`;
    return { status: 200, reason: "", headers: {}, setCookieHeaders: [], body: new TextEncoder().encode(text) };
  });

test("shows the caution until it is accepted, then adds example scripts to an empty list", async () => {
  mockScriptVersion("1.0");
  const firstState = new UserScriptsPageState(leavePage);
  expect(firstState.openedDialog).toEqual({ is: "caution" });
  // Refusing leaves the first-time flag set, which is why the second state opens the caution
  // again.
  firstState.leavePageWithoutAccepting();
  expect(leavePage).toBeCalledTimes(1);
  const secondState = new UserScriptsPageState(leavePage);
  expect(secondState.openedDialog).toEqual({ is: "caution" });
  secondState.acceptCautionAndAddExamples();
  // Accepting starts the downloads without awaiting them, so the test polls until all five example
  // scripts have arrived.
  await vi.waitFor(() => expect(getScriptNames()).toHaveLength(5));
  expect(new UserScriptsPageState(leavePage).openedDialog).toBe(null);
});

test("exports scripts without their API keys, and renames scripts on import if their name is taken", async () => {
  addScript("One", { customApiKey: "secret-key" });
  addScript("Two");
  const state = createStateAfterCaution();
  state.openExportSelection();
  const exportSelection = getSelection(state);
  // Deselecting and reselecting "One" moves it to the end of the selected scripts, while the
  // selectable ones keep their order: index 0 is "One" in both calls.
  exportSelection.setSelected(exportSelection.selectableScripts[0]!, false);
  exportSelection.setSelected(exportSelection.selectableScripts[0]!, true);
  expect(exportSelection.selectedScripts.map(({ name }) => name)).toEqual(["Two", "One"]);
  const shareFile = vi.spyOn(platform.clientDevice, "shareFile").mockResolvedValue("success");
  await state.exportSelectedScriptsAsFile(exportSelection.selectedScripts);
  const sharedFile = String(shareFile.mock.calls[0]![1]);
  expect(sharedFile).not.toContain("secret-key");

  mockPickedFile(sharedFile);
  await state.pickImportFile();
  // Both names are taken and overwriting is off, so the imported copies get the suffix " (1)". The
  // file holds "Two" before "One", yet the final list is in name order.
  await state.importSelectedScripts(getSelection(state).selectedScripts, false);
  expect(toasts).toEqual(["Scripts imported successfully!"]);
  expect(getScriptNames()).toEqual(["One", "One (1)", "Two", "Two (1)"]);
});

// Covers JSON that isn't a list, text that isn't JSON, and a list whose entry lacks the other
// script fields. Parsing fails before anything is imported, so the existing script must survive.
test.each([
  ["{}", "JSON is not a list"],
  ["nonsense", ""],
  ['[{"enabled":true}]', ""],
])("rejects %s as an import file", async (text, error) => {
  addScript("Mine");
  const state = createStateAfterCaution();
  mockPickedFile(text);
  await state.pickImportFile();
  expect(state.openedDialog).toEqual({ is: "invalidFile", error: expect.stringContaining(error) });
  expect(getScriptNames()).toEqual(["Mine"]);
});

test("reports an unreadable file, but not a cancelled file selection", async () => {
  const state = createStateAfterCaution();
  // An empty result stands for a cancelled selection and must stay silent. Both mocked outcomes
  // apply to a single call, so the rejection below affects the second attempt alone.
  const pickFiles = vi.spyOn(platform.clientDevice, "pickFiles").mockResolvedValueOnce([]);
  await state.pickImportFile();
  expect(toasts).toEqual([]);
  pickFiles.mockRejectedValueOnce(new Error("gone"));
  await state.pickImportFile();
  expect(toasts).toEqual(["Error picking file: gone"]);
});

test("reports the number of available updates and of reset example scripts", async () => {
  const state = createStateAfterCaution();
  await state.checkForUpdates();
  // The second round reports two scripts, not one: "One" still has its update pending from the
  // first round and is counted again.
  for (const name of ["One", "Two"]) {
    addScript(name, { url: `https://a.test/${name}`, updateStatus: "upToDate" });
    mockScriptVersion("1.0");
    await state.checkForUpdates();
  }
  state.setOpenedDialog({ is: "examples" });
  await state.restoreExamples(false);
  vi.spyOn(platform.http, "request").mockRejectedValue(new Error("gone"));
  // Four examples remain, but overwriting requests all five, and with the network failing the
  // result is five failures and no removals.
  scriptsProvider.removeUserScript(scriptsProvider.userScriptList.find(({ isExample }) => isExample)!);
  await state.restoreExamples(true);
  expect(toasts).toEqual([
    "No updates found",
    "1 script is ready to update",
    "2 scripts are ready to update",
    "0 scripts removed\n5 scripts added\n\n0 scripts failed to load",
    "0 scripts removed\n0 scripts added\n\n5 scripts failed to load",
  ]);
  expect(state.openedDialog).toBe(null);
});

test(`explains "Disable all" first, but restores scripts immediately`, () => {
  addScript("One");
  const state = createStateAfterCaution();
  state.reenableScriptsOrAskToDisable();
  expect(state.openedDialog).toEqual({ is: "disableAll" });
  state.disableAllAndRememberStates();
  expect(scriptsProvider.userScriptList[0]!.enabled).toBe(false);
  // The second call finds the scripts globally disabled, so it restores them directly and no
  // dialog opens.
  state.reenableScriptsOrAskToDisable();
  expect(state.openedDialog).toBe(null);
  expect(scriptsProvider.userScriptList[0]!.enabled).toBe(true);
});

test("masks a script's API key except for its last four characters", () => {
  addScript("One", { customApiKey: "abcdefgh1234" });
  createStateAfterCaution().showApiKeySourceToast(scriptsProvider.userScriptList[0]!);
  // The key has 12 characters: eight asterisks replace the first eight, and "1234" stays readable.
  expect(toasts[0]).toContain("\n\n********1234\n\n");
});

test("distinguishes scripts without an update URL from those added by hand", () => {
  addScript("One");
  addScript("Two", { url: "https://a.test/Two" });
  // Adds a script without updates, which authors mark by the URL "none".
  addScript("Three", { url: "none" });
  const state = createStateAfterCaution();
  for (const script of scriptsProvider.userScriptList) state.showStatusOrOfferUpdate(script);
  // The list is in name order, not in the order of adding, so the results belong to "One", "Three"
  // and "Two". "Two" is the one with a usable URL and gets the other text.
  expect(toasts.map((text) => text.includes("without an update URL"))).toEqual([true, true, false]);
});
