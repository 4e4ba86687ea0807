import type { InPage } from "../told_by_page.ts";
import type { Tools } from "./tools.ts";

/**
 * Changes the styles of the document. Adds them as style sheet objects, as a site's content security policy could block
 * a style element.
 */
export function styles({ listen, unshadowed }: Tools): Pick<InPage, "setTextZoom"> {
  const add = (css: string) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(css);
    unshadowed(document).adoptedStyleSheets.push(sheet);
    return sheet;
  };
  // Outlines light text while a word is being composed, as the engine marks the word in bright yellow, on which it
  // would be unreadable.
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
    setTextZoom(percent) {
      zoom ??= add("");
      zoom.replaceSync(percent === 100 ? "" : `html { -webkit-text-size-adjust: ${percent}% !important }`);
    },
  };
}
