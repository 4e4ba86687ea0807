import { the } from "../../../config/registry.ts";
import { BarsCard } from "./bars_card.tsx";
import { BasicInfoCard } from "./basic_info_card.tsx";
import type { CardComponent } from "./card_props.ts";
import { CooldownsCard } from "./cooldowns_card.tsx";
import { EventsCard } from "./events_card.tsx";
import { MessagesCard } from "./messages_card.tsx";
import { MiscCard } from "./misc_card.tsx";
import { NetworthCard } from "./networth_card.tsx";
import { ShortcutsCard } from "./shortcuts_card.tsx";
import { StatusCard } from "./status_card.tsx";
import { TravelCard } from "./travel_card.tsx";

interface DashboardCard {
  View: CardComponent;
  /**
   * Usual height in px. Reserves space until the card is loaded, and decides on the card's column. Undefined for cards
   * that need no data from the game.
   */
  estimateHeight?(): number;
  /** Whether much of the card loads after its first display. Until then the card keeps its saved height. */
  hasLateContent?: boolean;
  /** Whether to show the card. Undefined for cards that are always shown. */
  shouldShowCard?(): boolean;
}

const collapsedListCardHeightPx = 62;
const estimateListCardHeight = (isOpen: boolean, count: number) =>
  isOpen ? 90 + count * 46 : collapsedListCardHeightPx;

/** The dashboard's cards in their default order. The keys are stored in the user's card order. */
const dashboardCardsByName = {
  Shortcuts: { View: ShortcutsCard },
  Status: { View: StatusCard, estimateHeight: () => 172 },
  Travel: {
    View: TravelCard,
    estimateHeight: () => 62,
    shouldShowCard: () => the("SettingsProvider").dedicatedTravelCard,
  },
  Bars: { View: BarsCard, estimateHeight: () => 220 },
  Cooldowns: { View: CooldownsCard, estimateHeight: () => 220 },
  Events: {
    View: EventsCard,
    estimateHeight: () =>
      estimateListCardHeight(the("SettingsProvider").expandEvents, the("SettingsProvider").eventsShowNumber),
    hasLateContent: true,
  },
  Messages: {
    View: MessagesCard,
    estimateHeight: () =>
      estimateListCardHeight(the("SettingsProvider").expandMessages, the("SettingsProvider").messagesShowNumber),
  },
  "Basic Info": {
    View: BasicInfoCard,
    estimateHeight: () => (the("SettingsProvider").expandBasicInfo ? 480 : 98),
    hasLateContent: true,
  },
  Misc: { View: MiscCard, estimateHeight: estimateMiscCardHeight, hasLateContent: true },
  Networth: { View: NetworthCard, estimateHeight: () => (the("SettingsProvider").expandNetworth ? 400 : 70) },
} satisfies Record<string, DashboardCard>;

function estimateMiscCardHeight(): number {
  const { zendraStatsChartEnabled, zendraStatsChartInCollapsedMiscCard, zendraStatsChartShowBoth } =
    the("SettingsProvider");
  const isChartShown = zendraStatsChartEnabled && zendraStatsChartInCollapsedMiscCard;
  return 190 + (isChartShown ? (zendraStatsChartShowBoth ? 450 : 250) : 0);
}

export const cardNamesInDefaultOrder = Object.keys(dashboardCardsByName);

/** Finds a dashboard card by name. Returns undefined for a name that an older version of the app stored. */
export const findCard = (name: string): DashboardCard | undefined =>
  Object.hasOwn(dashboardCardsByName, name)
    ? dashboardCardsByName[name as keyof typeof dashboardCardsByName]
    : undefined;
