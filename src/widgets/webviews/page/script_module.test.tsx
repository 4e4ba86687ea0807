import { observable, runInAction } from "mobx";
import { expect, test } from "vitest";
import { defineScriptModule } from "./script_module.ts";
import { createTestPage } from "./testing.ts";

test("runs a setting's script from each page load on, and applies changes of the setting at once", async () => {
  const setting = observable({ mark: "a" });
  const { page } = createTestPage({
    // Runs the script as text, as the engine does.
    runScript: async (source) => new Function(`return ${source.replace(/; 123;$/, "")}`)(),
  });
  const createModule = defineScriptModule({
    uniqueScriptName: "marks",
    getArgumentsIfEnabled: () => (setting.mark ? [setting.mark] : null),
    pageScript: (signal, mark: string) => {
      const appendMark = () => {
        document.title += mark;
      };
      document.addEventListener("click", appendMark, { signal });
    },
  });
  const module = createModule(page);
  const getTitleAfterClick = () => {
    document.title = "";
    document.body.dispatchEvent(new MouseEvent("click", { bubbles: true }));
    return document.title;
  };
  const setMark = (mark: string) => runInAction(() => Object.assign(setting, { mark }));

  expect(getTitleAfterClick()).toBe("");
  await module.onLoadStop?.("");
  expect(getTitleAfterClick()).toBe("a");
  setMark("b");
  expect(getTitleAfterClick()).toBe("b");
  setMark("");
  expect(getTitleAfterClick()).toBe("");
  // Simulates a document whose pictures are still loading.
  runInAction(() => Object.assign(page, { loadPhase: "documentReady" }));
  setMark("c");
  expect(getTitleAfterClick()).toBe("c");
  module.dispose?.();
  setMark("d");
  expect(getTitleAfterClick()).toBe("c");
});

test("runs a script for certain pages of the game before their pictures load, and on no other page", async () => {
  const { page, executedScripts } = createTestPage({ currentGamePage: { kind: "jail", idInUrl: null } });
  const countScriptRuns = async (on: "jail" | "gym") => {
    const module = defineScriptModule({
      uniqueScriptName: "marks",
      gamePages: [on],
      getArgumentsIfEnabled: () => [],
      pageScript: () => {},
    })(page);
    await module.onDocumentReady?.();
    module.dispose?.();
    return executedScripts.splice(0).length;
  };
  expect([await countScriptRuns("jail"), await countScriptRuns("gym")]).toEqual([1, 0]);
});
