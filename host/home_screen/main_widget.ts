/*
 * Turns one reply of the game into the flat set of keys and values that the main widget displays.
 * `getMainWidgetValues` joins the results of several helpers, each of which handles one part of
 * the reply, such as status, bars or cooldowns. `requireValue` throws at the first missing number
 * or text that the widget can't do without, so the caller gets either a full set or an error.
 * Nothing is saved here, and the only outside state is the clock, from which remaining times are
 * worked out.
 */
import type { AppWidgetApiModel } from "../../src/models/appwidget/appwidget_api_model.ts";
import type { TimeFormatSetting, TimeZoneSetting } from "../../src/models/clock_settings.ts";
import type { IconKey } from "../../src/models/profile/zendra_icons.ts";
import { Shortcut } from "../../src/models/shortcuts/shortcut.ts";
import type { WidgetValues } from "../../src/platform/home_widgets.ts";
import { countryCheck, getTravelDirection, homeCity } from "../../src/services/player_location.ts";
import { getShortcutAddress } from "../../src/services/shortcut_address.ts";
import { TimeFormatter } from "../../src/services/time_formatter.ts";
import { formatHoursAndMinutes, getLandingMs } from "../../src/services/travel/flights.ts";
import { clock } from "../../src/utils/clock.ts";
import { msToClampedDate } from "../../src/utils/days.ts";
import { type JsonValue, listOrUndefined, objectOrUndefined, readJsonObject } from "../../src/utils/exact_json.ts";

/** How the user wants times to be displayed. */
export interface TimeDisplaySettings {
  timeFormat: TimeFormatSetting;
  timeZone: TimeZoneSetting;
}

/**
 * At least this many slots are written, even with fewer shortcuts stored, so that slots of removed
 * shortcuts are emptied.
 */
const minShortcutSlots = 9;
/**
 * Used just for the outbound flight text, where the time needs room too. Hospital and visiting
 * texts keep the full name.
 */
const shortCountryNames: Record<string, string> = {
  "Cayman Islands": "Cayman",
  "South Africa": "S. Africa",
  "United Kingdom": "UK",
};
/** Key, label and first icon number of each cooldown. Higher levels have the icons that follow. */
const cooldownKinds = [
  ["drug", "Drug", 49],
  ["medical", "Medical", 44],
  ["booster", "Booster", 39],
] as const;
/**
 * Must stay in ascending order, because the first milestone above the chain count is taken as the
 * next goal.
 */
const chainMilestones = [10, 25, 50, 100, 250, 500, 1000, 2500, 5000, 10_000, 25_000, 50_000, 100_000];
/**
 * Must stay in descending order, because the first unit that isn't larger than the amount is
 * taken.
 */
const moneyUnits = [
  [1e12, "T"],
  [1e9, "B"],
  [1e6, "M"],
  [1e3, "K"],
] as const;

/**
 * Rejects null alone. Zero and empty text pass, as they are normal values: a player at home has a
 * landing time of 0.
 */
function requireValue<T>(value: T | null, name: string): T {
  if (value === null) throw new Error(`The reply has no ${name}`);
  return value;
}

/** Formats a duration: "45m", "02h 05m". */
const formatDuration = (ms: number) => formatHoursAndMinutes(ms).replace(/^00h /, "");

/**
 * Returns the user's status as a short text with the remaining time, such as "UK in 02h 05m", its colour and a travel
 * icon. Without `travel`, the widget keeps its former icon.
 */
