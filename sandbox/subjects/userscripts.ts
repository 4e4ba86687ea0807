/*
 * Answers requests for example userscripts with the text of the file, read from disk on each
 * request.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { ServiceCall, ServiceResponse } from "../services.ts";
import type { Subject } from "../subject.ts";

/** Returns an example userscript, such as "/custom_gym_ratios.user.js". */
function handleUserscriptRequest({ path }: ServiceCall): ServiceResponse | undefined {
  // Only word characters may precede ".user.js", so a requested name can't contain a slash and
  // point into another folder.
  const file = /^\/(\w+\.user\.js)$/.exec(path)?.[1];
  try {
    return file
      ? { text: readFileSync(join(import.meta.dirname, "../userscripts", file), "utf8"), body: null }
      : undefined;
  } catch {
    // A missing file gets the same result as a path that doesn't match.
    return undefined;
  }
}

export const userscriptsSubject: Subject = { outsideServiceHandlersByName: { userscripts: handleUserscriptRequest } };
