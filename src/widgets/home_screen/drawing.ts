// Widgets are drawn without React: they have to be there at once, on whatever device shows them.

export type Part = Node | string | false | undefined;

export function draw(tag: string, attributes: Record<string, string>, ...parts: Part[]): HTMLElement {
  const element = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
  element.append(...parts.filter((part) => part !== false && part !== undefined));
  return element;
}

/** `label`: said by screen readers; without it the icon is decoration. */
export function icon(path: string, size = "", label = ""): Element {
  const [svg, shape] = ["svg", "path"].map((tag) => document.createElementNS("http://www.w3.org/2000/svg", tag));
  svg!.setAttribute("viewBox", "0 0 24 24");
  svg!.setAttribute("class", `k-icon ${size}`);
  if (label) {
    svg!.setAttribute("role", "img");
    svg!.setAttribute("aria-label", label);
  } else svg!.setAttribute("aria-hidden", "true");
  shape!.setAttribute("d", path);
  svg!.append(shape!);
  return svg!;
}

export function bar(current: number, maximum: number, color: string, text: string): HTMLElement {
  const part = maximum > 0 ? Math.min(1, Math.max(0, current / maximum)) : 0;
  return draw("span", { class: "k-fill", style: `--c: ${color}; --p: ${part}` }, draw("i", {}), draw("b", {}, text));
}

/** What the app does when it is opened with this link. */
const inApp = (link: string) => ({ href: `/?open=${encodeURIComponent(link)}`, target: "zendra-kuvo" });

/** Leads into the app by one of the widget's own links, such as "energy:clicked". */
export const leading = (action: string, name: string, look: string, ...parts: Part[]) =>
  draw("a", { ...inApp(`kuvoWidget://${action}`), class: look, "aria-label": name }, ...parts);

/** The game's own pages open in the app, all others in this browser. */
export function linkTo(url: string, gameSite: string): Record<string, string> {
  if (url.startsWith(`${gameSite}/`)) return inApp(`zendrakuvo://${url}`);
  return /^https?:/.test(url) ? { href: url, target: "_blank", rel: "noreferrer" } : {};
}
