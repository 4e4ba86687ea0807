import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { provide, the } from "../../config/registry.ts";
import { UserScriptModel } from "../../providers/userscripts/user_script_model.ts";
import { UserScriptsProvider } from "../../providers/userscripts/user_scripts_provider.ts";
import { recordToasts } from "../../utils/testing.ts";
import { UserScriptsPageState } from "./user_scripts_page_state.ts";

let platform: TestPlatform;
let toasts: string[];
let store: UserScriptsProvider;
const leave = vi.fn();

beforeEach(async () => {
  platform = await testPlatform();
  provide("UserScriptsProvider", () => new UserScriptsProvider(() => [], { retryMs: 1, settleMs: 0 }));
  store = the("UserScriptsProvider");
  await store.loadPreferencesAndScripts();
  toasts = recordToasts(({ text }) => text);
  leave.mockClear();
});
afterEach(async () => {
  // Saves run in order, so this last one waits for all saves of the test.
  await store.importScriptsFromList(false, []);
  await platform.end();
});

const getScriptNames = () => store.userScriptList.map(({ name }) => name);
function addScript(name: string, options: object = {}) {
  const source = `// ==UserScript==\n// @name ${name}\n// ==/UserScript==`;
  store.addUserScriptByModel(UserScriptModel.fromMetaMap(UserScriptModel.parseHeader(source), options));
}
function openAcceptedPage() {
  store.changeScriptsFirstTime(false);
  return new UserScriptsPageState(leave);
}
function getSelection({ dialog }: UserScriptsPageState) {
  if (dialog?.is !== "export" && dialog?.is !== "import") throw new Error("There is nothing to choose from");
  return dialog.selection;
}
const mockPickedFile = (text: string) =>
  vi
    .spyOn(platform.clientDevice, "pickFiles")
    .mockResolvedValue([{ name: "a.json", bytes: new TextEncoder().encode(text) }]);

/** Makes every script URL return a script with this version, named after the last part of the URL. */
const mockScriptVersion = (version: string) =>
  vi.spyOn(platform.http, "request").mockImplementation(async ({ url }) => {
    const text = `// ==UserScript==\n// @name ${url.split("/").at(-1)}\n// @version ${version}\n// ==/UserScript==`;
    return { status: 200, reason: "", headers: {}, cookies: [], body: new TextEncoder().encode(text) };
  });

test("shows the caution until it is accepted, then adds example scripts to an empty list", async () => {
  mockScriptVersion("1.0");
  const first = new UserScriptsPageState(leave);
  expect(first.dialog).toEqual({ is: "caution" });
  first.refuseCaution();
  expect(leave).toBeCalledTimes(1);
  const second = new UserScriptsPageState(leave);
  expect(second.dialog).toEqual({ is: "caution" });
  second.acceptCaution();
  await vi.waitFor(() => expect(getScriptNames()).toHaveLength(5));
  expect(new UserScriptsPageState(leave).dialog).toBe(null);
});

test("exports scripts without their API keys, and renames scripts on import if their name is taken", async () => {
  addScript("One", { customApiKey: "secret-key" });
  addScript("Two");
  const state = openAcceptedPage();
  state.openExportSelection();
  const selection = getSelection(state);
  selection.setSelected(selection.scripts[0]!, false);
  selection.setSelected(selection.scripts[0]!, true);
  expect(selection.selectedScripts.map(({ name }) => name)).toEqual(["Two", "One"]);
  const share = vi.spyOn(platform.clientDevice, "shareFile").mockResolvedValue("success");
  await state.export(selection.selectedScripts);
  const file = String(share.mock.calls[0]![1]);
  expect(file).not.toContain("secret-key");

  mockPickedFile(file);
  await state.pickImportFile();
  await state.import(getSelection(state).selectedScripts, false);
  expect(toasts).toEqual(["Scripts imported successfully!"]);
  expect(getScriptNames()).toEqual(["One", "One (1)", "Two", "Two (1)"]);
});

test.each([
  ["{}", "JSON is not a list"],
  ["nonsense", ""],
  ['[{"enabled":true}]', ""],
])("rejects %s as an import file", async (text, error) => {
  addScript("Mine");
  const state = openAcceptedPage();
  mockPickedFile(text);
  await state.pickImportFile();
  expect(state.dialog).toEqual({ is: "invalidFile", error: expect.stringContaining(error) });
  expect(getScriptNames()).toEqual(["Mine"]);
});

test("reports an unreadable file, but not a cancelled file selection", async () => {
  const state = openAcceptedPage();
  const pick = vi.spyOn(platform.clientDevice, "pickFiles").mockResolvedValueOnce([]);
  await state.pickImportFile();
  expect(toasts).toEqual([]);
  pick.mockRejectedValueOnce(new Error("gone"));
  await state.pickImportFile();
  expect(toasts).toEqual(["Error picking file: gone"]);
});

test("reports the number of available updates and of reset example scripts", async () => {
  const state = openAcceptedPage();
  await state.checkForUpdates();
  for (const name of ["One", "Two"]) {
    addScript(name, { url: `https://a.test/${name}`, updateStatus: "upToDate" });
    mockScriptVersion("1.0");
    await state.checkForUpdates();
  }
  state.openDialog({ is: "examples" });
  await state.resetExamples(false);
  vi.spyOn(platform.http, "request").mockRejectedValue(new Error("gone"));
  store.removeUserScript(store.userScriptList.find(({ isExample }) => isExample)!);
  await state.resetExamples(true);
  expect(toasts).toEqual([
    "No updates found",
    "1 script is ready to update",
    "2 scripts are ready to update",
    "0 scripts removed\n5 scripts added\n\n0 scripts failed to load",
    "0 scripts removed\n0 scripts added\n\n5 scripts failed to load",
  ]);
  expect(state.dialog).toBe(null);
});

test(`explains "Disable all" first, but restores scripts immediately`, () => {
  addScript("One");
  const state = openAcceptedPage();
  state.toggleAll();
  expect(state.dialog).toEqual({ is: "disableAll" });
  state.disableAll();
  expect(store.userScriptList[0]!.enabled).toBe(false);
  state.toggleAll();
  expect(state.dialog).toBe(null);
  expect(store.userScriptList[0]!.enabled).toBe(true);
});

test("masks a script's API key except for its last four characters", () => {
  addScript("One", { customApiKey: "abcdefgh1234" });
  openAcceptedPage().showKeyInfo(store.userScriptList[0]!);
  expect(toasts[0]).toContain("\n\n********1234\n\n");
});

test("distinguishes scripts without an update URL from those added by hand", () => {
  addScript("One");
  addScript("Two", { url: "https://a.test/Two" });
  // Script authors write "none" if there are no updates.
  addScript("Three", { url: "none" });
  const state = openAcceptedPage();
  for (const script of store.userScriptList) state.showUpdateStatus(script);
  expect(toasts.map((text) => text.includes("without an update URL"))).toEqual([true, true, false]);
});
