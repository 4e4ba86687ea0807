/** The anonymous user as which the app is signed in to the cloud. */
export interface CloudUser {
  uid: string;
}

export type CloudValue = null | boolean | number | string | Date | CloudValue[] | { [key: string]: CloudValue };
/** The fields of a document in the cloud, by name. */
export type CloudFields = { [key: string]: CloudValue };

/** The cloud project or its local stand-in. The event "cloud.user" reports sign-ins and sign-outs. */
export interface Cloud {
  /** Prepares the cloud services. May be called again. Rejects with "notConfigured" if the cloud is off. */
  init(): Promise<void>;
  getCurrentUser(): Promise<CloudUser | null>;
  signInAnonymously(): Promise<CloudUser>;
  /** Signs out once all earlier document operations have finished. `signInAnonymously` waits for that. */
  signOut(): Promise<void>;
  /** Calls a cloud function and returns its result. Rejects after 60 s without a response. */
  callFunction(name: string, data: unknown): Promise<unknown>;
  /**
   * Returns the document's fields, or null if it doesn't exist. `id` can't contain slashes. Operations on the same
   * document run in call order, even if the client that called them has closed.
   */
  readDocument(collection: string, id: string): Promise<CloudFields | null>;
  /**
   * Writes fields of a document. Keeps its other fields, and the other entries of maps. A null in a map removes that
   * entry. If the document doesn't exist, `merge` creates it, and `update` rejects with "missing".
   */
  writeDocument(collection: string, id: string, fields: CloudFields, mode: "merge" | "update"): Promise<void>;
  deleteDocument(collection: string, id: string): Promise<void>;
  /** Returns the value at a path of the realtime database. Null: there is no value. Rejects after 4 s. */
  readRealtimeValue(path: string): Promise<unknown>;
}

/**
 * Texts that the cloud project defines, by key. The app's own defaults aren't included. Changes are emitted as the
 * event "remoteConfig".
 */
export interface RemoteConfig {
  /** Returns the current texts. First loads them from the cloud if the last load is older than `minimumAgeSeconds`. */
  getValuesNoOlderThanSeconds(minimumAgeSeconds: number): Promise<Record<string, string>>;
  /** Returns the texts as last loaded, without a request to the cloud. */
  getValues(): Promise<Record<string, string>>;
}

/** Sends usage statistics and crash reports. The methods never reject. */
export interface Telemetry {
  logEvent(name: string, fields?: Record<string, string | number>): Promise<void>;
  logScreenView(name: string): Promise<void>;
  setUserProperty(name: string, value: string): Promise<void>;
  /** Adds a log line to the next crash report. */
  addCrashLogLine(text: string): Promise<void>;
  sendCrashReport(error: string, stack: string, reason?: string): Promise<void>;
}

/**
 * The hours of the day in which the chat service sends the user no pushes. `isOn`: false pauses this without deleting
 * the hours.
 */
export interface ChatDoNotDisturb {
  isOn: boolean;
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
  connect(playerId: number): Promise<void>;
  /** Disconnects the user and removes this host's push token from the chat service. */
  disconnectAndRemovePushToken(): Promise<void>;
  /**
   * Sends a message. `answeredNotificationId`: the chat notification that the message answers. The host removes that
   * notification once the chat service has confirmed the message, even if the client has closed meanwhile. `sentAt`
   * identifies the message for `isMessageConfirmed`.
   */
  sendMessage(channelUrl: string, text: string, answeredNotificationId?: number, sentAt?: number): Promise<void>;
  /**
   * Returns whether the chat service has confirmed a message that this or an earlier client has sent. Waits while the
   * message is being sent. False if the host doesn't know the message, e.g. after a restart.
   */
  isMessageConfirmed(sentAt: number): Promise<boolean>;
  /** Returns the URLs of the user's channels, beginning with the latest message. */
  getChannelUrls(): Promise<string[]>;
  /** Returns the chat service's name for the channel's push mode. "off": its messages aren't sent as pushes. */
  getChannelPushMode(channelUrl: string): Promise<string>;
  setChannelPushMode(channelUrl: string, mode: "off" | "all"): Promise<void>;
  getDoNotDisturb(): Promise<ChatDoNotDisturb>;
  setDoNotDisturb(value: ChatDoNotDisturb): Promise<void>;
  /** Registers the token to which the chat service pushes all new messages. Replaces this host's former token. */
  registerPushToken(token: string): Promise<void>;
  /** Replaces the registered push token, even while no player is connected. Does nothing if none is registered. */
  replacePushToken(token: string): Promise<void>;
  unregisterPushToken(): Promise<void>;
}
