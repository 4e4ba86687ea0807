/** The keyboard scrolls what it stands in: in a page that is its content, as soon as that is there. */
export function takeKeyboard(page: HTMLElement | null) {
  (page?.querySelector<HTMLElement>("main[tabindex]") ?? page)?.focus({ preventScroll: true });
}
