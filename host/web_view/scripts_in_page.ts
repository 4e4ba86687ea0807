/**
 * Loads the page scripts of the host as text. The functions in `in_page/` use the globals of a browser instead of those
 * of Node.js, so they are type-checked separately.
 */
const functionIn = async (file: string): Promise<string> =>
  String(Object.values(await import(new URL(`./in_page/${file}.ts`, import.meta.url).href))[0]);

const files = ["bridge", "tools", "watch", "touch", "fields", "lists", "styles", "search"];
const [bridge, tools, watch, touch, fields, lists, styles, search] = await Promise.all(files.map(functionIn));
const guards = ["new_document", "tap_targets", "layout_history", "tap_guard"];
const [refuseEarlyPresses, tapTargets, layoutHistory, tapGuard] = await Promise.all(guards.map(functionIn));

export interface BridgeNames {
  binding: string;
  settle: string;
  object: string;
  readyEvent: string;
}

/**
 * Size that even the shortest handler call counts for, in characters. Thousands of tiny calls would otherwise keep the
 * client busy.
 */
export const callCosts = 1000;
export const bridgeSource = (names: BridgeNames) => `(${bridge})(${JSON.stringify(names)}, ${callCosts})`;

/**
 * Maximum length of a page's URL in characters. The client stores URLs, and the engine freezes for a second when it
 * displays one with a million characters.
 */
export const longestAddress = 8000;

/** Name of the isolated world for our page scripts, and of the object in it that holds their functions. */
export const world = "kuvo";
export const worldBinding = "kuvoTell";
export const worldSource = `if (globalThis.${worldBinding} && !Object.hasOwn(globalThis, "kuvo")) {
  const tools = (${tools})("${worldBinding}");
  // Must come first, so that our other listeners don't receive refused presses.
  (${refuseEarlyPresses})(tools);
  // Only the main document checks taps. It treats a frame as one of its elements.
  const guard = window === top && (${tapGuard})(tools, (${layoutHistory})(tools, (${tapTargets})(tools)));
  (${watch})(${longestAddress}, tools);
  const touch = (${touch})(tools);
  const other = { ...(${fields})(tools, touch.tellSelection), ...(${lists})(tools), ...(${styles})(tools), ...(${search})(tools) };
  globalThis.kuvo = { ...touch, ...other, ...guard };
}`;
