import { CountryHelper } from "../src/models/travel/country_name.ts";
import type { ChannelSubject } from "../src/services/notification_channels.ts";
import { unawaited } from "../src/utils/unawaited.ts";
import type { CloudState } from "./cloud/cloud_state.ts";
import { playerDocuments, sendAlert } from "./cloud/functions.ts";
import type { Player } from "./state.ts";
import { type BarName, barOf, type CooldownName, cooldownOf } from "./subjects/bars.ts";
import { restocks } from "./subjects/foreign_stocks.ts";
import { placeOf, plightOf, statusOf } from "./subjects/status.ts";
import { minute } from "./times.ts";
import type { World } from "./world.ts";

const lookMs = 5000;

/** What it compares with its last look. */
function factsOf(world: World, player: Player) {
  const now = world.now();
  const isFull = (name: BarName) => barOf(world, player, name).fulltime === 0;
  const cools = (name: CooldownName) => cooldownOf(world, player, name) > 0;
  const { flight } = plightOf(world, player);
  return {
    /** Messages and events are told until then: more may come within this second. */
    until: now - 1,
    energy: isFull("energy"),
    nerve: isFull("nerve"),
    life: isFull("life"),
    /** It is a minute away, or has landed. */
    landing: flight && flight.arrives - now <= minute ? flight : undefined,
    hospital: statusOf(world, player).state === "Hospital",
    drug: cools("drug"),
    medical: cools("medical"),
    booster: cools("booster"),
    races: (player.race?.ends ?? 0) > now,
  };
}

/** How many there are of each foreign stock, by the name under which it is watched: "jap-Plush Crane". */
const stocksOf = (world: World) =>
  new Map(
    Object.entries(restocks(world)).map(([key, { name, quantity }]) => [`${key.split("-")[0]}-${name}`, quantity]),
  );

type Facts = ReturnType<typeof factsOf>;
type State = "energy" | "nerve" | "life" | "hospital" | "drug" | "medical" | "booster" | "races";

/** The switch, what begins or ends, and the texts: the usual ones, then the discreet ones. */
const changes: readonly (readonly [string, ChannelSubject, State, boolean, ...texts: string[]])[] = [
  ["energyNotification", "Alerts energy", "energy", true, "Energy", "Your energy is full!", "E", "Full"],
  ["nerveNotification", "Alerts nerve", "nerve", true, "Nerve", "Your nerve is full!", "N", "Full"],
  ["lifeNotification", "Alerts life", "life", true, "Life", "Your life is full!", "Lf", "Full"],
  ["hospitalNotification", "Alerts hospital", "hospital", true, "Hospital", "You are in hospital!", "H", "Adm"],
  ["hospitalNotification", "Alerts hospital", "hospital", false, "Hospital", "You are out of hospital!", "H", "Out"],
  ["drugsNotification", "Alerts drugs", "drug", false, "Drugs", "Your drug cooldown is over!", "D", "Exp"],
  [
    "medicalNotification",
    "Alerts medical",
    "medical",
    false,
    "Medical",
    "Your medical cooldown is over!",
    "Med",
    "Exp",
  ],
  ["boosterNotification", "Alerts booster", "booster", false, "Booster", "Your booster cooldown is over!", "B", "Exp"],
  ["racingNotification", "Alerts racing", "races", false, "Racing", "You have crossed the finish line!", "R", "End"],
];

/** Words of the events that a player can leave out. */
const eventKinds: Record<string, RegExp> = {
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

/** The part of the alert server that the small game plays: what changes in the world reaches those who want to hear of it. */
export class AlertServer {
  private readonly _world: World;
  private readonly _cloud: CloudState;
  private readonly _seen = new Map<string, Facts>();
  private _stocks = new Map<string, number>();
  private readonly _timer: NodeJS.Timeout;

  constructor(world: World, cloud: CloudState) {
    this._world = world;
    this._cloud = cloud;
    this._timer = setInterval(() => unawaited(this.look(), "alert server"), lookMs).unref();
  }

  stop() {
    clearInterval(this._timer);
  }

  /** Tells everybody what has happened since the last time. */
  async look() {
    const stocks = stocksOf(this._world);
    const come = new Set([...stocks].filter(([name, n]) => n > (this._stocks.get(name) ?? n)).map(([name]) => name));
    this._stocks = stocks;
    for (const { uid, wire, wants } of await playerDocuments(this._cloud)) {
      const player = this._world.playerWithKey(String(wants.apiKey ?? ""));
      if (!player) continue;
      const now = factsOf(this._world, player);
      const before = this._seen.get(uid);
      this._seen.set(uid, now);
      if (!before) continue;
      const tell = (subject: ChannelSubject, texts: readonly string[], data?: Record<string, string>) => {
        const [title = "", body = ""] = texts.slice(wants.discrete === true ? 2 : 0);
        return sendAlert(this._cloud, wire, subject, title, body, data);
      };
      for (const [field, subject, state, begins, ...texts] of changes) {
        if (wants[field] === true && before[state] !== now[state] && now[state] === begins) await tell(subject, texts);
      }
      if (wants.travelNotification === true && now.landing && before.landing?.arrives !== now.landing.arrives) {
        // The clock may have been stepped over the landing, or the machine have slept through it.
        const event = now.landing.arrives > this._world.now() ? "are about to land" : "have landed";
        await tell("Alerts travel", ["Travel", `You ${event} in ${now.landing.to}!`, "T"]);
      }
      const watched = wants.foreignRestockNotification === true ? Object.keys(wants.restockActiveAlerts ?? {}) : [];
      const here = CountryHelper.getCodeFromName(placeOf(this._world, player));
      const isFar = (name: string) =>
        wants.foreignRestockNotificationOnlyCurrentCountry === true && !name.startsWith(`${here}-`);
      for (const name of watched.filter((one) => come.has(one) && !isFar(one))) {
        await tell("Alerts restocks", ["Foreign stock", `${name.slice(4)} has come in`, "Stock"]);
      }
      const isNew = ({ to, at }: { to: number; at: number }) =>
        to === player.id && at > before.until && at <= now.until;
      const { messages, events, players } = this._world.state;
      for (const { id, from, title } of wants.messagesNotification === true ? messages.filter(isNew) : []) {
        const sender = players.find((one) => one.id === from)?.name ?? "Zendra";
        const data = { zendraMessageId: String(id) };
        await tell("Alerts messages", [`Message from ${sender}`, String(title), "M", sender], data);
      }
      const left = [wants.eventsFilter ?? []].flat().map((kind) => eventKinds[String(kind)]);
      for (const { html } of wants.eventsNotification === true ? events.filter(isNew) : []) {
        const text = html.replace(/<[^>]*>/g, "");
        if (!left.some((kind) => kind?.test(text))) await tell("Alerts events", ["Event", text, "Event"]);
      }
    }
  }
}
