import { mdiLinkVariant, mdiMedicalBag, mdiPlayPause, mdiStopCircleOutline } from "@mdi/js";
import Menu from "@mui/material/Menu";
import MenuItem from "@mui/material/MenuItem";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { chainingAidPopupChoices } from "../../../services/healing_pages.ts";
import { IconButton } from "../../common/icon_button.tsx";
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
    <Healing walk={walk} />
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
      onEnd && <IconButton path={mdiStopCircleOutline} label="End the series" onTap={onEnd} />
    )}
  </>
));

function Healing({ walk }: { walk: AttackWalk }) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const close = () => setAnchor(null);
  return (
    <>
      <IconButton path={mdiMedicalBag} label="Healing" onTap={(event) => setAnchor(event.currentTarget)} />
      <Menu open={anchor !== null} anchorEl={anchor} onClose={close}>
        {chainingAidPopupChoices.map((choice) => (
          <MenuItem
            key={choice.description}
            onClick={() => {
              close();
              walk.openHealingPage(choice);
            }}
          >
            {choice.description}
          </MenuItem>
        ))}
      </Menu>
    </>
  );
}
