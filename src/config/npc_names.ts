/** Names of the game's permanent non-player characters by id. The app requests the names of others from the game. */
export const permanentNpcNames: Record<string, string> = {
  4: "Lord Drizzle",
  15: "Nanny Thistle",
  17: "Grandpa Gravel",
  19: "The Tin Baron",
  20: "Madame Vesper",
  21: "Old Barnaby",
};
