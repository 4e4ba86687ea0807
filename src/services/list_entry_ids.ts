import { getQuickItemKey, QuickItem } from "../models/items/quick_item.ts";
import type { JsonObject, JsonValue } from "../utils/exact_json.ts";
import type { SettingKey, ValueTypeOfSetting } from "./prefs_table.ts";

/**
 * Returns what identifies an entry of a stored list. If it returns null or undefined, the whole entry does, as in lists
 * of plain texts.
 */
export type EntryIdGetter = (entry: JsonObject) => JsonValue | undefined;

type ListSettingKey = {
  [K in SettingKey]: ValueTypeOfSetting<K> extends readonly string[] ? K : never;
}[SettingKey];

const getByKey =
  (key: string): EntryIdGetter =>
  (entry) =>
    entry.get(key);
const getWholeEntry: EntryIdGetter = () => undefined;
const getItemKey: EntryIdGetter = (entry) => getQuickItemKey(QuickItem.fromJson(entry));

/**
 * What identifies the entries of each list, so that the changes of two devices can be merged. The list can be the
 * setting itself, its JSON text, or a field of its JSON object. Undefined: a list that only makes sense as a whole,
 * such as one with a switch for each country.
 */
export const entryIdGetters: Partial<Record<SettingKey, EntryIdGetter>> &
  Record<ListSettingKey, EntryIdGetter | undefined> = {
  kuvo_activeCrimesList: getByKey("fullName"),
  // Only the app's own shortcuts have an original name.
  kuvo_activeShortcutsList: (entry) => entry.get("originalName") || [entry.get("name") ?? "", entry.get("url") ?? ""],
  kuvo_blacklistedForeignStockItems: getWholeEntry,
  kuvo_chainWatcherPanicTargets: getByKey("id"),
  kuvo_eventsSave: undefined,
  kuvo_fabButtonActions: undefined,
  kuvo_filterListInWars: getWholeEntry,
  kuvo_friendsList: getByKey("player_id"),
  kuvo_fullLockedTabsNavigationExceptions: getWholeEntry,
  kuvo_hiddenAwardCategories: getWholeEntry,
  kuvo_hiddenForeignStocks: (entry) => [entry.get("id") ?? 0, entry.get("countryCode") ?? ""],
  kuvo_hiddenItemsCategories: getWholeEntry,
  kuvo_highlightChatWordsList: getWholeEntry,
  kuvo_iconsFiltered: getWholeEntry,
  kuvo_kFriendlyFactions: getByKey("id"),
  kuvo_lootFiltered: getWholeEntry,
  kuvo_ovikSpies: undefined,
  // A single object, which is an empty text after the user has removed their API key.
  kuvo_ownDetails: getByKey("player_id"),
  kuvo_pinnedItems: getWholeEntry,
  kuvo_playerNotes: getByKey("playerId"),
  kuvo_ProfileSectionOrder: getWholeEntry,
  kuvo_quickItemsList_v2: getItemKey,
  kuvo_quickItemsListFaction: getItemKey,
  kuvo_shareAttackOptions: getWholeEntry,
  kuvo_showCases: getWholeEntry,
  kuvo_stakeouts: getByKey("id"),
  kuvo_statsEventsAchieved: getWholeEntry,
  kuvo_stockCountryFilter: undefined,
  kuvo_stockTypeFilter: undefined,
  kuvo_targetsColorFilter: getWholeEntry,
  kuvo_targetsList: getByKey("player_id"),
  kuvo_targetsSortFavorites: getWholeEntry,
  kuvo_trades: getByKey("of"),
  kuvo_userScriptsList: getByKey("name"),
  kuvo_warFactions: getByKey("ID"),
  kuvo_webViewMainTab: getByKey("tabUid"),
  kuvo_webViewTabs: getByKey("tabUid"),
};
