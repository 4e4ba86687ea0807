import { Window } from "happy-dom";
import { expect, onTestFinished, test, vi } from "vitest";
import { installBridgeAndReplaceApis } from "./bridge.ts";

test("removes functions whose dialogs nobody would see, and gives a reason when the clipboard refuses", async () => {
  const page = new Window();
  const doNothing = () => undefined;
  class Navigator {
    userActivation = {};
    clipboard = { write: async () => undefined, readText: () => new Promise(doNothing) } as unknown as Clipboard;
  }
  class UserActivation {
    get isActive() {
      return true;
    }
  }
  Object.assign(page, { call: doNothing, showOpenFilePicker: doNothing, showSaveFilePicker: doNothing });
  const { document, Element, Event, HTMLInputElement, HTMLSelectElement } = page;
  const globals = { document, Element, Event, HTMLInputElement, HTMLSelectElement, Navigator, UserActivation };
  const navigator = new Navigator();
  const allGlobals = { ...globals, navigator, window: page, top: page };
  for (const [name, value] of Object.entries(allGlobals)) vi.stubGlobal(name, value);
  onTestFinished(() => void vi.unstubAllGlobals());
  installBridgeAndReplaceApis({ binding: "call", settleFunction: "settle", object: "app", readyEvent: "ready" }, 1);
  // Without these functions, sites use a file field and an ordinary download.
  expect(["showOpenFilePicker", "showSaveFilePicker"].filter((name) => name in page)).toEqual([]);
  // The calls fail with a reason, so that the page doesn't report a successful copy.
  const picture = { types: ["image/png"] } as unknown as ClipboardItem;
  await expect(navigator.clipboard.write([picture])).rejects.toThrow("Only text");
  await expect(navigator.clipboard.readText()).rejects.toThrow("Only the player");
});
