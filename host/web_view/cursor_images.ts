import type { Page } from "./page.ts";

/** Maximum size of a cursor's image in bytes. */
const maxImageSize = 100_000;
/** Maximum number of images in a value. Web pages list several only for old browsers. */
const maxImages = 3;

/**
 * Replaces the image URLs in a value of the CSS property `cursor` by the images themselves, as the client can't load
 * files from websites. Images that the page hasn't loaded become empty, so that the next choice in the value counts.
 */
export async function embedCursorImages(cursor: string, page: Pick<Page, "getLoadedFile">): Promise<string> {
  const urls = [...cursor.matchAll(/url\("(https?:[^"]+)"\)/g)].map(([, url]) => url!);
  let cursorWithImages = cursor;
  for (const url of urls.slice(0, maxImages)) {
    const file = await page.getLoadedFile(url);
    // Browsers recognise all kinds of images but SVG by their content.
    const type = file?.[0] === "<".charCodeAt(0) ? "image/svg+xml" : "image/png";
    const dataUrl =
      file && file.length <= maxImageSize ? `data:${type};base64,${Buffer.from(file).toString("base64")}` : "data:,";
    cursorWithImages = cursorWithImages.replace(url, dataUrl);
  }
  return cursorWithImages;
}
