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

/** Null: no section has this name. */
export const sectionFromId = (id: string): DrawerSection | null =>
  drawerSections.find((section) => section === id) ?? null;
