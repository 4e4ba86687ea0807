import { CountryHelper } from "../src/models/travel/country_name.ts";
import type { ChannelSubject } from "../src/services/notification_channels.ts";
import { unawaited } from "../src/utils/unawaited.ts";
import type { CloudState } from "./cloud/cloud_state.ts";
import { getAllUserDocuments, sendAlert } from "./cloud/functions.ts";
import type { Player } from "./state.ts";
import { type BarName, type CooldownName, getBar, getCooldownSeconds } from "./subjects/bars.ts";
import { getCloudStocks } from "./subjects/foreign_stocks.ts";
import { getLocationOrDestination, getStatus, getStatusCauses } from "./subjects/status.ts";
import { minuteSeconds } from "./times.ts";
import type { World } from "./world.ts";

const checkIntervalMs = 5000;

/** Returns the player's state as far as alerts depend on it, for comparison with the previous check. */
function getPlayerStateForAlerts(world: World, player: Player) {
  const now = world.nowSeconds();
  const isFull = (name: BarName) => getBar(world, player, name).fulltime === 0;
  const hasCooldown = (name: CooldownName) => getCooldownSeconds(world, player, name) > 0;
  const { flight } = getStatusCauses(world, player);
  return {
    /**
     * Time in epoch seconds up to which this check reports messages and events. Leaves out the current second, in which
     * more may arrive.
     */
    reportedUntil: now - 1,
    isEnergyFull: isFull("energy"),
    isNerveFull: isFull("nerve"),
    isLifeFull: isFull("life"),
    /** The player's flight, beginning one minute before it lands. Undefined: no landing is near. */
    landing: flight && flight.arrives - now <= minuteSeconds ? flight : undefined,
    isInHospital: getStatus(world, player).state === "Hospital",
    hasDrugCooldown: hasCooldown("drug"),
    hasMedicalCooldown: hasCooldown("medical"),
    hasBoosterCooldown: hasCooldown("booster"),
    isRacing: (player.race?.ends ?? 0) > now,
  };
}

/** Returns how many items each foreign shop has in stock, by country code and item name, such as "jap-Plush Crane". */
const getForeignStockQuantities = (world: World) =>
  new Map(
    Object.entries(getCloudStocks(world)).map(([key, { name, quantity }]) => [
      `${key.split("-")[0]}-${name}`,
      quantity,
    ]),
  );

type PlayerStateForAlerts = ReturnType<typeof getPlayerStateForAlerts>;
/** Names of the states that begin and end, and cause an alert by that. */
type BooleanStateName = Exclude<keyof PlayerStateForAlerts, "reportedUntil" | "landing">;

/**
 * For each alert: the player's setting that enables it, its notification channel, the state that causes it, whether it
 * is sent when this state begins (true) or ends (false), its normal title and text, and its discreet title and text.
 */
const stateChangeAlerts: readonly (readonly [string, ChannelSubject, BooleanStateName, boolean, ...texts: string[]])[] =
  [
    ["energyNotification", "Alerts energy", "isEnergyFull", true, "Energy", "Your energy is full!", "E", "Full"],
    ["nerveNotification", "Alerts nerve", "isNerveFull", true, "Nerve", "Your nerve is full!", "N", "Full"],
    ["lifeNotification", "Alerts life", "isLifeFull", true, "Life", "Your life is full!", "Lf", "Full"],
    ["hospitalNotification", "Alerts hospital", "isInHospital", true, "Hospital", "You are in hospital!", "H", "Adm"],
    [
      "hospitalNotification",
      "Alerts hospital",
      "isInHospital",
      false,
      "Hospital",
      "You are out of hospital!",
      "H",
      "Out",
    ],
    ["drugsNotification", "Alerts drugs", "hasDrugCooldown", false, "Drugs", "Your drug cooldown is over!", "D", "Exp"],
    [
      "medicalNotification",
      "Alerts medical",
      "hasMedicalCooldown",
      false,
      "Medical",
      "Your medical cooldown is over!",
      "Med",
      "Exp",
    ],
    [
      "boosterNotification",
      "Alerts booster",
      "hasBoosterCooldown",
      false,
      "Booster",
      "Your booster cooldown is over!",
      "B",
      "Exp",
    ],
    [
      "racingNotification",
      "Alerts racing",
      "isRacing",
      false,
      "Racing",
      "You have crossed the finish line!",
      "R",
      "End",
    ],
  ];

