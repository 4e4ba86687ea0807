import { compareStructural, reaction } from "mobx";
import { find } from "../../config/registry.ts";
import type { Member } from "../../models/faction/faction_model.ts";
import type { Status } from "../../models/profile/shared_blocks.ts";
import { rareChannelOf } from "../../services/notification_channels.ts";
import { clock } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { type ReminderLook, Reminders, reminderChoices } from "../notifications/reminders.ts";

const secondsAhead = 15;
const red = 0xfff44336;

interface Roster {
  readonly initialised: boolean;
  readonly loaded: Promise<void>;
  memberOf(playerId: number): Member | undefined;
}

/** When hospital or jail lets them go, in seconds since the epoch; 0: they are free. */
export const releaseOf = ({ status: { state, until } }: { status: Status }): number =>
  state === "Hospital" || state === "Jail" ? (until ?? 0) : 0;

/** The game takes a moment to let somebody go. */
export const graceSeconds = 5;

/** Their time is over: they can be hit, though no update has told so yet. */
export function isOut(member: Member, now: number): boolean {
  const release = releaseOf(member);
  return release > 0 && release + graceSeconds <= now;
}

/** Tell the player shortly before a member can be hit again, and follow what each update says of them. */
export function releaseReminders(war: Roster): Reminders {
  const release = (playerId: number) => {
    const member = war.memberOf(playerId);
    return member ? releaseOf(member) * 1000 : 0;
  };

  const look = (playerId: number): ReminderLook => {
    const member = war.memberOf(playerId);
    const name = member?.name ?? String(playerId);
    const place = member?.status.state === "Jail" ? "jail" : "hospital";
    return {
      name: `${name}'s ${place} release`,
      short: "WT",
      title: place === "jail" ? "" : "War target",
      body: `${name} is about to be released from ${place}!`,
      payload: `300-${playerId}-${release(playerId)}-#${place[0]}#`,
      channel: (vibration) => rareChannelOf("war member", vibration),
      icon: "notification_assists",
      color: red,
    };
  };

  const reminders = new Reminders({
    purpose: "warRelease",
    look,
    due: (playerId) => {
      if (!war.initialised) return undefined;
      const due = release(playerId);
      return due > clock.now() ? due : null;
    },
    ahead: () => secondsAhead,
    isExact: true,
  });
  const check = () => unawaited(reminders.check, "release reminders");
  unawaited(async () => {
    await war.loaded;
    reaction(
      () => [find("UserController")?.playerId, reminders.planned.map(({ subject }) => release(subject))],
      check,
      { equals: compareStructural, fireImmediately: true },
    );
    reaction(reminderChoices, () => unawaited(reminders.planAnew, "release reminders"), { equals: compareStructural });
  }, "release reminders");
  return reminders;
}
