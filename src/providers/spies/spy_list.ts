import type { Spy } from "./spy.ts";

/** All spies of one site. Looking somebody up costs nothing, however many there are. */
export class SpyList {
  readonly spies: readonly Spy[];
  /** As many as the site has told, also of players who can't be found. */
  readonly count: number;
  /** When it was fetched, in ms; 0: never. */
  readonly fetchedAt: number;
  private readonly _byId = new Map<string, Spy>();
  private readonly _byName = new Map<string, Spy>();

  /** Who has neither an id nor a name can't be found and is left out. */
  constructor(spies: readonly Spy[] = [], fetchedAt = 0) {
    this.count = spies.length;
    this.spies = spies.filter(({ playerId, playerName }) => playerId !== "" || playerName !== "");
    this.fetchedAt = fetchedAt;
    for (const spy of this.spies) {
      if (spy.playerId === "") this._byName.set(spy.playerName, spy);
      else if (!this._byId.has(spy.playerId)) this._byId.set(spy.playerId, spy);
    }
  }

  /** A name counts only where no id is known: players change theirs, and others take them. */
  find(playerId: string, playerName = ""): Spy | undefined {
    return this._byId.get(playerId) ?? this._byName.get(playerName);
  }
}
