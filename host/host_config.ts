import type { PublicConfig } from "../src/platform/device.ts";

/**
 * The configuration file merged with the defaults. Only `client` is sent to the client, so secrets stay in the host.
 */
export interface HostConfig {
  client: PublicConfig;
  /** The phone model as which the app reports this computer. */
  simulatedPhone: { brand: string; model: string; buildId: string; apiLevel: number };
  /** Base URLs of the game's API and website, for requests from the host. */
  game: { api: string; site: string };
  /** IP address and port for each host name under "localhost", which Node.js can't resolve. */
  addressesByHostName: Record<string, string>;
  /** Null: the cloud is off. `local`: the local game's server stands in for the cloud. */
  cloud: {
    local: boolean;
    projectId: string;
    apiKey: string;
    appId: string;
    region: string;
    databaseUrl: string;
    /** Base URL of the local cloud, which replaces all addresses of the real one. Empty for a real project. */
    base: string;
    analyticsSecret: string;
    /** Id under which usage statistics are sent. Without it, none are sent. */
    measurementId?: string;
  } | null;
  /** Id, token and base URL of the game's chat service. Null: the chat is off. */
  chat: { appId: string; token: string; base: string } | null;
  /** Contact for push services that have trouble with this host's pushes: "mailto:..." or an https address. */
  pushContact: string;
  /** Login for the awards website. Null: awards are off. */
  awardsLogin: { user: string; password: string } | null;
  /** Path or name of the browser's executable. Empty: the host searches for one. */
  chromiumExecutable: string;
}
