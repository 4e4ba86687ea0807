import type { PageBridge } from "../handlers/page_bridge.ts";

/**
 * Lets userscripts run code that the web page's content security policy would block. Calls that repeat the same code
 * within two seconds are ignored.
 */
export function defineEvaluateFunctionForUserscripts(bridgeName: string) {
  const page = window as unknown as {
    __KUVO_platformReadyPromise: Promise<void>;
    loadedKuvoApiEvalScripts?: Record<string, number>;
    KUVO_evaluateJavascript?: (source: string) => Promise<unknown>;
  };
  page.loadedKuvoApiEvalScripts ??= Object.create(null) as Record<string, number>;
  const recentCalls = page.loadedKuvoApiEvalScripts;
  page.KUVO_evaluateJavascript = async (source) => {
    const now = Date.now();
    for (const previousSource in recentCalls)
      if (now - recentCalls[previousSource]! >= 2000) delete recentCalls[previousSource];
    if (source in recentCalls) return undefined;
    recentCalls[source] = now;
    console.log("Handler: kuvoHandler_evaluateJavascript");
    await page.__KUVO_platformReadyPromise;
    const bridge = Reflect.get(window, bridgeName) as PageBridge;
    return bridge.callHandler("KUVO_evaluateJavascript", source);
  };
}
