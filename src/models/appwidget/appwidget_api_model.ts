import {
  BarsChain,
  Cooldowns,
  Faction,
  Job,
  LastAction,
  Married,
  PersonalBars,
  profileCounts,
  profileStart,
  States,
  StrictStatus,
  Travel,
} from "../profile/shared_blocks.ts";
import { ZendraIcons } from "../profile/zendra_icons.ts";
import { asIs, dateTime, int, maybe, needed, orList, type RecordOf, real, record, text } from "../record.ts";

const Chain = record({ ...BarsChain.fields, modifier: needed(real) });
const { destination, ...flightTimes } = Travel.fields;
const TravelWithMethod = record({ destination, method: maybe(text), ...flightTimes });

/** What the home-screen widget shows. */
export const AppWidgetApiModel = record({
  ...profileStart,
  signup: needed(dateTime),
  ...profileCounts,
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
  icons: maybe(orList(ZendraIcons, ZendraIcons.empty)),
  happy: needed(PersonalBars),
  energy: needed(PersonalBars),
  nerve: needed(PersonalBars),
  chain: needed(Chain),
  cooldowns: needed(Cooldowns),
  events: asIs,
  messages: asIs,
  travel: needed(TravelWithMethod),
  city_bank: needed(record({ amount: maybe(int), time_left: maybe(int) })),
});
export type AppWidgetApiModel = RecordOf<typeof AppWidgetApiModel>;
