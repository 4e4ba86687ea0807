import { find } from "../config/registry.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import { type ToastRequest, unreadToasts } from "../utils/toasts.ts";

export interface Place {
  section: DrawerSection;
  inBrowser: boolean;
}

const key = "kuvo_place";
const toastsKey = "kuvo_unreadToasts";

/** The page has to load anew, which wasn't the player's wish: they come back to where they were. */
export function loadAnew() {
  const shell = find("DrawerPageState");
  if (shell?.isLoaded) {
    const place: Place = {
      section: shell.section,
      inBrowser: find("WebViewProvider")?.browserShowInForeground ?? false,
    };
    sessionStorage.setItem(key, JSON.stringify(place));
  }
  // Whoever waits for the host learns only now that it is gone, and may have something to say.
  addEventListener("pagehide", keepUnreadToasts, { once: true });
  location.reload();
}

/** Words only: a button or a view of its own belongs to this page. */
function keepUnreadToasts() {
  const words = unreadToasts().filter(({ action, content }) => !action && !content);
  sessionStorage.setItem(toastsKey, JSON.stringify(words));
}

/** What the page before this one had no time to say. Read once. */
export function takeUnreadToasts(): ToastRequest[] {
  const toasts = sessionStorage.getItem(toastsKey);
  sessionStorage.removeItem(toastsKey);
  return toasts === null ? [] : JSON.parse(toasts);
}

/** Read once: whoever opens the app by themselves begins where they like to begin. */
export function takePlace(): Place | null {
  const place = sessionStorage.getItem(key);
  sessionStorage.removeItem(key);
  return place === null ? null : JSON.parse(place);
}
