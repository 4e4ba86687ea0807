import { find } from "../config/registry.ts";
import type { DrawerSection } from "../models/drawer_section.ts";

export interface Place {
  section: DrawerSection;
  inBrowser: boolean;
}

const key = "kuvo_place";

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
  location.reload();
}

/** Read once: whoever opens the app by themselves begins where they like to begin. */
export function takePlace(): Place | null {
  const place = sessionStorage.getItem(key);
  sessionStorage.removeItem(key);
  return place === null ? null : JSON.parse(place);
}
