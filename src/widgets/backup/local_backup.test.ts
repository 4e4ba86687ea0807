import { afterEach, expect, test, vi } from "vitest";
import { standIn, type TestApp, testApp } from "../../testing.ts";
import { recordToasts } from "../../utils/testing.ts";
import { restoreFromFile } from "./local_backup.ts";

let app: TestApp;
afterEach(() => app.end());

test.each([
  ["settings.KUVO", true],
  ["settings.kuvo.txt", true],
  ["settings.kuvo (1).txt", true],
  ["letter.txt", false],
])("recognizes a backup file by its name: %s (%s)", async (name, isKnown) => {
  app = await testApp();
  const told = recordToasts(({ text }) => text);
  const ask = vi.fn(async () => undefined);
  standIn("Navigation", { openDialog: ask as never });
  vi.spyOn(app.clientDevice, "pickFiles").mockResolvedValue([{ name, bytes: new TextEncoder().encode("c29tZQ==") }]);
  await restoreFromFile();
  expect([ask.mock.calls.length, told.length]).toEqual(isKnown ? [1, 0] : [0, 1]);
});
