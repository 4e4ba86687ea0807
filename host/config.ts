import type { PublicConfig } from "../src/platform/device.ts";

/** The configuration file merged over the defaults. Secrets stay in the host: the page gets only `page`. */
export interface HostConfig {
  page: PublicConfig;
  device: { brand: string; model: string; buildId: string; apiLevel: number };
  /** The game as the host calls it. With the local game these are addresses on 127.0.0.1. */
  game: { api: string; site: string };
  /** Stand-ins have names under "localhost" that Node can't resolve: host name → "127.0.0.1:PORT". */
  localNames: Record<string, string>;
  /** Null: off. Each `local` is served by the small game's server. */
  cloud: {
    local: boolean;
    projectId: string;
    apiKey: string;
    appId: string;
    region: string;
    databaseUrl: string;
    /** Set for the stand-in only: the base that takes the place of all the vendor's. */
    base: string;
    analyticsSecret: string;
    /** Where usage figures belong; without it none are sent. */
    measurementId?: string;
  } | null;
  chat: { appId: string; token: string; base: string } | null;
  /** Whom a push service turns to when this host's pushes make trouble: "mailto:..." or an https address. */
  contact: string;
  awards: { user: string; password: string } | null;
  chromium: string;
}
