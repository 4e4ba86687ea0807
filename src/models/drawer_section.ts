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
  /** Null: no section has this name. */
  fromId: (id: string): DrawerSection | null => drawerSections.find((section) => section === id) ?? null,
};

/** Older versions stored the launch section by its place in this list, which stays as it was. */
const numbered: readonly DrawerSection[] = [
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

/** The launch section as it is stored now. */
export const launchSection = (stored: string): string =>
  /^-?\d+$/.test(stored) ? (numbered[Number(stored)] ?? "profile") : stored;
