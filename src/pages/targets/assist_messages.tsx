/*
 * Shows a switch for assist messages, whose value is read from the cloud once on mount and then
 * kept in local state.
 */
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { errorText, log } from "../../utils/log.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormSection, SwitchRow } from "../../widgets/common/form.tsx";

/** Whether the player hears when a mate asks for help. The cloud keeps it: without one there are no such messages. */
export function AssistMessages() {
  // Null until the value has arrived. The section stays hidden until then, and also if reading
  // fails, so that no guessed position is shown.
  const [wants, setWants] = useState<boolean | null>(null);
  useEffect(() => unawaited(the("FirestoreHelper").getFactionAssistMessage().then(setWants), "assist messages"), []);
  if (wants === null) return null;
  const change = async (next: boolean) => {
    // Moves the switch before the request is sent, so that it reacts at once.
    setWants(next);
    try {
      await the("FirestoreHelper").toggleFactionAssistMessage(next);
    } catch (error) {
      log(`assist messages: ${errorText(error)}`);
      // Puts the switch back, since the change wasn't stored.
      setWants(!next);
      showToast({ text: "This can't be changed now, please try again later!", color: toastColors.orange });
    }
  };
  return (
    <FormSection title="Faction assistance">
      <SwitchRow
        label="Faction assist messages"
        help="Receive attack assist messages manually triggered by your faction mates"
        value={wants}
        onChange={(next) => unawaited(change(next), "assist messages")}
      />
    </FormSection>
  );
}
