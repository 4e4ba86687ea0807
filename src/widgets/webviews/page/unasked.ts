import { clock } from "../../../utils/clock.ts";
import { showBrowserToast } from "../../../utils/toasts.ts";

const seconds = 15;
const standing = new WeakMap<object, number>();

/**
 * A page wants what nobody tapped for. True: the player agrees. A page asks one thing at a time: what it wants meanwhile
 * is refused.
 */
export function askForPage(page: object, text: string, button: string): Promise<boolean> {
  const now = clock.now();
  if (now < (standing.get(page) ?? 0)) return Promise.resolve(false);
  standing.set(page, now + seconds * 1000);
  return new Promise((done) => {
    showBrowserToast({ text, seconds, action: { text: button, run: () => done(true) } });
    setTimeout(() => done(false), seconds * 1000);
  });
}
