import { observable } from "mobx";
import { onTestFinished, vi } from "vitest";
import { type GamePage, gamePageOf } from "../../../services/game_page.ts";
import type { ToolPage } from "./page_module.ts";
import type { Question } from "./page_question.ts";
import { PageReader } from "./page_reader.ts";

/**
 * A tab's page for a module that is tested alone: it keeps the scripts that it is asked to run, and what it loads. With
 * `runScript: runHere` its scripts run in the test's own document.
 */
export function testPage(start: Partial<ToolPage> = {}) {
  const ran: string[] = [];
  const loaded: string[] = [];
  const page: ToolPage = observable(
    {
      currentUrl: "",
      pageTitle: "",
      progress: 1,
      isOnGame: true,
      isSeen: true,
      get game(): GamePage | null {
        return page.currentUrl === "" ? null : gamePageOf(page.currentUrl, page.pageTitle);
      },
      chatRemovalActive: false,
      controller: null,
      runScript: vi.fn(async (source: string): Promise<unknown> => void ran.push(source)),
      ask: <A, G>(question: Question<A, G>) => reader.ask(question),
      load: (url: string) => void loaded.push(url),
      reload: async () => void loaded.push("again"),
      setChatRemoval(active: boolean) {
        Object.assign(page, { chatRemovalActive: active });
      },
      ...start,
    },
    {},
    { deep: false },
  ) as unknown as ToolPage;
  const reader = new PageReader(page);
  onTestFinished(() => reader.dispose());
  return { page, reader, ran, loaded };
}

export const runHere = async (source: string): Promise<unknown> => new Function(`return ${source}`)();
