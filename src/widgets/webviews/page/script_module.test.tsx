import { observable, runInAction } from "mobx";
import { expect, test } from "vitest";
import { createScriptModule } from "./script_module.ts";
import { testPage } from "./testing.ts";

test("runs a setting's script from each page load on, and applies changes of the setting at once", async () => {
  const setting = observable({ mark: "a" });
  const { page } = testPage({
    // Runs the script as text, as the engine does.
    runScript: async (source) => new Function(`return ${source.replace(/; 123;$/, "")}`)(),
  });
  const make = createScriptModule({
    name: "marks",
    getArguments: () => (setting.mark ? [setting.mark] : null),
    run: (signal, mark: string) => {
      const write = () => {
        document.title += mark;
      };
      document.addEventListener("click", write, { signal });
    },
  });
  const module = make(page);
  const getTitleAfterClick = () => {
    document.title = "";
    document.body.dispatchEvent(new MouseEvent("click", { bubbles: true }));
    return document.title;
  };
  const change = (mark: string) => runInAction(() => Object.assign(setting, { mark }));

  expect(getTitleAfterClick()).toBe("");
  await module.onLoadStop?.("");
  expect(getTitleAfterClick()).toBe("a");
  change("b");
  expect(getTitleAfterClick()).toBe("b");
  change("");
  expect(getTitleAfterClick()).toBe("");
  // The document is there, but its pictures are still loading.
  runInAction(() => Object.assign(page, { progress: 0.8 }));
  change("c");
  expect(getTitleAfterClick()).toBe("c");
  module.dispose?.();
  change("d");
  expect(getTitleAfterClick()).toBe("c");
});

test("runs a script for certain pages of the game before their pictures load, and on no other page", async () => {
  const { page, ran } = testPage({ game: { name: "jail", id: null } });
  const progress = async (on: "jail" | "gym") => {
    const module = createScriptModule({ name: "marks", gamePages: [on], getArguments: () => [], run: () => {} })(page);
    for (const percent of [10, 90]) await module.onProgress?.(percent);
    module.dispose?.();
    return ran.splice(0).length;
  };
  expect([await progress("jail"), await progress("gym")]).toEqual([1, 0]);
});
