import type { PageBridge } from "../handlers/page_bridge.ts";

/**
 * Defines the `KUVO_http...` functions, with which userscripts send HTTP requests through the app. Calls that repeat
 * the same request within two seconds are ignored.
 */
export function defineKuvoHttpFunctions(bridgeName: string) {
  const page = window as unknown as Record<string, PageBridge> & {
    __KUVO_platformReadyPromise: Promise<void>;
  } & Record<`loadedKuvoApi${string}Urls`, Record<string, number>>;

  const isRepeatedCall = (calls: Record<string, number>, key: string) => {
    const now = Date.now();
    for (const previousKey in calls) if (now - calls[previousKey]! >= 2000) delete calls[previousKey];
    if (key in calls) return true;
    calls[key] = now;
    return false;
  };

  for (const method of ["Get", "Post", "Put", "Delete", "Patch"] as const) {
    const name = `KUVO_http${method}` as const;
    const hasBody = method !== "Get" && method !== "Delete";
    page[`loadedKuvoApi${method}Urls`] ??= Object.create(null);
    const sendHttpRequest = async (url: string, headers?: object, body?: unknown) => {
      // Forms and files can't be sent to the app: they would arrive as empty objects.
      if (
        typeof body === "object" &&
        body !== null &&
        !/^\[object (Object|Array)\]$/.test(Object.prototype.toString.call(body))
      ) {
        throw new TypeError("The body must be a text, or an object of texts");
      }
      const sentHeaders = hasBody ? headers : (headers ?? {});
      let key = url;
      if (method !== "Get") key += `+${JSON.stringify(sentHeaders)}`;
      if (hasBody) key += `+${JSON.stringify(body)}`;
      if (isRepeatedCall(page[`loadedKuvoApi${method}Urls`]!, key)) return undefined;
      await page.__KUVO_platformReadyPromise;
      return page[bridgeName]!.callHandler(name, url, sentHeaders, ...(hasBody ? [body] : []));
    };
    Reflect.set(window, name, sendHttpRequest);
  }
}
