/*
 * Describes the widget's data by combining field sets of the shared profile blocks with fields of
 * its own. The spreads also fix the position of each field, so `signup` stands between the first
 * and the middle profile fields. A change to a shared block therefore changes this model too.
 */
import {
  BarsChain,
  Cooldowns,
  Faction,
  firstProfileFields,
  Job,
  LastAction,
  Married,
  middleProfileFields,
  PersonalBars,
  States,
  StatusThrowingIfInvalid,
  Travel,
} from "../profile/shared_blocks.ts";
import { ZendraIcons } from "../profile/zendra_icons.ts";
import {
  anyJsonOrNull,
  int,
  isoDateTime,
  nullable,
  type RecordOf,
  real,
  record,
  recordOrEmptyIfList,
  required,
  text,
} from "../record.ts";

/**
 * `modifier` comes after the spread, so it would replace a shared field of the same name.
 */
const Chain = record({ ...BarsChain.fields, modifier: required(real) });
/**
 * Takes `destination` out so that `method` can follow it directly; `flightTimes` holds every other
 * field of `Travel`, including those added later. Here the spread comes last, so a `method` added
 * to `Travel` would replace the one declared here.
 */
const { destination, ...flightTimes } = Travel.fields;
const TravelWithMethod = record({ destination, method: nullable(text), ...flightTimes });

/** The game's data for the home screen widget. */
export const AppWidgetApiModel = record({
  ...firstProfileFields,
  signup: required(isoDateTime),
  ...middleProfileFields,
  competition: anyJsonOrNull,
  revivable: nullable(int),
  server_time: nullable(int),
  points: nullable(int),
  cayman_bank: nullable(int),
  vault_amount: nullable(int),
  company_funds: nullable(int),
  daily_networth: nullable(int),
  money_onhand: nullable(int),
  life: required(PersonalBars),
  status: required(StatusThrowingIfInvalid),
  job: required(Job),
  faction: required(Faction),
  married: required(Married),
  states: required(States),
  last_action: required(LastAction),
  icons: nullable(recordOrEmptyIfList(ZendraIcons, ZendraIcons.createEmptyRecord)),
  happy: required(PersonalBars),
  energy: required(PersonalBars),
  nerve: required(PersonalBars),
  chain: required(Chain),
  cooldowns: required(Cooldowns),
  events: anyJsonOrNull,
  messages: anyJsonOrNull,
  travel: required(TravelWithMethod),
  city_bank: required(record({ amount: nullable(int), time_left: nullable(int) })),
});
export type AppWidgetApiModel = RecordOf<typeof AppWidgetApiModel>;
