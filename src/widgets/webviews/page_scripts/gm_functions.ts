import type { createGmRequestFunction, RequestDetails } from "./gm_requests.ts";

interface NotificationDetails {
  text?: string;
  title?: string;
  onclick?(): void;
  ondone?(): void;
}

type StoredValues = Record<string, unknown>;

/** Marks the values in a web page's local storage that userscripts have saved. */
export const scriptValuePrefix = "GMV2_";

/**
 * Creates the `GM_...` functions that userscript managers usually offer, by their global names. Stored values are kept in
 * the web page's local storage, with `valuePrefix` before their JSON.
 */
export function createGmFunctions(startRequest: ReturnType<typeof createGmRequestFunction>, valuePrefix: string) {
  const getValue = (key: string, defaultValue?: unknown): unknown => {
    if (!key) throw new Error("No key supplied to GM_getValue");
    try {
      const storedText = localStorage.getItem(key);
      if (storedText === null) return defaultValue;
      return storedText.startsWith(valuePrefix)
        ? (JSON.parse(storedText.slice(valuePrefix.length)) ?? defaultValue)
        : storedText;
    } catch (error) {
      console.error(error);
      return defaultValue;
    }
  };
  const getValues = (keys: string[] | StoredValues): StoredValues => {
    const valuesByKey = Array.isArray(keys)
      ? keys.map((key) => [key, getValue(key)]).filter(([, value]) => value !== undefined)
      : Object.entries(keys).map(([key, defaultValue]) => [key, getValue(key, defaultValue)]);
    return Object.fromEntries(valuesByKey);
  };
  const setValue = (key: string, value: unknown) => {
    if (!key) throw new Error("No key supplied to GM_setValue");
    // Values that JSON can't represent, such as `undefined`, are stored as null and count as missing.
    localStorage.setItem(key, valuePrefix + (JSON.stringify(value) ?? "null"));
  };
  const setValues = (values: StoredValues) => {
    for (const [key, value] of Object.entries(values)) setValue(key, value);
  };
  const deleteValue = (key: string) => {
    if (!key) throw new Error("No key supplied to GM_deleteValue");
    localStorage.removeItem(key);
  };
  const deleteValues = (keys: string[]) => {
    for (const key of keys) deleteValue(key);
  };
  // Lists only values saved by userscripts: scripts may delete all listed keys, which must not delete the web page's
  // own data.
  const listValues = () =>
    Object.keys(localStorage).filter((key) => localStorage.getItem(key)?.startsWith(valuePrefix));

  const addStyle = (css: string) => {
    if (!css) return undefined;
    const styleElement = document.createElement("style");
    styleElement.textContent = css;
    (document.head ?? document.documentElement).append(styleElement);
    if (!styleElement.sheet) {
      // Adds the CSS in another way if the web page's content security policy blocks style elements.
      const styleSheet = new CSSStyleSheet();
      styleSheet.replaceSync(css);
      document.adoptedStyleSheets.push(styleSheet);
    }
    return styleElement;
  };

  const notification = (
    details: NotificationDetails | string,
    title?: string,
    _image?: string,
    onclick?: () => void,
  ) => {
    const notificationDetails: NotificationDetails =
      typeof details === "object" && details ? details : { text: details, title, onclick };
    if (!notificationDetails.text) throw new Error("No notification text supplied to GM_notification");
    if (confirm(`${notificationDetails.title ?? "No title specified"}\n${notificationDetails.text}`))
      notificationDetails.onclick?.();
    notificationDetails.ondone?.();
    return { remove() {} };
  };
  const setClipboard = (text: string) => {
    if (!text) throw new Error("No text supplied to GM_setClipboard");
    return navigator.clipboard.writeText(text);
  };

  const isDetailsObject = (details: unknown) => typeof details === "object" && details !== null;

  const scriptInfo = Object.freeze({ script: Object.freeze({}), scriptHandler: "GMforKuvo version 2.2", version: 2.2 });
  const makeAsync =
    <A extends unknown[], R>(work: (...args: A) => R) =>
    async (...args: A) =>
      work(...args);
  const GM = Object.freeze({
    version: 2.2,
    info: scriptInfo,
    addStyle,
    deleteValue: makeAsync(deleteValue),
    getValue: makeAsync(getValue),
    getValues: makeAsync(getValues),
    listValues: makeAsync(listValues),
    notification,
    setClipboard,
    setValue: makeAsync(setValue),
    setValues: makeAsync(setValues),
    xmlHttpRequest(details: RequestDetails) {
      if (!isDetailsObject(details)) throw new Error("Invalid details passed to GM.xmlHttpRequest");
      const { finished, abort } = startRequest(details);
      return Object.assign(finished, { abort });
    },
  });
  return {
    GM,
    GM_info: scriptInfo,
    GM_getValue: getValue,
    GM_getValues: getValues,
    GM_setValue: setValue,
    GM_setValues: setValues,
    GM_deleteValue: deleteValue,
    GM_deleteValues: deleteValues,
    GM_listValues: listValues,
    GM_addStyle: addStyle,
    GM_notification: notification,
    GM_setClipboard: setClipboard,
    GM_xmlhttpRequest(details: RequestDetails) {
      if (!isDetailsObject(details)) throw new Error("Invalid details passed to GM_xmlHttpRequest");
      return { abort: startRequest(details).abort };
    },
  };
}

/** Defines the functions for userscripts in a web page. */
export function defineGmFunctions(functions: ReturnType<typeof createGmFunctions>) {
  if ("GM" in window) {
    console.warn("GM already defined, skipping declaration");
    return;
  }
  for (const [name, value] of Object.entries({ ...functions, unsafeWindow: window }))
    Object.defineProperty(window, name, { value, enumerable: true });
}

/** Clears the web page's local storage, but keeps what userscripts have saved there for the user. */
export function clearLocalStorageExceptScriptValues(valuePrefix: string) {
  const keys = Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index)!);
  for (const key of keys) if (!localStorage.getItem(key)?.startsWith(valuePrefix)) localStorage.removeItem(key);
  console.log("Cleared cache and local storage!");
}
