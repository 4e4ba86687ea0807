import { existsSync, readFileSync } from "node:fs";
import { isIP } from "node:net";
import { join } from "node:path";
import {
  servicesAtHostRoot,
  simulatedOutsideServices,
  unsimulatedOutsideServices,
} from "../src/platform/outside_service_names.ts";
import { type JsonError, readJson, toPlainValue } from "../src/utils/exact_json.ts";
import { hashText } from "./hash_text.ts";
import type { HostConfig } from "./host_config.ts";
import { isLocalAddress } from "./services/resolve_host.ts";

export const buildNumber = "665";
export const appVersion = "1.0.0";

/** Content of the configuration file. README describes the fields that players need. */
interface ConfigFile {
  game?: { api: string; site: string };
  /** Base URLs of outside services by name. "off" disables a service that the local game would provide. */
  services?: Record<string, string>;
  cloud?: "off" | Partial<Omit<NonNullable<HostConfig["cloud"]>, "local" | "base">>;
  chat?: { appId: string; token: string; base?: string };
  /** Login that the awards website has given to the app, not the user's own. */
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
type ConfigShape = "text" | "number" | "numbers" | "address" | "off" | ConfigShape[] | ConfigObjectShape;
interface ConfigObjectShape {
  [name: string]: ConfigShape;
}

/** Marks required fields in `configShape`. */
const requiredFieldSuffix = "!";
const configShape: ConfigShape = {
  game: { "api!": "address", "site!": "address" },
  services: Object.fromEntries(
    [...simulatedOutsideServices, ...unsimulatedOutsideServices].map((name) => [name, ["off", "address"]]),
  ),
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

/** Returns whether the URL's host is this computer or in its network, where http is safe. */
function isHostNearby({ hostname }: URL): boolean {
  const host = hostname.replace(/^\[|\]$/g, "");
  if (isIP(host)) return isLocalAddress(host);
  return /^[^.]+$|\.(localhost|local|lan|internal|home\.arpa)$/.test(host) || host in readTestHostAddresses();
}

function findAddressMistake(address: string, name: string): string | undefined {
  const url = URL.parse(address);
  // Also refuses the placeholders in README, "https://...".
  if (!url || !/^https?:$/.test(url.protocol) || url.hostname.includes(".."))
    return `${name} must be an address like "https://www.example.com"`;
  // Accepts http for the game and the services, as the app uses https in any case.
  if (url.protocol === "https:" || /^(game|services)\./.test(name) || isHostNearby(url)) return undefined;
  return `${name} must begin with "https://", as others could read your key on its way`;
}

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
    return shape === "text" ? undefined : findAddressMistake(value, displayedName);
  }
  if (typeof value !== "object" || value === null || Array.isArray(value)) return `${displayedName} must be an object`;
  const keyPrefix = name ? `${name}.` : "";
  for (const key of Object.keys(shape)) {
    const fieldName = key.slice(0, -1);
    if (key.endsWith(requiredFieldSuffix) && !Object.hasOwn(value, fieldName))
      return `${keyPrefix}${fieldName} is missing`;
  }
  for (const [key, member] of Object.entries(value)) {
    const memberShape = shape[key] ?? shape[key + requiredFieldSuffix];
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
  let bytes: Buffer;
  try {
    bytes = readFileSync(path);
  } catch (error) {
    throw new StartError(`The configuration file can't be read: ${path} (${(error as NodeJS.ErrnoException).code})`);
  }
  // Some Windows programs store texts as UTF-16. The decoder drops the byte order mark.
  const text = new TextDecoder(bytes[0] === 0xff && bytes[1] === 0xfe ? "utf-16le" : "utf-8").decode(bytes);
  let file: unknown;
  try {
    file = toPlainValue(readJson(text));
  } catch (error) {
    const { position = text.length } = error as JsonError;
    // Before a quotation mark or bracket, something is missing or too much at the end of the line above.
    const hasMistakeBefore = /^["{}[\]]?$/.test(text.charAt(position));
    const textUntilMistake = text.slice(0, position);
    const lineNumber = (hasMistakeBefore ? textUntilMistake.trimEnd() : textUntilMistake).split("\n").length;
    throw new StartError(`The configuration file isn't valid JSON: ${path}, line ${lineNumber}`);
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

/** Parses an address, and changes http to https unless the server is nearby. */
function parseSecureUrl(address: string): URL {
  const url = new URL(address);
  if (!isHostNearby(url)) url.protocol = "https:";
  return url;
}

/**
 * Returns a service's base URL. Users may copy the address of any of its pages, such as "https://www.example.com/en/",
 * but its API begins at the root of its host. Only a server nearby, such as a proxy, may have the API at a path.
 */
function getServiceBaseUrl(name: string, address: string): string {
  const url = parseSecureUrl(address);
  return servicesAtHostRoot.includes(name) && !isHostNearby(url) ? url.origin : removeTrailingSlash(url.href);
}

/**
 * Returns the API's base URL. The game's API pages show it with a version or as part of a whole request:
 * "https://api.zendra.com/v2", "https://api.zendra.com/user/?selections=basic".
 */
function removeApiRequestPath(address: string): string {
  const { origin, pathname } = parseSecureUrl(address);
  return removeTrailingSlash(origin + pathname.replace(/\/(v\d|user|faction|company|market|zendra|key)(\/.*)?$/, ""));
}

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

/**
 * Returns the path of the configuration file in the data folder, or undefined if there is none. Accepts an additional
 * ".txt", which text editors may add to the name and file managers hide.
 */
export const findConfigFile = (dataFolder: string): string | undefined =>
  ["kuvo.config.json", "kuvo.config.json.txt"].map((name) => join(dataFolder, name)).find((path) => existsSync(path));

/** Returns a hash of what the configuration file says, by which a change can be recognised. */
export const hashConfiguration = (path: string | undefined) => hashText(JSON.stringify(readConfigFile(path)));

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
  const siteOrigin = parseSecureUrl(gameUrls.site).origin;
  const apiUrl = removeApiRequestPath(gameUrls.api);
  const services = new Map<string, string>();
  if (localGame) {
    for (const name of simulatedOutsideServices) services.set(name, `${getLocalUrl("services")}/${name}`);
    services.set("support_thread", `${getLocalUrl("www")}/forums.php#/p=threads&f=67&t=1`);
  }
  for (const [name, address] of Object.entries(file.services ?? {})) {
    if (address === "off") services.delete(name);
    else services.set(name, getServiceBaseUrl(name, address));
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

/** Returns what is missing in the configuration file for features that are otherwise configured, in sentences. */
export function describeMissingSettings({ client, cloud }: HostConfig): string[] {
  const sentences: string[] = [];
  const addIf = (isMissing: boolean, sentence: string) => isMissing && sentences.push(sentence);
  addIf(
    client.hasCloud && !client.cloudPush && !client.usesLocalCloud,
    '"cloud" has no valid "appId", so no alerts arrive.',
  );
  addIf(cloud?.databaseUrl === "", '"cloud" has no "databaseUrl", so there are no loot times.');
  addIf(
    client.serviceUrls.loot !== undefined && !client.hasCloud,
    '"loot" works only together with a "cloud" that has a "databaseUrl".',
  );
  addIf(
    client.serviceUrls.ovik !== undefined && !client.hasAwardsLogin,
    'The section Awards needs "awards", a login that Ovik gives to apps.',
  );
  return sentences;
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
