import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import { SwitchRow } from "../../../common/form.tsx";
import { PageDialog } from "../../../common/page_dialog.tsx";

export default observer(function CityOptions() {
  const settings = the("SettingsProvider");
  return (
    <PageDialog title="City Finder">
      <div className="k-form">
        <SwitchRow
          label="Use city finder"
          help="Consider deactivating the city finder if it impacts performance or you just simply would not prefer to use it"
          value={settings.cityFinderEnabled}
          onChange={(on) => {
            settings.cityFinderEnabled = on;
          }}
        />
      </div>
    </PageDialog>
  );
});
