import type { ServiceName } from "./service_names.ts";

/** What the host plays: an Android phone of API level 34, with brand, model and build from the configuration. */
export interface DeviceInfo {
  apiLevel: number;
  brand: string;
  model: string;
  buildId: string;
}

export interface Device {
  info(): Promise<DeviceInfo>;
  /** Bytes: "dalvikPss", "nativePss", "otherPss", "totalPss". Null: no figures. */
  appMemory(): Promise<Record<string, number> | null>;
  /** Bytes: "totalMem", "availMem". */
  deviceMemory(): Promise<Record<string, number> | null>;
  /** The page tells its zone (IANA name); background work then means the player's local time. */
  setTimeZone(zone: string): Promise<void>;
  /** An address that lets one more browser in, within ten minutes. It is for the player's eyes only. */
  newWayIn(): Promise<string>;
  /** Round trips to the game's API host, at most four, in ms; a lost one is null. */
  ping(): Promise<(number | null)[]>;
}

/** Whether the internet can be reached; changes come as the event "reachability". */
export interface Reachability {
  isOnline(): Promise<boolean>;
}

/** What a browser needs to be reached by a real cloud project. None of it is secret. */
export interface CloudPushProject {
  projectId: string;
  apiKey: string;
  appId: string;
  messagingSenderId: string;
}

/** The addresses and names that this installation is configured with. No secret is among them. */
export interface PublicConfig {
  buildNumber: string;
  version: string;
  /** True while the app plays against the local game. */
  localGame: boolean;
  /** True while it plays the cloud, too: its alert server knows fewer alerts. */
  localCloud: boolean;
  /** Key of the local game's first player, offered on the key page; empty with the real game. */
  localKey: string;
  /** Origins without a trailing slash: "https://www.zendra.com". */
  gameSite: string;
  gameApi: string;
  /** Name of the app in the web views' agent text. */
  agentName: string;
  /** Base addresses of the outside services by name; a missing one is off. */
  services: Partial<Record<ServiceName, string>>;
  /** Name of the object that pages call the app through, and the event that says it is ready. */
  bridge: { object: string; readyEvent: string };
  chat: { enabled: boolean };
  /** Null: its pushes don't come through browsers. */
  cloudPush: CloudPushProject | null;
  /** Players who made the app. */
  makers: readonly number[];
  /** To whom the sites that collect stocks credit what this app tells them. */
  author: { name: string; id: number };
}
