/**
 * Focuses the page's scrolling content, so that the keyboard scrolls it. While the content is still loading, focuses
 * the page itself.
 */
export function focusPageContent(page: HTMLElement | null) {
  (page?.querySelector<HTMLElement>("main[tabindex]") ?? page)?.focus({ preventScroll: true });
}
