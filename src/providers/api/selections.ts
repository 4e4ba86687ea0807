/** Path and selections of every version 1 query. "#" stands for the id; without one the player's own record is meant. */
export const selections = {
  appWidget: "user/?selections=profile,icons,bars,cooldowns,newevents,newmessages,travel,money",
  travel: "user/?selections=money,travel",
  ownBasic: "user/?selections=profile,battlestats,bars",
  ownExtended: "user/?selections=profile,bars,networth,cooldowns,notifications,travel,icons,money,education,messages",
  events: "user/?selections=events",
  ownPersonalStats:
    "user/?selections=personalstats&stat=xantaken,statenhancersused,refills,exttaken,lsdtaken,networth,energydrinkused",
  basicProfile: "user/#?selections=profile",
  target: "user/#?selections=profile,discord",
  attacks: "user/#?selections=attacks",
  chainStatus: "faction/?selections=chain",
  barsAndPlayerStatus: "user/?selections=bars,profile,travel,cooldowns,money,icons",
  items: "zendra/?selections=items",
  education: "zendra/?selections=education",
  faction: "faction/#?selections=",
  factionCrimes: "faction/?selections=crimes",
  factionAttacks: "faction/?selections=attacks",
  friends: "user/#?selections=profile,discord",
  userStocks: "user/?selections=stocks",
  zendraStocks: "zendra/?selections=stocks",
  perks: "user/#?selections=perks",
  rankedWars: "zendra/?selections=rankedwars",
  companyEmployees: "company/?selections=employees",
} as const;

export type ApiSelection_v1 = keyof typeof selections;
