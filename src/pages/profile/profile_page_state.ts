import { makeAutoObservable, observableRef } from "mobx";
import type { UserItemMarketResponse } from "../../models/api_v2/market_replies.ts";
import type { UserOrganizedCrimeResponse, UserVirus } from "../../models/api_v2/user_replies.ts";
import type { ChainModel } from "../../models/chaining/chain_model.ts";
import type { RankedWar } from "../../models/chaining/ranked_wars_model.ts";
import type { ZendraEducationModel } from "../../models/education/zendra_education_model.ts";
import type { Event, OwnProfileExtended } from "../../models/profile/own_profile_extended.ts";
import type { OwnProfileMisc } from "../../models/profile/own_profile_misc.ts";
import type { StatsChartZendraStats } from "../../models/profile/stats_chart_model.ts";
import { clock } from "../../utils/clock.ts";
import { openLink } from "../../utils/open_link.ts";

/** Everything that the dashboard shows. The cards only read it; a reading that failed leaves the last good one. */
export class ProfilePageState {
  /** Null until the first good reading. */
  profile: OwnProfileExtended | null = null;
  serverTime = new Date(clock.now());
  chainModel: ChainModel | null = null;
  events: Event[] = [];
  misc: OwnProfileMisc | null = null;
  miscLoaded = false;
  education: ZendraEducationModel | null = null;
  itemMarket: UserItemMarketResponse | null = null;
  virus: UserVirus | null = null;
  rankedWar: RankedWar | null = null;
  companyAddiction: number | null = null;
  /** The newer crime system's reply. */
  organizedCrime: UserOrganizedCrimeResponse | null = null;
  statsChart: StatsChartZendraStats | null = null;
  statsChartLoaded = false;
  /** The whole line to show in place of the chart. */
  statsChartError: string | null = null;

  ocTime = new Date(clock.now());
  ocEventsKnown = false;
  ocEventsText = "";
  ocStatusText = "";
  /** The crime that the player is in, with its name; empty: none. */
  ocNamedStatusText = "";
  ocReady = false;
  ocEventsReady = false;

  warnAboutChains = false;
  showHeaderWallet = false;
  showHeaderIcons = false;
  showShortcutEditIcon = true;
  dedicatedTravelCard = false;
  hideProfileFab = false;
  eventsShowNumber = 25;
  messagesShowNumber = 25;
  eventsOpen = false;
  messagesOpen = false;
  basicInfoOpen = false;
  networthOpen = false;
  sectionOrder: string[] = [];

  constructor() {
    const whole = { profile: observableRef, chainModel: observableRef, events: observableRef, misc: observableRef };
    makeAutoObservable(this, whole, { autoBind: true });
  }

  /** Folds a card or opens it. */
  toggle(card: "eventsOpen" | "messagesOpen" | "basicInfoOpen" | "networthOpen") {
    this[card] = !this[card];
  }

  /** Downloads the stats history, or shows the saved one while it is fresh. */
  async getStatsChart() {}

  /** The player doesn't want to hear of this crime again. */
  disregardCrimeCallback() {}

  /** Opens an address where the player likes pages to open, by the kind of tap. */
  launchBrowser({ url, shortTap }: { url: string; shortTap: boolean }) {
    openLink(url, shortTap ? "short" : "long");
  }
}
