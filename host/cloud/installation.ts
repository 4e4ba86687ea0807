import { randomBytes } from "node:crypto";
import { join } from "node:path";
import type { HostContext } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";
import { cloudOf } from "./cloud_client.ts";

/** The id as the server wants it: 17 random bytes, the first of which begins with 0111. */
function newId(): string {
  const bytes = randomBytes(17);
  bytes[0] = 0x70 + (bytes[0]! % 16);
  return bytes.toString("base64url").slice(0, 22);
}

/** Names this installation to the cloud project, the same at every start. */
export async function installationId(context: HostContext): Promise<string> {
  const { projectId } = cloudOf(context);
  const store = new SmallStore<string>(join(context.folder, "host", "installations.json"));
  const known = (await store.read()).get(projectId);
  if (known) return known;
  return store.change((all) => {
    const made = newId();
    all.set(projectId, made);
    return made;
  });
}
