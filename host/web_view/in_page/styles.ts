import type { InPage } from "../told_by_page.ts";
import type { Tools } from "./tools.ts";

/** Styles go into the document's own list of sheets: a site's content policy would refuse a style element. */
export function styles({ listen, unshadowed }: Tools): Pick<InPage, "zoomText"> {
  const add = (css: string) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(css);
    unshadowed(document).adoptedStyleSheets.push(sheet);
    return sheet;
  };
  // The engine draws a word that the keyboard still changes on bright yellow, and light letters would be lost there.
  let outline: CSSStyleSheet | undefined;
  const isLight = (element: Element) => {
    const [red = 0, green = 0, blue = 0] =
      getComputedStyle(element)
        .color.match(/[\d.]+/g)
        ?.map(Number) ?? [];
    return red + green + blue > 380;
  };
  listen("compositionstart", ({ target }) => {
    if (!(target instanceof Element) || !isLight(target)) return;
    outline ??= add(":focus { text-shadow: 0 0 1px #000, 0 0 1px #000, 0 0 2px #000, 0 0 2px #000 !important }");
    outline.disabled = false;
  });
  listen("compositionend", () => {
    if (outline) outline.disabled = true;
  });
  let zoom: CSSStyleSheet | undefined;
  return {
    zoomText(percent) {
      zoom ??= add("");
      zoom.replaceSync(percent === 100 ? "" : `html { -webkit-text-size-adjust: ${percent}% !important }`);
    },
  };
}
