import { expect, test, vi } from "vitest";
import { createTestApp } from "../testing.ts";
import { showToast } from "../utils/toasts.ts";
import { reloadClient, takeSavedToasts } from "./reload_client.ts";

test("shows unread toasts again after a reload, except those with a button or about work in progress", async () => {
  // Creates the app for runs without isolation, in which listeners from earlier test files also react to `pagehide` and
  // look up its controllers.
  await createTestApp();
  vi.spyOn(location, "reload").mockImplementation(() => undefined);
  reloadClient();
  showToast({ text: "OdetteMarsh is now OK!", isAtTop: true, elementInsteadOfText: <b>OdetteMarsh</b> });
  showToast({ text: "Removed", action: { text: "Undo", run: () => undefined } });
  showToast({ text: "Retrying", isObsoleteAfterReload: true });
  dispatchEvent(new Event("pagehide"));
  // Checks only the last toast, because earlier test files may have left other ones in such runs.
  expect(takeSavedToasts().slice(-1)).toEqual([{ text: "OdetteMarsh is now OK!", isAtTop: true }]);
  expect(takeSavedToasts()).toEqual([]);
});
