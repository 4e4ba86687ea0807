import type { Pages } from "../config/pages.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import type { SettingsProvider } from "./settings_provider.ts";

/** What the app opens after a tap on a notification, a widget or a link. */
export type TapDestination =
  /** A path of the game's website. */
  | { game: string }
  /** A complete URL. */
  | { url: string }
  | { section: DrawerSection; props?: object }
  | { page: keyof Pages; props: object }
  /** Attacks on the bosses that the Loot Rangers, a group of players, attack together at a fixed time. */
  | { lootRangersAttack: { ids: string[]; names: string[]; note: string } }
  /** The list of attackers that the user's faction can hit back. `fallback` opens if the list can't be loaded. */
  | { retals: "all"; fallback: TapDestination }
  /**
   * The items sold in the country where the user is or is flying to. `fallback` opens if the user is at home or flying
   * home.
   */
  | { stocks: "there"; fallback: TapDestination };

/** The settings in which the user chooses what a tap opens. */
export type TapDestinationSettings = Pick<
  SettingsProvider,
  | "travelNotificationTapAction"
  | "travelLiveActivityTapAction"
  | "lifeNotificationTapAction"
  | "drugsNotificationTapAction"
  | "medicalNotificationTapAction"
  | "boosterNotificationTapAction"
  | "appwidgetCooldownTapOpenBrowserDestination"
  | "retaliationSectionEnabled"
  | "singleRetaliationOpensBrowser"
>;

export const getArmouryPath = (tab: string) => `factions.php?step=your&type=1#/tab=armoury&start=0&sub=${tab}`;

/**
 * Returns the page with items that the user chose to open for life, drug, medical and booster notifications. Null opens
 * the app without a page.
 */
export function getItemsDestination(choice: string, itemsTab: string): TapDestination | null {
  if (choice === "itemsOwn") return { game: `item.php#${itemsTab}-items` };
  if (choice === "itemsFaction") return { game: getArmouryPath(itemsTab) };
  return choice === "factionMain" ? { game: "factions.php?step=your" } : null;
}

export const getTravelAlertDestination = (choice: string): TapDestination =>
  choice === "foreignStocks" ? { stocks: "there", fallback: { game: "" } } : { game: "" };
