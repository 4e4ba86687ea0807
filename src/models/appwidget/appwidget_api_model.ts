import { Cooldowns, LastAction, Married, PersonalBars, States, StrictStatus } from "../profile/shared_blocks.ts";
import { iconsField } from "../profile/zendra_icons.ts";
import { asIs, dateTime, int, maybe, needed, type RecordOf, real, record, text } from "../record.ts";

const Job = record({
  job: maybe(text),
  position: maybe(text),
  company_id: maybe(int),
  company_name: maybe(text),
  company_type: maybe(int),
});
const Faction = record({
  position: maybe(text),
  faction_id: maybe(int),
  days_in_faction: maybe(int),
  faction_name: maybe(text),
  faction_tag: maybe(text),
});
const Chain = record({
  current: maybe(int),
  maximum: maybe(int),
  timeout: maybe(int),
  modifier: needed(real),
  cooldown: maybe(int),
});
const Travel = record({
  destination: maybe(text),
  method: maybe(text),
  timestamp: maybe(int),
  departed: maybe(int),
  time_left: maybe(int),
});

/** What the home-screen widget shows. */
export const AppWidgetApiModel = record({
  rank: maybe(text),
  level: maybe(int),
  gender: maybe(text),
  property: maybe(text),
  signup: needed(dateTime),
  awards: maybe(int),
  friends: maybe(int),
  enemies: maybe(int),
  forum_posts: maybe(int),
  karma: maybe(int),
  age: maybe(int),
  role: maybe(text),
  donator: maybe(int),
  player_id: maybe(int),
  name: maybe(text),
  property_id: maybe(int),
  competition: asIs,
  revivable: maybe(int),
  server_time: maybe(int),
  points: maybe(int),
  cayman_bank: maybe(int),
  vault_amount: maybe(int),
  company_funds: maybe(int),
  daily_networth: maybe(int),
  money_onhand: maybe(int),
  life: needed(PersonalBars),
  status: needed(StrictStatus),
  job: needed(Job),
  faction: needed(Faction),
  married: needed(Married),
  states: needed(States),
  last_action: needed(LastAction),
  icons: iconsField,
  happy: needed(PersonalBars),
  energy: needed(PersonalBars),
  nerve: needed(PersonalBars),
  chain: needed(Chain),
  cooldowns: needed(Cooldowns),
  events: asIs,
  messages: asIs,
  travel: needed(Travel),
  city_bank: needed(record({ amount: maybe(int), time_left: maybe(int) })),
});
export type AppWidgetApiModel = RecordOf<typeof AppWidgetApiModel>;
