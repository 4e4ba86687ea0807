import { expect, onTestFinished, test, vi } from "vitest";
import { testPlatform } from "../../host/testing.ts";
import { hearToasts } from "../utils/testing.ts";
import { copyText } from "./copy_text.ts";

test("a copy that the browser refuses is never said to be one", async () => {
  const platform = await testPlatform();
  onTestFinished(() => platform.end());
  const said = hearToasts((toast) => toast);
  const copy = vi.spyOn(platform.hand, "copy").mockRejectedValueOnce(new Error("refused"));
  expect(await copyText("7", { text: "Copied!", ofBrowser: true })).toBe(false);
  expect(said).toMatchObject([{ text: "Your browser doesn't let the app copy", ofBrowser: true }]);
  copy.mockResolvedValueOnce();
  expect(await copyText("7", { text: "Copied!" })).toBe(true);
  expect(said.at(-1)).toEqual({ text: "Copied!" });
});
