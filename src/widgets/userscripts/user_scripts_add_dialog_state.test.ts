import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { provide, the } from "../../config/registry.ts";
import { UserScriptModel } from "../../providers/userscripts/user_script_model.ts";
import { UserScriptsProvider } from "../../providers/userscripts/user_scripts_provider.ts";
import { clock } from "../../utils/clock.ts";
import { recordToasts, stubSessionStorage } from "../../utils/testing.ts";
import { UserScriptsAddDialogState } from "./user_scripts_add_dialog_state.ts";

let platform: TestPlatform;
let toasts: string[];
const close = vi.fn();

beforeEach(async () => {
  platform = await createTestPlatform();
  provide("UserScriptsProvider", () => new UserScriptsProvider(() => [], { retryMs: 1, firstSaveDelayMs: 0 }));
  await the("UserScriptsProvider").loadPreferencesAndScripts();
  toasts = recordToasts(({ text }) => text);
  close.mockClear();
});
afterEach(async () => {
  clock.reset();
  // Waits until the test's changes are saved. Saves run one after the other, so this empty import is saved last.
  await the("UserScriptsProvider").importScriptsFromList(false, []);
  await platform.end();
});

const createScriptText = (name: string, rows = "", code = "run();") =>
  `// ==UserScript==\n${name && `// @name ${name}\n`}${rows}\n// ==/UserScript==\n${code}`;
const getStoredNames = () => the("UserScriptsProvider").userScriptList.map(({ name }) => name);

function storeScript(name: string, options: object = {}) {
  const script = UserScriptModel.fromMetaMap(UserScriptModel.parseHeader(createScriptText(name)), options);
  the("UserScriptsProvider").addUserScriptByModel(script);
  return the("UserScriptsProvider").userScriptList.find((one) => one.name === name)!;
}
function createStateWithText(name: string, source: string, script?: UserScriptModel) {
  const state = new UserScriptsAddDialogState({ script, close });
  state.setTextField("name", name);
  state.setTextField("source", source);
  return state;
}
/** Sets the response of the script's URL. */
const stubScriptResponse = (text: string) => {
  const response = {
    status: 200,
    reason: "",
    headers: {},
    setCookieHeaders: [],
    body: new TextEncoder().encode(text),
  };
  return vi.spyOn(platform.http, "request").mockResolvedValue(response);
};

test.each([
  ["no name", " ", "run();", { name: "Enter a valid name!" }],
  ["the name of another script", " one ", "run();", { name: "Script name already taken!" }],
  ["no source", "Two", " \n", { source: "Cannot be empty!" }],
])("stays open and shows an error for a script with %s", async (_, name, source, faults) => {
  storeScript("One");
  const state = createStateWithText(name, source);
  await state.saveTypedScript();
  expect(state.errors).toEqual(faults);
  expect(close).not.toBeCalled();
  expect(getStoredNames()).toEqual(["One"]);
});

test("keeps the typed text if the script's header has no name", async () => {
  const state = createStateWithText("Mine", createScriptText(""));
  await state.saveTypedScript();
  expect(toasts).toEqual(["Error parsing script: No script name found in userscript"]);
  expect(close).not.toBeCalled();
  expect(getStoredNames()).toEqual([]);
});

test("runs a script without a header on all web pages, and warns the user", async () => {
  const state = createStateWithText("Plain", "run();");
  state.setTime("start");
  await state.saveTypedScript();
  expect(the("UserScriptsProvider").userScriptList[0]).toMatchObject({
    name: "Plain",
    matches: ["*"],
    version: "0.0.0",
    edited: true,
    time: "start",
    updateStatus: "noRemote",
  });
  expect(toasts).toEqual(["No header was found in the script, it will be injected in all pages!"]);
  expect(close).toBeCalledTimes(1);
});

test("takes the injection time from a pasted script's header, unless the user chooses another", async () => {
  const earlyScript = createScriptText("Early", "// @run-at document-start");
  await createStateWithText("Early", earlyScript).saveTypedScript();
  const lateState = createStateWithText("Late", earlyScript);
  lateState.setTime("end");
  lateState.setTextField("source", `${earlyScript}\nmore();`);
  await lateState.saveTypedScript();
  const chosenState = new UserScriptsAddDialogState({ close });
  chosenState.setTextField("name", "Chosen");
  chosenState.setTime("start");
  chosenState.setTextField("source", createScriptText("Chosen"));
  await chosenState.saveTypedScript();
  expect(the("UserScriptsProvider").userScriptList.map(({ name, time }) => [name, time])).toEqual([
    ["Chosen", "start"],
    ["Early", "start"],
    ["Late", "end"],
  ]);
});

