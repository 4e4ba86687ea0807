import { the } from "../../../config/registry.ts";
import { BarsCard } from "./bars_card.tsx";
import { BasicInfoCard } from "./basic_info_card.tsx";
import type { CardView } from "./card_props.ts";
import { CooldownsCard } from "./cooldowns_card.tsx";
import { EventsCard } from "./events_card.tsx";
import { MessagesCard } from "./messages_card.tsx";
import { MiscCard } from "./misc_card.tsx";
import { NetworthCard } from "./networth_card.tsx";
import { ShortcutsCard } from "./shortcuts_card.tsx";
import { StatusCard } from "./status_card.tsx";
import { TravelCard } from "./travel_card.tsx";

interface DashboardCard {
  View: CardView;
  /**
   * How high it usually is, in px: the room that it gets until it is there, and what its column is chosen by. Without
   * it the card needs nothing from the game.
   */
  height?(): number;
  /** Much of it comes after the first picture: until then it keeps the room that it took last time. */
  isLate?: boolean;
  /** Without it the card always has its place. */
  isShown?(): boolean;
}

const folded = 62;
const listed = (isOpen: boolean, count: number) => (isOpen ? 90 + count * 46 : folded);

/** The dashboard's cards in their standard order, by the names that the player's own order has. */
const table = {
  Shortcuts: { View: ShortcutsCard },
  Status: { View: StatusCard, height: () => 172 },
  Travel: { View: TravelCard, height: () => 62, isShown: () => the("SettingsProvider").dedicatedTravelCard },
  Bars: { View: BarsCard, height: () => 220 },
  Cooldowns: { View: CooldownsCard, height: () => 220 },
  Events: {
    View: EventsCard,
    height: () => listed(the("SettingsProvider").expandEvents, the("SettingsProvider").eventsShowNumber),
    isLate: true,
  },
  Messages: {
    View: MessagesCard,
    height: () => listed(the("SettingsProvider").expandMessages, the("SettingsProvider").messagesShowNumber),
  },
  "Basic Info": {
    View: BasicInfoCard,
    height: () => (the("SettingsProvider").expandBasicInfo ? 480 : 98),
    isLate: true,
  },
  Misc: { View: MiscCard, height: heightOfMisc, isLate: true },
  Networth: { View: NetworthCard, height: () => (the("SettingsProvider").expandNetworth ? 400 : 70) },
} satisfies Record<string, DashboardCard>;

function heightOfMisc(): number {
  const { zendraStatsChartEnabled, zendraStatsChartInCollapsedMiscCard, zendraStatsChartShowBoth } =
    the("SettingsProvider");
  const chart = zendraStatsChartEnabled && zendraStatsChartInCollapsedMiscCard;
  return 190 + (chart ? (zendraStatsChartShowBoth ? 450 : 250) : 0);
}

export const cardNames = Object.keys(table);

/** Nothing for a name that an older version stored. */
export const cardOf = (name: string): DashboardCard | undefined =>
  Object.hasOwn(table, name) ? table[name as keyof typeof table] : undefined;
