/** The same as `html_text.ts`: a browser reads HTML itself, so the page needn't load a package for it. */
export const textOf = (document: string): string =>
  new DOMParser().parseFromString(document, "text/html").documentElement.textContent ?? "";
