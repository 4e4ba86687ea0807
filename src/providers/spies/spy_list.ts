import type { Spy } from "./spy.ts";

/** All spies of one site, indexed by player id and by name. */
export class SpyList {
  readonly spies: readonly Spy[];
  /** Number of spies from the site, including those without a name and id. */
  readonly receivedCount: number;
  /** When the list was fetched, in epoch milliseconds; 0 if never. */
  readonly fetchedAt: number;
  private readonly _byId = new Map<string, Spy>();
  private readonly _withoutIdByName = new Map<string, Spy>();

  /** Leaves out spies that have neither an id nor a name. */
  constructor(spies: readonly Spy[] = [], fetchedAt = 0) {
    this.receivedCount = spies.length;
    this.spies = spies.filter(({ playerId, playerName }) => playerId !== "" || playerName !== "");
    this.fetchedAt = fetchedAt;
    for (const spy of this.spies) {
      if (spy.playerId === "") this._withoutIdByName.set(spy.playerName, spy);
      else if (!this._byId.has(spy.playerId)) this._byId.set(spy.playerId, spy);
    }
  }

  /**
   * Finds a spy by player id, else by name. Only spies without an id are found by name, because players can change
   * their names.
   */
  findSpy(playerId: string, playerName = ""): Spy | undefined {
    return this._byId.get(playerId) ?? this._withoutIdByName.get(playerName);
  }
}
