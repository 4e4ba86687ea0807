import { mdiLinkVariant, mdiMedicalBag, mdiPlayPause, mdiStopCircleOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { chainingAidPopupChoices } from "../../../services/healing_pages.ts";
import { IconButton } from "../../common/icon_button.tsx";
import { MenuButton } from "../../common/menu_button.tsx";
import type { AttackNavigator } from "./attack_navigator.ts";

interface Props {
  attackNavigator: AttackNavigator;
  /** Ends the series. Without it, the series ends when its browser is closed. */
  onEnd?(): void;
}

/** The buttons for a series of attacks: the chain panel, healing and the next target. */
export const SeriesTools = observer(({ attackNavigator, onEnd }: Props) => (
  <>
    <IconButton
      path={mdiLinkVariant}
      label="Chain panel"
      isPressed={attackNavigator.isChainPanelShown}
      onTap={attackNavigator.toggleChainPanel}
    />
    <MenuButton
      path={mdiMedicalBag}
      label="Healing"
      actions={chainingAidPopupChoices.map((choice) => ({
        label: choice.description,
        run: () => attackNavigator.openHealingPage(choice),
      }))}
    />
    {!attackNavigator.isAtLast ? (
      <span data-tour="next-attack">
        <IconButton
          path={mdiPlayPause}
          label="Next attack"
          disabled={attackNavigator.isBusy}
          onTap={attackNavigator.openNextTarget}
          onLongPress={onEnd}
        />
      </span>
    ) : (
      onEnd && (
        <IconButton
          path={mdiStopCircleOutline}
          label="End the series"
          // This button replaces "Next attack". It is disabled at first, so that a second tap on that one doesn't end
          // the series.
          disabled={attackNavigator.isBusy && attackNavigator.targetIndex > 0}
          onTap={onEnd}
        />
      )
    )}
  </>
));
