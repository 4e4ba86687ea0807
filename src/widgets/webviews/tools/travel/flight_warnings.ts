/*
 * Turns the user's bars, cash and cooldowns into warnings to show before a flight. Helpers compare
 * one value each with a threshold from the settings and return a text, or `undefined` if there is
 * nothing to warn about. `getFlightWarningGroups` pairs these texts with a setting, an icon and
 * links, then drops the entries that have no text or whose setting is off. Values that are still
 * unknown lead to no warning.
 */
import { mdiCash, mdiDumbbell, mdiFingerprint, mdiFlash, mdiHeart, mdiPill } from "@mdi/js";
import { the } from "../../../../config/registry.ts";
import type { BarsStatusCooldownsModel } from "../../../../models/chaining/bars_status_cooldowns_model.ts";
import type { PersonalBars } from "../../../../models/profile/shared_blocks.ts";
import { formatBigNumbers } from "../../../../utils/numbers.ts";

/** The settings that switch the warnings before a flight on and off. */
export const flightWarningSettingNames = [
  "travelEnergyExcessWarning",
  "travelNerveExcessWarning",
  "travelLifeExcessWarning",
  "travelWalletMoneyWarning",
  "travelDrugCooldownWarning",
  "travelBoosterCooldownWarning",
] as const;

/**
 * A warning before a flight, e.g. about energy that would be wasted, with links to the game's pages where the user can
 * act on it.
 */
export interface FlightWarning {
  /**
   * Also the key under which `createWarnings` looks up whether the user wants this warning, so it
   * must name a switch in the settings.
   */
  settingName: (typeof flightWarningSettingNames)[number];
  icon: string;
  text: string;
  links: { name: string; path: string }[];
}

const armouryPath = "factions.php?step=your&type=1#/tab=armoury&start=0";
/**
 * Cuts off rather than rounds to the nearest ten, so 79 becomes 70. The checks and the texts both
 * use the result, which keeps the shown percentage equal to the one applied.
 */
const roundDownToTens = (percent: number) => Math.trunc(percent / 10) * 10;
/**
 * Multiplies both sides instead of dividing, so a maximum of 0 can't cause a division by zero.
 * Reaching the percentage exactly counts: 75 of 150 has reached 50.
 */
const hasReachedPercent = ({ current, maximum }: BarValues, percent: number) => current * 100 >= maximum * percent;

interface BarValues {
  current: number;
  maximum: number;
}
/**
 * Compares with null rather than testing for truthiness, since an empty bar with 0 is a known
 * value.
 */
const getBarValuesIfKnown = (bar: PersonalBars | null): BarValues | undefined =>
  bar?.current != null && bar.maximum != null ? { current: bar.current, maximum: bar.maximum } : undefined;

/**
 * Returns a warning if a bar has reached the threshold in percent. A threshold above 100 stands for more than the
 * maximum.
 */
function getBarAtThresholdWarning(name: string, bar: BarValues | undefined, threshold: number): string | undefined {
  const roundedThreshold = roundDownToTens(threshold);
  // The switch to "more than the maximum" depends on the rounded value: 105 becomes 100 and warns
  // at a full bar, while 110 warns only above it. With a threshold of 95, a bar at 90 of 100
  // already warns, as 95 becomes 90.
  if (!bar || !(roundedThreshold > 100 ? bar.current > bar.maximum : hasReachedPercent(bar, roundedThreshold)))
    return undefined;
  return `${name} is too high (${roundedThreshold > 100 ? "> max" : `${roundedThreshold}%`})!`;
}

function getEnergyInRangeWarning(bar: BarValues | undefined): string | undefined {
  const { start, end } = the("SettingsProvider").travelEnergyRangeWarningThreshold;
  // For example, 75 and 95 become 70 and 90. Energy of 120 out of 150 is 80% and warns with "70% -
  // 90%", while 140 lies above the range and doesn't.
  const [low, high] = [roundDownToTens(start), roundDownToTens(end)];
  // An upper end above 100 lifts the limit, so energy beyond the maximum still warns.
  const hasNoUpperLimit = high > 100;
  if (!bar || !hasReachedPercent(bar, low) || (!hasNoUpperLimit && bar.current * 100 > bar.maximum * high))
    return undefined;
  return `Energy is too high (${hasNoUpperLimit ? `> ${low}%` : `${low}% - ${high}%`})!`;
}

