/** The entries of the app's side drawer, in their standard order. */
export const drawerSections = [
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

export type DrawerSection = (typeof drawerSections)[number];

export const DrawerSection = {
  /** Returns the section with this name, or null if there is none. */
  fromId: (id: string): DrawerSection | null => drawerSections.find((section) => section === id) ?? null,
};

/** Sections by the number that older versions stored for the start section. Must not change. */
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

/** Converts the stored start section to a section name, also from the older numbers. */
export const normalizeLaunchSection = (stored: string): string =>
  /^-?\d+$/.test(stored) ? (sectionsByOldIndex[Number(stored)] ?? "profile") : stored;
