/*
 * Shows the player's cash and status icons as two settings allow, and opens a dialog with the
 * player's sums when the cash is tapped. The amounts come from the page's state: cash on hand from
 * `profile`, the vault and faction sums from `misc`. Whether the dialog is open is known only to
 * `CashWallet`, which passes down a callback to close it.
 */
import { mdiWallet } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import { allowedIcons } from "../../../models/profile/allowed_icons.ts";
import { gameUrl } from "../../../services/open_link.ts";
import { grouped } from "../../../utils/numbers.ts";
import { Icon } from "../../../widgets/common/icon.tsx";
import { KuvoDialog } from "../../../widgets/common/kuvo_dialog.tsx";
import type { CardProps } from "./card_props.ts";
import { StatusIconsWrap } from "./status_icons_wrap.tsx";

/** Money on hand and the game's status icons, above all cards. */
export const HeaderStrip = observer(({ page }: CardProps) => {
  const { showHeaderWallet, showHeaderIcons } = the("SettingsProvider");
  // With both settings off, not even the empty strip is rendered, so it takes no space.
  if (!showHeaderWallet && !showHeaderIcons) return null;
  return (
    <div className="p-strip" data-card="Header">
      {showHeaderWallet && <CashWallet page={page} header />}
      {showHeaderIcons && <StatusIconsWrap page={page} />}
    </div>
  );
});

/** The money on hand; nothing for a player without any. `header`: in the form of the strip above the cards. */
const CashWallet = observer(({ page, header }: CardProps & { header?: boolean }) => {
  // Must stay above the early return, since React needs the same hooks in every render.
  const [open, setOpen] = useState(false);
  const money = page.profile?.moneyOnhand ?? 0;
  // Also applies while the profile is missing, as the amount is then taken as 0. The dialog is
  // rendered further down, so it disappears too when the cash drops to 0.
  if (money === 0) return null;
  return (
    <>
      <button
        type="button"
        className={`k-tap k-line p-wallet ${header ? "header" : ""}`}
        aria-label={`Wallet: $${grouped(money)}`}
        onClick={() => setOpen(true)}
      >
        <Icon path={mdiWallet} className="k-brown" />
        <span className={header ? "k-green" : ""}>${grouped(money)}</span>
      </button>
      {open && <WalletDialog page={page} onClose={() => setOpen(false)} />}
    </>
  );
});

/** Where the player's money is, and the way to put it away. */
const WalletDialog = observer(({ page, onClose }: CardProps & { onClose(): void }) => {
  const { profile, misc } = page;
  // A sum of null or undefined is unknown and gets no row, while a known 0 does. Before `misc` is
  // there, only the wallet row can appear.
  const sums: [string, number | null | undefined][] = [
    ["Wallet", profile?.moneyOnhand],
    ["Property vault", misc?.money.vault],
    ["Faction", misc?.money.faction?.money],
  ];
  // Closes the dialog before launching the browser, so it isn't still open when the user returns.
  const toVault = () => {
    onClose();
    page.launchBrowser({ url: gameUrl(allowedIcons.icon32.url), shortTap: true });
  };
  return (
    <KuvoDialog
      onClose={onClose}
      badge={{ path: mdiWallet, color: "var(--brown)" }}
      title="WALLET"
      maxWidth={320}
      actions={
        <>
          <Button onClick={toVault}>Open vault</Button>
          <Button onClick={onClose}>Close</Button>
        </>
      }
    >
      {sums.map(([name, sum]) =>
        sum == null ? null : (
          <p key={name} className="k-row" style={{ justifyContent: "space-between" }}>
            <span className="k-quiet">{name}</span>${grouped(sum)}
          </p>
        ),
      )}
    </KuvoDialog>
  );
});
