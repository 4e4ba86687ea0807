import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { hasErrorKind } from "../../src/platform/platform_error.ts";
import type { JsonObject } from "../../src/utils/exact_json.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import { JsonFileStore } from "../files/json_file_store.ts";
import { type CloudHttpClient, getCloudConfigOrThrow, getCloudServiceUrl } from "./cloud_client.ts";

/** Version of the cloud's client library, which requests about installations must name. */
export const sdkVersion = "w:0.6.24";

/**
 * Creates an installation id in the form that the cloud requires: 17 random bytes, the first of which begins with the
 * bits 0111.
 */
export function createInstallationId(): string {
  const bytes = randomBytes(17);
  bytes[0] = 0x70 + (bytes[0]! % 16);
  return bytes.toString("base64url").slice(0, 22);
}

/** Returns the id of this installation for the cloud project. It stays the same across restarts. */
export async function getInstallationId(context: HostContext): Promise<string> {
  const { projectId } = getCloudConfigOrThrow(context);
  const installationStore = new JsonFileStore<string>(join(context.folder, "host", "installations.json"));
  const storedId = (await installationStore.readValues()).get(projectId);
  if (storedId) return storedId;
  return installationStore.updateValues((all) => {
    const newId = createInstallationId();
    all.set(projectId, newId);
    return newId;
  });
}

/**
 * Registers an installation with the cloud project. Returns the id and token that the project's other services require.
 */
export async function registerInstallation(context: HostContext, client: CloudHttpClient, installationId: string) {
  const cloud = getCloudConfigOrThrow(context);
  const { parsedBody } = await client.send({
    url: `${getCloudServiceUrl(cloud, "firebaseinstallations.googleapis.com")}/v1/projects/${cloud.projectId}/installations`,
    headers: { "x-goog-api-key": cloud.apiKey },
    body: { fid: installationId, authVersion: "FIS_v2", appId: cloud.appId, sdkVersion },
  });
  const reply = parsedBody as JsonObject;
  const authToken = reply.object("authToken");
  const token = authToken.text("token");
  keepOutOfLogs(token);
  const validUntil = Date.now() + Number.parseInt(authToken.text("expiresIn"), 10) * 1000 - 60_000;
  // Prefers the id in the response. The project may have assigned another one, to which the token belongs.
  return { fid: reply.text("fid", "") || installationId, token, validUntil };
}

/**
 * Registers this host's installation. The project may refuse an id that it already knows. A new id is then registered,
 * but not stored.
 */
export async function registerStoredOrNewInstallation(context: HostContext, client: CloudHttpClient) {
  try {
    return await registerInstallation(context, client, await getInstallationId(context));
  } catch (error) {
    if (hasErrorKind(error, "network") || hasErrorKind(error, "timeout")) throw error;
    return registerInstallation(context, client, createInstallationId());
  }
}
