/** Where everything that opens the app leads: notification payloads, pushes, widget links, quick actions, deep links. */
import type { Pages } from "../config/pages.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import { appearanceOf } from "../services/push_notifications.ts";
import { secureAddress } from "../services/secure_address.ts";
import type { SettingsProvider } from "./settings_provider.ts";

export type Destination =
  /** A path of the game's website. */
  | { game: string }
  /** A whole address. */
  | { url: string }
  | { section: DrawerSection; given?: object; otherwise?: Destination }
  | { page: keyof Pages; given: object; otherwise: Destination }
  | { chain: { ids: string[]; names: string[]; note: string } }
  /** Whom the player's faction can hit back, for those who may know. */
  | { retals: "all"; otherwise: Destination }
  /** What is sold where the player is or is flying to. */
  | { stocks: "there"; otherwise: Destination };

type Choices = Pick<
  SettingsProvider,
  | "travelNotificationTapAction"
  | "travelLiveActivityTapAction"
  | "lifeNotificationTapAction"
  | "drugsNotificationTapAction"
  | "medicalNotificationTapAction"
  | "boosterNotificationTapAction"
  | "appwidgetCooldownTapOpenBrowserDestination"
  | "retaliationSectionEnabled"
  | "singleRetaliationOpensBrowser"
>;

/** A page with what it is given: a row to point at, a tab, a country. Until it is there, `otherwise` opens. */
const toPage = <N extends keyof Pages>(page: N, given: Pages[N], otherwise: Destination): Destination => ({
  page,
  given,
  otherwise,
});

const armoury = (tab: string) => `factions.php?step=your&type=1#/tab=armoury&start=0&sub=${tab}`;
const attack = (id: string) => `page.php?sid=attack&user2ID=${id}`;

/** Life, drugs, medical and booster alerts open what the player chose. Null: no page. */
function items(choice: string, own: string, faction: string): Destination | null {
  if (choice === "itemsOwn") return { game: `item.php#${own}-items` };
  if (choice === "itemsFaction") return { game: armoury(faction) };
  return choice === "factionMain" ? { game: "factions.php?step=your" } : null;
}

const flight = (choice: string): Destination =>
  choice === "foreignStocks" ? { stocks: "there", otherwise: { game: "" } } : { game: "" };

const words: Record<string, (choices: Choices) => Destination | null> = {
  travel: (choices) => flight(choices.travelNotificationTapAction),
  liveTravel: (choices) => flight(choices.travelLiveActivityTapAction),
  restocks: () => toPage("ForeignStockPage", {}, { game: "travelagency.php" }),
  abroadStay: () => ({ game: "" }),
  "211": () => ({ game: "travelagency.php" }),
  energy: () => ({ game: "gym.php" }),
  nerve: () => ({ game: "crimes.php" }),
  life: (choices) => items(choices.lifeNotificationTapAction, "medical", "medical"),
  drugs: (choices) => items(choices.drugsNotificationTapAction, "drugs", "drugs"),
  medical: (choices) => items(choices.medicalNotificationTapAction, "medical", "medical"),
  booster: (choices) => items(choices.boosterNotificationTapAction, "boosters", "boosters"),
  hospital: () => ({ game: "" }),
  jail: () => ({ game: "" }),
  racing: () => ({ game: "page.php?sid=racing" }),
  raceStart: () => ({ game: "page.php?sid=racing" }),
  rankedWar: () => ({ game: "factions.php?step=your#/war/rank" }),
  education: () => ({ game: "education.php#/step=main" }),
  virus: () => ({ game: "" }),
  events: () => ({ game: "events.php#/step=all" }),
  refills: () => ({ game: "points.php" }),
  stockMarket: () => ({ section: "stockMarket", otherwise: { game: "page.php?sid=stocks" } }),
  sendbird: () => ({ game: "" }),
  scriptupdate: () => toPage("UserScriptsPage", {}, { section: "settings" }),
};

/** Names and times travel with "%", "-" and "," escaped, as these two part them. */
const unescaped = (text: string) => text.replace(/%(25|2c|2d)/gi, (escaped) => decodeURIComponent(escaped));

/** Several at once are looked through first; a single one can be attacked right away. */
function retaliation(id: string, count: string, choices: Choices): Destination {
  const isDirect = count === "1" && choices.singleRetaliationOpensBrowser;
  const otherwise = { game: attack(id) };
  return choices.retaliationSectionEnabled && !isDirect ? { retals: "all", otherwise } : otherwise;
}

