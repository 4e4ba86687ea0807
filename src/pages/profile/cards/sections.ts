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

/** The dashboard's cards by the names that the player's order has; a name without a card is left out. */
export const sections: Readonly<Record<string, CardView>> = {
  Shortcuts: ShortcutsCard,
  Status: StatusCard,
  Travel: TravelCard,
  Bars: BarsCard,
  Cooldowns: CooldownsCard,
  Events: EventsCard,
  Messages: MessagesCard,
  "Basic Info": BasicInfoCard,
  Misc: MiscCard,
  Networth: NetworthCard,
};
