import { TabsSave } from "../../models/browser/tab_save_model.ts";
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

/** Parses the saved tabs. Copies unreadable ones to a file and leaves them out. */
export async function tabSaveModelFromJson(saved: string): Promise<TabsSave[]> {
  let entries: JsonValue[];
  try {
    entries = readJsonObject(saved).list("tabsSave", []);
  } catch {
    await saveUnreadableTextToFile(unreadableTabsFileName, saved);
    return [];
  }
  return readEntriesSavingUnreadable(unreadableTabsFileName, entries, TabsSave.readValueOrUndefined);
}
