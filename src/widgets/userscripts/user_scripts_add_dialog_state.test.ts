import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { provide, the } from "../../config/registry.ts";
import { UserScriptModel } from "../../providers/userscripts/user_script_model.ts";
import { UserScriptsProvider } from "../../providers/userscripts/user_scripts_provider.ts";
import { clock } from "../../utils/clock.ts";
import { browserTab, hearToasts } from "../../utils/testing.ts";
import { UserScriptsAddDialogState } from "./user_scripts_add_dialog_state.ts";

let platform: TestPlatform;
let toasts: string[];
const close = vi.fn();

beforeEach(async () => {
  platform = await testPlatform();
  provide("UserScriptsProvider", () => new UserScriptsProvider(() => [], { retryMs: 1, settleMs: 0 }));
  await the("UserScriptsProvider").loadPreferencesAndScripts();
  toasts = hearToasts(({ text }) => text);
  close.mockClear();
});
afterEach(async () => {
  clock.reset();
  // Saves run in order: once this one is through, so are the test's own.
  await the("UserScriptsProvider").importScriptsFromList(false, []);
  await platform.end();
});

const text = (name: string, rows = "", code = "run();") =>
  `// ==UserScript==\n${name && `// @name ${name}\n`}${rows}\n// ==/UserScript==\n${code}`;
const names = () => the("UserScriptsProvider").userScriptList.map(({ name }) => name);

function stored(name: string, options: object = {}) {
  const script = UserScriptModel.fromMetaMap(UserScriptModel.parseHeader(text(name)), options);
  the("UserScriptsProvider").addUserScriptByModel(script);
  return the("UserScriptsProvider").userScriptList.find((one) => one.name === name)!;
}
function typed(name: string, source: string, script?: UserScriptModel) {
  const state = new UserScriptsAddDialogState({ script, close });
  state.type("name", name);
  state.type("source", source);
  return state;
}
/** What the script's address answers. */
const answer = (text: string) => {
  const reply = { status: 200, reason: "", headers: {}, cookies: [], body: new TextEncoder().encode(text) };
  return vi.spyOn(platform.http, "request").mockResolvedValue(reply);
};

test.each([
  ["no name", " ", "run();", { name: "Enter a valid name!" }],
  ["another script's name", " one ", "run();", { name: "Script name already taken!" }],
  ["no source", "Two", " \n", { source: "Cannot be empty!" }],
])("%s: the dialog stays and says so", async (_, name, source, faults) => {
  stored("One");
  const state = typed(name, source);
  await state.save();
  expect(state.faults).toEqual(faults);
  expect(close).not.toBeCalled();
  expect(names()).toEqual(["One"]);
});

test("a header without a name loses nothing that was typed", async () => {
  const state = typed("Mine", text(""));
  await state.save();
  expect(toasts).toEqual(["Error parsing script: No script name found in userscript"]);
  expect(close).not.toBeCalled();
  expect(names()).toEqual([]);
});

