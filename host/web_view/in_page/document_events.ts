import type { Tools } from "./tools.ts";

/**
 * Reports the document's title, requests of its scripts, copied text, the shape of the mouse pointer and similar
 * changes.
 */
export function documentEvents(longestAddress: number, tools: Tools) {
  const { tell, listen, onDocument, getFocusedField, isTextField, unshadowed } = tools;
  const page = unshadowed(document);
  if (window === top) {
    /**
     * Limits a report to two in a second. Sends the first at once and the newest state last. `tellNews` returns false
     * if there was nothing to report.
     */
    const seldom = (tellNews: () => boolean) => {
      let rests = false;
      let isDue = false;
      return function act() {
        isDue = rests;
        if (rests || !tellNews()) return;
        rests = true;
        setTimeout(() => {
          rests = false;
          if (isDue) act();
        }, 500);
      };
    };
    let title: string | undefined;
    const tellTitle = seldom(() => {
      const now = page.title.slice(0, 300);
      if (title === now) return false;
      title = now;
      tell({ is: "title", title });
      return true;
    });
    const tellFetched = seldom(() => {
      tell({ is: "fetched" });
      return true;
    });
    const titleChanges = new MutationObserver(tellTitle);
    onDocument(() => {
      tellTitle();
      titleChanges.disconnect();
      titleChanges.observe(page.head ?? document, { subtree: true, childList: true, characterData: true });
    });
    let isPainted = false;
    const tellPainted = (at: number) => {
      if (!isPainted) tell({ is: "painted", at });
      isPainted = true;
    };
    new PerformanceObserver((seen) => {
      const [first] = seen.getEntries();
      if (first) tellPainted(performance.timeOrigin + first.startTime);
    }).observe({ type: "paint", buffered: true });
    /** The browser never reports an empty page as painted. */
    const emptyMs = 400;
    const tellEmpty = () =>
      setTimeout(() => {
        if (page.readyState === "complete" && page.visibilityState === "visible") tellPainted(Date.now());
      }, emptyMs);
    listen("load", tellEmpty);
    listen("visibilitychange", tellEmpty);

    listen("fullscreenchange", () => page.fullscreenElement || tell({ is: "leftFullScreen" }));
    new PerformanceObserver((seen) => {
      const asked = ["xmlhttprequest", "fetch"];
      const all = seen.getEntries() as PerformanceResourceTiming[];
      if (all.some(({ initiatorType }) => asked.includes(initiatorType))) tellFetched();
    }).observe({ type: "resource", buffered: true });
  }

  navigation.addEventListener("navigate", (event) => {
    const { url, sameDocument } = event.destination;
    if (/^(https?|about|blob|data|javascript):/i.test(url)) {
      // Blocks long URLs that the page sets without loading, as the engine needs long for each and a page may set any
      // number.
      if (sameDocument && window === top && url.length > longestAddress) event.preventDefault();
      return;
    }
    // Cancels the navigation, as the engine would replace the page by an error message.
    event.preventDefault();
    tell({ is: "outside", url });
  });

  const selectedText = () => {
    const field = getFocusedField();
    // Fields for numbers and e-mail addresses don't report their selection, but the document does.
    if (!isTextField(field) || field.selectionStart === null) return String(page.getSelection() ?? "");
    return field.type === "password" ? "" : field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
  };
  /** Returns the URL or description of a selected or copied image, to paste where only text is possible. */
  const nameOfPicture = (html: string | undefined) => {
    const selection = page.getSelection();
    const range = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : null;
    const copy = html === undefined ? range?.cloneContents() : new DOMParser().parseFromString(html, "text/html");
    const picture = copy && unshadowed(copy).querySelector("img");
    return picture ? (/^https?:/.test(picture.src) ? picture.src : picture.alt || "Picture") : "";
  };
  const copied = (event: ClipboardEvent) => {
    if (!event.isTrusted) return;
    // A listener of the web page may have replaced the copied content.
    const own = event.defaultPrevented ? event.clipboardData : null;
    const html = own?.getData("text/html");
    const isFormatted = own ? html !== "" : !isTextField(getFocusedField());
    const plain = own ? own.getData("text/plain") : selectedText();
    const text = plain.trim() || !isFormatted ? plain : nameOfPicture(html);
    if (text) tell({ is: "copied", text, isFormatted });
  };
  // Runs after the web page's own listeners, which may replace the copied text.
  listen("copy", copied, false);
  listen("cut", copied, false);

  let cursor = "";
  listen("mouseover", (event) => {
    const now = event.target instanceof Element ? getComputedStyle(event.target).cursor : "auto";
    // The pointer comes from outside or from a frame, where its shape may have changed.
    const isBack = event.relatedTarget === null || event.relatedTarget instanceof HTMLIFrameElement;
    if (isBack || now !== cursor) tell({ is: "cursor", cursor: now });
    cursor = now;
  });
}
