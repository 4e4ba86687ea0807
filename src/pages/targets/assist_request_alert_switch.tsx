/*
 * Shows the assist alert switch from the shared Firestore user document, which it loads on mount.
 * It keeps no copy of the value, so the switch follows the document.
 */
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { the } from "../../config/registry.ts";
import { switchAlertWithActivationToast } from "../../providers/notifications/alert_switch.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormSection, SwitchRow } from "../../widgets/common/form.tsx";

/**
 * Switch for alerts when a faction mate asks for help with an attack. Hidden until the cloud, which sends these alerts,
 * has answered.
 */
export const AssistRequestAlertSwitch = observer(() => {
  const firestoreHelper = the("FirestoreHelper");
  useEffect(() => unawaited(firestoreHelper.loadDocument(), "assist messages"), [firestoreHelper]);
  if (!firestoreHelper.user) return null;
  // Adapts the setting to the alert object that switchAlertWithActivationToast takes, so that it
  // is switched in the same way as the price alerts.
  const assistAlert = {
    name: "Faction assist messages",
    // Reads the user when called, not when the object is created. A missing user or value counts
    // as off.
    isAlertOn: () => firestoreHelper.user?.factionAssistMessage === true,
    setAlertOn: firestoreHelper.toggleFactionAssistMessage,
  };
  return (
    <>
      <hr />
      <FormSection title="Faction assistance">
        <SwitchRow
          label="Faction assist messages"
          help="Receive attack assist messages manually triggered by your faction mates"
          value={assistAlert.isAlertOn()}
          onChange={(on) => unawaited(switchAlertWithActivationToast(assistAlert, on), "assist messages")}
        />
      </FormSection>
    </>
  );
});
