import { log } from "./log.ts";

/** Background colours of toasts as 32-bit ARGB. They depend on the meaning of the message, not on the theme. */
export const toastPalette = {
  green: 0xff2e7d32,
  red: 0xffd32f2f,
  orange: 0xffc84600,
  blue: 0xff1976d2,
  grey: 0xff616161,
} as const;

export interface ToastRequest {
  text: string;
  title?: string;
  /** Background colour as 32-bit ARGB; grey if absent. */
  color?: number;
  /** Text colour as 32-bit ARGB; white if absent. */
  textColor?: number;
  borderColor?: number;
  /** How long the toast is shown: 3 seconds if absent, until it is closed if null. */
  seconds?: number | null;
  /** Maximum number of text lines; 16 if absent. */
  maxLines?: number;
  /** Whether a tap on the toast closes it; true if absent. */
  closesOnTap?: boolean;
  /** A button in the toast. Pressing it also closes the toast. */
  action?: { text: string; run(): void };
  /** Called once the toast has disappeared, unless another toast has replaced it. */
  onClosed?(): void;
  /** A React element shown instead of the text. */
  elementInsteadOfText?: unknown;
  /** Whether the toast appears at the top of the screen, over the app and the browser. */
  isAtTop?: boolean;
  /** The subject of the message. A new toast replaces an earlier one with the same subject. */
  subject?: string;
  /**
   * Whether the toast is about the in-app browser. If app and browser are side by side, the toast appears over the
   * browser.
   */
  isAboutBrowser?: boolean;
}

let renderToast: ((request: ToastRequest) => () => void) | undefined;

/** Whether the later toast replaces the earlier one because both have the same subject. */
export const isReplacementFor = (laterToast: ToastRequest, { subject: earlierSubject }: ToastRequest) =>
  earlierSubject !== undefined && earlierSubject === laterToast.subject;

/** Sets the function that draws toasts. Without one, as in background work, toasts are only logged. */
export function setToastRenderer(renderer: typeof renderToast) {
  renderToast = renderer;
}

/** Shows a short message that a tap closes. Returns a function that closes the toast. */
export function showToast(request: ToastRequest): () => void {
  if (renderToast) return renderToast(request);
  log(`Toast: ${request.title ?? ""}${request.text}`);
  return () => undefined;
}

/** Shows a toast over the in-app browser, as the result of an action there. */
export const showBrowserToast = (request: ToastRequest) => showToast({ ...request, isAboutBrowser: true });
