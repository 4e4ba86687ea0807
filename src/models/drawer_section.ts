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

/** The launch section as it is stored now: older versions stored its place in the list, without the dividers. */
export function launchSection(stored: string): string {
  if (!/^-?\d+$/.test(stored)) return stored;
  return drawerSections.filter((section) => !section.startsWith("divider"))[Number(stored)] ?? "profile";
}