/** Patterns that recognize an event's text, by the kinds of events for which a player can switch off alerts. */
const eventKindPatterns: Record<string, RegExp> = {
  crimes: /\bcrime/,
  trains: /\btrain/,
  racing: /\brace\b/,
  bazaar: /\bbazaar\b/,
  attacks: /\b(attacked|mugged|hospitalized)\b/,
  revives: /\brevive/,
  trades: /\btrade/,
  market_sales: /\bmarket\b/,
  bounty_claims: /\bbounty\b/,
  referrals: /\breferr/,
  faction_applications: /\bapplication/,
  rental: /\brent/,
};

/** The local game's alert server: sends alerts to players when their state changes. */
export class AlertServer {
  private readonly _world: World;
  private readonly _cloud: CloudState;
  private readonly _lastStateByDocumentPath = new Map<string, PlayerStateForAlerts>();
  private _lastForeignStockQuantities = new Map<string, number>();
  private readonly _timer: NodeJS.Timeout;

  constructor(world: World, cloud: CloudState) {
    this._world = world;
    this._cloud = cloud;
    this._timer = setInterval(() => unawaited(this.sendAlertsForChanges(), "alert server"), checkIntervalMs).unref();
  }

  stopChecks() {
    clearInterval(this._timer);
  }

  /** Compares the world with the previous check, and sends all alerts that are due. */
  async sendAlertsForChanges() {
    const stockQuantities = getForeignStockQuantities(this._world);
    const restockedNames = new Set(
      [...stockQuantities]
        .filter(([name, n]) => n > (this._lastForeignStockQuantities.get(name) ?? n))
        .map(([name]) => name),
    );
    this._lastForeignStockQuantities = stockQuantities;
    for (const { path, wireFields, fields } of await getAllUserDocuments(this._cloud)) {
      const player = this._world.getPlayerByKey(String(fields.apiKey ?? ""));
      if (!player) continue;
      const currentState = getPlayerStateForAlerts(this._world, player);
      const previousState = this._lastStateByDocumentPath.get(path);
      this._lastStateByDocumentPath.set(path, currentState);
      if (!previousState) continue;
      const alertPlayer = (subject: ChannelSubject, texts: readonly string[], data?: Record<string, string>) => {
        const [title = "", body = ""] = texts.slice(fields.discrete === true ? 2 : 0);
        return sendAlert(this._cloud, wireFields, subject, title, body, data);
      };
      for (const [field, subject, state, begins, ...texts] of stateChangeAlerts) {
        if (fields[field] === true && previousState[state] !== currentState[state] && currentState[state] === begins)
          await alertPlayer(subject, texts);
      }
      if (
        fields.travelNotification === true &&
        currentState.landing &&
        previousState.landing?.arrives !== currentState.landing.arrives
      ) {
        // The flight may already have landed, if the game's clock was moved or the computer has slept.
        const flightEvent =
          currentState.landing.arrives > this._world.nowSeconds() ? "are about to land" : "have landed";
        await alertPlayer("Alerts travel", ["Travel", `You ${flightEvent} in ${currentState.landing.to}!`, "T"]);
      }
      const watchedStockNames =
        fields.foreignRestockNotification === true ? Object.keys(fields.restockActiveAlerts ?? {}) : [];
      const currentCountryCode = CountryHelper.getCodeFromName(getLocationOrDestination(this._world, player));
      const isElsewhere = (name: string) =>
        fields.foreignRestockNotificationOnlyCurrentCountry === true && !name.startsWith(`${currentCountryCode}-`);
      for (const name of watchedStockNames.filter((one) => restockedNames.has(one) && !isElsewhere(one))) {
        await alertPlayer("Alerts restocks", ["Foreign stock", `${name.slice(4)} has come in`, "Stock"]);
      }
      const isNewForPlayer = ({ to, at }: { to: number; at: number }) =>
        to === player.id && at > previousState.reportedUntil && at <= currentState.reportedUntil;
      const { messages, events, players } = this._world.state;
      for (const { id, from, title } of fields.messagesNotification === true ? messages.filter(isNewForPlayer) : []) {
        const sender = players.find((one) => one.id === from)?.name ?? "Zendra";
        const messageData = { zendraMessageId: String(id) };
        await alertPlayer("Alerts messages", [`Message from ${sender}`, String(title), "M", sender], messageData);
      }
      const excludedPatterns = [fields.eventsFilter ?? []].flat().map((kind) => eventKindPatterns[String(kind)]);
      for (const { html } of fields.eventsNotification === true ? events.filter(isNewForPlayer) : []) {
        const eventText = html.replace(/<[^>]*>/g, "");
        if (!excludedPatterns.some((pattern) => pattern?.test(eventText)))
          await alertPlayer("Alerts events", ["Event", eventText, "Event"]);
      }
    }
  }
}
