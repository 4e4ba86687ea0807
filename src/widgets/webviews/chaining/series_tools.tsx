import { mdiLinkVariant, mdiMedicalBag, mdiPlayPause, mdiStopCircleOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { chainingAidPopupChoices } from "../../../services/healing_pages.ts";
import { IconButton } from "../../common/icon_button.tsx";
import { MenuButton } from "../../common/menu_button.tsx";
import type { AttackWalk } from "./attack_walk.ts";

interface Props {
  walk: AttackWalk;
  /** Without it the series ends with its browser. */
  onEnd?(): void;
}

/** What the player needs between two attacks: the chain's clock, medicine and the next target. */
export const SeriesTools = observer(({ walk, onEnd }: Props) => (
  <>
    <IconButton path={mdiLinkVariant} label="Chain panel" pressed={walk.isChainShown} onTap={walk.toggleChain} />
    <MenuButton
      path={mdiMedicalBag}
      label="Healing"
      actions={chainingAidPopupChoices.map((choice) => ({
        label: choice.description,
        run: () => walk.openHealingPage(choice),
      }))}
    />
    {!walk.isAtLast ? (
      <span data-tour="next-attack">
        <IconButton
          path={mdiPlayPause}
          label="Next attack"
          disabled={walk.isBusy}
          onTap={walk.next}
          onLongPress={onEnd}
        />
      </span>
    ) : (
      onEnd && (
        <IconButton
          path={mdiStopCircleOutline}
          label="End the series"
          // It takes the place of "next", whose second tap isn't for it.
          disabled={walk.isBusy && walk.place > 0}
          onTap={onEnd}
        />
      )
    )}
  </>
));
