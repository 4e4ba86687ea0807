/**
 * Returns the source text of the function in a file of `in_page/`. Imports the file by a computed URL, as TypeScript
 * would otherwise check it here, with the globals of Node.js instead of those of a browser.
 */
const loadFunctionText = async (file: string): Promise<string> =>
  String(Object.values(await import(new URL(`./in_page/${file}.ts`, import.meta.url).href))[0]);

const nonTapScriptFiles = [
  "bridge",
  "tools",
  "document_events",
  "answered_clicks",
  "mouse_pointer",
  "touch",
  "fields",
  "pickers",
  "styles",
  "search",
  "scroll_restorer",
];
const [
  bridgeSource,
  toolsSource,
  documentEventsSource,
  answeredClicksSource,
  mousePointerSource,
  touchSource,
  fieldsSource,
  pickersSource,
  stylesSource,
  searchSource,
  scrollRestorerSource,
] = await Promise.all(nonTapScriptFiles.map(loadFunctionText));
const tapScriptFiles = ["early_presses", "tap_targets", "layout_history", "tap_guard"];
const [earlyPressesSource, tapTargetsSource, layoutHistorySource, tapGuardSource] = await Promise.all(
  tapScriptFiles.map(loadFunctionText),
);

/** Names of the JavaScript globals that connect a web page's own scripts to the app. */
export interface BridgeGlobalNames {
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
 * Added to the size of each handler call when the size of all unanswered calls is limited, in characters. Thousands of
 * tiny calls would otherwise keep the client busy.
 */
export const extraLengthCountedPerBridgeCall = 1000;
export const buildBridgeSource = (names: BridgeGlobalNames) =>
  `(${bridgeSource})(${JSON.stringify(names)}, ${extraLengthCountedPerBridgeCall})`;

/**
 * Maximum length of the URLs that the client gets, in characters. Longer ones are cut off: the client stores URLs, and
 * the engine freezes for a second when it displays one with a million characters.
 */
export const maxReportedUrlLength = 8000;

/** Name of the isolated world for our page scripts, and of the object in it that holds their functions. */
export const isolatedWorldName = "kuvo";
/** Name of the engine's function by which our page scripts send messages to the host. */
export const messageBindingName = "kuvoTell";
export const isolatedWorldScriptsSource = `if (globalThis.${messageBindingName} && !Object.hasOwn(globalThis, "kuvo")) {
  const tools = (${toolsSource})("${messageBindingName}");
  // Must come first, so that our other listeners don't receive refused presses.
  const { acceptNextPress, acceptUncheckedPresses } = (${earlyPressesSource})(tools);
  // Only the main document checks taps. It treats a frame as one of its elements.
  const guard = window === top && (${tapGuardSource})(tools, (${layoutHistorySource})(tools, (${tapTargetsSource})(tools)), acceptNextPress);
  (${documentEventsSource})(${maxReportedUrlLength}, tools);
  if (window === top) (${answeredClicksSource})(tools);
  const pointer = (${mousePointerSource})(tools);
  const touch = (${touchSource})(tools);
  const other = { ...(${fieldsSource})(tools, touch.reportSelection), ...(${pickersSource})(tools), ...(${stylesSource})(tools), ...(${searchSource})(tools), ...(${scrollRestorerSource})(tools) };
  globalThis.kuvo = { acceptUncheckedPresses, ...pointer, ...touch, ...other, ...guard };
}`;
