import { mdiInformationOutline, mdiSwordCross } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { LootSchedule } from "../../models/loot/loot_model.ts";
import { startJointAttack } from "../../providers/chain/attack_series.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Card } from "../../widgets/common/card.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { ReminderButton } from "../../widgets/notifications/reminder_button.tsx";
import { isUnderWay, type LootPageState } from "./loot_page_state.ts";
import { attackSubject } from "./loot_reminders.ts";
import { When, whenText } from "./loot_time.tsx";

const minuteMs = 60_000;

function attack(plan: LootSchedule) {
  const note = isUnderWay(plan, clock.now())
    ? "The attack is under way!"
    : `Attacks due to commence ${whenText(plan.next)}!`;
  const [ids, names] = [plan.npcs.map(({ id }) => id), plan.npcs.map(({ name }) => name)];
  unawaited(startJointAttack({ ids, names, note }), "loot attack");
}

interface Props {
  plan: LootSchedule;
  state: LootPageState;
}

/** When others will attack together, and whom. */
export const LootRangersCard = observer(({ plan, state }: Props) => {
  const isOngoing = useClockValue((now) => isUnderWay(plan, now));
  // The last call to get ready.
  const isNear = useClockValue((now) => Math.floor((plan.next - now) / minuteMs) === 1);
  const isSet = plan.next > 0 || isOngoing;
  return (
    <Card
      title="Loot Rangers"
      isRunning={isOngoing}
      stateColor={isOngoing ? "var(--mui-fill-danger)" : undefined}
      actions={
        <IconButton
          path={mdiInformationOutline}
          label="Who are the Loot Rangers?"
          onTap={() => unawaited(the("Navigation").open("LootRangersExplanationDialog", {}), "loot rangers")}
        />
      }
    >
      <div className="lt-plan">
        <div>
          {isOngoing ? (
            <p className="lt-next k-red">ATTACK ONGOING NOW</p>
          ) : isSet ? (
            <p className="lt-next">
              Next attack <When moment={plan.next} />
            </p>
          ) : (
            <>
              <p className="lt-next k-orange">Next attack not set!</p>
              {plan.reason && <p className="k-orange">Looting will resume after {plan.reason}</p>}
            </>
          )}
          {isSet && <p className="k-quiet">Order: {plan.npcs.map(({ name }) => name).join(", ")}</p>}
        </div>
        {isSet && (
          <div className="lt-deeds">
            <Button
              variant="contained"
              color={isNear ? "error" : "primary"}
              startIcon={<Icon path={mdiSwordCross} />}
              onClick={() => attack(plan)}
            >
              Attack
            </Button>
            <ReminderButton
              hasCaption
              reminders={state.reminders}
              eventId={attackSubject}
              eventName="for the next attack"
            />
          </div>
        )}
      </div>
    </Card>
  );
});
