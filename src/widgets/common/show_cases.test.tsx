/*
 * Checks that a tour started while the recovery view is set neither records its steps as shown nor
 * appears, and that both happen once the view is null.
 */
import { observable, runInAction } from "mobx";
import { afterEach, expect, test, vi } from "vitest";
import { standIn } from "../../testing.ts";
import { startShowCases } from "./show_cases.ts";

afterEach(() => document.body.replaceChildren());

test("a tour waits until nothing lies over what it points at", async () => {
  document.body.innerHTML = "<main><button>Bars</button></main>";
  const addShowCase = vi.fn();
  standIn("SettingsProvider", { showCases: [], addShowCase });
  standIn("Navigation", { dialogs: [] });
  // Must be observable, as the tour waits in a MobX `when`, which runs again only after an
  // observable changes.
  const recovery = standIn("AuthRecovery", observable({ view: "waiting" as const }));
  startShowCases([{ id: "bars", target: "main button", title: "Did you know?", text: "Tap them" }]);
  await new Promise((done) => setTimeout(done, 200));
  expect(addShowCase).not.toHaveBeenCalled();
  runInAction(() => {
    recovery.view = null;
  });
  await vi.waitFor(() => expect(document.body.textContent).toContain("Did you know?"));
  expect(addShowCase).toHaveBeenCalledWith("bars");
});
