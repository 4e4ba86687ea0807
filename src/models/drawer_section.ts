/** The sections and dividers in the app's side drawer, in their standard order. */
export const drawerSectionsAndDividers = [
  "profile",
  "travel",
  "chaining",
  "loot",
  "friends",
  "stakeouts",
  "awards",
  "items",
  "rankedWars",
  "stockMarket",
  "wiki",
  "alerts",
  "divider1",
  "settings",
  "about",
  "tips",
  "divider2",
] as const;

export type DrawerSection = (typeof drawerSectionsAndDividers)[number];

export const DrawerSection = {
  /** Returns the section with this name, or null if there is none. */
  fromId: (id: string): DrawerSection | null => drawerSectionsAndDividers.find((section) => section === id) ?? null,
};

/** The sections by the number that older versions stored for the section opened at start-up. Must not change. */
const sectionsByOldIndex: readonly DrawerSection[] = [
  "profile",
  "travel",
  "chaining",
  "loot",
  "friends",
  "stakeouts",
  "awards",
  "items",
  "rankedWars",
  "stockMarket",
  "wiki",
  "alerts",
  "settings",
  "about",
  "tips",
];

/** Returns the name of the section to open at start-up, from a stored name or an older version's number. */
export const parseStoredLaunchSection = (stored: string): string =>
  /^-?\d+$/.test(stored) ? (sectionsByOldIndex[Number(stored)] ?? "profile") : stored;
