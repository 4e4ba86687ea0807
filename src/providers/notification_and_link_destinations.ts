/**
 * Maps everything that opens the app (notification payloads, pushes, widget links, quick actions, deep links) to the
 * page that it opens.
 */
import type { Pages } from "../config/pages.ts";
import { getPushNotificationOptions } from "../services/push_notifications.ts";
import { toHttpsUnlessConfiguredAsHttp } from "../services/secure_address.ts";
import { type ProfileNotification, profileNotifications } from "./own_status/profile_notifications.ts";
import {
  getArmouryPath,
  getTravelAlertDestination,
  type TapDestination,
  type TapDestinationSettings,
} from "./tap_destination.ts";

const createPageDestination = <N extends keyof Pages>(page: N, props: Pages[N]): TapDestination => ({ page, props });

const getAttackPath = (id: string) => `page.php?sid=attack&user2ID=${id}`;

/** Payloads without parameters, except those of the dashboard's events. */
const destinationGettersByPayload: Record<string, (choices: TapDestinationSettings) => TapDestination | null> = {
  liveTravel: (choices) => getTravelAlertDestination(choices.travelLiveActivityTapAction),
  restocks: () => createPageDestination("ForeignStockPage", {}),
  abroadStay: () => ({ game: "" }),
  "211": () => ({ game: "travelagency.php" }),
  racing: () => ({ game: "page.php?sid=racing" }),
  events: () => ({ game: "events.php#/step=all" }),
  refills: () => ({ game: "points.php" }),
  stockMarket: () => ({ section: "stockMarket" }),
  sendbird: () => ({ game: "" }),
  scriptupdate: () => createPageDestination("UserScriptsPage", {}),
};

/** Unescapes "%", "-" and "," in names and times: payloads use "-" and "," as separators. */
const unescapeSeparators = (text: string) => text.replace(/%(25|2c|2d)/gi, (escaped) => decodeURIComponent(escaped));

/**
 * Returns what opens after a tap on an alert for players who can be hit back: the list of them, or the attack page of
 * player `id` if the user has switched the list off or wants a single player's page to open directly.
 */
function getRetalAlertDestination(id: string, count: string, choices: TapDestinationSettings): TapDestination {
  const opensAttackDirectly = count === "1" && choices.singleRetaliationOpensBrowser;
  const fallback = { game: getAttackPath(id) };
  return choices.retaliationSectionEnabled && !opensAttackDirectly ? { retals: "all", fallback } : fallback;
}

