/*
 * Renders the sentence about the player's organized crime and the dialog for hiding a crime
 * estimated from events. The widget takes the raw crime from the response, looks up the player's
 * role in it and hands that role to a helper, which words the start time. The dialog is
 * independent of the widget: it keeps no state and reports the choice through its two callbacks.
 */
import { mdiFingerprint } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import type { UserOrganizedCrimeResponse } from "../../../models/api_v2/user_responses.ts";
import { readOrFallback } from "../../../models/with_fallback.ts";
import { createFormatterForGivenTime } from "../../../providers/create_formatter_for_time.ts";
import { clock } from "../../../utils/clock.ts";
import { JsonObject } from "../../../utils/exact_json.ts";
import { Icon } from "../../../widgets/common/icon.tsx";
import { KuvoDialog } from "../../../widgets/common/kuvo_dialog.tsx";
import { type CrimeRole, findUserRoleInCrime, getStartTimeColorClass } from "./crime_role.ts";

interface Props {
  crimeResponse: UserOrganizedCrimeResponse;
  playerId: number;
}

/** Describes the user's organized crime, its start and their role in one sentence. */
export const OrganizedCrimeWidget = observer(({ crimeResponse, playerId }: Props) => {
  const organizedCrime = crimeResponse.organizedCrime;
  // Anything but a JSON object here counts as having no crime, which gives a visible notice. A
  // null role further down renders nothing instead.
  if (!(organizedCrime instanceof JsonObject)) return <p className="k-orange">No OC planned!</p>;
  const crimeRole = readOrFallback(
    "organized crime",
    () => findUserRoleInCrime(organizedCrime, playerId),
    () => null,
  );
  if (!crimeRole) return null;
  // The item flag has three cases: true and false each add their own text, and any other value
  // adds none. That is why it is compared with both constants below.
  const { crimeName, position, passRatePercent, isItemAvailable } = crimeRole;
  // Drops the color classes of the provided item and of the start time. The elements marked
  // k-keeps-color have their classes regardless of it.
  const hasPlainText = the("ThemeProvider").accesibilityNoTextColors;
  return (
    <p className="k-line" style={{ alignItems: "flex-start" }}>
      <Icon path={mdiFingerprint} />
      <span>
        OC '{crimeName}' is <CrimeStartText role={crimeRole} hasPlainText={hasPlainText} />, you are in as a {position}{" "}
        with a pass rate of {passRatePercent}%
        {isItemAvailable === true && (
          <>
            {" "}
            - <span className={hasPlainText ? undefined : "k-green"}>Item provided</span>
          </>
        )}
        {isItemAvailable === false && (
          <>
            {" "}
            - <b className="k-red k-keeps-color">Item missing</b>
          </>
        )}
      </span>
    </p>
  );
});

function CrimeStartText({
  role: { earliestStart, openSlotCountInCrime },
  hasPlainText,
}: {
  role: CrimeRole;
  hasPlainText: boolean;
}) {
  // One reading of the clock serves both the check for a passed start and the choice of color, so
  // the two cannot disagree.
  const now = clock.now();
  if (earliestStart && earliestStart.getTime() < now) return <b className="k-green k-keeps-color">ready to start</b>;
  // False when no slot is open, which React renders as nothing.
  const incompleteNotice = openSlotCountInCrime > 0 && <span className="k-red k-keeps-color">incomplete, </span>;
  if (!earliestStart) return <>{incompleteNotice}being planned</>;
  // Example: with 2 open slots the text reads "incomplete, earliest possible start at" and the
  // time; with 0 it reads "planned to start at" and the time.
  return (
    <>
      {incompleteNotice}
      {openSlotCountInCrime > 0 ? "earliest possible start at " : "planned to start at "}
      <span className={hasPlainText ? undefined : getStartTimeColorClass(earliestStart.getTime(), now)}>
        {createFormatterForGivenTime(earliestStart).formatHourWithDaysElapsed()}
      </span>
    </>
  );
}

/** Asks whether to hide an organized crime whose time was only estimated from events. */
export function DisregardCrimeDialog({ disregardCallback, onClose }: { disregardCallback(): void; onClose(): void }) {
  return (
    <KuvoDialog
      title="Disregard crime"
      onClose={onClose}
      actions={
        <>
          <Button
            onClick={() => {
              // Confirming runs the callback first and then closes the dialog; the other button
              // only closes it.
              disregardCallback();
              onClose();
            }}
          >
            Disregard crime
          </Button>
          <Button onClick={onClose}>Close</Button>
        </>
      }
    >
      <p>
        Because you have no faction API access permissions, the OC crimes calculation is based on events. If you have
        deleted events or, for any other reason, the calculation is incorrect, you can disregard this crime advisory so
        that it does not show again.
      </p>
      <p style={{ marginTop: 14 }}>
        If you wish to cancel OC advisories altogether, please deselect "Show organized crimes" in the profile options
        page.
      </p>
    </KuvoDialog>
  );
}
