const texts: Record<number, string> = {
  0: "no connection",
  1: "key is empty",
  2: "incorrect Key",
  3: "wrong type",
  4: "wrong fields",
  5: "too many requests per user (max 100 per minute)",
  6: "incorrect ID",
  7: "incorrect ID-entity relation",
  8: "current IP is banned for a small period of time because of abuse",
  9: "API disabled (probably under maintenance by Zendra's developers)!",
  10: "key owner is in federal jail",
  11: "key change error: You can only change your API key once every 60 seconds",
  12: "key read error: Error reading key from Database",
  13: "key is temporary disabled due to inactivity (owner hasn't been online for more than 7 days)",
  14: "daily read limit reached",
  15: "an error code specifically for testing purposes that has no dedicated meaning",
  16: "access level of this key is not high enough: Zendra Kuvo request at least a Limited key",
  17: "backend error occurred, please try again",
  18: "API key has been paused by the owner",
  100: "connection timed out",
  101: "issue with Kuvo data model",
  999: "API key not set yet",
};

/** They are about the key or the game itself. */
const forAll = [1, 2, 8, 9, 10, 13, 14, 16, 18, 999];

/** Something came, so the player needn't look for a fault of their line. */
export const unusableReply = "the game gave no usable answer";

/** What every query of the game gives in place of its record when it fails. Returned, never thrown. */
export class ApiError {
  /** The game's code (1 to 18), 100 for a time-out, 101 for a reply that can't be read, 999 without a key, else 0. */
  readonly errorId: number;
  /** For players: our text for the code, or the game's own for a code that we don't know. */
  readonly zendraErrorDetails: string;
  /** What the app adds: the reply, its status, the failure. */
  readonly kuvoErrorDetails: string;
  readonly rawZendraErrorDetails: string;

  /** The key has no right to what was asked: asking again changes nothing. */
  get isRefusal(): boolean {
    return this.errorId === 7 || this.errorId === 16;
  }

  /** The same question about somebody else would get the same answer now. */
  get isForAll(): boolean {
    return forAll.includes(this.errorId);
  }

  constructor({ errorId = 0, kuvoErrorDetails = "", zendraErrorDetails = "" } = {}) {
    this.errorId = errorId;
    this.kuvoErrorDetails = kuvoErrorDetails;
    this.rawZendraErrorDetails = zendraErrorDetails;
    const text = errorId === 0 && zendraErrorDetails ? undefined : texts[errorId];
    this.zendraErrorDetails = text ?? (zendraErrorDetails || "unkown");
  }
}
