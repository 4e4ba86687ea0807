import { observer } from "mobx-react-lite";
import { ReviveButtons } from "../../../widgets/revive/revive_buttons.tsx";
import type { CardProps } from "./card_props.ts";

/** Buttons that request a revive, shown in the status card while the user is in hospital. */
export const HospitalReviveButtons = observer(
  ({ page }: CardProps) => page.profile && <ReviveButtons profile={page.profile} />,
);
