import { clock } from "../../../utils/clock.ts";
import { showBrowserToast } from "../../../utils/toasts.ts";

const toastSeconds = 15;
/** Time at which each page's last question expires, in epoch milliseconds. */
const nextQuestionAllowedAtByPage = new WeakMap<object, number>();

/**
 * Asks the user before a web page does something without a tap, such as opening a tab. Resolves to true if they agree.
 * The same page's further requests are refused for 15 seconds, even if the user has answered sooner.
 */
export function confirmPageRequestUnlessJustAsked(page: object, text: string, buttonText: string): Promise<boolean> {
  if (clock.now() < (nextQuestionAllowedAtByPage.get(page) ?? 0)) return Promise.resolve(false);
  return confirmPageRequest(page, text, buttonText);
}

/** Does the same even if the page has just asked something. */
export function confirmPageRequest(page: object, text: string, buttonText: string): Promise<boolean> {
  nextQuestionAllowedAtByPage.set(page, clock.now() + toastSeconds * 1000);
  return new Promise((done) => {
    const action = { text: buttonText, run: () => done(true) };
    showBrowserToast({ text, seconds: toastSeconds, action, onClosed: () => done(false) });
  });
}
