import { errorText } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import type { Place } from "./documents.ts";
import type { Page } from "./page.ts";

/** A handler may fetch something large or ask the player. */
const patienceMs = 5 * 60_000;
/** Letters of unanswered calls, of all frames together: a page may make as many frames as it likes. */
const mostWaiting = 32_000_000;

interface Call {
  id: number;
  name: string;
  args: unknown[];
}

/** Answers the calls of pages to the app. Who calls is told by the engine, never by the page. */
export function answerCalls(context: HostContext, page: Page, settle: string) {
  let waiting = 0;
  const call = async ({ id, name, args }: Call, { frame, origin, uniqueId }: Place, isTooMuch: boolean) => {
    const question = { name, args, origin, url: page.frames.get(frame) ?? origin, isMainFrame: frame === page.target };
    let reply: string;
    try {
      if (isTooMuch) throw new Error("Too much at once: wait for the answers");
      if (!page.view || !context.pageIsOpen()) throw new Error("The app isn't open");
      const value = await context.ask("webView.handler", [page.view, question], patienceMs, null);
      reply = `true, ${JSON.stringify(value ?? null)}`;
    } catch (error) {
      reply = `false, ${JSON.stringify(errorText(error))}`;
    }
    page.session.post("Runtime.evaluate", { expression: `${settle}(${id}, ${reply})`, uniqueContextId: uniqueId });
  };
  page.onBridge = (text, place) => {
    const told = JSON.parse(text) as Partial<Call> & { close?: true; copied?: string };
    if (told.close) page.tell({ is: "closeWindow" });
    else if (typeof told.copied === "string") page.onInput?.({ is: "copied", text: told.copied }, place);
    else if (typeof told.id === "number" && typeof told.name === "string" && Array.isArray(told.args)) {
      const isTooMuch = waiting > 0 && waiting + text.length > mostWaiting;
      waiting += text.length;
      const done = () => {
        waiting -= text.length;
      };
      unawaited(call(told as Call, place, isTooMuch).finally(done), "bridge");
    }
  };
}
