const errorTexts: Record<number, string> = {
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

/** The game's error code for too many requests. */
export const tooManyRequestsErrorId = 5;
/** Codes of errors that concern the API key or the game itself, so that every other request would fail, too. */
const errorIdsAffectingAllRequests = [1, 2, 8, 9, 10, 13, 14, 16, 18, 999];

/** Error text for an unusable response. Tells players that their own connection works. */
export const unusableResponseMessage = "the game gave no usable answer";

/** The result of a failed API request. Returned, never thrown. */
export class ApiError {
  /**
   * The game's error code (1 to 18) or one of the app's: 100 for a timeout, 101 for an unreadable response, 999 for a
   * missing API key, otherwise 0.
   */
  readonly errorId: number;
  /** Error text for players: the app's text for this code, or the game's own text if the app has none. */
  readonly zendraErrorDetails: string;
  /** Technical details from the app, such as the response and its HTTP status. */
  readonly kuvoErrorDetails: string;
  /** The game's own error text. Empty if the game gave none. */
  readonly rawZendraErrorDetails: string;

  /** Whether the API key has no access to the requested data, so that a retry would fail again. */
  get isAccessDenied(): boolean {
    return this.errorId === 7 || this.errorId === 16;
  }

  /** Whether the game itself has sent the error, instead of the app. */
  get isFromGame(): boolean {
    return this.errorId > 0 && this.errorId < 100;
  }

  /** Whether the game doesn't know the API key, for example because its owner has deleted it. */
  get isKeyRejected(): boolean {
    return this.errorId === 2;
  }

  /** Whether the same request for any other player would fail now, too. */
  get affectsAllRequests(): boolean {
    return errorIdsAffectingAllRequests.includes(this.errorId);
  }

  constructor({ errorId = 0, kuvoErrorDetails = "", zendraErrorDetails = "" } = {}) {
    this.errorId = errorId;
    this.kuvoErrorDetails = kuvoErrorDetails;
    this.rawZendraErrorDetails = zendraErrorDetails;
    const text = errorId === 0 && zendraErrorDetails ? undefined : errorTexts[errorId];
    this.zendraErrorDetails = text ?? (zendraErrorDetails || "unkown");
  }
}
