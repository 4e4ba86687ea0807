import type { Subject } from "../subject.ts";
import { apiKeys } from "./api_keys.ts";
import { armoury } from "./armoury.ts";
import { attacks } from "./attacks.ts";
import { awards } from "./awards.ts";
import { bars } from "./bars.ts";
import { bazaars } from "./bazaars.ts";
import { bounties } from "./bounties.ts";
import { calendar } from "./calendar.ts";
import { chain } from "./chain.ts";
import { chat } from "./chat.ts";
import { city } from "./city.ts";
import { companies } from "./companies.ts";
import { crimes } from "./crimes.ts";
import { education } from "./education.ts";
import { events } from "./events.ts";
import { factions } from "./factions.ts";
import { ffscouter } from "./ffscouter.ts";
import { foreignShops } from "./foreign_shops.ts";
import { foreignStocks } from "./foreign_stocks.ts";
import { forums } from "./forums.ts";
import { gym } from "./gym.ts";
import { housing } from "./housing.ts";
import { items } from "./items.ts";
import { jail } from "./jail.ts";
import { loot } from "./loot.ts";
import { lostItems } from "./lost_items.ts";
import { market } from "./market.ts";
import { messages } from "./messages.ts";
import { money } from "./money.ts";
import { organizedCrimes } from "./organized_crimes.ts";
import { ovik } from "./ovik.ts";
import { perks } from "./perks.ts";
import { personalStats } from "./personal_stats.ts";
import { players } from "./players.ts";
import { racing } from "./racing.ts";
import { revives } from "./revives.ts";
import { cityShops } from "./shops.ts";
import { status } from "./status.ts";
import { stocks } from "./stocks.ts";
import { targets } from "./targets.ts";
import { trades } from "./trades.ts";
import { travel } from "./travel.ts";
import { userscripts } from "./userscripts.ts";
import { vault } from "./vault.ts";
import { viruses } from "./viruses.ts";
import { wars } from "./wars.ts";
import { websiteLogin } from "./website_login.ts";
import { wiki } from "./wiki.ts";
import { zendraStats } from "./zendra_stats.ts";

/** All subjects of the local game in alphabetical order. To add one, create a file in this folder and a line here. */
export const subjects: Subject[] = [
  apiKeys,
  armoury,
  attacks,
  awards,
  bars,
  bazaars,
  bounties,
  calendar,
  chain,
  chat,
  city,
  companies,
  crimes,
  education,
  events,
  factions,
  ffscouter,
  foreignShops,
  foreignStocks,
  forums,
  gym,
  housing,
  items,
  jail,
  loot,
  lostItems,
  market,
  messages,
  money,
  organizedCrimes,
  ovik,
  perks,
  personalStats,
  players,
  racing,
  revives,
  cityShops,
  status,
  stocks,
  targets,
  trades,
  travel,
  userscripts,
  vault,
  viruses,
  wars,
  websiteLogin,
  wiki,
  zendraStats,
];