/** Payloads with parameters. A pattern has to match the whole payload. */
const destinationGettersByPayloadPattern: [
  RegExp,
  (parts: string[], choices: TapDestinationSettings) => TapDestination | null,
][] = [
  [/^zendraMessageId:(\d+)$/, ([id]) => ({ game: id === "0" ? "messages.php" : `messages.php#/p=read&ID=${id}` })],
  [/^zendraTradeId:(\d+)$/, ([id]) => ({ game: id === "0" ? "trade.php" : `trade.php#step=view&ID=${id}` })],
  [/^assistId:(\d+)###assistDetails:.*$/s, ([id]) => ({ game: getAttackPath(id!) })],
  [/^lootId:(\d+)###bulkDetails:.*$/s, ([id]) => ({ game: getAttackPath(id!) })],
  [/^retalId:(\d+)###retalsNumber:(.*)$/s, ([id, count], choices) => getRetalAlertDestination(id!, count!, choices)],
  [/^forums###([\w&=/-]*)$/, ([thread]) => ({ game: thread ? `forums.php#/p=threads&t=${thread}` : "forums.php" })],
  // A chat message opens the game's home page, as every page of the game shows the chats.
  [/^\{"channelUrl":.*\}$/s, () => ({ game: "" })],
  [/^300-(\d+)-\d+-#[hj]#$/, ([id]) => ({ game: getAttackPath(id!) })],
  [/^400-(\d+)$/, ([id]) => ({ game: getAttackPath(id!) })],
  [
    /^499-(\d+(?:,\d+)*)-([^-]*)-([^-]*)$/,
    ([ids, names, time]) => ({
      lootRangersAttack: {
        ids: ids!.split(","),
        names: names!.split(",").map(unescapeSeparators),
        note: time ? `Attacks due to commence at ${unescapeSeparators(time)}!` : "The attack is under way!",
      },
    }),
  ],
  [/^\d+##-88-##(https?:\/\/\S+)$/, ([url]) => ({ url: toHttpsUnlessConfiguredAsHttp(url!) })],
];

/** Returns the destination of a tapped notification. Null opens the app without a page. */
export function getPayloadDestination(payload: string, choices: TapDestinationSettings): TapDestination | null {
  // The payload of a reminder on the dashboard, and of the cloud's alert for the same event, is the event's name.
  if (Object.hasOwn(profileNotifications, payload))
    return profileNotifications[payload as ProfileNotification].getTapDestination(choices);
  if (Object.hasOwn(destinationGettersByPayload, payload)) return destinationGettersByPayload[payload]!(choices);
  for (const [payloadPattern, getDestination] of destinationGettersByPayloadPattern) {
    const match = payloadPattern.exec(payload);
    if (match) return getDestination(match.slice(1), choices);
  }
  return null;
}

/**
 * Returns the destination of an opened push: the same as for the notification that this push shows in the foreground.
 */
export const getPushDestination = (
  data: Record<string, string>,
  choices: TapDestinationSettings,
): TapDestination | null =>
  getPayloadDestination(getPushNotificationOptions(data, { name: "", pattern: [] }).payload, choices);

const gamePathsByQuickAction: Record<string, string> = {
  open_zendra: "",
  open_gym: "gym.php",
  open_crimes: "crimes.php",
  open_travel: "travelagency.php",
};

export const getQuickActionDestination = (name: string): TapDestination | null =>
  Object.hasOwn(gamePathsByQuickAction, name) ? { game: gamePathsByQuickAction[name]! } : null;

const gamePathsByWidgetAction: Record<string, string> = {
  "energy:box:clicked": "gym.php",
  "energy:clicked": "gym.php",
  "nerve:box:clicked": "crimes.php",
  "nerve:clicked": "crimes.php",
  "happy:box:clicked": "item.php#candy-items",
  "happy:clicked": "item.php#candy-items",
  "life:box:clicked": "item.php#medical-items",
  "life:clicked": "item.php#medical-items",
  "messages:clicked": "messages.php",
  "events:clicked": "events.php#/step=all",
  "racing:clicked": "page.php?sid=racing",
  "travel:clicked": "travelagency.php",
  "chain:box:clicked": "factions.php?step=your",
  "status:clicked": "",
  "blue:status:icon:clicked": "",
};

/**
 * Returns the destination of a home-screen widget's link. Parsed by regular expressions, as such links are no valid
 * URLs.
 */
export function getWidgetLinkDestination(link: string, choices: TapDestinationSettings): TapDestination | null {
  const action = /^kuvoWidget:\/\/(.+)$/i.exec(link)?.[1] ?? "";
  const cooldownKind = /^(drug|medical|booster):clicked$/.exec(action)?.[1];
  if (cooldownKind) {
    const tab = cooldownKind === "medical" ? cooldownKind : `${cooldownKind}s`;
    return {
      game:
        choices.appwidgetCooldownTapOpenBrowserDestination === "faction"
          ? getArmouryPath(tab)
          : `item.php#${tab}-items`,
    };
  }
  if (action === "shortcuts:clicked") return createPageDestination("ShortcutsPage", {});
  return Object.hasOwn(gamePathsByWidgetAction, action) ? { game: gamePathsByWidgetAction[action]! } : null;
}

/**
 * Returns the destination of a deep link such as "zendrakuvo://travel" or
 * "zendrakuvo://settings/browser?highlight=...". Other deep links open pages of the game's website.
 */
export function getDeepLinkDestination(link: string, gameSite: string): TapDestination | null {
  const [, linkTarget, host, path, query] = /^zendrakuvo:\/\/(([^/?#]*)\/?([^?#]*)\??([^#]*).*)$/is.exec(link) ?? [];
  if (linkTarget === undefined) return null;
  if (host === "travel") return { section: "travel" };
  if (host === "settings") {
    if (path!.split("/")[0] !== "browser") return { section: "settings" };
    const highlight = new URLSearchParams(query).get("highlight") ?? undefined;
    return createPageDestination("SettingsBrowserPage", { highlight });
  }
  const gameSiteUrl = new URL(gameSite);
  const targetUrl = URL.parse(/^https?:\/\//i.test(linkTarget) ? linkTarget : `${gameSiteUrl.protocol}//${linkTarget}`);
  // Opens the game's home page for other websites, as links from outside the app may only open the game's own website.
  if (!targetUrl || targetUrl.host.replace(/^www\./, "") !== gameSiteUrl.host.replace(/^www\./, ""))
    return { game: "" };
  return { url: `${gameSiteUrl.origin}${targetUrl.pathname}${targetUrl.search}${targetUrl.hash}` };
}