/** Whole forms, from the first character to the last. */
const forms: [RegExp, (parts: string[], choices: Choices) => Destination | null][] = [
  [/^zendraMessageId:(\d+)$/, ([id]) => ({ game: id === "0" ? "messages.php" : `messages.php#/p=read&ID=${id}` })],
  [/^zendraTradeId:(\d+)$/, ([id]) => ({ game: id === "0" ? "trade.php" : `trade.php#step=view&ID=${id}` })],
  [/^assistId:(\d+)###assistDetails:.*$/s, ([id]) => ({ game: attack(id!) })],
  [/^lootId:(\d+)###bulkDetails:.*$/s, ([id]) => ({ game: attack(id!) })],
  [/^retalId:(\d+)###retalsNumber:(.*)$/s, ([id, count], choices) => retaliation(id!, count!, choices)],
  [/^forums###([\w&=/-]*)$/, ([thread]) => ({ game: thread ? `forums.php#/p=threads&t=${thread}` : "forums.php" })],
  // A chat message: the chats stand on every page of the game.
  [/^\{"channelUrl":.*\}$/s, () => ({ game: "" })],
  [/^300-(\d+)-\d+-#[hj]#$/, ([id]) => ({ game: attack(id!) })],
  [/^400-(\d+)$/, ([id]) => ({ game: attack(id!) })],
  [
    /^499-(\d+(?:,\d+)*)-([^-]*)-([^-]*)$/,
    ([ids, names, time]) => ({
      chain: {
        ids: ids!.split(","),
        names: names!.split(",").map(unescaped),
        note: `Attacks due to commence at ${unescaped(time!)}!`,
      },
    }),
  ],
  [/^\d+##-88-##(https?:\/\/\S+)$/, ([url]) => ({ url: secureAddress(url!) })],
];

/** What a tapped notification leads to. */
export function ofPayload(payload: string, choices: Choices): Destination | null {
  if (Object.hasOwn(words, payload)) return words[payload]!(choices);
  for (const [form, lead] of forms) {
    const match = form.exec(payload);
    if (match) return lead(match.slice(1), choices);
  }
  return null;
}

/** What an opened push leads to: the same as the notification that it would have raised in the foreground. */
export const ofPush = (data: Record<string, string>, choices: Choices): Destination | null =>
  ofPayload(appearanceOf(data, { name: "", pattern: [] }).payload, choices);

const quickActions: Record<string, string> = {
  open_zendra: "",
  open_gym: "gym.php",
  open_crimes: "crimes.php",
  open_travel: "travelagency.php",
};

export const ofQuickAction = (name: string): Destination | null =>
  Object.hasOwn(quickActions, name) ? { game: quickActions[name]! } : null;

const widgetLinks: Record<string, string> = {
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

/** Links of home-screen widgets. They are no proper addresses, so they are read as texts. */
export function ofWidgetLink(link: string, choices: Choices): Destination | null {
  const action = /^kuvoWidget:\/\/(.+)$/i.exec(link)?.[1] ?? "";
  const cooldown = /^(drug|medical|booster):clicked$/.exec(action)?.[1];
  if (cooldown) {
    const tab = cooldown === "medical" ? cooldown : `${cooldown}s`;
    return {
      game: choices.appwidgetCooldownTapOpenBrowserDestination === "faction" ? armoury(tab) : `item.php#${tab}-items`,
    };
  }
  return Object.hasOwn(widgetLinks, action) ? { game: widgetLinks[action]! } : null;
}

/** "zendrakuvo://travel", "zendrakuvo://settings/browser?highlight=..."; any other leads to a secure game page. */
export function ofDeepLink(link: string, gameSite: string): Destination | null {
  const [, rest, host, path, query] = /^zendrakuvo:\/\/(([^/?#]*)\/?([^?#]*)\??([^#]*).*)$/is.exec(link) ?? [];
  if (rest === undefined) return null;
  if (host === "travel") return { section: "travel" };
  if (host === "settings") {
    if (path!.split("/")[0] !== "browser") return { section: "settings" };
    const highlight = new URLSearchParams(query).get("highlight") ?? undefined;
    return toPage("SettingsBrowserPage", { highlight }, { section: "settings" });
  }
  const game = new URL(gameSite);
  const target = URL.parse(/^https?:\/\//i.test(rest) ? rest : `${game.protocol}//${rest}`);
  // A link from outside opens the game's own pages and nothing else.
  if (!target || target.host.replace(/^www\./, "") !== game.host.replace(/^www\./, "")) return { game: "" };
  return { url: `${game.origin}${target.pathname}${target.search}${target.hash}` };
}
