import { observable } from "mobx";
import { vi } from "vitest";
import type { ToolPage } from "./page_module.ts";

/** A tab's page for a module that is tested alone: it keeps the scripts that it is asked to run, and what it loads. */
export function testPage(start: Partial<ToolPage> = {}) {
  const ran: string[] = [];
  const loaded: string[] = [];
  const page = observable(
    {
      currentUrl: "",
      pageTitle: "",
      progress: 1,
      isOnGame: true,
      chatRemovalActive: false,
      controller: null,
      runScript: vi.fn(async (source: string): Promise<unknown> => void ran.push(source)),
      load: (url: string) => void loaded.push(url),
      reload: async () => void loaded.push("again"),
      setChatRemoval(active: boolean) {
        page.chatRemovalActive = active;
      },
      ...start,
    },
    {},
    { deep: false },
  );
  return { page: page as unknown as ToolPage, ran, loaded };
}
