/**
 * Loads the page scripts of the host as text. The functions in `in_page/` use the globals of a browser instead of those
 * of Node.js, so they are type-checked separately.
 */
const loadFunctionText = async (file: string): Promise<string> =>
  String(Object.values(await import(new URL(`./in_page/${file}.ts`, import.meta.url).href))[0]);

const pageScriptFiles = ["bridge", "tools", "document_events", "touch", "fields", "pickers", "styles", "search"];
const [
  bridgeSource,
  toolsSource,
  documentEventsSource,
  touchSource,
  fieldsSource,
  pickersSource,
  stylesSource,
  searchSource,
] = await Promise.all(pageScriptFiles.map(loadFunctionText));
const tapScriptFiles = ["early_presses", "tap_targets", "layout_history", "tap_guard"];
const [earlyPressesSource, tapTargetsSource, layoutHistorySource, tapGuardSource] = await Promise.all(
  tapScriptFiles.map(loadFunctionText),
);

/** Names in the web page's own world that connect it to the app. */
export interface BridgeNames {
  /** The engine's function that sends a text to the host. The bridge removes it before other scripts run. */
  binding: string;
  /** Function by which the host answers a call. */
  settleFunction: string;
  /** Object through which web pages call the app. */
  object: string;
  /** Event that announces the object. */
  readyEvent: string;
}

/**
 * Size that even the shortest handler call counts for, in characters. Thousands of tiny calls would otherwise keep the
 * client busy.
 */
export const minCountedCallSize = 1000;
export const buildBridgeSource = (names: BridgeNames) =>
  `(${bridgeSource})(${JSON.stringify(names)}, ${minCountedCallSize})`;

/**
 * Maximum length of a page's URL in characters. The client stores URLs, and the engine freezes for a second when it
 * displays one with a million characters.
 */
export const maxUrlLength = 8000;

/** Name of the isolated world for our page scripts, and of the object in it that holds their functions. */
export const isolatedWorldName = "kuvo";
/** Name of the engine's function by which our page scripts send messages to the host. */
export const messageBindingName = "kuvoTell";
export const pageScriptsSource = `if (globalThis.${messageBindingName} && !Object.hasOwn(globalThis, "kuvo")) {
  const tools = (${toolsSource})("${messageBindingName}");
  // Must come first, so that our other listeners don't receive refused presses.
  (${earlyPressesSource})(tools);
  // Only the main document checks taps. It treats a frame as one of its elements.
  const guard = window === top && (${tapGuardSource})(tools, (${layoutHistorySource})(tools, (${tapTargetsSource})(tools)));
  (${documentEventsSource})(${maxUrlLength}, tools);
  const touch = (${touchSource})(tools);
  const other = { ...(${fieldsSource})(tools, touch.reportSelection), ...(${pickersSource})(tools), ...(${stylesSource})(tools), ...(${searchSource})(tools) };
  globalThis.kuvo = { ...touch, ...other, ...guard };
}`;
