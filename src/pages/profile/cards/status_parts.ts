import type { CardComponent } from "./card_props.ts";
import { HospitalReviveButtons } from "./hospital_revive_buttons.tsx";
import { BazaarStatusCard, MarketStatusCard } from "./market_status.tsx";

/** Components for the lines below the user's status in the status card. */
export const bazaarAndMarketLineComponents: CardComponent[] = [BazaarStatusCard, MarketStatusCard];

/** Components at the end of the status card while the user is in hospital. */
export const componentsShownOnlyInHospital: CardComponent[] = [HospitalReviveButtons];
