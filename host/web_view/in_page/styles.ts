import type { PageFunctionsCalledByHost } from "../page_script_messages.ts";
import type { HostPageScriptHelpers } from "./tools.ts";

/**
 * Stops the blinking of the text cursor, outlines light text while a word is being composed, and returns the function
 * that sets the text zoom. Adds the styles as style sheet objects, as a site's content security policy could block a
 * style element.
 */
export function addPageStylesAndCreateTextZoom({
  listen,
  unclobber,
}: HostPageScriptHelpers): Pick<PageFunctionsCalledByHost, "setTextZoom"> {
  const addStyleSheet = (css: string) => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(css);
    unclobber(document).adoptedStyleSheets.push(sheet);
    return sheet;
  };
  // Keeps the text cursor steady, as each blink would send a picture of the whole page.
  addStyleSheet(":root { caret-animation: manual !important }");
  // Outlines light text while a word is being composed, as the engine marks the word in bright yellow, on which it
  // would be unreadable.
  let outlineSheet: CSSStyleSheet | undefined;
  const hasLightText = (element: Element) => {
    const [red = 0, green = 0, blue = 0] =
      getComputedStyle(element)
        .color.match(/[\d.]+/g)
        ?.map(Number) ?? [];
    return red + green + blue > 380;
  };
  listen("compositionstart", ({ target }) => {
    if (!(target instanceof Element) || !hasLightText(target)) return;
    outlineSheet ??= addStyleSheet(
      ":focus { text-shadow: 0 0 1px #000, 0 0 1px #000, 0 0 2px #000, 0 0 2px #000 !important }",
    );
    outlineSheet.disabled = false;
  });
  listen("compositionend", () => {
    if (outlineSheet) outlineSheet.disabled = true;
  });
  let zoomSheet: CSSStyleSheet | undefined;
  return {
    setTextZoom(percent) {
      zoomSheet ??= addStyleSheet("");
      zoomSheet.replaceSync(percent === 100 ? "" : `html { -webkit-text-size-adjust: ${percent}% !important }`);
    },
  };
}
