import { TabsSave } from "../../models/browser/tab_save_model.ts";
import { platform } from "../../platform/platform.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { prefs } from "../../services/prefs.ts";
import { readEntriesSavingUnreadable, saveUnreadableTextToFile } from "../../services/stored_list.ts";
import { type JsonValue, readJsonObject } from "../../utils/exact_json.ts";
import type { TabDetails } from "./tab_details.ts";

const unreadableTabsFileName = "tabs_unreadable";

/** The fields of a tab to save. The main tab is saved without its lock, name and time of last use. */
type SavableTab = Pick<
  TabDetails,
  "tabUid" | "url" | "pageTitle" | "chatRemovalActive" | "historyBack" | "historyForward"
> &
  Partial<TabDetails>;

export const toSavedTab = (tab: SavableTab): TabsSave => ({
  tabUid: tab.tabUid,
  tabKey: null,
  url: tab.url,
  pageTitle: tab.pageTitle,
  chat: tab.chatRemovalActive,
  historyBack: tab.historyBack,
  historyForward: tab.historyForward,
  isLocked: tab.isLocked ?? false,
  isLockFull: tab.isLockFull ?? false,
  customName: tab.customName ?? "",
  customNameInTitle: tab.customNameInTitle ?? false,
  customNameInTab: tab.customNameInTab ?? true,
  lastUsedTime: tab.lastUsedTime ?? 0,
});

export const toNewTabOptions = ({ tabKey, chat, url, pageTitle, ...saved }: TabsSave) => ({
  ...saved,
  url: url ?? undefined,
  pageTitle: pageTitle ?? undefined,
  chatRemovalActive: chat,
});

/** Returns the game's website at which the tabs were saved if the configuration has another one now, else "". */
async function getFormerGameSite(): Promise<string> {
  const savedGameSite = await prefs.getGameSiteOfTabs();
  return savedGameSite === platform().config.gameSite ? "" : savedGameSite;
}

/**
 * Parses the saved tabs. Copies unreadable ones to a file and leaves them out. Moves the game's pages to the configured
 * website if the user has corrected its address since.
 */
export async function tabSaveModelFromJson(saved: string): Promise<TabsSave[]> {
  const formerSite = await getFormerGameSite();
  let entries: JsonValue[];
  try {
    const current = formerSite ? saved.replaceAll(`"${formerSite}/`, `"${getGameUrl("")}`) : saved;
    entries = readJsonObject(current).list("tabsSave", []);
  } catch {
    await saveUnreadableTextToFile(unreadableTabsFileName, saved);
    return [];
  }
  return readEntriesSavingUnreadable(unreadableTabsFileName, entries, TabsSave.readValueOrUndefined);
}
