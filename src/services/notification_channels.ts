import type { Channel } from "../platform/notifications.ts";
import { platform } from "../platform/platform.ts";
import { prefs } from "./prefs.ts";

/** One way to vibrate for all alerts. Its name is part of every channel id, as a device never changes a channel. */
export interface VibrationModifier {
  name: string;
  /** Milliseconds: wait, vibrate, wait, ... */
  pattern: number[];
}

const modifiers: VibrationModifier[] = [
  { name: "no-vib", pattern: [0] },
  { name: "short", pattern: [0, 400] },
  { name: "medium", pattern: [0, 400, 400, 400, 400] },
  { name: "long", pattern: [0, 400, 400, 600, 400, 800, 400, 1000] },
];

const red = 0xffff0000;
const board = "slow_spring_board";
const seatbelt = "aircraft_seatbelt";
const car = "car_start";
const sword = "sword_clash";

/** By the text that its ids begin with: description, sound, and whether ids (and names) end in " s". */
type Subject = [description: string, sound: string, mark?: "s" | "s in the id only"];

const subjects = {
  "Alerts test": ["Alerts troubleshooting notification", board],
  "Alerts travel": ["Automatic alerts for travel", seatbelt, "s"],
  "Alerts restocks": ["Automatic alerts for foreign restocks", board],
  "Alerts abroad stay": ["Automatic reminders while staying abroad", board],
  "Manual travel": ["Manual notifications for travel", seatbelt, "s"],
  "Manual flight departure": ["Manual notifications for delayed flight departure", seatbelt, "s"],
  "Alerts energy": ["Automatic alerts for energy", board],
  "Manual energy": ["Manual notifications for energy", board],
  "Alerts nerve": ["Automatic alerts for nerve", board],
  "Manual nerve": ["Manual notifications for nerve", board],
  "Alerts hospital": ["Automatic alerts for hospital", board],
  "Manual hospital": ["Manual notifications for hospital", board],
  "Manual jail": ["Manual notifications for jail", board],
  "Manual war": ["Manual notifications for war", board],
  "Manual race start": ["Manual notifications for race start", car],
  "Alerts drugs": ["Automatic alerts for drugs", board],
  "Manual drugs": ["Manual notifications for drugs", board],
  "Alerts racing": ["Automatic alerts for racing", car],
  "Alerts messages": ["Automatic alerts for messages", board],
  "Alerts events": ["Automatic alerts for events", board],
  "Alerts trades": ["Automatic alerts for trades", board],
  "Alerts loot": ["Automatic alerts for loot", sword, "s"],
  "Manual loot": ["Manual notifications for loot", sword],
  "Manual life": ["Manual notifications for life", board],
  "Alerts life": ["Automatic alerts for life", board],
  "Alerts medical": ["Automatic alerts for medical", board],
  "Manual medical": ["Manual notifications for medical", board],
  "Alerts booster": ["Automatic alerts for booster", board],
  "Manual booster": ["Manual notifications for booster", board],
  "Alerts stale user": ["Automatic alerts for inactivity", board],
  "Alerts refills": ["Automatic alerts for refills", board],
  "Alerts stocks": ["Automatic alerts for stocks", board],
  "Alerts assists": ["Automatic alerts for assists", sword, "s"],
  "Alerts retals": ["Automatic alerts for retals", sword, "s"],
  "Manual chain": ["Manual notifications for chain", board],
  "Manual scripts": ["Manual notifications for scripts", board],
  "Alerts forums": ["Automatic alerts for forums", board, "s in the id only"],
  "Manual webview": ["Manual notifications from browser", board],
  "Alerts information": ["Information messages", seatbelt, "s"],
} as const satisfies Record<string, Subject>;

export type ChannelSubject = keyof typeof subjects;
export const channelSubjects = Object.keys(subjects) as ChannelSubject[];

/** The channel of that subject for one vibration. Give it to every notification: a missing channel is made from it. */
export function channelOf(subject: ChannelSubject, { name, pattern }: VibrationModifier): Channel {
  const [description, sound, mark]: Subject = subjects[subject];
  const plain = `${subject} ${name}`;
  return {
    id: mark ? `${plain} s` : plain,
    name: mark === "s" ? `${plain} s` : plain,
    description,
    importance: "max",
    sound: `alerts/${sound}.wav`,
    vibration: pattern,
    lightColor: red,
    badge: true,
    bypassDnd: false,
  };
}

/** Of a reminder so rare that the device makes its channel only with the first one: "war member", "education". */
export function rareChannelOf(subject: string, vibration: VibrationModifier): Channel {
  const name = `Manual ${subject} ${vibration.name}`;
  return {
    ...channelOf("Manual energy", vibration),
    id: name,
    name,
    description: `Manual notifications for ${subject}`,
  };
}

/** The vibration of that name; without one, the player's choice. */
export async function getNotificationChannelsModifiers(mod = ""): Promise<VibrationModifier> {
  const wanted = mod || (await prefs.getVibrationPattern());
  return modifiers.find(({ name }) => name === wanted) ?? modifiers[2]!;
}

const createAll = (modifier: VibrationModifier) =>
  platform().notifications.createChannels(channelSubjects.map((subject) => channelOf(subject, modifier)));

/** Creates all channels, which keeps those that are there. */
export async function configureNotificationChannels(mod = "") {
  await createAll(await getNotificationChannelsModifiers(mod));
}

/** Makes the channels anew for another vibration. */
export async function rebuildNotificationChannels(mod: string) {
  const modifier = await getNotificationChannelsModifiers(mod);
  // Sent in one go and carried out in this order, so that no other change of the vibration comes between them.
  await Promise.all([platform().notifications.deleteChannels(), createAll(modifier)]);
}
