import { mdiCash100, mdiContentCopy, mdiDomain, mdiSafeSquareOutline, mdiShieldHomeOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { copyText } from "../../services/copy_text.ts";
import { openTappedLink, type TappedLink } from "../../services/open_link.ts";
import { formatProfit } from "../../services/travel/profit_formatter.ts";
import { toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { GameLinkButton } from "../../widgets/common/game_link_button.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";

const vaultLinks = [
  [mdiSafeSquareOutline, "Personal vault", "properties.php#/p=options&tab=vault"],
  [mdiShieldHomeOutline, "Faction vault", "factions.php?step=your#/tab=armoury"],
  [mdiDomain, "Company vault", "companies.php#/option=funds"],
] as const;

interface Props {
  missingMoney: number;
  totalCost: number;
}

/** Links to the user's vaults and copies the amount of money that a trip needs. */
export default function VaultLinksDialog({ missingMoney, totalCost }: Props) {
  const { close } = usePageHandle<"VaultLinksDialog">();
  const openVault = (link: TappedLink) => {
    close(true);
    openTappedLink(link);
  };
  return (
    <KuvoDialog
      badge={{ icon: mdiCash100, color: "var(--green)" }}
      title="Take money along"
      closesOnOutsideTap={false}
      onClose={close}
      actions={<Button onClick={() => close()}>Cancel</Button>}
    >
      {vaultLinks.map(([icon, name, path]) => (
        <GameLinkButton key={name} openLink={openVault} gamePath={path} className="fs-vault">
          <Icon path={icon} size="l" />
          {name}
        </GameLinkButton>
      ))}
      <div className="fs-amounts">
        <CopyAmountButton name="Total" amount={totalCost} />
        <CopyAmountButton name="Missing" amount={missingMoney} />
      </div>
    </KuvoDialog>
  );
}

function CopyAmountButton({ name, amount }: { name: string; amount: number }) {
  const copiedToast = { text: `${name} amount copied to clipboard!`, color: toastPalette.green, seconds: 4 };
  const copyAmount = () => copyText(String(amount), copiedToast);
  return (
    <button type="button" className="k-tap" onClick={() => unawaited(copyAmount, "amount")}>
      <b>
        {name} ${formatProfit(amount).replaceAll(".0", "")}
      </b>
      <span className="k-line">
        <Icon path={mdiContentCopy} size="s" />
        Copy {name}
      </span>
    </button>
  );
}
