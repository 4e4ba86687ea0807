/**
 * What the engine itself runs inside pages. The functions in `in_page/` see a browser's globals and none of the host's,
 * so they are checked apart from it and taken over as text.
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

/** So many letters even the shortest call counts for: thousands of them would keep the app from all else. */
export const callCosts = 1000;
export const bridgeSource = (names: BridgeNames) => `(${bridge})(${JSON.stringify(names)}, ${callCosts})`;

/**
 * The app keeps addresses, and the engine writes each one into a bar that nobody sees: over one of a million letters it
 * stands still for a second.
 */
export const longestAddress = 8000;

/** The world that pages can't see, with its binding and the object that holds its functions. */
export const world = "kuvo";
export const worldBinding = "kuvoTell";
export const worldSource = `if (globalThis.${worldBinding} && !Object.hasOwn(globalThis, "kuvo")) {
  const tools = (${tools})("${worldBinding}");
  // Ahead of all other listeners, ours included: those must not hear of presses that don't count.
  (${refuseEarlyPresses})(tools);
  // A frame is judged as a part of the page around it.
  const guard = window === top && (${tapGuard})(tools, (${layoutHistory})(tools, (${tapTargets})(tools)));
  (${watch})(${longestAddress}, tools);
  const touch = (${touch})(tools);
  const other = { ...(${fields})(tools, touch.tellSelection), ...(${lists})(tools), ...(${styles})(tools), ...(${search})(tools) };
  globalThis.kuvo = { ...touch, ...other, ...guard };
}`;
