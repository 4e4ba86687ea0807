/*
 * Runs copyText against a test platform whose device first refuses to copy and then agrees, and
 * compares the returned values with the recorded toasts.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform } from "../../host/testing.ts";
import { recordToasts } from "../utils/testing.ts";
import { copyText } from "./copy_text.ts";

test("shows an error instead of the success message when the browser refuses to copy", async () => {
  const platform = await createTestPlatform();
  onTestFinished(() => platform.end());
  const toasts = recordToasts((toast) => toast);
  const copySpy = vi.spyOn(platform.clientDevice, "copyText").mockRejectedValueOnce(new Error("refused"));
  expect(await copyText("7", { text: "Copied!", isAboutBrowser: true })).toBe(false);
  // Matches only part of the toast, because copyText also sets a color.
  expect(toasts).toMatchObject([{ text: "Your browser doesn't let the app copy", isAboutBrowser: true }]);
  // Without this, the spy would call the real method.
  copySpy.mockResolvedValueOnce();
  expect(await copyText("7", { text: "Copied!" })).toBe(true);
  expect(toasts.at(-1)).toEqual({ text: "Copied!" });
});
