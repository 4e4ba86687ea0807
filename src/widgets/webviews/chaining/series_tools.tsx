import { mdiLinkVariant, mdiMedicalBag, mdiPlayPause, mdiStopCircleOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { chainingAidPopupChoices } from "../../../services/healing_pages.ts";
import { IconButton } from "../../common/icon_button.tsx";
import { MenuButton } from "../../common/menu_button.tsx";
import type { AttackNavigator } from "./attack_navigator.ts";

interface Props {
  attackNavigator: AttackNavigator;
  /** Ends the series. Without it, the series ends when its browser is closed. */
  onEndSeries?(): void;
}

/** The buttons for a series of attacks: the chain panel, healing and the next target. */
export const AttackSeriesTools = observer(({ attackNavigator, onEndSeries }: Props) => (
  <>
    <IconButton
      icon={mdiLinkVariant}
      label="Chain panel"
      isPressed={attackNavigator.isChainPanelShown}
      onTap={attackNavigator.toggleChainPanel}
    />
    <MenuButton
      icon={mdiMedicalBag}
      label="Healing"
      actions={chainingAidPopupChoices.map((choice) => ({
        label: choice.description,
        run: () => attackNavigator.openHealingPage(choice),
      }))}
    />
    {!attackNavigator.isAtLastTarget ? (
      <span data-tour="next-attack">
        <IconButton
          icon={mdiPlayPause}
          label="Next attack"
          disabled={attackNavigator.isLoadingTarget}
          onTap={attackNavigator.openNextTarget}
          onLongPress={onEndSeries}
        />
      </span>
    ) : (
      onEndSeries && (
        <IconButton
          icon={mdiStopCircleOutline}
          label="End the series"
          // Disabled at first, so that a second tap on "Next attack", which this button replaces, doesn't end the
          // series.
          disabled={attackNavigator.isLoadingTarget && attackNavigator.targetIndex > 0}
          onTap={onEndSeries}
        />
      )
    )}
  </>
));
