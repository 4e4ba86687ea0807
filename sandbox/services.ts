import type { JsonWritable } from "../src/utils/exact_json.ts";
import { subjectList } from "./subjects/subjects.ts";
import type { World } from "./world.ts";

export interface ServiceCall {
  world: World;
  method: string;
  /** The path after the service's name, such as "/api/v1/spies/". */
  path: string;
  query: URLSearchParams;
  /** The request's headers, with their names in lower case. */
  headers: Record<string, string | undefined>;
  bodyText: string;
}

export interface ServiceResponse {
  status?: number;
  body: JsonWritable;
  /** Sent instead of `body`; a script, unless `type` gives another content type. */
  text?: string;
  type?: string;
  headers?: Record<string, string[]>;
}

/** Handles a request to an outside service. Returns undefined for an unknown address. */
export type ServiceHandler = (call: ServiceCall) => ServiceResponse | undefined;

const serviceHandlers: Partial<Record<string, ServiceHandler>> = Object.assign(
  {},
  ...subjectList.map((subject) => subject.outsideServiceHandlersByName),
);

export function handleServiceRequest(call: ServiceCall): ServiceResponse {
  const [, name = "", path = "/"] = /^\/([^/]*)(\/.*)?$/.exec(call.path) ?? [];
  const service = Object.hasOwn(serviceHandlers, name) ? serviceHandlers[name] : undefined;
  return (
    service?.({ ...call, path }) ?? {
      status: 404,
      body: { error: service ? `${name} has no such address` : `There is no service "${name}" here` },
    }
  );
}
