import type { HostPageScriptHelpers } from "./tools.ts";

/**
 * Reports in the main document when the server has responded to a click, however late. Only counts requests that the
 * page has sent right after the click, as pages and userscripts also request data every second by themselves.
 */
export function reportAnsweredClicks({ sendMessage, listen }: HostPageScriptHelpers) {
  const maxRequestDelayMs = 100;
  /** Number of clicks whose responses may still be on their way. */
  const maxKeptClicks = 50;
  const clicks: { at: number; requestsEndAt: number }[] = [];
  const onClick = () => {
    const click = { at: performance.now(), requestsEndAt: Number.POSITIVE_INFINITY };
    clicks.push(click);
    if (clicks.length > maxKeptClicks) clicks.shift();
    // Measures the end by a timer, which waits for the page's own listeners, as a busy page may need long for them.
    setTimeout(() => {
      click.requestsEndAt = performance.now();
    }, maxRequestDelayMs);
  };
  // Ignores clicks by userscripts, which may come every second.
  listen("click", ({ isTrusted }) => isTrusted && onClick());
  // In many fields, Enter causes no click.
  listen("keydown", ({ key }) => key === "Enter" && onClick());
  const isCausedByClick = ({ initiatorType, startTime }: PerformanceResourceTiming) =>
    ["xmlhttprequest", "fetch"].includes(initiatorType) &&
    clicks.some(({ at, requestsEndAt }) => startTime >= at && startTime <= requestsEndAt);
  new PerformanceObserver((requests) => {
    if ((requests.getEntries() as PerformanceResourceTiming[]).some(isCausedByClick))
      sendMessage({ is: "clickAnswered" });
  }).observe({ type: "resource" });
}
