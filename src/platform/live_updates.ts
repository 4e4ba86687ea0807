export type LiveUpdateKind = "travel" | "racing";

/** A flight or race that the user follows in a notification. Times are epoch milliseconds. */
export interface LiveUpdate {
  /** Identifies the flight or race, together with `to`. Once dismissed or finished, it isn't shown again. */
  subject: string;
  title: string;
  /** Text that stays true as time passes: a phone with a closed client doesn't update it. */
  body: string;
  /** Start and end of the countdown. */
  from?: number;
  to?: number;
  /** Flight data from the game. `abroad`: the foreign country at one end of the flight. */
  flight?: { destination: string; timestamp: number; departed: number; abroad: string };
  /** Texts that replace the others once `to` has passed. */
  afterwards?: { title: string; body: string };
  /** When the notification is removed. */
  until: number;
  /** Whether the user is only testing how a live update looks. */
  isTest?: true;
}

/**
 * Shows at most one flight and one race, each as a silent notification with a countdown. Changes are emitted as the
 * event "liveUpdate".
 */
export interface LiveUpdates {
  /** Shows or changes the live update. "over": the user has dismissed it, or it has already ended. */
  show(kind: LiveUpdateKind, update: LiveUpdate): Promise<"started" | "updated" | "over">;
  /** Removes the live update of this kind. */
  end(kind: LiveUpdateKind): Promise<void>;
  getShownUpdate(kind: LiveUpdateKind): Promise<LiveUpdate | null>;
}
