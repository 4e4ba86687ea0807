/** Days for which a tab must have been unused before it is removed. `any` removes tabs regardless of their last use. */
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

/** The time ranges with their labels, in menu order. */
export const tabsWipeOptions: readonly (readonly [TabsWipeTimeRange, string])[] = [
  ["any", "Any"],
  ["oneDay", "1 day"],
  ["twoDays", "2 days"],
  ["threeDays", "3 days"],
  ["fiveDays", "5 days"],
  ["sevenDays", "7 days"],
  ["fifteenDays", "15 days"],
  ["oneMonth", "1 month"],
];
