import { find } from "../config/registry.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import { createSessionStorageValue } from "../utils/session_storage_value.ts";
import { showToast, type ToastRequest } from "../utils/toasts.ts";

/** The page on which the client was reloaded. */
export interface PageToReopen {
  section: DrawerSection;
  /** Whether the in-app browser was open in front of the page. */
  isInBrowser: boolean;
}

const pageToReopenStorage = createSessionStorageValue<PageToReopen>("kuvo_place");
/** Toasts to show after the next reload. */
const savedToastsStorage = createSessionStorageValue<ToastRequest[]>("kuvo_unreadToasts");
/** Minimum time for reading a toast. */
const toastReadingMs = 2000;
const isAutomaticReloadStorage = createSessionStorageValue<boolean>("kuvo_isAutomaticReload");

/** Reloads the client, and returns the user to the same page afterwards. */
export function reloadClient() {
  const shell = find("DrawerPageState");
  if (shell?.isAppLoaded) {
    const isBrowserOpen = find("WebViewProvider")?.browserShowInForeground ?? false;
    pageToReopenStorage.set({ section: shell.currentSection, isInBrowser: isBrowserOpen });
  }
  isAutomaticReloadStorage.set(true);
  location.reload();
}

const getSavedToasts = () => savedToastsStorage.get() ?? [];

/** Stores a toast to show after the next reload, until the returned function is called. */
function saveToast(toast: ToastRequest): () => void {
  savedToastsStorage.set([...getSavedToasts(), toast]);
  return () => savedToastsStorage.set(getSavedToasts().filter(({ text }) => text !== toast.text));
}

/** If the client is reloaded before `response` is settled, shows this toast after the reload. */
export const showToastAfterReloadIfInterrupted = <T>(response: Promise<T>, toast: ToastRequest): Promise<T> =>
  response.finally(saveToast(toast));

/**
 * Shows a toast, and again after the reload if the client is reloaded before the user can have read it. Requests that
 * wait for the host fail when it has restarted, right before the client reloads.
 */
export function showToastSurvivingReload(toast: ToastRequest) {
  setTimeout(saveToast(toast), toastReadingMs);
  showToast(toast);
}

/** Returns the toasts to show after a reload, and clears the list. */
export const takeSavedToasts = (): ToastRequest[] => savedToastsStorage.take() ?? [];

/** Returns whether the client has reloaded itself, so that the user may be using another one. Later calls return false. */
export const takeIsAutomaticReload = () => isAutomaticReloadStorage.take() ?? false;

/** Returns the page to reopen after a reload, or null after a normal start. */
export const takePageToReopen = pageToReopenStorage.take;
