import { PageDialog } from "../../../common/page_dialog.tsx";
import { SettingSwitchRow } from "../../../common/setting_switch_row.tsx";

export default function CityOptions() {
  return (
    <PageDialog title="City Finder">
      <div className="k-form">
        <SettingSwitchRow
          settingName="cityFinderEnabled"
          label="Use city finder"
          help="Consider deactivating the city finder if it impacts performance or you just simply would not prefer to use it"
        />
      </div>
    </PageDialog>
  );
}
