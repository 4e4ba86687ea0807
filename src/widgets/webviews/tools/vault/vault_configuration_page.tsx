import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../../../config/registry.ts";
import { createFormatterForGivenTime } from "../../../../providers/create_formatter_for_time.ts";
import type { VaultShares } from "../../../../providers/vault/vault_status.ts";
import { formatDollars } from "../../../../utils/numbers.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { ConfirmDialog } from "../../../common/confirm_dialog.tsx";
import { PageDialog } from "../../../common/page_dialog.tsx";
import { DistributionDialog } from "./distribution_dialog.tsx";
import { getSpouseNameOrPlaceholder, type VaultTracker } from "./vault_tracker.ts";

/** Shows how a shared vault's money is divided, and lets the user set, change or delete that. */
const VaultConfigurationPage = observer(({ vault }: { vault: VaultTracker }) => {
  const [visibleDialog, setVisibleDialog] = useState<"" | "shares" | "reset">("");
  const { sharesOrProblem, newestTransaction } = vault;
  const { shares: savedShares, setShares } = the("VaultProvider");
  // Uses the balance of the newest transaction if the current shares can't be calculated.
  const currentShares =
    sharesOrProblem.is === "known"
      ? sharesOrProblem.shares
      : newestTransaction && { timestamp: newestTransaction.date, total: newestTransaction.balance };
  const total = currentShares?.total;
  if (!currentShares || total == null) {
    return (
      <PageDialog title="Vault configuration">
        <p className="vc k-red">
          There was an error detecting the total amount of money available in the vault, please close the browser and
          try again!
        </p>
      </PageDialog>
    );
  }
  const saveShares = (player: number) => {
    setVisibleDialog("");
    setShares({ player, spouse: total - player, timestamp: currentShares.timestamp, total });
    showBrowserToast({ text: "Vault distribution saved!", color: toastPalette.green });
  };
  return (
    <PageDialog title="Vault configuration">
      <div className="vc">
        {sharesOrProblem.is === "lost" && (
          <>
            <p className="k-orange">
              There was an error identifying your last saved transaction (this might happen if there are too many
              transactions since the last time you visited the vault).
            </p>
            <UserAndSpouseSharesSummary shares={sharesOrProblem.last} heading="Last known distribution on" />
            <hr />
            <p>
              Please, calculate your totals from the last known transaction (above) and reset the vault distribution
              with the correct values
            </p>
            <p>
              <b>In the vault now: {formatDollars(total)}</b>
            </p>
            <UnknownSharePlaceholders />
          </>
        )}
        {sharesOrProblem.is === "known" && (
          <UserAndSpouseSharesSummary shares={sharesOrProblem.shares} heading="Last transaction on" />
        )}
        {!savedShares && (
          <>
            <h2>You have not initialised the vault share yet!</h2>
            <p>Total: {formatDollars(total)}</p>
            <UnknownSharePlaceholders />
          </>
        )}
        <Button variant="contained" onClick={() => setVisibleDialog("shares")}>
          {!savedShares ? "Initialise" : sharesOrProblem.is === "lost" ? "Reset" : "Change"}
        </Button>
        {savedShares && (
          <Button color="error" onClick={() => setVisibleDialog("reset")}>
            Delete
          </Button>
        )}
      </div>
      {visibleDialog === "shares" && (
        <DistributionDialog
          total={total}
          savedShares={savedShares}
          onUserShareSet={saveShares}
          onClose={() => setVisibleDialog("")}
        />
      )}
      {visibleDialog === "reset" && (
        <ConfirmDialog
          title="Reset vault distribution"
          confirmLabel="Do it!"
          cancelLabel="Oh no!"
          isDestructive
          onConfirm={() => {
            setVisibleDialog("");
            setShares(null);
          }}
          onCancel={() => setVisibleDialog("")}
        >
          <p>Caution: this will reset your vault distribution!</p>
        </ConfirmDialog>
      )}
    </PageDialog>
  );
});
export default VaultConfigurationPage;

const UnknownSharePlaceholders = observer(() => (
  <>
    <p>{the("UserController").playerName}: ?</p>
    <p>{getSpouseNameOrPlaceholder()}: ?</p>
  </>
));

const UserAndSpouseSharesSummary = observer(({ shares, heading }: { shares: VaultShares; heading: string }) => {
  const timeFormatter = createFormatterForGivenTime(shares.timestamp);
  return (
    <>
      <h2>
        {heading} {timeFormatter.formatMonthDay} @{timeFormatter.formatHour}
      </h2>
      <p>Total: {formatDollars(shares.total)}</p>
      <p>
        {the("UserController").playerName}: {formatDollars(shares.player)}
      </p>
      <p>
        {getSpouseNameOrPlaceholder()}: {formatDollars(shares.spouse)}
      </p>
    </>
  );
});
