import type { OutsideServiceName } from "./outside_service_names.ts";

/** The Android phone as which the app reports the host's computer. The configuration defines it. */
export interface SimulatedPhone {
  apiLevel: number;
  brand: string;
  model: string;
  buildId: string;
}

export interface HostComputerService {
  getSimulatedPhone(): Promise<SimulatedPhone>;
  /** Returns the host process's memory in bytes: "dalvikPss", "nativePss", "otherPss" and "totalPss". */
  getHostProcessMemory(): Promise<Record<string, number> | null>;
  /** Returns the memory of the host's computer in bytes: "totalMem" and "availMem". */
  getHostComputerMemory(): Promise<Record<string, number> | null>;
  /** Sets the host's time zone to the user's IANA zone, so that background work uses their local time. */
  setTimeZone(zone: string): Promise<void>;
  /** Creates a URL that signs in one other browser within ten minutes. Only the user may see it. */
  createSignInUrl(): Promise<string>;
  /** Connects to the game's API four times and returns the durations in ms. Null: the connection failed. */
  measureApiPings(): Promise<(number | null)[]>;
}

/** Whether the host can connect to the game's API. Changes are emitted as the event "gameReachability". */
export interface GameApiReachabilityService {
  isGameReachable(): Promise<boolean>;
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
  /** Whether the app uses the local game instead of the real one. */
  usesLocalGame: boolean;
  /** Whether the app uses the local cloud, whose alert server supports fewer alerts. */
  usesLocalCloud: boolean;
  /**
   * Whether the configuration has a cloud, the local one included. Without it, there are no alerts, online backups or
   * assists.
   */
  hasCloud: boolean;
  /** Whether the cloud has a realtime database, which knows the loot times. */
  hasCloudDatabase: boolean;
  /** Whether the configuration has the login for the awards website. */
  hasAwardsLogin: boolean;
  /** API key of the local game's first player, offered on the key page. Empty with the real game. */
  localGameApiKey: string;
  /** Base URLs of the game's website and API, without a trailing slash: "https://www.zendra.com". */
  gameSite: string;
  gameApi: string;
  /** Name of the app in the browser's user agent. */
  agentName: string;
  /** Base URLs of outside services by name. A missing service is off. */
  serviceUrls: Partial<Record<OutsideServiceName, string>>;
  /** Name of the global object through which web pages call the app, and of the DOM event that announces it. */
  bridge: { object: string; readyEvent: string };
  chat: { enabled: boolean };
  /** Cloud project whose pushes the user's browser can receive. Null: there is none. */
  cloudPush: CloudPushProject | null;
  /** Player ids of the app's developers. */
  developerIds: readonly number[];
  /** Author that the app names when it sends the stocks of shops abroad to the websites that collect them. */
  foreignStockUploadAuthor: { name: string; id: number };
}
