/** Names of the game's permanent non-player characters by id. Other names have to be fetched. */
export const npcNames: Record<string, string> = {
  4: "Lord Drizzle",
  15: "Nanny Thistle",
  17: "Grandpa Gravel",
  19: "The Tin Baron",
  20: "Madame Vesper",
  21: "Old Barnaby",
};
