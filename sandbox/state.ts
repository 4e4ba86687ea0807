/** The game's basic data. The files in `subjects/` add further fields to these types. All times are epoch seconds. */
export interface Player {
  id: number;
  name: string;
  /** API key; empty for players that can't be signed in to. */
  key: string;
  level: number;
  /** The faction's id; 0 for none. */
  faction: number;
}

export interface Faction {
  id: number;
  name: string;
  tag: string;
}

export interface LocalGameState {
  version: number;
  /** When the world was created. */
  born: number;
  /** How far the game's clock is ahead of the machine's, in milliseconds. */
  clockOffset: number;
  /** The server's last port; 0 before the first start. */
  port: number;
  nextId: number;
  players: Player[];
  /** Non-player characters, who appear in no list of players. */
  bosses: Player[];
  factions: Faction[];
  /** The player's id by the token of their website session. */
  sessions: Record<string, number>;
}
