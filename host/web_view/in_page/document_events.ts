import type { HostPageScriptHelpers } from "./tools.ts";

/** Reports the document's title, requests of its scripts, copied text and similar changes. */
export function reportDocumentEvents(maxReportedUrlLength: number, tools: HostPageScriptHelpers) {
  const { sendMessage, listen, onDocumentReady, getFocusedField, isTextField, unclobber } = tools;
  const page = unclobber(document);
  if (window === top) {
    /**
     * Limits a report to two in a second. Sends the first at once and the newest state last. `reportChange` returns
     * false if there was nothing to report.
     */
    const limitReports = (reportChange: () => boolean) => {
      let isPausing = false;
      let isDue = false;
      return function reportOrPostpone() {
        isDue = isPausing;
        if (isPausing || !reportChange()) return;
        isPausing = true;
        setTimeout(() => {
          isPausing = false;
          if (isDue) reportOrPostpone();
        }, 500);
      };
    };
    let title: string | undefined;
    const reportTitle = limitReports(() => {
      const newTitle = page.title.slice(0, 300);
      if (title === newTitle) return false;
      title = newTitle;
      sendMessage({ is: "title", title });
      return true;
    });
    const reportFetch = limitReports(() => {
      sendMessage({ is: "fetched" });
      return true;
    });
    const titleChanges = new MutationObserver(reportTitle);
    onDocumentReady(() => {
      reportTitle();
      titleChanges.disconnect();
      titleChanges.observe(page.head ?? document, { subtree: true, childList: true, characterData: true });
    });
    let isPainted = false;
    const reportPaint = (at: number) => {
      if (!isPainted) sendMessage({ is: "painted", at });
      isPainted = true;
    };
    new PerformanceObserver((paintEntries) => {
      const [first] = paintEntries.getEntries();
      if (first) reportPaint(performance.timeOrigin + first.startTime);
    }).observe({ type: "paint", buffered: true });
    /** The browser never reports an empty page as painted. */
    const emptyPageDelayMs = 400;
    const reportEmptyPage = () =>
      setTimeout(() => {
        if (page.readyState === "complete" && page.visibilityState === "visible") reportPaint(Date.now());
      }, emptyPageDelayMs);
    listen("load", reportEmptyPage);
    listen("visibilitychange", reportEmptyPage);

    listen("fullscreenchange", () => sendMessage({ is: "fullScreen", isFullScreen: page.fullscreenElement !== null }));
    new PerformanceObserver((requestEntries) => {
      const requestTypes = ["xmlhttprequest", "fetch"];
      const requests = requestEntries.getEntries() as PerformanceResourceTiming[];
      if (requests.some(({ initiatorType }) => requestTypes.includes(initiatorType))) reportFetch();
    }).observe({ type: "resource", buffered: true });
  }

  /**
   * Maximum age of a page that only forwards the user to another one. If it stayed in the history, it would lead forward
   * again whenever the user goes back.
   */
  const maxForwardingPageAgeMs = 3000;
  let isNew = true;
  // Uses a timer, as the page's own timers don't run either while the page is frozen.
  setTimeout(() => {
    isNew = false;
  }, maxForwardingPageAgeMs);
  navigation.addEventListener("navigate", (event) => {
    const { url, sameDocument } = event.destination;
    if (window === top)
      sendMessage({
        is: "leaves",
        // Leaves out navigations by the app, which count as initiated by the user.
        isForwarding: !event.userInitiated && (event.navigationType === "replace" || sameDocument || isNew),
      });
    if (/^(https?|about|blob|data|javascript):/i.test(url)) {
      // Blocks long URLs that the page sets without loading, as the engine needs long for each and a page may set any
      // number.
      if (sameDocument && window === top && url.length > maxReportedUrlLength) event.preventDefault();
      return;
    }
    // Cancels navigations to other programs, e.g. to a mail address, as the engine would show an error page instead.
    event.preventDefault();
    sendMessage({ is: "outside", url });
  });

  const getSelectedText = () => {
    const field = getFocusedField();
    // Takes the selected text from the document for fields that don't report their selection, such as those for
    // numbers.
    if (!isTextField(field) || field.selectionStart === null) return String(page.getSelection() ?? "");
    return field.type === "password" ? "" : field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
  };
  /** Returns the URL or description of a selected or copied image, to paste where only text is possible. */
  const describeImage = (html: string | undefined) => {
    const selection = page.getSelection();
    const range = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : null;
    const copiedContent =
      html === undefined ? range?.cloneContents() : new DOMParser().parseFromString(html, "text/html");
    const image = copiedContent && unclobber(copiedContent).querySelector("img");
    return image ? (/^https?:/.test(image.src) ? image.src : image.alt || "Picture") : "";
  };
  const reportCopiedText = (event: ClipboardEvent) => {
    if (!event.isTrusted) return;
    // A listener of the web page may have replaced the copied content.
    const pageClipboard = event.defaultPrevented ? event.clipboardData : null;
    const html = pageClipboard?.getData("text/html");
    const isFormatted = pageClipboard ? html !== "" : !isTextField(getFocusedField());
    const plainText = pageClipboard ? pageClipboard.getData("text/plain") : getSelectedText();
    const text = plainText.trim() || !isFormatted ? plainText : describeImage(html);
    if (text) sendMessage({ is: "copied", text, isFormatted });
  };
  // Runs after the web page's own listeners, which may replace the copied text.
  listen("copy", reportCopiedText, false);
  listen("cut", reportCopiedText, false);
}
