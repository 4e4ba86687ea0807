/*
 * Shows the vault's options in a dialog, with a note if the caller found no vault. The switch
 * writes straight to `SettingsProvider`, so a change needs no confirmation, and the observer
 * redraws the dialog with the new value.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import { SwitchRow } from "../../../common/form.tsx";
import { PageDialog } from "../../../common/page_dialog.tsx";

const VaultOptionsPage = observer(({ isVaultThere }: { isVaultThere: boolean }) => {
  const settings = the("SettingsProvider");
  return (
    <PageDialog title="Vault options">
      <div className="k-form">
        {!isVaultThere && (
          <p className="k-help k-orange">
            NOTE: Zendra Kuvo did not detect a vault in your property, either because there is none, you don't have
            access to it or there are no transactions listed.
          </p>
        )}
        <SwitchRow
          label="Use vault share"
          value={settings.vaultShareEnabled}
          onChange={(on) => {
            settings.vaultShareEnabled = on;
          }}
        />
      </div>
    </PageDialog>
  );
});
export default VaultOptionsPage;
