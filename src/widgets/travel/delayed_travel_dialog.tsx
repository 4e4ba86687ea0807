/*
 * Lets the user shift a planned departure by some minutes and switch a reminder of each type on or
 * off. The departure gives the reminder id, under which reminders are found, toggled, moved and
 * cleared. Toggling and rescheduling get only this id, so the dialog first has to store the
 * departure with its delay through `setDepartureChosenInDialog`. The stored choice is cleared when
 * the dialog goes away.
 */
import { mdiAirplaneClock } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { createFormatterForGivenTime } from "../../providers/create_formatter_for_time.ts";
import { allNotificationTypes, type NotificationType } from "../../services/exact_alarms.ts";
import {
  getDepartureReminderId,
  getPossibleDelayMinutes,
  type PlannedDeparture,
} from "../../services/travel/delayed_departures.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { SelectRow } from "../common/form.tsx";
import { KuvoDialog } from "../common/kuvo_dialog.tsx";
import { usePageHandle } from "../common/page_handle.ts";
import { ReminderToggle } from "../common/reminder_toggle.tsx";

function formatDelay(minutes: number): string {
  // Negative numbers bring their own sign, so only the plus is added: 5 becomes "+5 min" and -10
  // becomes "-10 min".
  if (minutes === 0) return "On time";
  return `${minutes > 0 ? "+" : ""}${minutes} min`;
}

/**
 * Sets a reminder to depart in time for a restock abroad. The user can shift the departure, as the forecast may not be
 * exact.
 */
const DelayedTravelDialog = observer((departure: PlannedDeparture) => {
  const { close } = usePageHandle();
  const departureReminders = the("DepartureReminders");
  const { reminders } = departureReminders;
  const reminderId = getDepartureReminderId(departure);
  const [selectedDelayMinutes, setSelectedDelayMinutes] = useState<number | null>(null);
  // Worked out at each render, so an option can disappear while the dialog is open, as time
  // passes.
  const validDelays = getPossibleDelayMinutes(departure.departureTime, clock.now());
  // An existing reminder keeps its time, even if the forecast has changed since it was set.
  const existingReminder = reminders.plannedReminders.find((one) => one.subject === reminderId);
  // With a reminder in 60 minutes and a forecast of 77, this is -17. It is rounded because the
  // options are whole minutes.
  const existingDelayMinutes = existingReminder
    ? Math.round((existingReminder.eventTime - departure.departureTime) / 60_000)
    : 0;
  // Adds the existing reminder's delay if it isn't a regular option, so that the list can show it
  // as selected. The comparison function is needed because `sort` would otherwise order the
  // numbers as text.
  const delays =
    existingReminder && !validDelays.includes(existingDelayMinutes)
      ? [...validDelays, existingDelayMinutes].sort((one, other) => one - other)
      : validDelays;
  const wantedDelayMinutes = selectedDelayMinutes ?? existingDelayMinutes;
  // The wanted delay may not be on offer: 3 minutes before departure, the default of 0 is missing
  // and the first option, 5, is used. This needs a list with at least one entry, which
  // `getPossibleDelayMinutes` returns even for a departure 40 minutes ago.
  const delayMinutes = delays.includes(wantedDelayMinutes) ? wantedDelayMinutes : delays[0]!;
  // Reminders set earlier have to be loaded before their time and state can be shown. The cleanup
  // also runs if `reminderId` changes, and then clears the choice stored under the previous id.
  useEffect(() => {
    unawaited(reminders.loadReminders(), "planned departures");
    return () => unawaited(departureReminders.clearDepartureChosenInDialog(reminderId), "departure plan");
  }, [departureReminders, reminders, reminderId]);
  const formatTime = (at: number) => createFormatterForGivenTime(at).formatHour;

  const toggleReminder = async (notificationType: NotificationType) => {
    departureReminders.setDepartureChosenInDialog(departure, delayMinutes);
    // Read before toggling, which changes the answer. The dialog closes only if a notification has
    // really been switched on; it stays open after one is cancelled or couldn't be set, and for
    // the other types.
    const wasSet = reminders.isReminderSet(reminderId, notificationType);
    await reminders.toggleReminder(reminderId, notificationType);
    if (notificationType === "notification" && !wasSet && reminders.isReminderSet(reminderId, notificationType))
      close();
  };
  const changeDelay = (minutes: number) => {
    setSelectedDelayMinutes(minutes);
    // Passes on `minutes` and not `delayMinutes`, which keeps the old value until the next render.
    departureReminders.setDepartureChosenInDialog(departure, minutes);
    unawaited(reminders.rescheduleReminder(reminderId), "departures");
  };
  return (
    <KuvoDialog
      title="Departure notification"
      badge={{ icon: mdiAirplaneClock }}
      closesOnOutsideTap={false}
      onClose={close}
      actions={<Button onClick={() => close()}>Close</Button>}
    >
      <SelectRow
        label={`Leave at ${formatTime(departure.departureTime + delayMinutes * 60_000)}`}
        value={delayMinutes}
        options={delays.map((minutes) => [minutes, formatDelay(minutes)] as const)}
        onChange={changeDelay}
        help="Be aware that the restock time calculation might not be exact. You can shift your notification earlier or later here"
      />
      <div className="k-line" style={{ justifyContent: "center", marginTop: 16 }}>
        {allNotificationTypes.map((notificationType) => (
          <ReminderToggle
            key={notificationType}
            notificationType={notificationType}
            isSet={reminders.isReminderSet(reminderId, notificationType)}
            accessibleName={`${reminders.isReminderSet(reminderId, notificationType) ? "Cancel" : "Set"} boarding call ${notificationType}`}
            caption
            onTap={() => unawaited(toggleReminder(notificationType), "departure")}
          />
        ))}
      </div>
    </KuvoDialog>
  );
});
export default DelayedTravelDialog;
