export type LiveUpdateKind = "travel" | "racing";

/** A flight or race that the user follows in a notification. */
export interface LiveUpdate {
  /** Identifies the flight or race, together with `to`. Once dismissed or finished, it isn't shown again. */
  subject: string;
  title: string;
  /** Text that stays true as time passes: a phone with a closed client doesn't update it. */
  body: string;
  /** Start and end of the countdown, in epoch milliseconds. */
  from?: number;
  to?: number;
  /**
   * The flight's landing (`timestamp`) and departure in epoch seconds. `abroad`: the foreign country where the flight
   * begins or ends.
   */
  flight?: { destination: string; timestamp: number; departed: number; abroad: string };
  /** Texts that replace `title` and `body` once `to` has passed. */
  afterwards?: { title: string; body: string };
  /** When the notification is removed, in epoch milliseconds. */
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
