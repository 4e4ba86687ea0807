import type { ServiceName } from "./service_names.ts";

/** The simulated device: an Android phone of API level 34, with brand, model and build from the configuration. */
export interface DeviceInfo {
  apiLevel: number;
  brand: string;
  model: string;
  buildId: string;
}

export interface Device {
  getDeviceInfo(): Promise<DeviceInfo>;
  /** Returns "dalvikPss", "nativePss", "otherPss" and "totalPss" in bytes. Null: unavailable. */
  getAppMemory(): Promise<Record<string, number> | null>;
  /** Returns "totalMem" and "availMem" in bytes. */
  getDeviceMemory(): Promise<Record<string, number> | null>;
  /** Sets the user's IANA time zone, so that background work uses their local time. */
  setTimeZone(zone: string): Promise<void>;
  /** Creates a URL for signing in another browser, valid for ten minutes. Only the user may see it. */
  createSignInUrl(): Promise<string>;
  /** Returns how long up to four connections to the game's API took, in ms. Null: the connection failed. */
  measureApiPings(): Promise<(number | null)[]>;
}

/** Whether the internet is reachable. Changes are emitted as the event "reachability". */
export interface Reachability {
  isOnline(): Promise<boolean>;
}

/** Identifiers with which a browser registers for pushes of a real cloud project. None of them is secret. */
export interface CloudPushProject {
  projectId: string;
  apiKey: string;
  appId: string;
  messagingSenderId: string;
}

/** The part of the configuration that the client gets. It contains no secrets. */
export interface PublicConfig {
  buildNumber: string;
  version: string;
  /** Whether the app uses the local game. */
  usesLocalGame: boolean;
  /** Whether the app uses the local cloud, whose alert server supports fewer alerts. */
  usesLocalCloud: boolean;
  /** API key of the local game's first player, offered on the key page. Empty with the real game. */
  localGameApiKey: string;
  /** Base URLs of the game's website and API, without a trailing slash: "https://www.zendra.com". */
  gameSite: string;
  gameApi: string;
  /** Name of the app in the browser's user agent. */
  agentName: string;
  /** Base URLs of outside services by name. A missing service is off. */
  serviceUrls: Partial<Record<ServiceName, string>>;
  /** Name of the object through which web pages call the app, and of the event that announces it. */
  bridge: { object: string; readyEvent: string };
  chat: { enabled: boolean };
  /** Null: pushes of the cloud project don't arrive through browsers. */
  cloudPush: CloudPushProject | null;
  /** Ids of the players who made the app. */
  developerIds: readonly number[];
  /** The player whom stock-sharing websites credit for data from this app. */
  creditedPlayer: { name: string; id: number };
}