function getStatusValues({ status, travel }: AppWidgetApiModel): WidgetValues {
  const description = requireValue(status.description, "status");
  const country = countryCheck(description, status.state);
  // Worked out for every status, so a reply without a landing time is refused even if the player
  // isn't flying. The result goes into flight texts only.
  const flightTimeLeft = formatDuration(
    getLandingMs({ timestamp: requireValue(travel.timestamp, "landing") }) - clock.now(),
  );
  // Negative once the end has passed, for example when `until` is 0. That does no harm to texts
  // without a remaining time, such as "Visiting Mexico".
  const remainingMs = requireValue(status.until, "end of the status") * 1000 - clock.now();
  const travelDirection = getTravelDirection(description);
  const commonValues = { country, status_color: requireValue(status.color, "status colour") };
  // Without an icon, the key `travel` is left out altogether instead of being set to undefined.
  const createValues = (text: string, travelIcon?: string) => ({
    ...commonValues,
    status: text,
    ...(travelIcon && { travel: travelIcon }),
  });
  // Flights back belong to this branch as well. The order of its checks matters: a return flight
  // comes first, then any status that isn't red, so that what follows deals with red ones only.
  if (country.includes(homeCity)) {
    if (travelDirection === "returning") return createValues(`${homeCity} in ${flightTimeLeft}`, "left");
    if (status.color !== "red") return createValues(description, "no");
    // A red status together with at least one second of flight left means that the player is being
    // flown home, so the landing time replaces the end of the hospital stay.
    if ((travel.timeLeft ?? 0) >= 1) return createValues(`Repatriated in ${flightTimeLeft}`, "left");
    // Other red statuses keep their description. The time keeps its hours here, as in "Hospital
    // for 00h 40m", whereas the text for a hospital abroad drops "00h".
    const isInHospitalOrJail = status.state === "Hospital" || status.state === "Jail";
    return createValues(
      isInHospitalOrJail ? `${status.state} for ${formatHoursAndMinutes(remainingMs)}` : description,
      "no",
    );
  }
  if (status.state === "Hospital") return createValues(`Hospital in ${country}: ${formatDuration(remainingMs)}`);
  if (travelDirection === "outbound")
    return createValues(`${shortCountryNames[country] ?? country} in ${flightTimeLeft}`, "right");
  return status.state === "Abroad" ? createValues(`Visiting ${country}`, "visiting") : createValues(description);
}

/**
 * A race in progress wins if both icons are present. An empty icon text counts as no icon.
 */
function getRaceValues(icons: AppWidgetApiModel["icons"]): WidgetValues {
  if (icons?.icon17) return { racing: "in_progress", racing_string: icons.icon17 };
  if (icons?.icon18) return { racing: "completed", racing_string: icons.icon18 };
  return { racing: "none", racing_string: "" };
}

/**
 * Accepts entries as a list or as an object with one key per entry. Anything else counts as 0, so
 * missing messages or events don't make the reply incomplete.
 */
const countEntries = (list: JsonValue | undefined) =>
  listOrUndefined(list)?.length ?? objectOrUndefined(list)?.size ?? 0;

function getBarValues(reply: AppWidgetApiModel): WidgetValues {
  const values: WidgetValues = {};
  // Each name is both the field in the reply and the start of the widget's keys. Energy and nerve
  // read "80/150", while happy and life show just "80".
  for (const name of ["energy", "nerve", "happy", "life"] as const) {
    const currentValue = requireValue(reply[name].current, name);
    const maxValue = requireValue(reply[name].maximum, name);
    values[`${name}_current`] = currentValue;
    values[`${name}_max`] = maxValue;
    values[`${name}_text`] =
      name === "energy" || name === "nerve" ? `${currentValue}/${maxValue}` : String(currentValue);
  }
  return values;
}

function getChainValues({ chain }: AppWidgetApiModel): WidgetValues {
  // The goal must be greater than the count: 10 gives 25, not 10. From 100,000 on no milestone is
  // greater, so the last one stays.
  const chainCount = requireValue(chain.current, "chain");
  return {
    chain_current: chainCount,
    chain_max: chainMilestones.find((milestone) => milestone > chainCount) ?? chainMilestones.at(-1)!,
    chain_text: requireValue(chain.cooldown, "chain's cooldown") < 1 ? String(chainCount) : "COOLDOWN",
  };
}

