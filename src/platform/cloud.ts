export interface CloudUser {
  uid: string;
}

export type CloudValue = null | boolean | number | string | Date | CloudValue[] | { [key: string]: CloudValue };
export type CloudFields = { [key: string]: CloudValue };

export type WriteHow = "merge" | "update" | "entries" | "set";

/** The cloud project, or its local stand-in. The event "cloud.user" tells of sign-in and sign-out. */
export interface Cloud {
  /** May be called again. Rejects with "notConfigured" when the cloud is off. */
  init(): Promise<void>;
  currentUser(): Promise<CloudUser | null>;
  signInAnonymously(): Promise<CloudUser>;
  /** What was asked of documents before is still done as this user; nobody else is there until then. */
  signOut(): Promise<void>;
  /** Calls the function of that name and gives its result; 60 s. */
  call(name: string, data: unknown): Promise<unknown>;
  /**
   * Null: there is no such document. `id` is one opaque segment. What concerns one document is done in the order of the
   * calls, also when the page that made them is gone.
   */
  readDocument(collection: string, id: string): Promise<CloudFields | null>;
  /**
   * `merge` keeps other fields, `update` does too but fails with "missing" without a document, `set` replaces all.
   * `entries` is an update that keeps also what else a map holds; null takes an entry out of it.
   */
  writeDocument(collection: string, id: string, fields: CloudFields, how: WriteHow): Promise<void>;
  deleteDocument(collection: string, id: string): Promise<void>;
  /** One reading of the realtime database; null where nothing is. 4 s. */
  readRealtime(path: string): Promise<unknown>;
}

/** Texts by key, without defaults. Changes come as the event "remoteConfig". */
export interface RemoteConfig {
  /** Fetches when the last fetch is older than that, then gives what is in force. */
  fetch(minimumAgeSeconds: number): Promise<Record<string, string>>;
  values(): Promise<Record<string, string>>;
}

/** Usage figures and crash reports. Neither ever fails for its caller. */
export interface Telemetry {
  event(name: string, fields?: Record<string, string | number>): Promise<void>;
  screen(name: string): Promise<void>;
  userProperty(name: string, value: string): Promise<void>;
  crashLine(text: string): Promise<void>;
  crashReport(error: string, stack: string, reason?: string): Promise<void>;
}

/** When the chat service sends the player nothing. */
export interface DoNotDisturb {
  on: boolean;
  startHour: number;
  startMin: number;
  endHour: number;
  endMin: number;
  timezone: string;
}

/**
 * The game's chat, always as the player who is connected. The service's application id and tokens stay in the host; what
 * others write comes as pushes.
 */
export interface Chat {
  /** From this call on the player is this one: whatever is asked next is done as them, also before it resolves. */
  connect(player: number): Promise<void>;
  /** Nobody is connected any more, and nothing comes here for them. */
  disconnect(): Promise<void>;
  send(channelUrl: string, text: string): Promise<void>;
  /** Those that the player is in; the one with the latest message first. */
  channels(): Promise<string[]>;
  /** "off": its messages don't come as pushes. */
  getChannelPush(channelUrl: string): Promise<string>;
  setChannelPush(channelUrl: string, how: "off" | "all"): Promise<void>;
  getDoNotDisturb(): Promise<DoNotDisturb>;
  setDoNotDisturb(value: DoNotDisturb): Promise<void>;
  /** The player's messages come to this address, and no longer to one that this host had before. */
  registerPush(token: string): Promise<void>;
  /** What comes here already comes to this address from now on, also with nobody connected. */
  movePush(token: string): Promise<void>;
  unregisterPush(): Promise<void>;
}
