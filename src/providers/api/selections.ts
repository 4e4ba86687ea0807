/**
 * Path and selections of every version 1 request. "#" stands for an id. Without an id the game returns the user's own
 * data.
 */
export const requestPathsV1 = {
  appWidget: "user/?selections=profile,icons,bars,cooldowns,newevents,newmessages,travel,money",
  attacks: "user/#?selections=attacks",
  barsAndPlayerStatus: "user/?selections=bars,profile,travel,cooldowns,money,icons",
  basicProfile: "user/#?selections=profile",
  chainStatus: "faction/?selections=chain",
  companyEmployees: "company/?selections=employees",
  education: "zendra/?selections=education",
  events: "user/?selections=events",
  faction: "faction/#?selections=",
  factionAttacks: "faction/?selections=attacks",
  factionCrimes: "faction/?selections=crimes",
  friends: "user/#?selections=profile,discord",
  items: "zendra/?selections=items",
  ownBasic: "user/?selections=profile,battlestats,bars",
  ownExtended: "user/?selections=profile,bars,networth,cooldowns,notifications,travel,icons,money,education,messages",
  ownPersonalStats:
    "user/?selections=personalstats&stat=xantaken,statenhancersused,refills,exttaken,lsdtaken,networth,energydrinkused",
  perks: "user/#?selections=perks",
  rankedWars: "zendra/?selections=rankedwars",
  target: "user/#?selections=profile,discord",
  travel: "user/?selections=money,travel",
  userStocks: "user/?selections=stocks",
  zendraStocks: "zendra/?selections=stocks",
} as const;

/**
 * Follows the keys of the table, so a new path becomes a valid selection by itself.
 * `createRequestUrl` puts the id in place of the first "#": `basicProfile` with "7" gives
 * "user/7?selections=profile", and without an id "user/?selections=profile". In a path without
 * "#", an id is dropped silently. A path needs its own "?", because the key and the other
 * parameters are appended with "&".
 */
export type ApiSelection_v1 = keyof typeof requestPathsV1;
