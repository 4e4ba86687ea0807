/*
 * Maps the key of a status icon to a drawing. A key with its own entry in the first table gets a
 * single icon, coloured if the entry names a tone. Other keys are matched by number to a series of
 * five, whose icon is drawn with ticks for the level. Whatever fits neither gets a fallback icon,
 * so an unlisted key still shows something.
 */
import {
  mdiAccountGroup,
  mdiBank,
  mdiBankCheck,
  mdiBiohazard,
  mdiBookOpenPageVariant,
  mdiBriefcaseAccount,
  mdiCarSports,
  mdiCash100,
  mdiCrosshairsGps,
  mdiFingerprint,
  mdiFlagCheckered,
  mdiFlash,
  mdiHandshake,
  mdiHeartBroken,
  mdiHomeAlert,
  mdiHospitalBox,
  mdiIslandVariant,
  mdiMedicalBag,
  mdiNeedle,
  mdiPill,
  mdiRadioactive,
  mdiSafe,
  mdiSchool,
  mdiShieldSword,
  mdiStarCircle,
  mdiStarCircleOutline,
  mdiSwordCross,
  mdiTrendingUp,
  mdiViewColumn,
} from "@mdi/js";
import type { IconKey } from "../../models/profile/zendra_icons.ts";
import type { ThemeColorName } from "../common/badge.tsx";
import { Icon } from "../common/icon.tsx";
import { IconWithLevelTicksBelow } from "./icon_with_level.tsx";

/**
 * Status icons that don't belong to `statusIconLevelSeries`. They are coloured only if something waits for the user or
 * has gone wrong.
 */
const statusIconsWithoutLevels: Partial<Record<IconKey, [path: string, tone?: ThemeColorName]>> = {
  icon3: [mdiStarCircleOutline],
  icon4: [mdiStarCircle],
  icon12: [mdiHeartBroken, "red"],
  icon13: [mdiCrosshairsGps, "red"],
  icon15: [mdiHospitalBox, "red"],
  icon16: [mdiViewColumn, "brown"],
  icon17: [mdiCarSports],
  icon18: [mdiFlagCheckered, "green"],
  icon20: [mdiSchool, "green"],
  icon29: [mdiBank],
  icon30: [mdiBankCheck, "green"],
  icon31: [mdiIslandVariant],
  icon32: [mdiSafe],
  icon33: [mdiCash100, "orange"],
  icon37: [mdiHandshake],
  icon68: [mdiBookOpenPageVariant],
  icon75: [mdiShieldSword, "red"],
  icon76: [mdiSwordCross, "red"],
  icon78: [mdiHomeAlert],
  icon79: [mdiHomeAlert, "orange"],
  icon80: [mdiHomeAlert, "red"],
  icon81: [mdiAccountGroup],
  icon83: [mdiBriefcaseAccount],
  icon84: [mdiTrendingUp, "green"],
  icon85: [mdiFingerprint],
  icon86: [mdiFingerprint, "green"],
};

/** Series of five icons for growing amounts of the same thing. `first` is the number of the series' first icon. */
const statusIconLevelSeries: [first: number, path: string][] = [
  [39, mdiFlash],
  [44, mdiMedicalBag],
  [49, mdiPill],
  [57, mdiNeedle],
  [63, mdiRadioactive],
];

/** Draws one of the game's status icons. */
export function StatusIcon({ id }: { id: IconKey }) {
  // The single icons are looked up first, so an entry there would win over a series that covers
  // the same number.
  const singleIcon = statusIconsWithoutLevels[id];
  // A tone such as "red" becomes the class "k-red". Without a tone the class stays undefined and
  // the icon keeps its normal colour.
  if (singleIcon) return <Icon path={singleIcon[0]} className={singleIcon[1] && `k-${singleIcon[1]}`} />;
  // Cuts off the four letters of "icon", so "icon46" gives 46.
  const iconNumber = Number(id.slice(4));
  // Each series covers five numbers from its first one, so 44 stands for 44 to 48. The ranges must
  // not overlap, because `find` takes the first match. Numbers in a gap, such as 54, match no
  // series.
  const iconSeries = statusIconLevelSeries.find(([first]) => iconNumber >= first && iconNumber < first + 5);
  // The level counts from 1: icon 46 in the series from 44 gives 46 - 44 + 1 = 3, and icon 48
  // gives 5.
  return iconSeries ? (
    <IconWithLevelTicksBelow path={iconSeries[1]} level={iconNumber - iconSeries[0] + 1} />
  ) : (
    <Icon path={mdiBiohazard} />
  );
}
