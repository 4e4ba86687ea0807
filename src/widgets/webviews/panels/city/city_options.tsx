/*
 * Shows the dialog with the switch for `cityFinderEnabled`, the setting that `CityFinder` reads
 * through `isOn` to decide whether to search the map.
 */
import { AppSwitch } from "../../../common/app_switch.tsx";
import { PageDialog } from "../../../common/page_dialog.tsx";

export default function CityOptions() {
  return (
    <PageDialog title="City Finder">
      <div className="k-form">
        <AppSwitch
          field="cityFinderEnabled"
          label="Use city finder"
          help="Consider deactivating the city finder if it impacts performance or you just simply would not prefer to use it"
        />
      </div>
    </PageDialog>
  );
}
