import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { simulatedOutsideServices } from "../src/platform/service_names.ts";
import type { HostConfig } from "./host_config.ts";

export const buildNumber = "665";
export const appVersion = "1.0.0";

/** Content of the configuration file. README describes all fields. */
interface ConfigFile {
  game?: { api: string; site: string };
  /** Base URLs of outside services by name. "off" disables a service that the local game would provide. */
  services?: Record<string, string>;
  cloud?: "off" | Partial<Omit<NonNullable<HostConfig["cloud"]>, "local" | "base">>;
  chat?: { appId: string; token: string; base?: string };
  /** Login for the awards website. */
  awards?: { user: string; password: string };
  /** Contact for push services: "mailto:..." or an https address. */
  contact?: string;
  /** The phone model as which the app reports this computer. */
  device?: Partial<HostConfig["simulatedPhone"]>;
  /** Name by which the app and its browser identify themselves in user agents. */
  agentName?: string;
  /** Names of the global object through which userscripts call the app, and of the event that announces it. */
  bridge?: { object?: string; readyEvent?: string };
  /** Path of the browser's executable. */
  chromium?: string;
  /** Player ids of the app's developers, whose profiles are highlighted. */
  makers?: number[];
  /** The player who is credited for the foreign stocks that the app reports. */
  author?: { name: string; id: number };
}

/** Describes which values a field of the configuration file may have. */
type ConfigShape = "text" | "number" | "numbers" | "address" | "off" | ConfigShape[] | { [name: string]: ConfigShape };

/** Marks required fields in `configShape`. */
const requiredFieldSuffix = "!";
const configShape: ConfigShape = {
  game: { "api!": "address", "site!": "address" },
  services: { "*": ["off", "address"] },
  cloud: [
    "off",
    {
      "projectId!": "text",
      "apiKey!": "text",
      appId: "text",
      region: "text",
      databaseUrl: "address",
      analyticsSecret: "text",
      measurementId: "text",
    },
  ],
  chat: { "appId!": "text", "token!": "text", base: "address" },
  awards: { "user!": "text", "password!": "text" },
  contact: "text",
  device: { brand: "text", model: "text", buildId: "text", apiLevel: "number" },
  agentName: "text",
  bridge: { object: "text", readyEvent: "text" },
  chromium: "text",
  makers: "numbers",
  author: { "name!": "text", "id!": "number" },
};

/** Returns a message about the first invalid value, or undefined if there is none. */
function findConfigMistake(value: unknown, shape: ConfigShape, name: string): string | undefined {
  const displayedName = name || "the file";
  if (Array.isArray(shape)) {
    const mistakes = shape.map((one) => findConfigMistake(value, one, name));
    return mistakes.includes(undefined) ? undefined : mistakes.at(-1);
  }
  if (typeof shape === "string") {
    if (shape === "off") return value === "off" ? undefined : `${displayedName} must be "off"`;
    if (shape === "number") return Number.isInteger(value) ? undefined : `${displayedName} must be a whole number`;
    if (shape === "numbers") {
      const isList = Array.isArray(value) && value.every(Number.isInteger);
      return isList ? undefined : `${displayedName} must be a list of whole numbers`;
    }
    if (typeof value !== "string" || value === "") return `${displayedName} must be a text`;
    const isHttpUrl = URL.canParse(value) && /^https?:$/.test(new URL(value).protocol);
    return shape === "text" || isHttpUrl ? undefined : `${displayedName} must be an http or https address`;
  }
  if (typeof value !== "object" || value === null || Array.isArray(value)) return `${displayedName} must be an object`;
  const keyPrefix = name ? `${name}.` : "";
  for (const key of Object.keys(shape)) {
    const fieldName = key.slice(0, -1);
    if (key.endsWith(requiredFieldSuffix) && !Object.hasOwn(value, fieldName))
      return `${keyPrefix}${fieldName} is missing`;
  }
  for (const [key, member] of Object.entries(value)) {
    const memberShape = shape[key] ?? shape[key + requiredFieldSuffix] ?? shape["*"];
    if (!memberShape) return `there is no setting named ${keyPrefix}${key}`;
    const mistake = findConfigMistake(member, memberShape, keyPrefix + key);
    if (mistake) return mistake;
  }
  return undefined;
}

/**
 * An error that the user can mend by starting the host differently. Only its message is shown, without a stack trace.
 */
export class StartError extends Error {
  override readonly name = "StartError";
}

function readConfigFile(path: string | undefined): ConfigFile {
  if (!path) return {};
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch (error) {
    throw new StartError(`The configuration file can't be read: ${path} (${(error as NodeJS.ErrnoException).code})`);
  }
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch {
    throw new StartError(`The configuration file isn't valid JSON: ${path}`);
  }
  const mistake = findConfigMistake(file, configShape, "");
  if (mistake) throw new StartError(`The configuration file ${path} has a mistake: ${mistake}`);
  return file as ConfigFile;
}

/** Returns what browsers need to receive the cloud project's pushes. The sender id is part of the app id. */
function getCloudPushConfig(cloud: HostConfig["cloud"]): HostConfig["client"]["cloudPush"] {
  if (!cloud || cloud.local) return null;
  const { projectId, apiKey, appId } = cloud;
  const messagingSenderId = appId.split(":")[1];
  return messagingSenderId ? { projectId, apiKey, appId, messagingSenderId } : null;
}

const removeTrailingSlash = (address: string) => address.replace(/\/+$/, "");

