/*
 * Runs `whileOn` on a test page whose scripts act on the test's own document. The first test
 * changes an observable setting and reads the effect from the title after a click. The second
 * counts the scripts sent while a page loads.
 */
import { observable, runInAction } from "mobx";
import { expect, test } from "vitest";
import { testPage } from "./testing.ts";
import { whileOn } from "./while_on.ts";

test("a page does what a setting asks for from its load on, and follows each change at once", async () => {
  const setting = observable({ mark: "a" });
  const { page } = testPage({
    // As the engine has it: a text that is run.
    runScript: async (source) => new Function(`return ${source.replace(/; 123;$/, "")}`)(),
  });
  const make = whileOn({
    name: "marks",
    given: () => (setting.mark ? [setting.mark] : null),
    run: (signal, mark: string) => {
      const write = () => {
        document.title += mark;
      };
      document.addEventListener("click", write, { signal });
    },
  });
  const module = make(page);
  const clicked = () => {
    document.title = "";
    document.body.dispatchEvent(new MouseEvent("click", { bubbles: true }));
    return document.title;
  };
  const change = (mark: string) => runInAction(() => Object.assign(setting, { mark }));

  expect(clicked()).toBe("");
  await module.onLoadStop?.("");
  expect(clicked()).toBe("a");
  change("b");
  // A listener of "a" that was not aborted would write too, and the title would be "ab".
  expect(clicked()).toBe("b");
  change("");
  expect(clicked()).toBe("");
  // Its pictures still load.
  runInAction(() => Object.assign(page, { progress: 0.8 }));
  // Progress 0.8 is 80 percent, the lowest at which a change is applied to an open page.
  change("c");
  expect(clicked()).toBe("c");
  module.dispose?.();
  change("d");
  // Disposing stops the reaction but sends no script, so the listener of "c" stays in the page.
  expect(clicked()).toBe("c");
});

test("what belongs to some of the game's pages is there before their pictures, and on no other page", async () => {
  const { page, ran } = testPage({ game: { name: "jail", id: null } });
  const progress = async (on: "jail" | "gym") => {
    const module = whileOn({ name: "marks", on: [on], given: () => [], run: () => {} })(page);
    // 10 is below the 80 percent needed; 90 starts the script if the page's name is in `on`.
    for (const percent of [10, 90]) await module.onProgress?.(percent);
    module.dispose?.();
    return ran.splice(0).length;
  };
  expect([await progress("jail"), await progress("gym")]).toEqual([1, 0]);
});
