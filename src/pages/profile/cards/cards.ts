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
  /** Rows that stand there until the first reading, so that little moves then. 0: it needs nothing from the game. */
  rows: number;
  /** Its rows are high. */
  tall?: boolean;
  /** How much of a column it usually takes, compared with the others; 1 when absent. */
  height?: number;
  /** Without it the card always has its place. */
  isShown?(): boolean;
}

/** The dashboard's cards in their standard order, by the names that the player's own order has. */
const table = {
  Shortcuts: { View: ShortcutsCard, rows: 0 },
  Status: { View: StatusCard, rows: 3, height: 3 },
  Travel: { View: TravelCard, rows: 1, height: 2, isShown: () => the("SettingsProvider").dedicatedTravelCard },
  Bars: { View: BarsCard, rows: 4, tall: true, height: 5 },
  Cooldowns: { View: CooldownsCard, rows: 2, tall: true, height: 3 },
  Events: { View: EventsCard, rows: 1 },
  Messages: { View: MessagesCard, rows: 1 },
  "Basic Info": { View: BasicInfoCard, rows: 2, height: 2 },
  Misc: { View: MiscCard, rows: 4, height: 8 },
  Networth: { View: NetworthCard, rows: 1 },
} satisfies Record<string, DashboardCard>;

export const cardNames = Object.keys(table);

/** Nothing for a name that an older version stored. */
export const cardOf = (name: string): DashboardCard | undefined =>
  Object.hasOwn(table, name) ? table[name as keyof typeof table] : undefined;
