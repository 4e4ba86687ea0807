import type { NotificationChannel } from "../platform/notifications.ts";
import { platform } from "../platform/platform.ts";
import { prefs } from "./prefs.ts";

/**
 * A vibration pattern for all alerts. Its name is part of every channel id, because a device never changes an existing
 * channel.
 */
export interface VibrationModifier {
  name: string;
  /** Milliseconds, alternating between pause and vibration. */
  pattern: number[];
}

const vibrationModifiers: VibrationModifier[] = [
  { name: "no-vib", pattern: [0] },
  { name: "short", pattern: [0, 400] },
  { name: "medium", pattern: [0, 400, 400, 400, 400] },
  { name: "long", pattern: [0, 400, 400, 600, 400, 800, 400, 1000] },
];

const redLedColor = 0xffff0000;
const springBoardSound = "slow_spring_board";
const seatbeltSound = "aircraft_seatbelt";
const carSound = "car_start";
const swordSound = "sword_clash";

/** What differs between channels. Some ids end in " s"; the name of such a channel usually ends in " s", too. */
type DescriptionSoundAndSuffix = [description: string, sound: string, suffix?: "s" | "s in the id only"];

const channelDescriptionsAndSounds = {
  "Alerts test": ["Alerts troubleshooting notification", springBoardSound],
  "Alerts travel": ["Automatic alerts for travel", seatbeltSound, "s"],
  "Alerts restocks": ["Automatic alerts for foreign restocks", springBoardSound],
  "Alerts abroad stay": ["Automatic reminders while staying abroad", springBoardSound],
  "Manual travel": ["Manual notifications for travel", seatbeltSound, "s"],
  "Manual flight departure": ["Manual notifications for delayed flight departure", seatbeltSound, "s"],
  "Alerts energy": ["Automatic alerts for energy", springBoardSound],
  "Manual energy": ["Manual notifications for energy", springBoardSound],
  "Alerts nerve": ["Automatic alerts for nerve", springBoardSound],
  "Manual nerve": ["Manual notifications for nerve", springBoardSound],
  "Alerts hospital": ["Automatic alerts for hospital", springBoardSound],
  "Manual hospital": ["Manual notifications for hospital", springBoardSound],
  "Manual jail": ["Manual notifications for jail", springBoardSound],
  "Manual war": ["Manual notifications for war", springBoardSound],
  "Manual race start": ["Manual notifications for race start", carSound],
  "Alerts drugs": ["Automatic alerts for drugs", springBoardSound],
  "Manual drugs": ["Manual notifications for drugs", springBoardSound],
  "Alerts racing": ["Automatic alerts for racing", carSound],
  "Alerts messages": ["Automatic alerts for messages", springBoardSound],
  "Alerts events": ["Automatic alerts for events", springBoardSound],
  "Alerts trades": ["Automatic alerts for trades", springBoardSound],
  "Alerts loot": ["Automatic alerts for loot", swordSound, "s"],
  "Manual loot": ["Manual notifications for loot", swordSound],
  "Manual life": ["Manual notifications for life", springBoardSound],
  "Alerts life": ["Automatic alerts for life", springBoardSound],
  "Alerts medical": ["Automatic alerts for medical", springBoardSound],
  "Manual medical": ["Manual notifications for medical", springBoardSound],
  "Alerts booster": ["Automatic alerts for booster", springBoardSound],
  "Manual booster": ["Manual notifications for booster", springBoardSound],
  "Alerts stale user": ["Automatic alerts for inactivity", springBoardSound],
  "Alerts refills": ["Automatic alerts for refills", springBoardSound],
  "Alerts stocks": ["Automatic alerts for stocks", springBoardSound],
  "Alerts assists": ["Automatic alerts for assists", swordSound, "s"],
  "Alerts retals": ["Automatic alerts for retals", swordSound, "s"],
  "Manual chain": ["Manual notifications for chain", springBoardSound],
  "Manual scripts": ["Manual notifications for scripts", springBoardSound],
  "Alerts forums": ["Automatic alerts for forums", springBoardSound, "s in the id only"],
  "Manual webview": ["Manual notifications from browser", springBoardSound],
  "Alerts information": ["Information messages", seatbeltSound, "s"],
} as const satisfies Record<string, DescriptionSoundAndSuffix>;

/** "Alerts ..." stands for automatic notifications, "Manual ..." mostly for reminders that the user has set. */
export type ChannelSubject = keyof typeof channelDescriptionsAndSounds;
export const allChannelSubjects = Object.keys(channelDescriptionsAndSounds) as ChannelSubject[];

/**
 * Returns the channel for a subject and vibration pattern. Pass it with every notification, so that a missing channel
 * is created.
 */
export function getChannel(subject: ChannelSubject, { name, pattern }: VibrationModifier): NotificationChannel {
  const [description, sound, suffix]: DescriptionSoundAndSuffix = channelDescriptionsAndSounds[subject];
  const baseName = `${subject} ${name}`;
  return {
    id: suffix ? `${baseName} s` : baseName,
    name: suffix === "s" ? `${baseName} s` : baseName,
    description,
    importance: "max",
    sound: `alerts/${sound}.wav`,
    vibration: pattern,
    lightColor: redLedColor,
    badge: true,
    bypassDnd: false,
  };
}

/**
 * Returns the channel for a kind of reminder that `channelDescriptionsAndSounds` doesn't list, such as "war member" or
 * "education". The device creates the channel with the first notification that uses it.
 */
export function getUnlistedReminderChannel(subject: string, vibration: VibrationModifier): NotificationChannel {
  const name = `Manual ${subject} ${vibration.name}`;
  return {
    ...getChannel("Manual energy", vibration),
    id: name,
    name,
    description: `Manual notifications for ${subject}`,
  };
}

/** Returns the vibration pattern with this name. An empty name means the user's choice, an unknown name "medium". */
export async function getNotificationChannelsModifiers(patternName = ""): Promise<VibrationModifier> {
  const wantedName = patternName || (await prefs.getVibrationPattern());
  return vibrationModifiers.find(({ name }) => name === wantedName) ?? vibrationModifiers[2]!;
}

const createAllChannels = (modifier: VibrationModifier) =>
  platform().notifications.createChannels(allChannelSubjects.map((subject) => getChannel(subject, modifier)));

/** Creates all channels that the device doesn't have yet. */
export async function configureNotificationChannels(patternName = "") {
  await createAllChannels(await getNotificationChannelsModifiers(patternName));
}

/** Replaces all channels, for a new vibration pattern. */
export async function rebuildNotificationChannels(patternName: string) {
  const modifier = await getNotificationChannelsModifiers(patternName);
  // Both requests are sent together, so that no other change of the pattern can come between them.
  await Promise.all([platform().notifications.deleteAllChannels(), createAllChannels(modifier)]);
}
