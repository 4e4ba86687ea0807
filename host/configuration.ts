import { readFileSync } from "node:fs";
import type { HostConfig } from "./config.ts";

export const buildNumber = "665";
export const version = "1.0.0";

/** What the configuration file may hold; all of it is optional. README has the whole list. */
interface ConfigFile {
  game?: { api?: string; site?: string };
  services?: Record<string, string>;
  cloud?: Partial<Omit<NonNullable<HostConfig["cloud"]>, "local" | "base">>;
  chat?: { appId?: string; token?: string; base?: string };
  awards?: { user?: string; password?: string };
  device?: Partial<HostConfig["device"]>;
  agentName?: string;
  bridge?: { object?: string; readyEvent?: string };
  chromium?: string;
}

/** A mistake of the person who starts the host: one clear line, no stack. */
export class StartError extends Error {
  override readonly name = "StartError";
}

function origin(text: string, what: string): string {
  if (!URL.canParse(text) || !/^https?:$/.test(new URL(text).protocol)) {
    throw new StartError(`The configuration's ${what} is no http or https address`);
  }
  return text.replace(/\/+$/, "");
}

function read(path: string | undefined): ConfigFile {
  if (!path) return {};
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch (error) {
    throw new StartError(`The configuration file can't be read: ${(error as NodeJS.ErrnoException).code}`);
  }
  try {
    const parsed = JSON.parse(text);
    if (typeof parsed !== "object" || parsed === null || Array.isArray(parsed)) throw new Error();
    return parsed;
  } catch {
    throw new StartError(`The configuration file isn't valid JSON: ${path}`);
  }
}

/** What the small game's server offers: everything that isn't configured is played by it. */
export interface LocalGame {
  port: number;
  /** Key of its first player. */
  key: string;
}

export const hasRealGame = (path: string | undefined) => read(path).game?.api !== undefined;

/** The file over the defaults. Without a real game everything is local; beside one, what has no address is off. */
export function makeConfig(path: string | undefined, local: LocalGame | null): HostConfig {
  const file = read(path);
  const at = (name: string) => `http://${name}.zendra.localhost:${local?.port ?? 0}`;
  const game = local
    ? { api: at("api"), site: at("www") }
    : {
        api: origin(file.game?.api ?? "", "game.api"),
        site: origin(file.game?.site ?? "", "game.site"),
      };
  const services: Record<string, string> = {};
  if (local) {
    for (const name of localServices) services[name] = `${at("services")}/${name}`;
  }
  for (const [name, address] of Object.entries(file.services ?? {}))
    services[name] = origin(address, `services.${name}`);

  const chat = file.chat?.appId && file.chat.token ? file.chat : undefined;
  const { cloud } = file;
  return {
    page: {
      buildNumber,
      version,
      localGame: local !== null,
      localKey: local?.key ?? "",
      gameSite: game.site,
      gameApi: game.api,
      agentName: file.agentName ?? "ZendraKuvo",
      services,
      bridge: {
        object: file.bridge?.object ?? "kuvoBridge",
        readyEvent: file.bridge?.readyEvent ?? "kuvoBridgeReady",
      },
      chat: { enabled: chat !== undefined },
    },
    device: { brand: "Kuvo", model: "Host", buildId: "KUVO.665", apiLevel: 34, ...file.device },
    game,
    localNames: local
      ? Object.fromEntries(
          ["api", "www", "services", "cloud"].map((name) => [`${name}.zendra.localhost`, `127.0.0.1:${local.port}`]),
        )
      : {},
    cloud:
      cloud?.projectId && cloud.apiKey
        ? {
            local: false,
            base: "",
            region: "us-east4",
            appId: "",
            databaseUrl: "",
            analyticsSecret: "",
            projectId: cloud.projectId,
            apiKey: cloud.apiKey,
            ...withoutEmpty({
              appId: cloud.appId,
              region: cloud.region,
              databaseUrl: cloud.databaseUrl,
              analyticsSecret: cloud.analyticsSecret,
            }),
          }
        : local
          ? {
              local: true,
              projectId: "kuvo-local",
              apiKey: "local",
              appId: "local",
              region: "us-east4",
              databaseUrl: `${at("cloud")}/cloud`,
              base: `${at("cloud")}/cloud`,
              analyticsSecret: "",
            }
          : null,
    chat: chat ? { appId: chat.appId ?? "", token: chat.token ?? "", base: chat.base ?? "" } : null,
    awards: file.awards?.user ? { user: file.awards.user, password: file.awards.password ?? "" } : null,
    chromium: file.chromium ?? "",
  };
}

const withoutEmpty = (values: Record<string, string | undefined>) =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== undefined));

const localServices = [
  "ovik",
  "zendrastats",
  "ffscouter",
  "prometheus",
  "zendraexchange",
  "zendraw3b",
  "loot",
  "revive_midnight",
  "revive_nuke",
  "revive_uhc",
  "revive_wtf",
  "revive_wolverines",
  "revive_combat_ready",
];
