/*
 * Renders a strip with the cash on hand and the status icons, each behind its own setting. The
 * cash button keeps whether its dialog is open in local state and mounts the dialog only while it
 * is. The dialog reads the amounts from the page itself and reports back to the button only
 * through `onClose`.
 */
import { mdiWallet } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../../config/registry.ts";
import { allowedIcons } from "../../../models/profile/allowed_icons.ts";
import { getGameUrl } from "../../../services/open_link.ts";
import { formatInteger } from "../../../utils/numbers.ts";
import { Icon } from "../../../widgets/common/icon.tsx";
import { KuvoDialog } from "../../../widgets/common/kuvo_dialog.tsx";
import type { CardProps } from "./card_props.ts";
import { StatusIconsWrap } from "./status_icons_wrap.tsx";

/** Shows the user's cash and status icons above all cards. */
export const CashAndStatusIconsHeader = observer(({ page }: CardProps) => {
  const { showHeaderWallet, showHeaderIcons } = the("SettingsProvider");
  // Without this, an empty strip would stay in the page when both settings are off.
  if (!showHeaderWallet && !showHeaderIcons) return null;
  return (
    <div className="p-strip" data-card="Header">
      {showHeaderWallet && <CashButton page={page} />}
      {showHeaderIcons && <StatusIconsWrap page={page} />}
    </div>
  );
});

/** Shows the cash on hand; hidden at $0. A tap shows where the user's other money is. */
const CashButton = observer(({ page }: CardProps) => {
  // Must come before the early return, as hooks have to run on every render. The state also
  // outlives that return: if the cash drops to $0, an open dialog disappears with the button, and
  // it comes back once there is cash again.
  const [isWalletDialogOpen, setIsWalletDialogOpen] = useState(false);
  const cashOnHand = page.profile?.moneyOnhand ?? 0;
  if (cashOnHand === 0) return null;
  return (
    <>
      <button
        type="button"
        className="k-tap k-line p-wallet header"
        aria-label={`Wallet: $${formatInteger(cashOnHand)}`}
        onClick={() => setIsWalletDialogOpen(true)}
      >
        <Icon path={mdiWallet} className="k-brown" />
        <span className="k-green">${formatInteger(cashOnHand)}</span>
      </button>
      {isWalletDialogOpen && <MoneyOverviewDialog page={page} onClose={() => setIsWalletDialogOpen(false)} />}
    </>
  );
});

/** Lists where the user's money is, with a button that opens the property vault. */
const MoneyOverviewDialog = observer(({ page, onClose }: CardProps & { onClose(): void }) => {
  const { profile } = page;
  const money = page.miscProfile.value?.money;
  // An amount that is missing drops its row, while 0 is kept and shown as $0. Until the misc
  // profile is there, the wallet is the only possible row.
  const moneyAmounts: [string, number | null | undefined][] = [
    ["Wallet", profile?.moneyOnhand],
    ["Property vault", money?.vault],
    ["Faction", money?.faction?.money],
  ];
  const openVault = () => {
    onClose();
    page.launchBrowser({ url: getGameUrl(allowedIcons.icon32.url), shortTap: true });
  };
  return (
    <KuvoDialog
      onClose={onClose}
      badge={{ icon: mdiWallet, color: "var(--brown)" }}
      title="WALLET"
      maxWidth={320}
      actions={
        <>
          <Button onClick={openVault}>Open vault</Button>
          <Button onClick={onClose}>Close</Button>
        </>
      }
    >
      {moneyAmounts.map(([name, sum]) =>
        sum == null ? null : (
          <p key={name} className="k-row" style={{ justifyContent: "space-between" }}>
            <span className="k-quiet">{name}</span>${formatInteger(sum)}
          </p>
        ),
      )}
    </KuvoDialog>
  );
});
