import { find } from "../config/registry.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import { createSessionStorageValue } from "../utils/session_storage_value.ts";
import { getUnreadToasts, type ToastRequest } from "../utils/toasts.ts";

/** The page on which the client was reloaded. */
export interface PageToReopen {
  section: DrawerSection;
  /** Whether the in-app browser was open in front of the page. */
  isInBrowser: boolean;
}

const pageToReopenStorage = createSessionStorageValue<PageToReopen>("kuvo_place");
const savedToastsStorage = createSessionStorageValue<ToastRequest[]>("kuvo_unreadToasts");

/** Reloads the client, and returns the user to the same page afterwards. */
export function reloadClient() {
  const shell = find("DrawerPageState");
  if (shell?.isAppLoaded) {
    const isBrowserOpen = find("WebViewProvider")?.browserShowInForeground ?? false;
    pageToReopenStorage.set({ section: shell.currentSection, isInBrowser: isBrowserOpen });
  }
  // Saves unread toasts only at the last moment. Code that waits for the host fails during the reload, and may then
  // show another toast.
  addEventListener("pagehide", saveUnreadToasts, { once: true });
  location.reload();
}

/**
 * Stores toasts that the user had no time to read, so that the client shows them after the reload. Toasts with a button
 * and toasts about work in progress are left out, because the reload ends what they refer to.
 */
function saveUnreadToasts() {
  const unreadToasts = getUnreadToasts().filter(
    ({ action, isObsoleteAfterReload }) => !action && !isObsoleteAfterReload,
  );
  savedToastsStorage.set([
    ...getSavedToasts(),
    ...unreadToasts.map(({ elementInsteadOfText, ...toastWithoutContent }) => toastWithoutContent),
  ]);
}
const getSavedToasts = () => savedToastsStorage.get() ?? [];

/** If the client is reloaded before `response` is settled, shows this toast after the reload. */
export function showToastAfterReloadIfInterrupted<T>(response: Promise<T>, toast: ToastRequest): Promise<T> {
  savedToastsStorage.set([...getSavedToasts(), toast]);
  return response.finally(() => savedToastsStorage.set(getSavedToasts().filter(({ text }) => text !== toast.text)));
}

/** Returns the toasts to show after a reload, and clears the list. */
export const takeSavedToasts = (): ToastRequest[] => savedToastsStorage.take() ?? [];

/** Returns the page to reopen after a reload, or null after a normal start. */
export const takePageToReopen = pageToReopenStorage.take;
