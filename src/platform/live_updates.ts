export type LiveUpdateKind = "travel" | "racing";

/** A flight or a race that the player follows without opening the app. Moments are milliseconds since the epoch. */
export interface LiveUpdate {
  /** Which one it is, together with `to`: once dismissed or over, it doesn't come back. */
  subject: string;
  title: string;
  /** Still true later: a phone with its page closed keeps what it was told. */
  body: string;
  /** The way or the wait that is counted down. */
  from?: number;
  to?: number;
  /** As the game tells it; `abroad`: the country at the other end. */
  flight?: { destination: string; timestamp: number; departed: number; abroad: string };
  /** What it says by itself once `to` has come. */
  afterwards?: { title: string; body: string };
  /** When it ends by itself. */
  until: number;
  /** The player tries how one looks. */
  isTest?: true;
}

/** One trip and one race at most, each a quiet notification that moves. Event: "liveUpdate". */
export interface LiveUpdates {
  /** Starts it or changes the one that stands. "over": the player has dismissed it, or seen its end. */
  show(kind: LiveUpdateKind, update: LiveUpdate): Promise<"started" | "updated" | "over">;
  end(kind: LiveUpdateKind): Promise<void>;
  shown(kind: LiveUpdateKind): Promise<LiveUpdate | null>;
}
