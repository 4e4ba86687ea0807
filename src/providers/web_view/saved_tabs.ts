import { TabsSave } from "../../models/browser/tab_save_model.ts";
import { keepUnreadable, readableOf } from "../../services/stored_list.ts";
import { type JsonValue, readJsonObject } from "../../utils/exact_json.ts";
import type { TabDetails } from "./tab_details.ts";

const unreadable = "tabs_unreadable";

/** The main tab is saved without its lock, name and last use. */
type Saved = Pick<TabDetails, "tabUid" | "url" | "pageTitle" | "chatRemovalActive" | "historyBack" | "historyForward"> &
  Partial<TabDetails>;

export const savedForm = (tab: Saved): TabsSave => ({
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

export const newTabOf = ({ tabKey, chat, url, pageTitle, ...saved }: TabsSave) => ({
  ...saved,
  url: url ?? undefined,
  pageTitle: pageTitle ?? undefined,
  chatRemovalActive: chat,
});

/** The browser opens with what can be read. */
export async function tabSaveModelFromJson(saved: string): Promise<TabsSave[]> {
  let entries: JsonValue[];
  try {
    entries = readJsonObject(saved).list("tabsSave", []);
  } catch {
    await keepUnreadable(unreadable, saved);
    return [];
  }
  return readableOf(unreadable, entries, TabsSave.read);
}
