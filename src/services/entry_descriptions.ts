import { getQuickItemKey, QuickItem } from "../models/items/quick_item.ts";
import type { JsonObject, JsonValue } from "../utils/exact_json.ts";
import type { SettingKey, ValueTypeOfSetting } from "./prefs_table.ts";

/** Describes the entries of a stored list, so that the changes of two devices can be merged. */
export interface EntryDescription {
  /**
   * What identifies an entry: the value of this key, or what this function returns. If that is null or undefined, the
   * whole entry does, as in lists of plain texts.
   */
  id: string | ((entry: JsonObject) => JsonValue | undefined);
  /**
   * The text that the user types in an entry: its key, and what the app calls it, such as "Note on Odette". If another
   * device has changed the text as well, the user can copy what they had typed. Null: entries have no such text.
   */
  typedText: { key: string; getName: (entry: JsonObject) => string } | null;
}

type ListSettingKey = {
  [K in SettingKey]: ValueTypeOfSetting<K> extends readonly string[] ? K : never;
}[SettingKey];

const getNoteName = (note: JsonObject) => `Note on ${note.get("playerName") || `player ${note.get("playerId")}`}`;
const plainTexts: EntryDescription = { id: () => undefined, typedText: null };
const quickItems: EntryDescription = { id: (entry) => getQuickItemKey(QuickItem.fromJson(entry)), typedText: null };

/**
 * The entries of each list. The list can be the setting itself, its JSON text, or a field of its JSON object. Undefined:
 * a list that only makes sense as a whole, such as one with a switch for each country.
 */
export const entryDescriptions: Partial<Record<SettingKey, EntryDescription>> &
  Record<ListSettingKey, EntryDescription | undefined> = {
  kuvo_activeCrimesList: { id: "fullName", typedText: null },
  // Only the app's own shortcuts have an original name.
  kuvo_activeShortcutsList: {
    id: (entry) => entry.get("originalName") || [entry.get("name") ?? "", entry.get("url") ?? ""],
    typedText: null,
  },
  kuvo_blacklistedForeignStockItems: plainTexts,
  kuvo_chainWatcherPanicTargets: { id: "id", typedText: null },
  kuvo_chatReplies: {
    // A chat has one draft, whose time is 0, and any number of replies that are being sent.
    id: (reply) => [reply.get("channelUrl") ?? "", reply.get("sentAt") ?? 0],
    typedText: { key: "replyText", getName: (reply) => `Reply to ${reply.get("title")}` },
  },
  kuvo_eventsSave: undefined,
  kuvo_fabButtonActions: undefined,
  kuvo_filterListInWars: plainTexts,
  kuvo_friendsList: { id: "player_id", typedText: null },
  kuvo_fullLockedTabsNavigationExceptions: plainTexts,
  kuvo_hiddenAwardCategories: plainTexts,
  kuvo_hiddenForeignStocks: {
    id: (entry) => [entry.get("id") ?? 0, entry.get("countryCode") ?? ""],
    typedText: null,
  },
  kuvo_hiddenItemsCategories: plainTexts,
  kuvo_highlightChatWordsList: plainTexts,
  kuvo_iconsFiltered: plainTexts,
  kuvo_kFriendlyFactions: { id: "id", typedText: null },
  kuvo_lootFiltered: plainTexts,
  kuvo_ovikSpies: undefined,
  // A single object, which is an empty text after the user has removed their API key.
  kuvo_ownDetails: { id: "player_id", typedText: null },
  kuvo_pinnedItems: plainTexts,
  kuvo_playerNotes: { id: "playerId", typedText: { key: "note", getName: getNoteName } },
  kuvo_ProfileSectionOrder: plainTexts,
  kuvo_quickItemsList_v2: quickItems,
  kuvo_quickItemsListFaction: quickItems,
  kuvo_shareAttackOptions: plainTexts,
  kuvo_showCases: plainTexts,
  kuvo_stakeouts: { id: "id", typedText: null },
  kuvo_statsEventsAchieved: plainTexts,
  kuvo_stockCountryFilter: undefined,
  kuvo_stockTypeFilter: undefined,
  kuvo_targetsColorFilter: plainTexts,
  kuvo_targetsList: { id: "player_id", typedText: null },
  kuvo_targetsSortFavorites: plainTexts,
  kuvo_trades: { id: "of", typedText: null },
  kuvo_userScriptsList: {
    id: "name",
    typedText: { key: "source", getName: (script) => `Script ${script.get("name")}` },
  },
  kuvo_warFactions: { id: "ID", typedText: null },
  kuvo_webViewMainTab: { id: "tabUid", typedText: null },
  kuvo_webViewTabs: { id: "tabUid", typedText: null },
};