/** The running server of the local game, which provides every service that isn't configured. */
export interface LocalGameServer {
  port: number;
  /** API key of the local game's first player. */
  firstPlayerApiKey: string;
  /** Host names of the local game, with the addresses at which Node.js reaches them. */
  addressesByHostName?: Record<string, string>;
  developerIds?: readonly number[];
  /** Token that the local chat service accepts. */
  chatToken?: string;
}

/** Returns the path of the configuration file in the data folder, or undefined if there is none. */
export function findConfigFile(dataFolder: string): string | undefined {
  const path = join(dataFolder, "kuvo.config.json");
  return existsSync(path) ? path : undefined;
}

export const isRealGameConfigured = (path: string | undefined) => readConfigFile(path).game !== undefined;

function createCloudConfig(file: ConfigFile["cloud"], localBase: string | undefined): HostConfig["cloud"] {
  if (file === "off") return null;
  const defaultFields = { appId: "", region: "us-east4", databaseUrl: "", analyticsSecret: "" };
  if (file) return { ...defaultFields, projectId: "", apiKey: "", ...file, local: false, base: "" };
  if (localBase === undefined) return null;
  const cloudUrl = `${localBase}/cloud`;
  return {
    ...defaultFields,
    local: true,
    projectId: "kuvo-local",
    apiKey: "local",
    appId: "local",
    databaseUrl: cloudUrl,
    base: cloudUrl,
  };
}

function createChatConfig(file: ConfigFile["chat"], localBase: string | undefined, token = ""): HostConfig["chat"] {
  if (file) return { ...file, base: removeTrailingSlash(file.base ?? `https://api-${file.appId}.sendbird.com`) };
  return localBase && token ? { appId: "local", token, base: localBase } : null;
}

/**
 * Merges the configuration file with the defaults. Without a configured game, the local game provides all services.
 * Otherwise, services without a configured address are off.
 */
export function createHostConfigFromFile(path: string | undefined, localGame: LocalGameServer | null): HostConfig {
  const file = readConfigFile(path);
  const getLocalUrl = (name: string) => `http://${name}.zendra.localhost:${localGame?.port}`;
  const gameUrls = localGame ? { api: getLocalUrl("api"), site: getLocalUrl("www") } : file.game;
  if (!gameUrls) throw new StartError("No game is configured");
  // Reduces the address to its origin, by which the app recognises the game's web pages. Capital letters or a path
  // would break that comparison.
  const siteOrigin = new URL(gameUrls.site).origin;
  const apiUrl = removeTrailingSlash(new URL(gameUrls.api).href);
  const services = new Map<string, string>();
  if (localGame) {
    for (const name of simulatedOutsideServices) services.set(name, `${getLocalUrl("services")}/${name}`);
    services.set("support_thread", `${getLocalUrl("www")}/forums.php#/p=threads&f=67&t=1`);
  }
  for (const [name, address] of Object.entries(file.services ?? {})) {
    if (address === "off") services.delete(name);
    else services.set(name, removeTrailingSlash(address));
  }
  const chatConfig = createChatConfig(file.chat, localGame ? getLocalUrl("chat") : undefined, localGame?.chatToken);
  const cloud = createCloudConfig(file.cloud, localGame ? getLocalUrl("cloud") : undefined);
  const awardsLogin = file.awards ?? (localGame ? { user: "zendrakuvo", password: "for the local game" } : null);
  return {
    client: {
      buildNumber,
      version: appVersion,
      usesLocalGame: localGame !== null,
      usesLocalCloud: cloud?.local === true,
      hasCloud: cloud !== null,
      hasCloudDatabase: cloud !== null && cloud.databaseUrl !== "",
      hasAwardsLogin: awardsLogin !== null,
      localGameApiKey: localGame?.firstPlayerApiKey ?? "",
      gameSite: siteOrigin,
      gameApi: apiUrl,
      agentName: file.agentName ?? "ZendraKuvo",
      serviceUrls: Object.fromEntries(services),
      bridge: { object: "kuvoBridge", readyEvent: "kuvoBridgeReady", ...file.bridge },
      chat: { enabled: chatConfig !== null },
      cloudPush: getCloudPushConfig(cloud),
      developerIds: file.makers ?? localGame?.developerIds ?? [],
      foreignStockUploadAuthor: file.author ?? { name: "Zendra Kuvo", id: 0 },
    },
    simulatedPhone: { brand: "Kuvo", model: "Host", buildId: "KUVO.665", apiLevel: 34, ...file.device },
    game: { api: apiUrl, site: siteOrigin },
    addressesByHostName: localGame
      ? { ...getAddressesByLocalGameHostName(localGame.port), ...localGame.addressesByHostName }
      : readTestHostAddresses(),
    cloud,
    chat: chatConfig,
    awardsLogin,
    pushContact: file.contact ?? "mailto:player@zendra-kuvo.example",
    chromiumExecutable: file.chromium ?? "",
  };
}

/**
 * Returns the servers on this computer that stand in for the real game in tests, by host name. The environment variable
 * contains them as JSON: `{"www.zendra.test":"127.0.0.1:8090"}`.
 */
const readTestHostAddresses = (): Record<string, string> => JSON.parse(process.env.KUVO_TEST_HOSTS ?? "{}");

const getAddressesByLocalGameHostName = (port: number) =>
  Object.fromEntries(
    ["api", "www", "services", "cloud"].map((name) => [`${name}.zendra.localhost`, `127.0.0.1:${port}`]),
  );
