import { log } from "./log.ts";

/** Colours of toasts as 32-bit ARGB: what they say, not how the page looks. */
export const toastColors = {
  green: 0xff2e7d32,
  red: 0xffd32f2f,
  orange: 0xffc84600,
  blue: 0xff1976d2,
  grey: 0xff616161,
} as const;

export interface ToastRequest {
  text: string;
  title?: string;
  /** 32-bit ARGB; absent: grey. */
  color?: number;
  /** Absent: white. */
  textColor?: number;
  borderColor?: number;
  /** 3 s when absent; null: until it is closed. */
  seconds?: number | null;
  /** Absent: 16. */
  mostLines?: number;
  /** False: a tap leaves it there. */
  closesOnTap?: boolean;
  /** A button in the toast; it closes the toast too. */
  action?: { text: string; run(): void };
  /** A view of its own in place of the text. */
  content?: unknown;
  /** At the screen's upper edge, with a view of its own, over app and browser. */
  atTop?: boolean;
  /** What it speaks of: it takes the place of what was said of that before, which no longer holds. */
  about?: string;
  /** It tells of something under way, which ends with the page. */
  isOfWork?: boolean;
  /** It speaks of the browser: where both are on screen, it lies over that one instead of the app. */
  ofBrowser?: boolean;
}

let draw: ((request: ToastRequest) => () => void) | undefined;

/** So long nobody has read it. */
const readMs = 2000;
let latest: { request: ToastRequest; at: number }[] = [];

const unread = () => latest.filter(({ at }) => performance.now() - at < readMs);
/** What came up only just now: a page that has to load anew says it again. */
export const unreadToasts = (): ToastRequest[] => unread().map(({ request }) => request);

/** Whether the later one says something else of the same thing. */
export const isOverBy = (later: ToastRequest, { about }: ToastRequest) => about !== undefined && about === later.about;

/** The page's root sets who draws them. Without one, as in background work, a toast only reaches the log. */
export function setToaster(toaster: typeof draw) {
  draw = toaster;
}

/** Tells the player something short; a tap closes it. Returns how to close it. */
export function showToast(request: ToastRequest): () => void {
  latest = [...unread().filter((one) => !isOverBy(request, one.request)), { request, at: performance.now() }];
  if (draw) return draw(request);
  log(`Toast: ${request.title ?? ""}${request.text}`);
  return () => undefined;
}

/** The same for what the player does in the browser. */
export const showBrowserToast = (request: ToastRequest) => showToast({ ...request, ofBrowser: true });
