import { find } from "../config/registry.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import { overReload } from "../utils/over_reload.ts";
import { type ToastRequest, unreadToasts } from "../utils/toasts.ts";

export interface Place {
  section: DrawerSection;
  inBrowser: boolean;
}

const lastPlace = overReload<Place>("kuvo_place");
const lastWords = overReload<ToastRequest[]>("kuvo_unreadToasts");

/** The page has to load anew, which wasn't the player's wish: they come back to where they were. */
export function loadAnew() {
  const shell = find("DrawerPageState");
  if (shell?.isLoaded) {
    const inBrowser = find("WebViewProvider")?.browserShowInForeground ?? false;
    lastPlace.set({ section: shell.section, inBrowser });
  }
  // Whoever waits for the host learns only now that it is gone, and may have something to say.
  addEventListener("pagehide", keepUnreadToasts, { once: true });
  location.reload();
}

/**
 * Words only: a view of its own belongs to this page, as does a button, without which a question makes no sense. What the
 * page was about to do is no longer so.
 */
function keepUnreadToasts() {
  const told = unreadToasts().filter(({ action, isOfWork }) => !action && !isOfWork);
  lastWords.set([...toSay(), ...told.map(({ content, ...words }) => words)]);
}
const toSay = () => lastWords.get() ?? [];

/** Should the page end before this answer is there, the next one says so. */
export function sayIfUnanswered<T>(answer: Promise<T>, words: ToastRequest): Promise<T> {
  lastWords.set([...toSay(), words]);
  return answer.finally(() => lastWords.set(toSay().filter(({ text }) => text !== words.text)));
}

/** What the page before this one had no time to say. */
export const takeUnreadToasts = (): ToastRequest[] => lastWords.take() ?? [];

/** Whoever opens the app by themselves begins where they like to begin. */
export const takePlace = lastPlace.take;
