import type { CardView } from "./card_props.ts";
import { BazaarStatusCard, MarketStatusCard } from "./market_status.tsx";
import { ReviveHelp } from "./revive_help.tsx";

/** Lines of the status card under the status itself. */
export const statusLines: CardView[] = [BazaarStatusCard, MarketStatusCard];

/** What the status card offers to a player in hospital, at its end. */
export const hospitalHelp: CardView[] = [ReviveHelp];