/**
 * Returns a warning if a cooldown would end within the given hours, as the user can't take anything during a flight.
 */
function getCooldownBelowThresholdWarning(
  name: string,
  noCooldownText: string,
  cooldownSeconds: number | null,
  thresholdHours: number,
): string | undefined {
  // An unknown cooldown gives no warning. One that ends exactly at the threshold does: with 2
  // hours, 7200 seconds warn and 7201 don't.
  if (cooldownSeconds === null || cooldownSeconds > thresholdHours * 3600) return undefined;
  // Must come before the general text, which would otherwise read "0h 0m remaining". A shorter
  // cooldown such as 5400 seconds gives "1h 30m".
  if (cooldownSeconds === 0) return noCooldownText;
  return `${name} cooldown: ${Math.floor(cooldownSeconds / 3600)}h ${Math.floor((cooldownSeconds % 3600) / 60)}m remaining!`;
}

/**
 * Returns the warnings before a flight in two groups: bars and money, then cooldowns that would end during the flight.
 */
export function getFlightWarningGroups(status: BarsStatusCooldownsModel): FlightWarning[][] {
  const settings = the("SettingsProvider");
  const { moneyOnhand: cash, cooldowns } = status;
  // Leaves out the link only if the faction's ID is known to be 0. While the faction is unknown,
  // the link stays.
  const createFactionLinks = (path: string) => (status.faction?.factionId === 0 ? [] : [{ name: "Faction", path }]);
  // Keeps the order of the entries. The texts are already computed when they arrive here, so a
  // setting that is off only hides the result.
  const createWarnings = (
    all: [FlightWarning["settingName"], text: string | undefined, icon: string, links: FlightWarning["links"]][],
  ) =>
    all.flatMap(([settingName, text, icon, links]) =>
      settings[settingName] && text ? [{ settingName, text, icon, links }] : [],
    );

  const minCash = settings.travelWalletMoneyWarningThreshold;
  // Cash equal to the minimum is enough, and unknown cash isn't treated as 0.
  const isCashLow = cash !== null && cash < minCash;
  return [
    createWarnings([
      [
        "travelEnergyExcessWarning",
        getEnergyInRangeWarning(getBarValuesIfKnown(status.energy)),
        mdiDumbbell,
        [{ name: "Gym", path: "gym.php" }],
      ],
      [
        "travelNerveExcessWarning",
        getBarAtThresholdWarning(
          "Nerve",
          getBarValuesIfKnown(status.nerve),
          settings.travelNerveExcessWarningThreshold,
        ),
        mdiFingerprint,
        [{ name: "Crimes", path: "page.php?sid=crimes" }],
      ],
      [
        "travelLifeExcessWarning",
        getBarAtThresholdWarning("Life", getBarValuesIfKnown(status.life), settings.travelLifeExcessWarningThreshold),
        mdiHeart,
        [{ name: "Items", path: "item.php#medical-items" }, ...createFactionLinks(`${armouryPath}&sub=medical`)],
      ],
      [
        "travelWalletMoneyWarning",
        isCashLow ? `Low on cash! (< ${formatBigNumbers(minCash)})` : undefined,
        mdiCash,
        (status.vaultAmount ?? 0) > 0 ? [{ name: "Vault", path: "properties.php#/p=options&tab=vault" }] : [],
      ],
    ]),
    createWarnings([
      [
        "travelDrugCooldownWarning",
        getCooldownBelowThresholdWarning(
          "Drug",
          "No drugs cooldown!",
          cooldowns.drug,
          settings.travelDrugCooldownWarningThreshold,
        ),
        mdiPill,
        [{ name: "Items", path: "item.php#drugs-items" }, ...createFactionLinks(`${armouryPath}&sub=drugs`)],
      ],
      [
        "travelBoosterCooldownWarning",
        getCooldownBelowThresholdWarning(
          "Booster",
          "No booster cooldown!",
          cooldowns.booster,
          settings.travelBoosterCooldownWarningThreshold,
        ),
        mdiFlash,
        [{ name: "Items", path: "item.php" }, ...createFactionLinks(armouryPath)],
      ],
    ]),
  ];
}
