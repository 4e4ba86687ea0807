import * as mdi from "@mdi/js";
import { find } from "../../config/registry.ts";
import type { OutsideServiceName } from "../../platform/outside_service_names.ts";
import { platform } from "../../platform/platform.ts";
import { getGameUrl } from "../../services/open_link.ts";
import { isOnGameSite } from "./game_address.ts";
import type { TabDetails } from "./tab_details.ts";

/** The icon of a tab. Without a colour, the text colour is used. */
export interface TabIconDescription {
  svgPathData: string;
  color?: string;
  /** URL of an image that is shown instead of `svgPathData`. It comes from the user's shortcut to the same page. */
  shortcutIconUrl?: string;
}

const developerOrSupportPageColor = "var(--pink)";

/** Icons for pages whose URL contains one of the texts. The first match is used. */
const pageIcons: [icon: string, ...parts: string[]][] = [
  [mdi.mdiPistol, "sid=attack&user2ID=", "sid=getInAttack&user2ID="],
  [mdi.mdiNotebookOutline, "sid=attackLog&ID="],
  [mdi.mdiTarget, "index.php?page=hunting"],
  [mdi.mdiEmail, "messages.php", "sid=messages"],
  [mdi.mdiBell, "events.php", "sid=events"],
  [mdi.mdiMedal, "awards.php", "sid=awards"],
  [mdi.mdiCalendar, "calendar.php"],
  [mdi.mdiAccount, "profiles.php"],
  [mdi.mdiLaptop, "laptop.php", "sid=laptop"],
  [mdi.mdiChartBar, "personalstats.php", "sid=personalstats"],
  [mdi.mdiTrophy, "halloffame.php", "sid=halloffame"],
  [mdi.mdiAccountHeart, "friendlist.php", "sid=friends"],
  [mdi.mdiAccountCancel, "blacklist.php", "sid=enemies"],
  [mdi.mdiCity, "city.php", "sid=city"],
  [mdi.mdiBriefcase, "companies.php", "joblist.php", "jobs.php", "sid=jobs"],
  [mdi.mdiDumbbell, "gym.php", "sid=gym"],
  [mdi.mdiHomeCity, "properties.php", "sid=properties"],
  [mdi.mdiSchool, "education.php", "sid=education"],
  [mdi.mdiFingerprint, "crimes.php", "sid=crimes"],
  [mdi.mdiFlag, "sid=missions"],
  [mdi.mdiCrosshairsGps, "bounties.php", "sid=bounties"],
  [mdi.mdiNewspaper, "newspaper.php", "sid=newspaper"],
  [mdi.mdiHandcuffs, "jailview.php", "sid=jail"],
  [mdi.mdiHospitalBox, "hospitalview.php", "sid=hospital"],
  [mdi.mdiForum, "forums.php", "sid=forums"],
  [mdi.mdiShieldAccount, "factions.php", "sid=factions"],
  [mdi.mdiSwapHorizontal, "trade.php", "sid=trade"],
  [mdi.mdiStorefront, "bazaar.php", "sid=bazaar"],
  [mdi.mdiPackageVariantClosed, "item.php", "sid=items"],
  [mdi.mdiCart, "imarket.php", "sid=imarket", "sid=ItemMarket"],
  [mdi.mdiGavel, "amarket.php", "sid=amarket"],
  [mdi.mdiAlphaPCircle, "pmarket.php", "sid=pmarket"],
  [mdi.mdiCards, "casino.php", "sid=casino"],
  [mdi.mdiAlphaPBox, "points.php", "sid=points"],
  [mdi.mdiDelete, "dump.php", "sid=dump"],
  [mdi.mdiBank, "bank.php", "sid=bank"],
  [mdi.mdiFinance, "sid=stocks"],
  [mdi.mdiAirplane, "travelagency.php", "sid=travel"],
  [mdi.mdiFlagCheckered, "sid=racing"],
];

/** Icons of community sites, by service name. */
const communitySiteIcons: [service: OutsideServiceName, icon: string, color: string][] = [
  ["ovik", mdi.mdiChartBellCurve, "#26a69a"],
  ["zendrastats", mdi.mdiChartLine, "#42a5f5"],
  ["zendraexchange", mdi.mdiHandshake, "#66bb6a"],
  ["zendraexchange_web", mdi.mdiHandshake, "#66bb6a"],
  ["arsonwarehouse", mdi.mdiWarehouse, "#ff7043"],
];

/** Matches the id of the player whom a URL attacks or whose profile the URL shows. */
const playerIdRegex = /(?:sid=(?:attack|getInAttack)&user2ID=|profiles\.php\?XID=)(\d+)/;

/** Returns a highlight colour for profiles of the app's developers, attacks on them, and the app's forum thread. */
export function getDeveloperOrSupportPageColor(url: string): string | undefined {
  const { developerIds, serviceUrls } = platform().config;
  const supportThreadUrl = serviceUrls.support_thread;
  // Allows parameters after the thread's URL, but no further digit, which would belong to another thread.
  const isSupportThread =
    supportThreadUrl !== undefined &&
    url.startsWith(supportThreadUrl) &&
    !/^\d/.test(url.slice(supportThreadUrl.length));
  return isSupportThread || developerIds.includes(Number(playerIdRegex.exec(url)?.[1]))
    ? developerOrSupportPageColor
    : undefined;
}

const isGameHome = (url: string) =>
  [getGameUrl("").slice(0, -1), getGameUrl(""), getGameUrl("index.php")].includes(url);

/** Returns the icon of a tab. `tab` is undefined if the tab was closed before its icon was drawn. */
export function getTabIcon(tab: TabDetails | undefined): TabIconDescription {
  if (!tab) return { svgPathData: mdi.mdiAlertCircle };
  const { url } = tab;
  if (tab.isChainingBrowser) return { svgPathData: mdi.mdiLinkVariant, color: "var(--red)" };
  const [pageIcon] = pageIcons.find(([, ...parts]) => parts.some((part) => url.includes(part))) ?? [];
  if (pageIcon) return { svgPathData: pageIcon, color: getDeveloperOrSupportPageColor(url) };
  if (isGameHome(url)) return { svgPathData: mdi.mdiHome };
  for (const [service, svgPathData, color] of communitySiteIcons) {
    const address = platform().config.serviceUrls[service]?.replace(/^https?:\/\//, "");
    if (address && url.includes(address)) return { svgPathData, color };
  }
  if (!isOnGameSite(url)) return { svgPathData: mdi.mdiEarth };
  const shortcuts = find("ShortcutsProvider")?.allShortcuts ?? [];
  const shortcut = shortcuts.find(
    ({ originalName, url: shortcutUrl }) => originalName !== "Home" && shortcutUrl !== "" && url.includes(shortcutUrl),
  );
  return { svgPathData: mdi.mdiAlphaKCircle, shortcutIconUrl: shortcut?.iconUrl };
}
