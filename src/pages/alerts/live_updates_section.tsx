/*
 * Shows one switch for live updates of travel and one for those of racing, both backed by the
 * shared settings provider. Each switch gets its handler from the same factory, which stores the
 * choice and then does the extra work of switching on. The travel row also lets the user choose
 * what a tap opens, but only while travel updates are on.
 */
import { mdiAirplaneClock, mdiFlagCheckered } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { requestNotificationPermissionOnce } from "../../providers/notifications/alert_toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormSection } from "../../widgets/common/form.tsx";
import { AlertRow } from "./alert_row.tsx";
import { FlightTapActionRow } from "./tap_action_row.tsx";

/** Switches for live updates: persistent notifications with the countdown of a flight or race. */
export const LiveUpdatesSection = observer(() => {
  const settings = the("SettingsProvider");
  // Takes the setter of one setting and returns the switch handler for it, so both rows follow the
  // same steps in the same order.
  const createToggleHandler = (saveSetting: (on: boolean) => void) => (on: boolean) => {
    saveSetting(on);
    // Switching off ends here, since only a live update that is wanted needs the permission and a
    // freshly fetched status.
    if (!on) return;
    requestNotificationPermissionOnce();
    unawaited(the("OwnStatusController").fetchStatus(), "live update");
  };
  return (
    <FormSection title="LIVE ACTIVITIES">
      <p className="al-note">
        Live Updates will show a persistent notification with a countdown timer for your travel. They are triggered when
        Zendra Kuvo is in the foreground while you are already traveling.
      </p>
      <AlertRow
        icon={mdiAirplaneClock}
        title="Travel"
        help="Live Update"
        value={settings.androidLiveActivitiesTravelEnabled}
        onChange={createToggleHandler((on) => settings.androidLiveActivityTravelEnabled(on))}
      >
        {settings.androidLiveActivitiesTravelEnabled && (
          <FlightTapActionRow field="travelLiveActivityTapAction" label="Live Update tap opens" />
        )}
      </AlertRow>
      <AlertRow
        icon={mdiFlagCheckered}
        title="Racing"
        help="Live Update"
        value={settings.androidLiveActivitiesRacingEnabled}
        onChange={createToggleHandler((on) => settings.androidLiveActivityRacingEnabled(on))}
      />
    </FormSection>
  );
});
