import type { CardComponent } from "./card_props.ts";
import { HospitalReviveButtons } from "./hospital_revive_buttons.tsx";
import { BazaarStatusCard, MarketStatusCard } from "./market_status.tsx";

/** Lines below the status in the status card. */
export const extraStatusLines: CardComponent[] = [BazaarStatusCard, MarketStatusCard];

/** Views at the end of the status card while the user is in hospital. */
export const extraHospitalViews: CardComponent[] = [HospitalReviveButtons];
