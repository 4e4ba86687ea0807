import type { Writable } from "../src/utils/exact_json.ts";
import { subjects } from "./subjects/subjects.ts";
import type { World } from "./world.ts";

export interface ServiceCall {
  world: World;
  method: string;
  /** What follows the service's name: "/api/v1/spies/". */
  path: string;
  query: URLSearchParams;
  /** In small letters. */
  headers: Record<string, string | undefined>;
  body: string;
}

export interface ServiceReply {
  status?: number;
  body: Writable;
  /** Sent in place of the body: a script, unless `type` says what else. */
  text?: string;
  type?: string;
  headers?: Record<string, string[]>;
}

/** One that answers nothing has no such address. */
export type Service = (call: ServiceCall) => ServiceReply | undefined;

const services: Partial<Record<string, Service>> = Object.assign({}, ...subjects.map((subject) => subject.services));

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