test("warns before a script gets the app's own API key, but not if the script has a key of its own", async () => {
  const source = createScriptText("Keyed", "", 'ask("###KUVO-APIKEY###");');
  const firstState = createStateWithText("First", source);
  await firstState.saveTypedScript();
  // A second tap right after the first one doesn't confirm the warning.
  await firstState.saveTypedScript();
  expect(getStoredNames()).toEqual([]);
  expect(toasts[0]).toContain("your Zendra Kuvo API key will be used!");
  vi.spyOn(performance, "now").mockReturnValueOnce(performance.now() + 501);
  await firstState.saveTypedScript();
  const secondState = createStateWithText("Second", source);
  secondState.setCustomApiKey(" abcd1234 ");
  await secondState.saveTypedScript();
  expect(toasts).toHaveLength(1);
  expect(the("UserScriptsProvider").userScriptList).toMatchObject([
    { name: "First", customApiKey: "", customApiKeyCandidate: true },
    { name: "Second", customApiKey: "abcd1234", customApiKeyCandidate: true },
  ]);
});

test("stores a script with permissions only when the user agrees", async () => {
  const state = createStateWithText("Granted", createScriptText("Granted", "// @grant none\n// @grant GM_setValue"));
  for (const allowed of [false, true]) {
    const saveRequest = state.saveTypedScript();
    const permissionDialog = state.overlayDialog;
    if (permissionDialog?.is !== "grants") throw new Error("The player was not asked");
    expect(permissionDialog.grants).toEqual(["GM_setValue"]);
    permissionDialog.answer(allowed);
    await saveRequest;
    expect(getStoredNames()).toEqual(allowed ? ["Granted"] : []);
  }
});

test("stops updates from the URL only if an edit changes the script's name or source", async () => {
  const script = storeScript("One", { updateStatus: "upToDate" });
  const stateWithNewTime = new UserScriptsAddDialogState({ script, close });
  stateWithNewTime.setTime("start");
  await stateWithNewTime.saveTypedScript();
  expect(script).toMatchObject({ time: "start", updateStatus: "upToDate", edited: false });
  await createStateWithText("one", script.source, script).saveTypedScript();
  expect(script).toMatchObject({ name: "one", updateStatus: "localModified", edited: true });
});

test.each(["", "http://scripts.test/?from=https://a.test", "https", "javascript:https"])(
  "doesn't fetch a script from the invalid URL %j",
  async (url) => {
    const request = stubScriptResponse(createScriptText("Far"));
    const state = new UserScriptsAddDialogState({ url, close });
    await state.fetchScript();
    expect(state.errors.url).toBe("Enter a valid URL!");
    expect(request).not.toBeCalled();
  },
);

test("doesn't report a fetched script as added if its name is already taken", async () => {
  storeScript("Far");
  stubScriptResponse(createScriptText("FAR"));
  const state = new UserScriptsAddDialogState({ url: " https://scripts.test/far.user.js ", close });
  await state.fetchScript();
  await state.saveFetchedScript();
  expect(toasts.at(-1)).toContain("Script name already taken!");
  expect(close).not.toBeCalled();
  the("UserScriptsProvider").wipe();
  await state.saveFetchedScript();
  expect(toasts.at(-1)).toBe("Script successfully added!");
  expect(the("UserScriptsProvider").userScriptList).toMatchObject([
    { name: "FAR", url: "https://scripts.test/far.user.js", updateStatus: "upToDate" },
  ]);
});

test("updates a pasted script from its URL once it has one", async () => {
  const script = storeScript("Near");
  stubScriptResponse(createScriptText("Far", "// @version 2.0"));
  const state = new UserScriptsAddDialogState({ script, url: "https://scripts.test/far.js", close });
  await state.fetchScript();
  expect(toasts).toEqual(["Newer version found: 2.0\nPlease review changes and save!"]);
  expect(script.version).toBe("0.0.0");
  await state.saveFetchedScript();
  expect(script).toMatchObject({
    name: "Far",
    version: "2.0",
    url: "https://scripts.test/far.js",
    updateStatus: "upToDate",
  });
});

