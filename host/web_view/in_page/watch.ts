import type { HitResult } from "../../../src/platform/web_views.ts";

/** What a document tells the host of itself. */
export type WatchNews =
  | { is: "title"; title: string }
  | { is: "resources"; list: [url: string, initiatorType: string][] }
  /** A finger or the mouse went down. `atTop`: nothing under it could scroll further up. */
  | { is: "pressed"; hit: HitResult; atTop: boolean }
  | { is: "copied"; text: string }
  | { is: "cursor"; cursor: string };

/**
 * Runs in every document before the page's scripts, in a world of its own: the page can neither see nor change it. It
 * reaches the page as text, so it uses nothing from outside itself.
 */
export function watch(binding: string) {
  const send = (globalThis as unknown as Record<string, (text: string) => void>)[binding];
  if (!send) return;
  const tell = (news: WatchNews) => send(JSON.stringify(news));

  if (window === top) {
    let title: string | undefined;
    const tellTitle = () => {
      if (title === document.title) return;
      title = document.title;
      tell({ is: "title", title });
    };
    document.addEventListener("DOMContentLoaded", () => {
      tellTitle();
      const changes = { subtree: true, childList: true, characterData: true };
      new MutationObserver(tellTitle).observe(document.head ?? document.documentElement, changes);
    });
    new PerformanceObserver((seen) => {
      const list = (seen.getEntries() as PerformanceResourceTiming[])
        .filter(({ initiatorType }) => initiatorType === "xmlhttprequest" || initiatorType === "fetch")
        .map(({ name, initiatorType }): [string, string] => [name, initiatorType]);
      if (list.length > 0) tell({ is: "resources", list });
    }).observe({ type: "resource", buffered: true });
  }

  const hitOf = (element: Element | null): HitResult => {
    const url = element?.closest<HTMLAnchorElement>("a[href]")?.href ?? null;
    const image = element instanceof HTMLImageElement ? element.currentSrc || element.src : null;
    if (image) return { type: url === null ? 5 : 8, extra: image, url };
    return { type: url === null ? 0 : 7, extra: url, url };
  };
  const isAtTop = (element: Element | null) => {
    for (let at = element; at; at = at.parentElement) if (at.scrollTop > 0) return false;
    return (window.visualViewport?.pageTop ?? 0) <= 0;
  };
  window.addEventListener(
    "pointerdown",
    (event) => {
      const element = event.composedPath()[0] as Element | null;
      if (event.isTrusted) tell({ is: "pressed", hit: hitOf(element), atTop: isAtTop(element) });
    },
    { capture: true, passive: true },
  );

  const selectedText = () => {
    const field = document.activeElement;
    if (field instanceof HTMLTextAreaElement || (field instanceof HTMLInputElement && field.type !== "password")) {
      const { selectionStart, selectionEnd, value } = field;
      if (selectionStart !== null && selectionStart !== selectionEnd) return value.slice(selectionStart, selectionEnd!);
    }
    return String(document.getSelection() ?? "");
  };
  const copied = (event: ClipboardEvent) => {
    if (!event.isTrusted) return;
    const text = event.defaultPrevented ? event.clipboardData?.getData("text/plain") : selectedText();
    if (text) tell({ is: "copied", text });
  };
  window.addEventListener("copy", copied);
  window.addEventListener("cut", copied);

  let cursor = "";
  window.addEventListener(
    "mouseover",
    (event) => {
      const now = event.target instanceof Element ? getComputedStyle(event.target).cursor : "auto";
      if (now !== cursor) tell({ is: "cursor", cursor: now });
      cursor = now;
    },
    { capture: true, passive: true },
  );

  return { hitAt: (x: number, y: number) => hitOf(document.elementFromPoint(x, y)) };
}
