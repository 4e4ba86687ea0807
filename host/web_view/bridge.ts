import { errorText } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import type { HostContext } from "../context.ts";
import type { JavaScriptWorld } from "./documents.ts";
import type { Page } from "./page.ts";
import { extraLengthCountedPerBridgeCall } from "./page_script_sources.ts";

/** Timeout for a handler, which may fetch a large file or ask the user. */
const handlerTimeoutMs = 5 * 60_000;
/**
 * Maximum size of all unanswered calls of a page, in characters. Counts all frames together, as a page may create any
 * number of them.
 */
const maxPendingCallsSize = 32_000_000;
/** Maximum number of calls that the client gets at once. More would keep it from responding to the user. */
const maxConcurrentCalls = 50;

interface HandlerCall {
  id: number;
  name: string;
  args: unknown[];
}

/**
 * Passes calls of handlers from web pages to the client, and returns the results. The engine tells which frame calls,
 * as the page could lie.
 */
export function forwardBridgeCalls(context: HostContext, page: Page, settleFunctionName: string) {
  let pendingCallsSize = 0;
  let runningCount = 0;
  const waitingCalls: (() => void)[] = [];
  const runWithLimit = async (work: () => Promise<void>) => {
    if (runningCount === maxConcurrentCalls) await new Promise<void>((next) => waitingCalls.push(next));
    else runningCount++;
    await work().finally(() => {
      const startNextCall = waitingCalls.shift();
      if (startNextCall) startNextCall();
      else runningCount--;
    });
  };
  const callHandler = async (
    { id, name, args }: HandlerCall,
    { frameId: frame, origin, uniqueId }: JavaScriptWorld,
    isOverSizeLimit: boolean,
  ) => {
    const url = page.frameUrls.get(frame) ?? origin;
    const handlerCall = { name, args, origin, url, isMainFrame: frame === page.targetId };
    let settleArguments: string;
    try {
      if (isOverSizeLimit) throw new Error("Too many open calls: wait for their results");
      if (!page.viewId || !context.isClientConnected()) throw new Error("The app isn't open");
      const value = await context.requestFromClient(
        "webView.handler",
        [page.viewId, handlerCall],
        handlerTimeoutMs,
        null,
      );
      settleArguments = `true, ${JSON.stringify(value ?? null)}`;
    } catch (error) {
      settleArguments = `false, ${JSON.stringify(errorText(error))}`;
    }
    page.session.post("Runtime.evaluate", {
      expression: `${settleFunctionName}(${id}, ${settleArguments})`,
      uniqueContextId: uniqueId,
    });
  };
  page.events.on("bridgeCall", ({ text, world }) => {
    const message = JSON.parse(text) as Partial<HandlerCall> & { close?: true; copied?: string };
    if (message.close) page.emit({ is: "closeWindow" });
    else if (typeof message.copied === "string")
      page.events.emit("liveViewMessage", { message: { is: "copied", text: message.copied }, world });
    else if (typeof message.id === "number" && typeof message.name === "string" && Array.isArray(message.args)) {
      const size = text.length + extraLengthCountedPerBridgeCall;
      const isOverSizeLimit = pendingCallsSize > 0 && pendingCallsSize + size > maxPendingCallsSize;
      pendingCallsSize += size;
      const releaseSize = () => {
        pendingCallsSize -= size;
      };
      unawaited(
        runWithLimit(() => callHandler(message as HandlerCall, world, isOverSizeLimit)).finally(releaseSize),
        "bridge",
      );
    }
  });
}
