import { expect, test, vi } from "vitest";
import { testApp } from "../testing.ts";
import { showToast } from "../utils/toasts.ts";
import { loadAnew, takeUnreadToasts } from "./load_anew.ts";

test("an alert that comes up right before the app has to load anew is said again in words, a question or work under way isn't", async () => {
  // What other tests left open hears of the page's end, too.
  await testApp();
  vi.spyOn(location, "reload").mockImplementation(() => undefined);
  loadAnew();
  showToast({ text: "OdetteMarsh is now OK!", atTop: true, content: <b>OdetteMarsh</b> });
  showToast({ text: "Removed", action: { text: "Undo", run: () => undefined } });
  showToast({ text: "Retrying", isOfWork: true });
  dispatchEvent(new Event("pagehide"));
  // Other tests have their say, too.
  expect(takeUnreadToasts().slice(-1)).toEqual([{ text: "OdetteMarsh is now OK!", atTop: true }]);
  expect(takeUnreadToasts()).toEqual([]);
});
