import type { Writable } from "../src/utils/exact_json.ts";
import { revives } from "./revives.ts";
import { userscripts } from "./userscripts.ts";
import type { World } from "./world.ts";
import { zendraStats } from "./zendra_stats.ts";

export interface ServiceCall {
  world: World;
  method: string;
  /** What follows the service's name: "/api/v1/spies/". */
  path: string;
  query: URLSearchParams;
  body: string;
}

export interface ServiceReply {
  status?: number;
  body: Writable;
  /** A script, sent in place of the body. */
  text?: string;
}

/** The outside services, by the first part of the path. One that answers nothing has no such address. */
export const services: Record<string, (call: ServiceCall) => ServiceReply | undefined> = {
  ...revives,
  userscripts,
  zendrastats: zendraStats,
};

export function answerService(call: ServiceCall): ServiceReply {
  const [, name = "", path = "/"] = /^\/([^/]*)(\/.*)?$/.exec(call.path) ?? [];
  const service = Object.hasOwn(services, name) ? services[name] : undefined;
  return (
    service?.({ ...call, path }) ?? {
      status: 404,
      body: { error: service ? `${name} has no such address` : `There is no service "${name}" here` },
    }
  );
}