test("a script without header runs everywhere, and the player is told", async () => {
  const state = typed("Plain", "run();");
  state.setTime("start");
  await state.save();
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

test("a pasted script runs when its header says, unless the player chooses otherwise", async () => {
  const early = text("Early", "// @run-at document-start");
  await typed("Early", early).save();
  const late = typed("Late", early);
  late.setTime("end");
  late.type("source", `${early}\nmore();`);
  await late.save();
  const chosen = new UserScriptsAddDialogState({ close });
  chosen.type("name", "Chosen");
  chosen.setTime("start");
  chosen.type("source", text("Chosen"));
  await chosen.save();
  expect(the("UserScriptsProvider").userScriptList.map(({ name, time }) => [name, time])).toEqual([
    ["Chosen", "start"],
    ["Early", "start"],
    ["Late", "end"],
  ]);
});

test("the app's own key is used only after a warning, a script's own one without", async () => {
  const source = text("Keyed", "", 'ask("###KUVO-APIKEY###");');
  const first = typed("First", source);
  await first.save();
  // A second tap at once has read nothing.
  await first.save();
  expect(names()).toEqual([]);
  expect(toasts[0]).toContain("your Zendra Kuvo API key will be used!");
  clock.step(1000);
  await first.save();
  const second = typed("Second", source);
  second.setKey(" abcd1234 ");
  await second.save();
  expect(toasts).toHaveLength(1);
  expect(the("UserScriptsProvider").userScriptList).toMatchObject([
    { name: "First", customApiKey: "", customApiKeyCandidate: true },
    { name: "Second", customApiKey: "abcd1234", customApiKeyCandidate: true },
  ]);
});

test("a script with permissions is stored only when the player agrees", async () => {
  const state = typed("Granted", text("Granted", "// @grant none\n// @grant GM_setValue"));
  for (const allowed of [false, true]) {
    const saving = state.save();
    const question = state.question;
    if (question?.is !== "grants") throw new Error("The player was not asked");
    expect(question.grants).toEqual(["GM_setValue"]);
    question.answer(allowed);
    await saving;
    expect(names()).toEqual(allowed ? ["Granted"] : []);
  }
});

test("an edit ends updates only when it changes name or source", async () => {
  const script = stored("One", { updateStatus: "upToDate" });
  const timed = new UserScriptsAddDialogState({ script, close });
  timed.setTime("start");
  await timed.save();
  expect(script).toMatchObject({ time: "start", updateStatus: "upToDate", edited: false });
  await typed("one", script.source, script).save();
  expect(script).toMatchObject({ name: "one", updateStatus: "localModified", edited: true });
});

test.each(["", "http://scripts.test/?from=https://a.test", "https", "javascript:https"])(
  "%j is not asked for a script",
  async (url) => {
    const request = answer(text("Far"));
    const state = new UserScriptsAddDialogState({ url, close });
    await state.fetch();
    expect(state.faults.url).toBe("Enter a valid URL!");
    expect(request).not.toBeCalled();
  },
);

test("a fetched script whose name is taken is not reported as added", async () => {
  stored("Far");
  answer(text("FAR"));
  const state = new UserScriptsAddDialogState({ url: " https://scripts.test/far.user.js ", close });
  await state.fetch();
  await state.load();
  expect(toasts.at(-1)).toContain("Script name already taken!");
  expect(close).not.toBeCalled();
  the("UserScriptsProvider").wipe();
  await state.load();
  expect(toasts.at(-1)).toBe("Script successfully added!");
  expect(the("UserScriptsProvider").userScriptList).toMatchObject([
    { name: "FAR", url: "https://scripts.test/far.user.js", updateStatus: "upToDate" },
  ]);
});

test("a pasted script that gets an address is updated from there from then on", async () => {
  const script = stored("Near");
  answer(text("Far", "// @version 2.0"));
  const state = new UserScriptsAddDialogState({ script, url: "https://scripts.test/far.js", close });
  await state.fetch();
  expect(toasts).toEqual(["Newer version found: 2.0\nPlease review changes and save!"]);
  expect(script.version).toBe("0.0.0");
  await state.load();
  expect(script).toMatchObject({
    name: "Far",
    version: "2.0",
    url: "https://scripts.test/far.js",
    updateStatus: "upToDate",
  });
});

test.each<[string, string, (state: UserScriptsAddDialogState) => void]>([
  ["Clear", "", (state) => state.clear()],
  [
    "another address was typed",
    "https://scripts.test/near.js",
    (state) => state.type("url", "https://scripts.test/near.js"),
  ],
])("what arrives after %s is dropped", async (_, url, act) => {
  answer(text("Far"));
  const state = new UserScriptsAddDialogState({ url: "https://scripts.test/far.js", close });
  const fetching = state.fetch();
  act(state);
  await fetching;
  expect(state).toMatchObject({ fetched: null, isFetching: false, url });
  expect(toasts).toEqual([]);
});

test("only what was typed is asked about before it goes", () => {
  const script = stored("One");
  new UserScriptsAddDialogState({ script, close }).leave();
  expect(close).toBeCalledTimes(1);
  const changed = typed("One", "more();", script);
  changed.leave();
  expect(close).toBeCalledTimes(1);
  expect(changed.question).toEqual({ is: "discard" });
});

test("what was typed is there again after the app was loaded anew, until it is saved or discarded", async () => {
  browserTab();
  const one = stored("One");
  typed("Two", text("Two")).keepDraft();
  expect(new UserScriptsAddDialogState({ script: one, close }).name).toBe("One");
  // One that opens with a script's address has nothing to do with it.
  new UserScriptsAddDialogState({ url: "https://a.test/x.user.js", close }).leave();
  const again = new UserScriptsAddDialogState({ close });
  expect(again).toMatchObject({ name: "Two", source: text("Two") });
  again.leave();
  expect(again.question).toEqual({ is: "discard" });
  again.discard();
  expect(new UserScriptsAddDialogState({ close }).name).toBe("");
});

test("libraries that a script asks for are named, whether it is pasted, opened or loaded from an address", async () => {
  const rows = "// @require https://cdn.test/jquery.min.js\n// @require https://cdn.test/npm/chart.js/?v=1#a=/b\n";
  const state = typed("Pasted", text("Pasted", rows));
  expect(state.missingLibraries).toEqual(["jquery.min.js", "chart.js"]);
  await state.save();
  const opened = new UserScriptsAddDialogState({ script: the("UserScriptsProvider").userScriptList[0], close });
  expect(opened.missingLibraries).toEqual(["jquery.min.js", "chart.js"]);
  answer(text("Pasted"));
  opened.turnTo("remote");
  opened.type("url", "https://a.test/pasted.user.js");
  await opened.fetch();
  expect(opened.missingLibraries).toEqual([]);
});
