import { observer } from "mobx-react-lite";
import { ReviveButtons } from "../../../widgets/revive/revive_buttons.tsx";
import type { CardProps } from "./card_props.ts";

/** The revive services, at the end of the status card. */
export const ReviveHelp = observer(({ page }: CardProps) => page.profile && <ReviveButtons profile={page.profile} />);
