import type { Subject } from "../subject.ts";
import { apiKeysPageSubject } from "./api_keys.ts";
import { armourySubject } from "./armoury.ts";
import { attacksSubject } from "./attacks.ts";
import { pinnedAwardsSubject } from "./awards.ts";
import { barsSubject } from "./bars.ts";
import { bazaarPageSubject } from "./bazaars.ts";
import { bountiesSubject } from "./bounties.ts";
import { calendarSubject } from "./calendar.ts";
import { chainSubject } from "./chain.ts";
import { chatSubject } from "./chat.ts";
import { cityPagesSubject } from "./city.ts";
import { companiesSubject } from "./companies.ts";
import { crimesSubject } from "./crimes.ts";
import { educationSubject } from "./education.ts";
import { eventsSubject } from "./events.ts";
import { factionsSubject } from "./factions.ts";
import { ffscouterSubject } from "./ffscouter.ts";
import { foreignShopsSubject } from "./foreign_shops.ts";
import { foreignStocksSubject } from "./foreign_stocks.ts";
import { forumsSubject } from "./forums.ts";
import { gymSubject } from "./gym.ts";
import { housingSubject } from "./housing.ts";
import { itemsSubject } from "./items.ts";
import { jailSubject } from "./jail.ts";
import { lootSubject } from "./loot.ts";
import { lostItemsSubject } from "./lost_items.ts";
import { marketSubject } from "./market.ts";
import { messagesSubject } from "./messages.ts";
import { moneySubject } from "./money.ts";
import { organizedCrimesSubject } from "./organized_crimes.ts";
import { ovikSubject } from "./ovik.ts";
import { perksSubject } from "./perks.ts";
import { personalStatsSubject } from "./personal_stats.ts";
import { playersSubject } from "./players.ts";
import { racingSubject } from "./racing.ts";
import { reviveServicesSubject } from "./revives.ts";
import { cityShopsSubject } from "./shops.ts";
import { statusSubject } from "./status.ts";
import { stocksSubject } from "./stocks.ts";
import { targetsSubject } from "./targets.ts";
import { tradesSubject } from "./trades.ts";
import { travelSubject } from "./travel.ts";
import { userscriptsSubject } from "./userscripts.ts";
import { homeVaultSubject } from "./vault.ts";
import { virusesSubject } from "./viruses.ts";
import { warsSubject } from "./wars.ts";
import { websiteLoginSubject } from "./website_login.ts";
import { wikiSubject } from "./wiki.ts";
import { zendraStatsSubject } from "./zendra_stats.ts";

/**
 * All subjects of the local game in the order of their files. To add one, create a file here and add its line below.
 */
export const subjectList: Subject[] = [
  apiKeysPageSubject,
  armourySubject,
  attacksSubject,
  pinnedAwardsSubject,
  barsSubject,
  bazaarPageSubject,
  bountiesSubject,
  calendarSubject,
  chainSubject,
  chatSubject,
  cityPagesSubject,
  companiesSubject,
  crimesSubject,
  educationSubject,
  eventsSubject,
  factionsSubject,
  ffscouterSubject,
  foreignShopsSubject,
  foreignStocksSubject,
  forumsSubject,
  gymSubject,
  housingSubject,
  itemsSubject,
  jailSubject,
  lootSubject,
  lostItemsSubject,
  marketSubject,
  messagesSubject,
  moneySubject,
  organizedCrimesSubject,
  ovikSubject,
  perksSubject,
  personalStatsSubject,
  playersSubject,
  racingSubject,
  reviveServicesSubject,
  cityShopsSubject,
  statusSubject,
  stocksSubject,
  targetsSubject,
  tradesSubject,
  travelSubject,
  userscriptsSubject,
  homeVaultSubject,
  virusesSubject,
  warsSubject,
  websiteLoginSubject,
  wikiSubject,
  zendraStatsSubject,
];
