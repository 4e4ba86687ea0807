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
  // Saves run in order: once this one is through, so are the test's own.
  await store.importScriptsFromList(false, []);
  await platform.end();
});

const names = () => store.userScriptList.map(({ name }) => name);
function add(name: string, options: object = {}) {
  const source = `// ==UserScript==\n// @name ${name}\n// ==/UserScript==`;
  store.addUserScriptByModel(UserScriptModel.fromMetaMap(UserScriptModel.parseHeader(source), options));
}
function visited() {
  store.changeScriptsFirstTime(false);
  return new UserScriptsPageState(leave);
}
function selectionIn({ dialog }: UserScriptsPageState) {
  if (dialog?.is !== "export" && dialog?.is !== "import") throw new Error("There is nothing to choose from");
  return dialog.selection;
}
const picks = (text: string) =>
  vi
    .spyOn(platform.clientDevice, "pickFiles")
    .mockResolvedValue([{ name: "a.json", bytes: new TextEncoder().encode(text) }]);

/** Every script's address has this version of a script that is named like its file. */
const serves = (version: string) =>
  vi.spyOn(platform.http, "request").mockImplementation(async ({ url }) => {
    const text = `// ==UserScript==\n// @name ${url.split("/").at(-1)}\n// @version ${version}\n// ==/UserScript==`;
    return { status: 200, reason: "", headers: {}, cookies: [], body: new TextEncoder().encode(text) };
  });

test("the caution comes back until it is accepted; examples come only to an empty list", async () => {
  serves("1.0");
  const first = new UserScriptsPageState(leave);
  expect(first.dialog).toEqual({ is: "caution" });
  first.refuseCaution();
  expect(leave).toBeCalledTimes(1);
  const second = new UserScriptsPageState(leave);
  expect(second.dialog).toEqual({ is: "caution" });
  second.acceptCaution();
  await vi.waitFor(() => expect(names()).toHaveLength(5));
  expect(new UserScriptsPageState(leave).dialog).toBe(null);
});

test("an exported file has no key, and comes back under names that are free", async () => {
  add("One", { customApiKey: "secret-key" });
  add("Two");
  const state = visited();
  state.chooseExport();
  const selection = selectionIn(state);
  selection.choose(selection.rows[0]!, false);
  selection.choose(selection.rows[0]!, true);
  expect(selection.chosen.map(({ name }) => name)).toEqual(["Two", "One"]);
  const share = vi.spyOn(platform.clientDevice, "shareFile").mockResolvedValue("success");
  await state.export(selection.chosen);
  const file = String(share.mock.calls[0]![1]);
  expect(file).not.toContain("secret-key");

  picks(file);
  await state.pickImport();
  await state.import(selectionIn(state).chosen, false);
  expect(toasts).toEqual(["Scripts imported successfully!"]);
  expect(names()).toEqual(["One", "One (1)", "Two", "Two (1)"]);
});

test.each([
  ["{}", "JSON is not a list"],
  ["nonsense", ""],
  ['[{"enabled":true}]', ""],
])("%s is refused whole", async (text, fault) => {
  add("Mine");
  const state = visited();
  picks(text);
  await state.pickImport();
  expect(state.dialog).toEqual({ is: "invalidFile", fault: expect.stringContaining(fault) });
  expect(names()).toEqual(["Mine"]);
});

test("a file that can't be read is told, a cancelled choice is not", async () => {
  const state = visited();
  const pick = vi.spyOn(platform.clientDevice, "pickFiles").mockResolvedValueOnce([]);
  await state.pickImport();
  expect(toasts).toEqual([]);
  pick.mockRejectedValueOnce(new Error("gone"));
  await state.pickImport();
  expect(toasts).toEqual(["Error picking file: gone"]);
});

test("updates and reset examples are counted in words", async () => {
  const state = visited();
  await state.checkForUpdates();
  for (const name of ["One", "Two"]) {
    add(name, { url: `https://a.test/${name}`, updateStatus: "upToDate" });
    serves("1.0");
    await state.checkForUpdates();
  }
  state.open({ is: "examples" });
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

test("disabling all is explained, restoring is not", () => {
  add("One");
  const state = visited();
  state.toggleAll();
  expect(state.dialog).toEqual({ is: "disableAll" });
  state.disableAll();
  expect(store.userScriptList[0]!.enabled).toBe(false);
  state.toggleAll();
  expect(state.dialog).toBe(null);
  expect(store.userScriptList[0]!.enabled).toBe(true);
});

test("a script's key is never shown whole", () => {
  add("One", { customApiKey: "abcdefgh1234" });
  visited().tellKey(store.userScriptList[0]!);
  expect(toasts[0]).toContain("\n\n********1234\n\n");
});

test("a script that names an address for updates isn't said to have none", () => {
  add("One");
  add("Two", { url: "https://a.test/Two" });
  // So its writer says that there are none.
  add("Three", { url: "none" });
  const state = visited();
  for (const script of store.userScriptList) state.tellStatus(script);
  expect(toasts.map((text) => text.includes("without an update URL"))).toEqual([true, true, false]);
});