test.each<[string, string, (state: UserScriptsAddDialogState) => void]>([
  ["a tap on Clear", "", (state) => state.clearUrlAndFetchedScript()],
  [
    "a change of the URL",
    "https://scripts.test/near.js",
    (state) => state.setTextField("url", "https://scripts.test/near.js"),
  ],
])("ignores a script that arrives after %s", async (_, url, act) => {
  stubScriptResponse(createScriptText("Far"));
  const state = new UserScriptsAddDialogState({ url: "https://scripts.test/far.js", close });
  const fetchRequest = state.fetchScript();
  act(state);
  await fetchRequest;
  expect(state).toMatchObject({ fetchedScript: null, isFetching: false, url });
  expect(toasts).toEqual([]);
});

test("asks before closing only if there are unsaved changes", () => {
  const script = storeScript("One");
  new UserScriptsAddDialogState({ script, close }).requestClose();
  expect(close).toBeCalledTimes(1);
  const changedState = createStateWithText("One", "more();", script);
  changedState.requestClose();
  expect(close).toBeCalledTimes(1);
  expect(changedState.overlayDialog).toEqual({ is: "discard" });
});

test("restores an unsaved draft after a reload, until it is saved or discarded", async () => {
  stubSessionStorage();
  const storedScript = storeScript("One");
  createStateWithText("Two", createScriptText("Two")).saveInputAsDraft();
  expect(new UserScriptsAddDialogState({ script: storedScript, close }).name).toBe("One");
  // A dialog opened for a script's URL doesn't use the draft.
  new UserScriptsAddDialogState({ url: "https://a.test/x.user.js", close }).requestClose();
  const restoredState = new UserScriptsAddDialogState({ close });
  expect(restoredState).toMatchObject({ name: "Two", source: createScriptText("Two") });
  restoredState.requestClose();
  expect(restoredState.overlayDialog).toEqual({ is: "discard" });
  restoredState.closeWithoutSaving();
  expect(new UserScriptsAddDialogState({ close }).name).toBe("");
});

test("doesn't restore a draft of a script that another device has changed since", () => {
  stubSessionStorage();
  const script = storeScript("One");
  createStateWithText("One", createScriptText("One", "", "half()"), script).saveInputAsDraft();
  script.source = createScriptText("One", "", "done()");
  const reopenedState = new UserScriptsAddDialogState({ script, close });
  expect([reopenedState.source, reopenedState.hasUnsavedInput]).toEqual([script.source, false]);
});

test("lists the missing libraries of a script that was pasted, opened or fetched", async () => {
  const rows = "// @require https://cdn.test/jquery.min.js\n// @require https://cdn.test/npm/chart.js/?v=1#a=/b\n";
  const state = createStateWithText("Pasted", createScriptText("Pasted", rows));
  expect(state.unsupportedLibraries).toEqual(["jquery.min.js", "chart.js"]);
  await state.saveTypedScript();
  const openedState = new UserScriptsAddDialogState({ script: the("UserScriptsProvider").userScriptList[0], close });
  expect(openedState.unsupportedLibraries).toEqual(["jquery.min.js", "chart.js"]);
  stubScriptResponse(createScriptText("Pasted"));
  openedState.selectTab("remote");
  openedState.setTextField("url", "https://a.test/pasted.user.js");
  await openedState.fetchScript();
  expect(openedState.unsupportedLibraries).toEqual([]);
});

test.each([
  ['GM_registerMenuCommand("Open", run); await GM.openInTab(url);', ["GM_registerMenuCommand", "GM.openInTab"]],
  ['GM_setValue("a", GM_info.script); await GM.getValue("a"); unsafeWindow.run();', []],
  ['// GM_openInTab(url)\n/* GM.openInTab(url) */ log("https://a.test, GM_openInTab()");', []],
  ['if (typeof GM_openInTab === "function") GM_openInTab(url); if (GM.openInTab) GM.openInTab(url);', []],
  ["function GM_addElement() {}\nGM_addElement();", []],
])("names the functions that the app doesn't offer to a script: %s", (code, names) => {
  expect(createStateWithText("Script", createScriptText("Script", "", code)).missingFunctions).toEqual(names);
});
