import { observer } from "mobx-react-lite";
import { PageDialog } from "../../../common/page_dialog.tsx";
import { SettingSwitchRow } from "../../../common/setting_switch_row.tsx";
import type { VaultTracker } from "./vault_tracker.ts";

const VaultOptionsPage = observer(({ vault }: { vault: VaultTracker }) => (
  <PageDialog title="Vault options">
    <div className="k-form">
      {!vault.hasTransactions && (
        <p className="k-help k-orange">
          NOTE: Zendra Kuvo did not detect a vault in your property, either because there is none, you don't have access
          to it or there are no transactions listed.
        </p>
      )}
      <SettingSwitchRow settingName="vaultShareEnabled" label="Use vault share" />
    </div>
  </PageDialog>
));
export default VaultOptionsPage;
