/** How long a tab must have been unused to be wiped, in days. `any`: it goes in any case. */
export const tabsWipeDays = {
  any: 0,
  oneDay: 1,
  twoDays: 2,
  threeDays: 3,
  fiveDays: 5,
  sevenDays: 7,
  fifteenDays: 15,
  oneMonth: 30,
} as const;

export type TabsWipeTimeRange = keyof typeof tabsWipeDays;

/** As the player chooses them. */
export const tabsWipeChoices: readonly (readonly [TabsWipeTimeRange, string])[] = [
  ["any", "Any"],
  ["oneDay", "1 day"],
  ["twoDays", "2 days"],
  ["threeDays", "3 days"],
  ["fiveDays", "5 days"],
  ["sevenDays", "7 days"],
  ["fifteenDays", "15 days"],
  ["oneMonth", "1 month"],
];
