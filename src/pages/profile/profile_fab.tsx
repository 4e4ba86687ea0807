/*
 * Shows a round button that opens a column of links to pages of the game. One piece of state,
 * `open`, drives the icon, the label for screen readers and the modal with the links. A tap on a
 * link goes through `go`, which closes the menu and hands the link to the page's own `launch`.
 */
import {
  mdiBagPersonal,
  mdiCity,
  mdiClose,
  mdiDumbbell,
  mdiFingerprint,
  mdiHandshake,
  mdiHome,
  mdiNavigationVariantOutline,
} from "@mdi/js";
import Modal from "@mui/material/Modal";
import { useState } from "react";
import { Icon } from "../../widgets/common/icon.tsx";
import { LinkButton } from "./cards/link_button.tsx";
import type { ProfilePageState } from "./profile_page_state.ts";

/** From the top. */
const places = [
  ["City", "city.php", mdiCity],
  ["Trades", "trade.php", mdiHandshake],
  ["Items", "item.php", mdiBagPersonal],
  ["Crimes", "crimes.php#/step=main", mdiFingerprint],
  ["Gym", "gym.php", mdiDumbbell],
  ["Home", "", mdiHome],
] as const;

/** The floating button: short ways to the pages that players need all day. */
export function ProfileFab({ launch }: { launch: ProfilePageState["launchBrowser"] }) {
  const [open, setOpen] = useState(false);
  // Closes the menu first, so that it isn't still open when the player comes back from the
  // browser.
  const go: typeof launch = (link) => {
    setOpen(false);
    launch(link);
  };
  // Rendered twice: on the page, and again inside the modal. The modal's backdrop covers the first
  // one, so the second one is what closes the menu.
  const button = (
    <button
      type="button"
      className="k-tap k-round p-fab-main"
      aria-label="Pages of the game"
      aria-expanded={open}
      onClick={() => setOpen(!open)}
    >
      <Icon path={open ? mdiClose : mdiNavigationVariantOutline} size="l" />
    </button>
  );
  return (
    <>
      <div className="p-fab">{button}</div>
      {/* Stays on the app's side of a split screen. */}
      <Modal open={open} onClose={() => setOpen(false)} disablePortal>
        <nav className="p-fab" aria-label="Pages of the game" tabIndex={-1}>
          {places.map(([name, path, icon]) => (
            <LinkButton key={name} launch={go} path={path} className="p-fab-way">
              <span>{name}</span>
              <span className="k-round">
                <Icon path={icon} />
              </span>
            </LinkButton>
          ))}
          {button}
        </nav>
      </Modal>
    </>
  );
}
