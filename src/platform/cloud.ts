export interface CloudUser {
  uid: string;
}

export type CloudValue = null | boolean | number | string | Date | CloudValue[] | { [key: string]: CloudValue };
export type CloudFields = { [key: string]: CloudValue };

export type DocumentWriteMode = "merge" | "update" | "entries" | "set";

/** The cloud project or its local stand-in. The event "cloud.user" reports sign-ins and sign-outs. */
export interface Cloud {
  /** Prepares the cloud services. May be called again. Rejects with "notConfigured" if the cloud is off. */
  init(): Promise<void>;
  currentUser(): Promise<CloudUser | null>;
  signInAnonymously(): Promise<CloudUser>;
  /**
   * Signs out after all earlier document operations have finished as this user. A new user can only sign in afterwards.
   */
  signOut(): Promise<void>;
  /** Calls a cloud function and returns its result. Times out after 60 s. */
  call(name: string, data: unknown): Promise<unknown>;
  /**
   * Returns the document's fields, or null if it doesn't exist. `id` can't contain slashes. Operations on the same
   * document run in call order, even if the client that called them has closed.
   */
  readDocument(collection: string, id: string): Promise<CloudFields | null>;
  /**
   * `merge` keeps other fields. `update` does so too, but rejects with "missing" if there is no document. `set`
   * replaces all fields. `entries` works like `update`, but also keeps the other entries of a map; null removes an
   * entry.
   */
  writeDocument(collection: string, id: string, fields: CloudFields, mode: DocumentWriteMode): Promise<void>;
  deleteDocument(collection: string, id: string): Promise<void>;
  /** Reads a value of the realtime database once. Null: there is no value. Times out after 4 s. */
  readRealtime(path: string): Promise<unknown>;
}

/**
 * Texts that the cloud project defines, by key. The app's own defaults aren't included. Changes are emitted as the
 * event "remoteConfig".
 */
export interface RemoteConfig {
  /** Returns the current texts. Loads them from the cloud first if the last load is older than `minimumAgeSeconds`. */
  fetch(minimumAgeSeconds: number): Promise<Record<string, string>>;
  values(): Promise<Record<string, string>>;
}

/** Sends usage statistics and crash reports. The methods never reject. */
export interface Telemetry {
  event(name: string, fields?: Record<string, string | number>): Promise<void>;
  screen(name: string): Promise<void>;
  userProperty(name: string, value: string): Promise<void>;
  /** Adds a log line to the next crash report. */
  crashLine(text: string): Promise<void>;
  crashReport(error: string, stack: string, reason?: string): Promise<void>;
}

/** The hours in which the chat service sends the player no pushes. */
export interface DoNotDisturb {
  on: boolean;
  startHour: number;
  startMin: number;
  endHour: number;
  endMin: number;
  timezone: string;
}

/**
 * The game's chat, always used as the connected player. The chat service's application id and tokens stay in the host.
 * Messages from others arrive as pushes.
 */
export interface Chat {
  /** Connects as this player. Later calls already run as this player, even before this one resolves. */
  connect(player: number): Promise<void>;
  /** Disconnects the player and stops the pushes for them to this host. */
  disconnect(): Promise<void>;
  send(channelUrl: string, text: string): Promise<void>;
  /** Returns the URLs of the player's channels, beginning with the latest message. */
  channels(): Promise<string[]>;
  /** Returns "off" if messages in the channel aren't sent as pushes. */
  getChannelPush(channelUrl: string): Promise<string>;
  setChannelPush(channelUrl: string, mode: "off" | "all"): Promise<void>;
  getDoNotDisturb(): Promise<DoNotDisturb>;
  setDoNotDisturb(value: DoNotDisturb): Promise<void>;
  /** Sends pushes for the player's messages to this token, and no longer to a former one of this host. */
  registerPush(token: string): Promise<void>;
  /** Replaces the token if pushes are registered, even while no player is connected. */
  movePush(token: string): Promise<void>;
  unregisterPush(): Promise<void>;
}
