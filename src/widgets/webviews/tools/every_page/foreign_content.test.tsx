import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../../host/testing.ts";
import { createTestPage, runScriptInTestDocument } from "../../page/testing.ts";
import { foreignContentModule } from "./foreign_content.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
});
afterEach(() => {
  vi.useRealTimers();
  return platform.end();
});

test("recognises a shop that the page adds late or removes again, but looks for it only for two seconds", async () => {
  vi.useFakeTimers();
  const reportedContents: unknown[] = [];
  const { page } = createTestPage({
    runScript: runScriptInTestDocument,
    setForeignContent: (content) => void reportedContents.push(content),
  });
  const module = foreignContentModule(page);
  Reflect.set(window, platform.config.bridge.object, {
    callHandler: (name: string, ...args: unknown[]) => module.gamePageHandlers![name]!(args, {} as never),
  });
  const showAfter = async (ms: number, html: string) => {
    await vi.advanceTimersByTimeAsync(ms);
    document.body.innerHTML = html;
    await vi.advanceTimersByTimeAsync(1000);
    return reportedContents.splice(0);
  };
  const homeButton = `<a class="travel-home-header-button"></a>`;
  document.body.innerHTML = "";
  await module.onLoadStop?.("");
  expect(await showAfter(1000, homeButton)).toEqual(["travelHome"]);
  expect(await showAfter(5000, `${homeButton}<div class="stockTableWrapper___x"></div>`)).toEqual(["shop"]);
  expect(await showAfter(5000, "")).toEqual([null]);
  await module.onLoadStop?.("");
  expect(await showAfter(2500, homeButton)).toEqual([]);
  module.dispose?.();
});
