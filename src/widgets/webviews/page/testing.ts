import { observable } from "mobx";
import { onTestFinished, vi } from "vitest";
import { type GamePage, getGamePage } from "../../../services/game_page.ts";
import type { TabPage } from "./page_module.ts";
import { PageReader } from "./page_reader.ts";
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
      loadedFraction: 1,
      isOnGame: true,
      isVisible: true,
      get gamePage(): GamePage | null {
        return page.currentUrl === "" ? null : getGamePage(page.currentUrl, page.pageTitle);
      },
      chatRemovalActive: false,
      controller: null,
      runScript: vi.fn(async (source: string): Promise<unknown> => void executedScripts.push(source)),
      watchPageValue: <A, G>(source: PageValueSource<A, G>) => reader.watchPageValue(source),
      load: (url: string) => void loadedUrls.push(url),
      reload: async () => void loadedUrls.push("again"),
      setChatRemovalActive(active: boolean) {
        Object.assign(page, { chatRemovalActive: active });
      },
      ...overrides,
    },
    {},
    { deep: false },
  ) as unknown as TabPage;
  const reader = new PageReader(page);
  onTestFinished(() => reader.dispose());
  return { page, reader, executedScripts, loadedUrls };
}

export const runScriptInTestDocument = async (source: string): Promise<unknown> => new Function(`return ${source}`)();
