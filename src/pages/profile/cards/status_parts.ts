import type { CardComponent } from "./card_props.ts";
import { BazaarStatusCard, MarketStatusCard } from "./market_status.tsx";
import { ReviveHelp } from "./revive_help.tsx";

/** Lines below the status in the status card. */
export const statusDetailLines: CardComponent[] = [BazaarStatusCard, MarketStatusCard];

/** Views at the end of the status card while the player is in hospital. */
export const hospitalViews: CardComponent[] = [ReviveHelp];
