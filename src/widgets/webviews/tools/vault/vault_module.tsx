import { mdiCog, mdiSafe } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import { showDialog } from "../../../../providers/navigation.ts";
import { formatDollars } from "../../../../utils/numbers.ts";
import { IconButton, LabelThatActivatesButton } from "../../../common/icon_button.tsx";
import type { PageModule, TabPage } from "../../page/page_module.ts";
import { getSpouseNameOrPlaceholder, readVaultTransactionTexts, VaultTracker } from "./vault_tracker.ts";
import "./vault.css";

/** Shows how much of the money in a couple's shared vault belongs to whom. */
export function vaultShareModule(page: TabPage): PageModule {
  const gamePages = ["properties"] as const;
  // Also runs while the tool is switched off, as its options page shows whether there is a vault.
  const transactionRowsQuery = page.watchPageValueAsObservable({ gamePages, readValue: readVaultTransactionTexts });
  const vault = new VaultTracker(() => transactionRowsQuery.value);
  const isVaultShareEnabled = () => the("SettingsProvider").vaultShareEnabled && the("UserController").playerId !== 0;
  return {
    gamePagesWithPanelAndButton: gamePages,
    panel: {
      position: "top",
      View: observer(() => isVaultShareEnabled() && vault.hasTransactions && <VaultPanel vault={vault} />),
    },
    BarButton: observer(() => <VaultOptionsButton vault={vault} />),
    dispose: vault.dispose,
  };
}

const VaultOptionsButton = ({ vault }: { vault: VaultTracker }) => (
  <IconButton icon={mdiSafe} label="Vault options" onTap={() => showDialog("VaultOptionsPage", { vault })} />
);

const VaultPanel = observer(({ vault }: { vault: VaultTracker }) => {
  const { sharesOrProblem } = vault;
  const configureButton = (
    <IconButton
      icon={mdiCog}
      label="Vault configuration"
      className="k-orange"
      onTap={() => showDialog("VaultConfigurationPage", { vault })}
    />
  );
  return (
    <section className="vs" aria-label="Vault share">
      <p className="vs-row k-orange">
        <b>VAULT SHARE</b>
        {sharesOrProblem.is === "known" && configureButton}
      </p>
      {sharesOrProblem.is === "loading" && <p className="k-quiet">...</p>}
      {sharesOrProblem.is === "unreadable" && <p className="k-red">The vault's transactions can't be read</p>}
      {sharesOrProblem.is === "lost" && (
        <p className="vs-row k-red">
          {sharesOrProblem.isEarlier
            ? "This page is older than your last visit to the vault: reload it. If it is another vault, enter its distribution"
            : "There was an error identifying your last saved transaction, please reenter the current vault distribution again"}
          {configureButton}
        </p>
      )}
      {sharesOrProblem.is === "unset" && (
        <>
          <LabelThatActivatesButton className="vs-row k-orange">
            Initialise vault values {configureButton}
          </LabelThatActivatesButton>
          <i className="k-orange">(alternatively, deactivate the widget through the appbar icon)</i>
        </>
      )}
      {sharesOrProblem.is === "known" && (
        <div className="vs-shares">
          <ShareAmount name={the("UserController").playerName} amount={sharesOrProblem.shares.player} />
          <b>{formatDollars(sharesOrProblem.shares.total)}</b>
          <ShareAmount name={getSpouseNameOrPlaceholder()} amount={sharesOrProblem.shares.spouse} />
        </div>
      )}
    </section>
  );
});

const ShareAmount = ({ name, amount }: { name: string; amount: number }) => (
  <span>
    <span className="k-orange k-cut">{name}</span>
    <b className="k-green">{formatDollars(amount)}</b>
  </span>
);
