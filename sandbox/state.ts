/** Every subject adds fields of its own to these. All times are seconds since the epoch. */
export interface Player {
  id: number;
  name: string;
  /** Empty: nobody plays this one. */
  key: string;
  level: number;
  faction: number;
}

export interface Faction {
  id: number;
  name: string;
  tag: string;
}

export interface State {
  version: number;
  born: number;
  /** How far the game's clock ran ahead of the machine's, in milliseconds. */
  clockOffset: number;
  /** Where the server listened last; 0: never yet. */
  port: number;
  nextId: number;
  players: Player[];
  /** They stand in no list of players. */
  bosses: Player[];
  factions: Faction[];
  /** Token of a website login → player. */
  sessions: Record<string, number>;
}
