// The home screen widgets are built without React, so that they appear at once on any device.

/** A child for a new element. False and undefined are left out. */
export type ElementChild = Node | string | false | undefined;

export function createElement(tag: string, attributes: Record<string, string>, ...parts: ElementChild[]): HTMLElement {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
  element.append(...parts.filter((part) => part !== false && part !== undefined));
  return element;
}

/** Creates an icon from an SVG path. `label` is the text for screen readers, which skip icons without a label. */
export function createIcon(path: string, className = "", label = ""): Element {
  const [svg, pathElement] = ["svg", "path"].map((tag) => document.createElementNS("http://www.w3.org/2000/svg", tag));
  svg!.setAttribute("viewBox", "0 0 24 24");
  svg!.setAttribute("class", `k-icon ${className}`);
  if (label) {
    svg!.setAttribute("role", "img");
    svg!.setAttribute("aria-label", label);
  } else svg!.setAttribute("aria-hidden", "true");
  pathElement!.setAttribute("d", path);
  svg!.append(pathElement!);
  return svg!;
}

export function createProgressBar(current: number, maximum: number, color: string, text: string): HTMLElement {
  const fraction = maximum > 0 ? Math.min(1, Math.max(0, current / maximum)) : 0;
  return createElement(
    "span",
    { class: "k-fill", style: `--c: ${color}; --p: ${fraction}` },
    createElement("i", {}),
    createElement("b", {}, text),
  );
}

/** Returns the attributes of an HTML link that opens the app. The app then goes to `appUrl`. */
const getAppLinkAttributes = (appUrl: string) => ({
  href: `/?open=${encodeURIComponent(appUrl)}`,
  target: "zendra-kuvo",
});

/** Creates a link into the app. `action` is one of the widget's own actions, such as "energy:clicked". */
export const createAppLink = (action: string, name: string, className: string, ...parts: ElementChild[]) =>
  createElement(
    "a",
    { ...getAppLinkAttributes(`kuvoWidget://${action}`), class: className, "aria-label": name },
    ...parts,
  );

/**
 * Returns the attributes of a link to a web page. Pages of the game open in the app, all others in the current browser.
 */
export function getGameOrWebLinkAttributes(url: string, gameSite: string): Record<string, string> {
  if (url.startsWith(`${gameSite}/`)) return getAppLinkAttributes(`zendrakuvo://${url}`);
  return /^https?:/.test(url) ? { href: url, target: "_blank", rel: "noreferrer" } : {};
}
