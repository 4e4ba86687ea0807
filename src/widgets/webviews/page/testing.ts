import { observable } from "mobx";
import { onTestFinished, vi } from "vitest";
import { type GamePageKindAndId, getGamePage } from "../../../services/game_page.ts";
import type { TabPage } from "./page_module.ts";
import { PageValueReader } from "./page_reader.ts";
import type { PageValueSource } from "./page_value.ts";

/**
 * A tab's page for testing one module. It records the scripts that it should run and the addresses that it should load.
 * With `runScript: runScriptInTestDocument`, scripts run in the test's own document.
 */
export function createTestPage(overrides: Partial<TabPage> = {}) {
  const executedScripts: string[] = [];
  const loadedUrls: string[] = [];
  const page: TabPage = observable(
    {
      currentUrl: "",
      pageTitle: "",
      loadPhase: "ended",
      isOnGame: true,
      isVisible: true,
      get currentGamePage(): GamePageKindAndId | null {
        return page.currentUrl === "" ? null : getGamePage(page.currentUrl, page.pageTitle);
      },
      chatRemovalActive: false,
      controller: null,
      runScript: vi.fn(async (source: string): Promise<unknown> => void executedScripts.push(source)),
      runScriptForTap: (source: string) => page.runScript(source),
      watchPageValueAsObservable: <A, G>(source: PageValueSource<A, G>) => reader.watchPageValueAsObservable(source),
      loadUrl: (url: string) => void loadedUrls.push(url),
      reload: async () => void loadedUrls.push("again"),
      setChatRemovalActive(active: boolean) {
        Object.assign(page, { chatRemovalActive: active });
      },
      ...overrides,
    },
    {},
    { deep: false },
  ) as unknown as TabPage;
  const reader = new PageValueReader(page);
  onTestFinished(() => reader.dispose());
  return { page, reader, executedScripts, loadedUrls };
}

/** Runs a script in the test's document, and waits for its promise. Like the engine, returns null for no result. */
export const runTapScriptInTestDocument = async (source: string): Promise<unknown> =>
  (await new Function(`return ${source}`)()) ?? null;
/** Runs a script in the test's document. Like the engine, doesn't wait for the result of an async function. */
export async function runScriptInTestDocument(source: string): Promise<unknown> {
  const result: unknown = new Function(`return ${source}`)();
  return result instanceof Promise ? null : result;
}