/** Formats an amount of money: "$999", "$1.5K", "$10K", "$2.5M". */
function formatMoney(money: number): string {
  const [unit, letter] = moneyUnits.find(([unit]) => money >= unit) ?? [1, ""];
  // Plain dollars have no decimals, and neither have thousands from 10,000 on: 1500 gives "$1.5K",
  // 10,000 gives "$10K". Larger units keep one decimal, as in "$2.5M".
  const hasNoDecimals = unit === 1 || (unit === 1e3 && money >= 10_000);
  return `$${(money / unit).toFixed(hasNoDecimals ? 0 : 1)}${letter}`;
}

/** Describes a cooldown: "Drug cooldown: 16:40 LT, in 02h 35m". */
function describeCooldown(name: string, seconds: number, { timeFormat, timeZone }: TimeDisplaySettings): string {
  if (seconds <= 0) return `No ${name.toLowerCase()} cooldown`;
  const ms = seconds * 1000;
  const end = new TimeFormatter(msToClampedDate(clock.now() + ms), timeFormat, timeZone);
  // From 24 hours on, the time of day alone would be ambiguous, so the weekday is added.
  const day = seconds < 86_400 ? "" : ` ${end.formatDayWeek}`;
  return `${name} cooldown: ${end.formatHour}${day}, in ${seconds < 60 ? "a few seconds" : formatHoursAndMinutes(ms)}`;
}

function getCooldownValues(
  { cooldowns: remainingSeconds, icons }: AppWidgetApiModel,
  timeSettings: TimeDisplaySettings,
): WidgetValues {
  const iconTexts = requireValue(icons, "icons");
  const values: WidgetValues = {};
  for (const [key, name, firstIconNumber] of cooldownKinds) {
    // The level comes from the icons, the time from the cooldowns. Level 1 has the first icon
    // number itself, so for drugs icon 52 is 49 + 4 - 1, which gives level 4. Without a matching
    // icon the level is 0.
    const level = [1, 2, 3, 4, 5].find((level) => iconTexts[`icon${firstIconNumber + level - 1}` as IconKey] !== null);
    values[`${key}_level`] = level ?? 0;
    values[`${key}_string`] = describeCooldown(
      name,
      requireValue(remainingSeconds[key], `${key} cooldown`),
      timeSettings,
    );
  }
  return values;
}

function getShortcutValues(
  { playerId, faction, job }: AppWidgetApiModel,
  storedShortcuts: readonly string[],
): WidgetValues {
  const ids = { playerId: playerId ?? 0, factionId: faction.factionId ?? 0, companyId: job.companyId ?? 0 };
  // Errors in reading a stored shortcut aren't caught here, so they would stop the whole set of
  // values, not just one slot.
  const shortcuts = storedShortcuts.map((text) => Shortcut.fromJson(readJsonObject(text)));
  const values: WidgetValues = { shortcuts_number: shortcuts.length };
  // Slots are numbered from 1. With 2 shortcuts, slots 3 to 9 become empty; with 12, all 12 are
  // written.
  for (let index = 0; index < Math.max(shortcuts.length, minShortcutSlots); index++) {
    const shortcut = shortcuts[index];
    values[`shortcut${index + 1}_name`] = shortcut?.nickname ?? "";
    values[`shortcut${index + 1}_url`] = shortcut ? getShortcutAddress(shortcut, ids) : "";
  }
  return values;
}

/**
 * Returns all values of the main widget. Throws if the response is incomplete; the widget then keeps its former values.
 */
export const getMainWidgetValues = (
  reply: AppWidgetApiModel,
  timeSettings: TimeDisplaySettings,
  storedShortcuts: readonly string[],
): WidgetValues => ({
  ...getStatusValues(reply),
  ...getRaceValues(reply.icons),
  messages: countEntries(reply.messages),
  events: countEntries(reply.events),
  ...getBarValues(reply),
  ...getChainValues(reply),
  money: formatMoney(requireValue(reply.moneyOnhand, "money")),
  ...getCooldownValues(reply, timeSettings),
  ...getShortcutValues(reply, storedShortcuts),
});
