import type { InPage } from "../told_by_page.ts";

/** Styles go into the document's own list of sheets: a site's content policy would refuse a style element. */
export function styles(): Pick<InPage, "zoomText" | "addCss"> {
  const add = (css: string) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(css);
    document.adoptedStyleSheets.push(sheet);
    return sheet;
  };
  let zoom: CSSStyleSheet | undefined;
  return {
    addCss: (css) => void add(css),
    zoomText(percent) {
      zoom ??= add("");
      zoom.replaceSync(percent === 100 ? "" : `html { -webkit-text-size-adjust: ${percent}% !important }`);
    },
  };
}
