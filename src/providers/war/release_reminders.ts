import { compareStructural, reaction } from "mobx";
import { find } from "../../config/registry.ts";
import type { Member } from "../../models/faction/faction_model.ts";
import type { Status } from "../../models/profile/shared_blocks.ts";
import { getUnlistedReminderChannel } from "../../services/notification_channels.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { type ReminderContent, RemindersForEventKind } from "../notifications/reminders.ts";

const reminderSecondsAhead = 15;
const notificationColor = 0xfff44336;

/** The parts of `WarController` that the reminders need. */
interface WarControllerForReminders {
  readonly initialised: boolean;
  readonly whenLoaded: Promise<void>;
  getMember(playerId: number): Member | undefined;
}

/** Returns when a player leaves hospital or jail, in epoch seconds; 0 if they are in neither. */
export const getHospitalOrJailEndSeconds = ({ status: { state, until } }: { status: Status }): number =>
  state === "Hospital" || state === "Jail" ? (until ?? 0) : 0;

/** Time for which the game still keeps a player in hospital or jail after the announced end of the stay. */
export const actualReleaseDelaySeconds = 5;

/** Returns whether a member has left hospital or jail, although the last data from the game still show them there. */
export function isReleasedSinceUpdate(member: Member, nowSeconds: number): boolean {
  const releaseTime = getHospitalOrJailEndSeconds(member);
  return releaseTime > 0 && releaseTime + actualReleaseDelaySeconds <= nowSeconds;
}

/**
 * Creates reminders that come 15 seconds before a member leaves hospital or jail. They move when an update changes the
 * release time.
 */
export function createReleaseReminders(war: WarControllerForReminders): RemindersForEventKind {
  const getReleaseMs = (playerId: number) => {
    const member = war.getMember(playerId);
    return member ? getHospitalOrJailEndSeconds(member) * 1000 : 0;
  };

  const getContent = (playerId: number): ReminderContent => {
    const member = war.getMember(playerId);
    const name = member?.name ?? String(playerId);
    const state = member?.status.state === "Jail" ? "Jail" : "Hospital";
    const location = state.toLowerCase();
    return {
      eventName: `${name}'s ${location} release`,
      discreetName: "WT",
      title: location === "jail" ? "" : "War target",
      body: `${name} is about to be released from ${location}!`,
      payload: `300-${playerId}-${getReleaseMs(playerId)}-#${location[0]}#`,
      checkedEvent: { name: "release", from: state },
      createChannel: (vibration) => getUnlistedReminderChannel("war member", vibration),
      icon: "notification_assists",
      color: notificationColor,
    };
  };

  const reminders = new RemindersForEventKind({
    purpose: "warRelease",
    getContent,
    getEventTime: (playerId) => (war.initialised ? getReleaseMs(playerId) || null : undefined),
    getSecondsAhead: () => reminderSecondsAhead,
    hasExactTimes: true,
  });
  const syncReminders = () => unawaited(reminders.syncWithEvents, "release reminders");
  unawaited(async () => {
    await war.whenLoaded;
    reaction(
      () => [find("UserController")?.playerId, reminders.plannedReminders.map(({ subject }) => getReleaseMs(subject))],
      syncReminders,
      { equals: compareStructural, fireImmediately: true },
    );
    reminders.startFollowingSettings();
  }, "release reminders");
  return reminders;
}
