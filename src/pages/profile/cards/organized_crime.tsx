import { mdiFingerprint } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import type { UserOrganizedCrimeResponse } from "../../../models/api_v2/user_replies.ts";
import { guard } from "../../../models/guarded.ts";
import { playerTime } from "../../../providers/player_time.ts";
import { clock } from "../../../utils/clock.ts";
import { JsonObject } from "../../../utils/exact_json.ts";
import { Icon } from "../../../widgets/common/icon.tsx";
import { KuvoDialog } from "../../../widgets/common/kuvo_dialog.tsx";
import { type CrimeRole, roleIn, toneOfStart } from "./crime_role.ts";

interface Props {
  crimeResponse: UserOrganizedCrimeResponse;
  playerId: number;
}

/** One sentence about the crime that the player is in. */
export const OrganizedCrimeWidget = observer(({ crimeResponse, playerId }: Props) => {
  const crime = crimeResponse.organizedCrime;
  if (!(crime instanceof JsonObject)) return <p className="k-orange">No OC planned!</p>;
  const role = guard(
    "organized crime",
    () => roleIn(crime, playerId),
    () => null,
  );
  if (!role) return null;
  const { name, position, passRate, itemThere } = role;
  const plain = the("ThemeProvider").accesibilityNoTextColors;
  return (
    <p className="k-line" style={{ alignItems: "flex-start" }}>
      <Icon path={mdiFingerprint} />
      <span>
        OC '{name}' is <Start role={role} plain={plain} />, you are in as a {position} with a pass rate of {passRate}%
        {itemThere === true && (
          <>
            {" "}
            - <span className={plain ? undefined : "k-green"}>Item provided</span>
          </>
        )}
        {itemThere === false && (
          <>
            {" "}
            - <b className="k-red">Item missing</b>
          </>
        )}
      </span>
    </p>
  );
});

function Start({ role: { start, openSlots }, plain }: { role: CrimeRole; plain: boolean }) {
  const now = clock.now();
  if (start && start.getTime() < now) return <b className="k-green">ready to start</b>;
  const incomplete = openSlots > 0 && <span className="k-red">incomplete, </span>;
  if (!start) return <>{incomplete}being planned</>;
  return (
    <>
      {incomplete}
      {openSlots > 0 ? "earliest possible start at " : "planned to start at "}
      <span className={plain ? undefined : toneOfStart(start.getTime(), now)}>
        {playerTime(start).formatHourWithDaysElapsed()}
      </span>
    </>
  );
}

/** Lets the player silence an advisory that was only estimated. */
export function DisregardCrimeDialog({ disregardCallback, onClose }: { disregardCallback(): void; onClose(): void }) {
  return (
    <KuvoDialog
      title="Disregard crime"
      onClose={onClose}
      actions={
        <>
          <Button
            onClick={() => {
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
