import { find, the } from "../../config/registry.ts";
import type { Alarm, ScheduledNotification } from "../../platform/notifications.ts";
import { platform } from "../../platform/platform.ts";
import { isFailure } from "../../platform/platform_error.ts";
import { clock } from "../../utils/clock.ts";
import { errorText } from "../../utils/log.ts";
import { overReload } from "../../utils/over_reload.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { playerTime } from "../player_time.ts";
import { tellAlertSet } from "./alert_places.ts";

/** A reminder as the host takes it. */
export type MadeReminder = ScheduledNotification | Alarm;

interface HeldReminder {
  /** In toasts: "Energy notification". */
  name: string;
  made: MadeReminder;
  /** False: the player has cancelled it. */
  isWanted: boolean;
}

const held = overReload<HeldReminder[]>("kuvo_heldReminders");
const allHeld = () => held.get() ?? [];

const keyOf = (made: MadeReminder) => ("kind" in made ? made.id : `${made.purpose} ${made.id}`);

export const setReminder = (made: MadeReminder) =>
  "kind" in made ? platform().alarms.set(made) : platform().notifications.schedule(made);

const cancelReminder = (made: MadeReminder) =>
  "kind" in made ? platform().alarms.cancel(made.id) : platform().notifications.cancel(made.purpose, made.id);

const carryOut = ({ made, isWanted }: HeldReminder) => (isWanted ? setReminder(made) : cancelReminder(made));

function keep(one: HeldReminder) {
  held.set([...allHeld().filter(({ made }) => keyOf(made) !== keyOf(one.made)), one]);
}

/** What the player has tapped meanwhile stays. */
function forget(one: HeldReminder) {
  const done = JSON.stringify(one);
  held.set(allHeld().filter((other) => JSON.stringify(other) !== done));
}

/** The line may have died unseen: should the page end before the host has answered, the next one sends it again. */
export async function sendReminder(one: HeldReminder) {
  keep(one);
  try {
    await carryOut(one);
  } finally {
    forget(one);
  }
}

/** Nothing reaches the host now. */
export const lineIsCut = () => find("PageLink")?.state.value === "lost";

/** What the player tapped while the line is cut. A phone may drop the page before it is back: the next one sends it, too. */
export function holdReminder(one: HeldReminder) {
  keep(one);
  const deed = one.isWanted ? "set" : "cancelled";
  showToast({ text: `${one.name} will be ${deed} once your computer answers`, about: one.name, seconds: 5 });
}

/** From now on, whenever the host answers: also what the page before this one held. */
export function sendHeldReminders() {
  find("PageLink")?.state.listen((state) => {
    if (state === "open" || state === "restarted") for (const one of allHeld()) unawaited(send(one), "held reminder");
  });
}

async function send(one: HeldReminder) {
  const { name, made, isWanted } = one;
  const isOurs = made.reminder?.player === the("UserController").playerId;
  const time = playerTime(made.at).formatHourWithDaysElapsed();
  let fault = isWanted && made.at <= clock.now() ? `it was due at ${time}, before your computer answered` : null;
  try {
    if (isOurs && fault === null) await carryOut(one);
  } catch (error) {
    // The line is cut again.
    if (isFailure(error, "timeout") || isFailure(error, "gone")) return;
    fault = errorText(error);
  }
  // Only now, as this page may end before the answer.
  forget(one);
  if (!isOurs) return;
  const say = (text: string, color: number) => ({ text: `${name} ${text}`, about: name, color, seconds: 6 });
  if (fault !== null) showToast(say(`not ${isWanted ? "set" : "cancelled"}: ${fault}`, toastColors.red));
  else if (!isWanted) showToast(say("cancelled!", toastColors.orange));
  else tellAlertSet("kind" in made ? made.kind : "notification", say(`set for ${time}`, toastColors.green));
}
